/** What the names in a `pokemon.json` stand for in the game that it is made for. */
import { gameSpecies, looseName, OWN_LAST } from "../../generations/numbering.ts";
import type { Built } from "../../rules/later/build.ts";
import { type LaterNames, laterNames, oneSpecies } from "../../rules/later/later-names.ts";
import type { SpeciesSpec } from "../../rules/later/species-spec.ts";
import type { NamedSpecies, PackTables } from "../tables.ts";
import { unknownName } from "./fields.ts";

/** A Pokémon that a row can start from: the game's own, or a later one by its description. */
type Origin = { own: NamedSpecies } | { later: SpeciesSpec };

/** Each fails for a name that no generation knows, and gives 0 for what the settings don't bring. */
export type Target = {
  tables: PackTables;
  move(field: string, wanted: unknown): number;
  ability(field: string, wanted: unknown): number;
  species(field: string, wanted: unknown): number;
  origin(field: string, wanted: unknown): Origin;
  later(): LaterNames;
};

/** The tables with a build's moves, abilities and types among their names. */
function tablesWith(tables: PackTables, built: Built): PackTables {
  // A build's names come last in each map, so they replace a disc name with the same number.
  return {
    ...tables,
    types: built.typeNames ?? tables.types,
    moveNames: new Map([...tables.moveNames, ...built.moves.map(({ id, name }) => [id, name] as const)]),
    abilityNames: new Map([
      ...tables.abilityNames,
      ...built.abilities.map(([name, id]) => [id, name] as const),
    ]),
  };
}

/**
 * Of two names that loosen to the same key, the later one wins.
 */
const loosely = (names: Iterable<readonly [string, number]>): Map<string, number> =>
  new Map([...names].map(([name, id]) => [looseName(name), id]));

/**
 * Looks a text up by its loose name, and lets a number through only if it has a name. The aliases
 * are put in last, so they win over a shown name that loosens alike.
 */
function finder(names: ReadonlyMap<number, string>, aliases: ReadonlyMap<string, number>) {
  const ids = loosely([...[...names].map(([id, name]) => [name, id] as const), ...aliases]);
  return (wanted: unknown): number | undefined => {
    if (typeof wanted === "string") return ids.get(looseName(wanted));
    return typeof wanted === "number" && names.has(wanted) ? wanted : undefined;
  };
}

/** "generation:448" is 448. */
const numberIn = (wanted: unknown): unknown =>
  typeof wanted === "string" && /^generation:\d+$/.test(wanted) ? Number(wanted.split(":")[1]) : wanted;

export function targetOf(discTables: PackTables, built: Built): Target {
  const tables = tablesWith(discTables, built);
  const findMove = finder(tables.moveNames, tables.moves);
  const findAbility = finder(tables.abilityNames, tables.abilities);
  const brought = new Map(built.species.map((one) => [one.number, one]));
  // Keyed by national number and by loose name alike; the two can't collide, as one is a number
  // and the other a string.
  const own = new Map<unknown, NamedSpecies>();
  // Backwards, so that of several rows with one national number or name, the first in the table
  // stays.
  for (const one of tables.species.toReversed())
    if (one.national <= OWN_LAST) own.set(one.national, one).set(looseName(one.name), one);
  const findOwn = (wanted: unknown) => own.get(typeof wanted === "string" ? looseName(wanted) : wanted);

  // It loads every generation, which few Pokémon need.
  let names: LaterNames | undefined;
  const later = () => (names ??= laterNames(built));

  function laterNumber(field: string, wanted: unknown): number {
    const number = numberIn(wanted);
    // A number that the build brings is answered without `later()`, which loads every generation;
    // a name always needs it. With 448 brought, "generation:448" ends here.
    if (typeof number === "number" && brought.has(number)) return number;
    return later().species(number)?.number ?? unknownName(field, wanted, "a Pokémon");
  }

  return {
    tables,
    later,
    move(field, wanted) {
      const id = findMove(wanted);
      if (id) return id;
      // A number without a name in the tables gives 0 if a later generation has such a move, and
      // fails otherwise.
      if (typeof wanted === "number")
        return later().moveName(wanted) ? 0 : unknownName(field, wanted, "a move");
      const move = later().move(wanted) ?? unknownName(field, wanted, "a move");
      return move.loaded ? move.id : 0;
    },
    ability(field, wanted) {
      const id = findAbility(wanted);
      if (id) return id;
      const ability = later().ability(wanted) ?? unknownName(field, wanted, "an ability");
      return findAbility(ability.standIn) ?? 0;
    },
    species(field, wanted) {
      // A number asked for here is a national number, while the result is the game's own id.
      const id = findOwn(wanted)?.id;
      if (id) return id;
      const number = laterNumber(field, wanted);
      return brought.has(number) ? gameSpecies(number) : 0;
    },
    origin(field, wanted) {
      const found = findOwn(wanted);
      if (found) return { own: found };
      const number = laterNumber(field, wanted);
      // Unlike `species`, this doesn't settle for 0 when the settings leave a Pokémon out:
      // `oneSpecies` is asked for its description.
      const one = brought.get(number) ?? oneSpecies(tables, built, number, later());
      return { later: one?.spec ?? unknownName(field, wanted, "a Pokémon") };
    },
  };
}
