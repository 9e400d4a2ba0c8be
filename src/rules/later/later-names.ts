/** Every later move, ability, Pokémon and evolution item that a pack may name, whether the settings bring it or not. */
import { load, loadFairy } from "../../generations/data-files.ts";
import type { NumberRange, Table } from "../../generations/data-types.ts";
import { broughtNumbers } from "../../generations/lookups.ts";
import { colosseumAbility, colosseumMove, looseName, nameKey } from "../../generations/numbering.ts";
import { LATER_GENERATIONS } from "../generations.ts";
import { type Built, byNameKey, type LaterSpecies, laterSpecies } from "./build.ts";
import type { GameTables } from "./game-tables.ts";
import { usableAmong } from "./species-spec.ts";

/** `loaded` when the build has it. */
type NamedMove = { id: number; name: string; loaded: boolean };
type NamedAbility = NamedMove & { standIn: string | null };
type NamedSpecies = { number: number; generation: number; name: string };

/** Finds by a name, however it is spaced, or by the series' own number. */
type Finder<Entry> = (wanted: unknown) => Entry | null;

export type LaterNames = {
  move: Finder<NamedMove>;
  ability: Finder<NamedAbility>;
  species: Finder<NamedSpecies>;
  /** By the game's number. */
  moveName: (id: number) => string | null;
  abilityName: (id: number) => string | null;
  /** The level that stands in for an evolution item that the game lacks. */
  itemLevel: (name: string) => number | null;
  laterItems: boolean;
};

type Numbered<Entry> = readonly [number: number, entry: Entry];

/** Of two entries with one number or name, the later counts. */
function finder<Entry extends { name: string }>(entries: readonly Numbered<Entry>[]): Finder<Entry> {
  const byNumber = new Map<unknown, Entry>(entries);
  const byName = new Map(entries.map(([, entry]) => [looseName(entry.name), entry]));
  return (wanted) =>
    (typeof wanted === "string" ? byName.get(looseName(wanted)) : byNumber.get(wanted)) ?? null;
}

const nameById = (entries: readonly Numbered<NamedMove>[]) => (id: number) =>
  entries.findLast(([, entry]) => entry.id === id)?.[1].name ?? null;

const namesIn = (
  table: Table<{ name: string }>,
  [first, last]: NumberRange = [0, Infinity],
): Numbered<string>[] =>
  Object.entries(table)
    .map(([number, { name }]): Numbered<string> => [Number(number), name])
    .filter(([number]) => number >= first && number <= last);

export function laterNames(built?: Built | null): LaterNames {
  const generations = LATER_GENERATIONS.map(load);
  const loadedMoves = new Set(built?.moves.map(({ id }) => id));
  const loadedAbilities = new Set(built?.abilities.map(([, id]) => id));

  const moves = [
    ...generations.flatMap((data) => namesIn(data.moves, data.newMoves)),
    ...namesIn(loadFairy().newMoves),
  ].map(([number, name]): Numbered<NamedMove> => {
    const id = colosseumMove(number);
    return [number, { id, name, loaded: loadedMoves.has(id) }];
  });
  const abilities = generations.flatMap((data) =>
    namesIn(data.abilities, data.newAbilities).map(([number, name]): Numbered<NamedAbility> => {
      const id = colosseumAbility(number);
      return [
        number,
        { id, name, loaded: loadedAbilities.has(id), standIn: data.colosseum.abilities[name] ?? null },
      ];
    }),
  );
  const species = generations.flatMap((data) =>
    broughtNumbers(data).map(
      (number): Numbered<NamedSpecies> => [
        number,
        { number, generation: data.generation, name: data.species[number]!.name },
      ],
    ),
  );
  const itemLevels = new Map(
    generations
      .flatMap((data) => Object.entries(data.colosseum.evolutionItems))
      .map(([name, level]) => [nameKey(name), level]),
  );

  return {
    move: finder(moves),
    ability: finder(abilities),
    // A species keeps its name against a form's.
    species: finder(species.toReversed()),
    moveName: nameById(moves),
    abilityName: nameById(abilities),
    itemLevel: (name) => itemLevels.get(nameKey(name)) ?? null,
    laterItems: built?.laterItems ?? false,
  };
}

/** One later Pokémon under a build's moves and abilities, for a pack that starts from one the settings don't bring. */
export function oneSpecies(
  tables: GameTables,
  built: Built | null | undefined,
  number: number,
  later: LaterNames = laterNames(built),
): LaterSpecies | null {
  const named = later.species(number);
  if (!named) return null;
  const played = byNameKey(built?.abilities ?? []);
  const context = {
    tables,
    usable: usableAmong(built?.moves ?? []),
    playsAbility: (name: string) => played.has(nameKey(name)),
  };
  return laterSpecies(load(named.generation), named.number, context, Boolean(built?.typeNames));
}
