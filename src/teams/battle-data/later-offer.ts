/** What a party of a later generation is offered in place of the disc's. */
import { u8 } from "../../formats/bytes.ts";
import { load, loadItems, loadLearnsets } from "../../generations/data-files.ts";
import type { Generation, MoveEntry } from "../../generations/data-types.ts";
import { broughtNumbers, parentsIn } from "../../generations/lookups.ts";
import { abilityNumber, COLOSSEUM_RULES, colosseumMove, gameSpecies } from "../../generations/numbering.ts";
import type { Steps } from "../../main/tasks/give-way.ts";
import { type Gathered, gathering } from "../../packs/generation-pokemon.ts";
import { formOf, wholeName } from "../../packs/pokedex-entries.ts";
import { ROW } from "../../packs/rows/row-layout.ts";
import { targetOf } from "../../packs/rows/target.ts";
import type { PackTables } from "../../packs/tables.ts";
import { LATER_GENERATIONS, pokemonGenerations } from "../../rules/generations.ts";
import { type Built, building } from "../../rules/later/build.ts";
import { ownRows, rowAbilities, type TableSpecies } from "../../rules/later/game-tables.ts";
import { HIDDEN_ABILITY } from "../../rules/team-sets.ts";
import { abilitiesOf } from "./disc-offer.ts";
import { EARLIER_FORM, fromGeneration, generationMoves, learnsetOf } from "./learning.ts";
import {
  type Ability,
  type BattleMove,
  byName,
  type Described,
  type HeldItem,
  type LaterNames,
  type LaterOffer,
  type LaterSpeciesFacts,
  type Learned,
  type Offer,
} from "./offers.ts";

/** Ruby's Cacophony is in no later game, so Air Lock has its number there. */
const CACOPHONY = 76;
const AIR_LOCK = 77;
const LATEST = 7;

/**
 * Builds are held weakly by their tables: when the tables are let go, their builds go too.
 */
const generationBuilt = new WeakMap<PackTables, Map<string, Built>>();

/** A generation's rules with all the Pokémon up to it. From the sixth on the rules bring the Fairy type themselves. */
export function* buildingFor(tables: PackTables, generation: number, fairyType = false): Steps<Built> {
  const kept = generationBuilt.get(tables) ?? new Map<string, Built>();
  generationBuilt.set(tables, kept);
  // The flag counts only below the sixth generation. Generation 4 with Fairy has the key "4 true",
  // while 6 has "6 false" either way and so shares one build.
  const key = `${generation} ${fairyType && generation < 6}`;
  const settings = { battleRules: generation, generationPokemon: pokemonGenerations(generation), fairyType };
  // Building runs in steps and is stored only at its end. A second run with the same key that
  // starts before then builds again, and the last to finish is kept.
  const built = kept.get(key) ?? (yield* building(tables, settings));
  kept.set(key, built);
  return built;
}

export function battleMove(id: number, entry: MoveEntry): BattleMove {
  const { name, type, power, accuracy, pp, priority, category, contact, description } = entry;
  return { id, name, type, power, accuracy, pp, priority, category, contact, doc: description ?? "" };
}

/**
 * Merges a generation's moves with the disc's. A move the disc lacks is offered only if the build
 * brought it, since otherwise the game would have no such move.
 */
function laterMoves(disc: Offer, data: Generation, built: Built): BattleMove[] {
  const own = new Map(disc.moves.map((move) => [move.id, move]));
  const brought = new Set(built.moves.map(({ id }) => id));
  return Object.entries(data.moves).flatMap(([number, entry]) => {
    const move = battleMove(colosseumMove(Number(number)), entry);
    const was = own.get(move.id);
    if (!was) return brought.has(move.id) ? [move] : [];
    // The later numbers win, but the disc's name stays. A power of 1 only says that it is worked
    // out in use, so the disc's own power is kept there, and its description fills in for an empty
    // one.
    return [
      { ...move, name: was.name, power: move.power === 1 ? was.power : move.power, doc: move.doc || was.doc },
    ];
  });
}

/**
 * Follows `inherits` back until a file names no other, so the oldest items come first. An item is
 * marked with the generation of the file it stands in, unless its entry has a `generation` of its
 * own, which is spread later and wins.
 */
function itemsOf(generation: number): HeldItem[] {
  const { inherits, items } = loadItems(generation);
  const own = items.map((item) => ({ generation, ...item, berry: item.berry === true }));
  return inherits ? [...itemsOf(inherits), ...own] : own;
}

/** Every Pokémon, move and item that any settings bring, named without a disc. */
export const laterNames = (): LaterNames => ({
  species: LATER_GENERATIONS.flatMap((generation) =>
    broughtNumbers(load(generation)).map((national) => {
      const numbered = { generation, national };
      return {
        id: gameSpecies(national),
        name: formOf(numbered).formName ?? wholeName({ ...numbered, name: "" }),
      };
    }),
  ),
  moves: Object.entries(load(LATEST).moves).map(([number, { name }]) => ({
    id: colosseumMove(Number(number)),
    name,
  })),
  items: itemsOf(LATEST).map(({ id, name }) => ({ id, name })),
});

/**
 * Where both have an id, the disc's item stays and the later one is left out. Sorting works on the
 * new array, so the disc's list keeps its order.
 */
function laterItems(items: readonly HeldItem[], generation: number): HeldItem[] {
  const own = new Set(items.map(({ id }) => id));
  return [...items, ...itemsOf(generation).filter(({ id }) => !own.has(id))].sort(byName);
}

/** Names an ability by the game's number: as the disc does where it can, and describes it as the generation does. */
export function abilityBook(disc: Offer, data: Generation | null): (id: number) => Described {
  // The disc has no list of abilities here, so one is gathered from its species. The many repeats
  // fall together by id.
  const all = Object.values(disc.species).flatMap((species) => species?.abilities ?? []);
  const own = new Map(all.map((ability) => [ability.id, ability]));
  return (id) => {
    // Id 77 is looked up as 76 in the later data, and 76 is not looked up at all, so that it can't
    // take Air Lock's text. Other ids go through `abilityNumber`.
    const later =
      id === CACOPHONY ? undefined : data?.abilities[id === AIR_LOCK ? CACOPHONY : abilityNumber(id)];
    // An ability that neither side knows gets an empty name. `abilitiesUnder` reads that as having
    // no hidden ability to add.
    const name = own.get(id)?.name ?? later?.name ?? "";
    return { id, name, doc: later?.description || own.get(id)?.doc || "" };
  };
}

/** A species' abilities as a build has them, its hidden one last. */
export function abilitiesUnder(
  built: Built,
  { id, row }: Pick<TableSpecies, "id" | "row">,
  describe: (id: number) => Described,
): Ability[] {
  // A pair that the rules change replaces the one in the species' row as a whole.
  const pair = built.rules?.species.find((changed) => changed.id === id)?.abilities ?? rowAbilities(row);
  const abilities = abilitiesOf(pair, describe);
  // A species without a hidden ability is looked up as 0, and is left without one when no name is
  // found for that.
  const hidden = describe(built.speciesChanges.find((changed) => changed.id === id)?.hidden ?? 0);
  // A hidden ability that is already one of the ordinary pair is not listed twice.
  if (!hidden.name || pair.includes(hidden.id)) return abilities;
  return [...abilities, { slot: HIDDEN_ABILITY, ...hidden, hidden: true }];
}

type Sources = { disc: Offer; tables: PackTables; before?: LaterOffer };

/** `before` is the offer of the generation before; the fourth builds on the disc's. */
export function* laterGeneration(generation: number, { disc, tables, before }: Sources): Steps<LaterOffer> {
  // The bare yields here and below split the work into steps, so that whoever runs it can pause
  // between them.
  const data = load(generation);
  yield;
  const learnsets = loadLearnsets(generation);
  yield;
  const built = yield* buildingFor(tables, generation);
  yield;
  const moves = laterMoves(disc, data, built);
  const offered = new Set(moves.map(({ id }) => id));
  const describe = abilityBook(disc, data);
  const parents = parentsIn(data);

  // This generation's ways come first because `learnsetOf` keeps the first it finds for a move.
  // The offer before already holds what it carried over itself, and a way that ends in ")" keeps
  // its label: "TM (Gen 3)" stays so through each later generation. "Earlier form" entries are
  // taken out, as `learnsetOf` walks the earlier forms again and finds their moves there.
  function ownMoves(number: number): Learned[] {
    const earlier = (before ?? disc).species[gameSpecies(number)]?.learnset ?? [];
    const brought = earlier.filter(([, how]) => how !== EARLIER_FORM);
    return [
      ...generationMoves(learnsets[number]),
      ...fromGeneration(brought, before?.generation ?? COLOSSEUM_RULES),
    ].filter(([move]) => offered.has(move));
  }

  // The hidden ability is given twice: in the list, marked as hidden, and on its own without that
  // mark. Both keys are absent-safe, as `hidden` is left out when there is none.
  function factsOf(species: TableSpecies): LaterSpeciesFacts {
    const { national, row } = species;
    const abilities = abilitiesUnder(built, species, describe);
    const hidden = abilities.find((ability) => ability.hidden);
    return {
      name: data.species[national]?.name ?? "",
      national,
      gender: u8(row, ROW.gender),
      abilities,
      ...(hidden && { hidden: { slot: hidden.slot, ...describe(hidden.id) } }),
      learnset: learnsetOf(national, parents, ownMoves),
    };
  }

  const gathered: Gathered = { pokemon: [], problems: [] };
  const gather = gathering(gathered, targetOf(tables, built), {});
  // `gather` adds to `gathered.pokemon`, so this loop must end before the next one reads it.
  for (const later of built.species) {
    gather(later);
    yield;
  }
  const species: Record<number, LaterSpeciesFacts> = {};
  // Facts are stored by row id. Should a gathered Pokémon have the id of one of the tables' own
  // rows, it would replace it.
  for (const row of [...ownRows(tables), ...gathered.pokemon]) {
    species[row.id] = factsOf(row);
    yield;
  }
  return { generation, moves, items: laterItems(disc.items, generation), species };
}
