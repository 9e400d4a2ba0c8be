/** What each species learns in each generation, from Pokémon Showdown's data. */
import { Dex } from "@pkmn/dex";
import { load, loadFairy } from "../../src/generations/data-files.ts";
import {
  type Learnset,
  type LevelMove,
  MOVE_LISTS,
  type SpeciesEntry,
  type Table,
} from "../../src/generations/data-types.ts";
import { FIRST_NEW_MOVE, OWN_LAST } from "../../src/generations/numbering.ts";

export type LearnsetGeneration = 3 | 4 | 6 | 7;
export const LEARNSET_GENERATIONS = [3, 4, 6, 7] as const;

/** The second letter of a source such as "4M" ("D" is the Dream World); Virtual Console moves are left out. */
const LISTS: Table<(typeof MOVE_LISTS)[number]> = {
  M: "tm",
  T: "tutor",
  R: "tutor",
  E: "egg",
  S: "event",
  D: "event",
};

/** Nothing of the two generations before could be brought along. */
const FIRST_ERA = 3;
const SMEARGLE = 235;
/** Rotom, Zygarde and Necrozma: Showdown lists only what their forms learn beyond the base. */
const FORMS_ADDING_TO = [479, 718, 800];

/** The third generation has no file of its own: it is the start of the fourth's. */
export function contentsOf(generation: LearnsetGeneration) {
  const { species, moves } = load(Math.max(generation, 4));
  const upTo = (last: number) => (number: number) => generation > 3 || number <= last;
  return {
    species,
    numbers: Object.keys(species).map(Number).filter(upTo(OWN_LAST)),
    moves: Object.keys(moves)
      .map(Number)
      .filter(upTo(FIRST_NEW_MOVE - 1)),
  };
}

type Source = [move: number, source: string];

/** Showdown's sources of a species' moves in every generation, as a move's number and the source. */
async function sourcesOf({ name, gameName, formOf = 0 }: SpeciesEntry): Promise<Source[]> {
  const sourcesByName = async (wanted: string) => {
    const { learnset } = await Dex.learnsets.get(Dex.species.get(wanted).id);
    return Object.entries(learnset ?? {}).flatMap(([id, sources]) =>
      sources.map((source): Source => [Dex.moves.get(id).num, source]),
    );
  };
  const own = await sourcesByName(name);
  const withBase = gameName && (!own.length || FORMS_ADDING_TO.includes(formOf));
  return withBase ? [...own, ...(await sourcesByName(gameName))] : own;
}

/** `earlier` are the sources in the generations since the file before. */
function learnsetFrom(sources: readonly Source[], earlier: readonly Source[]): Learnset {
  const levels = new Map<number, number>();
  for (const [move, source] of sources.filter(([, source]) => source[1] === "L")) {
    levels.set(move, Math.min(Math.max(1, Number(source.slice(2))), levels.get(move) ?? Infinity));
  }
  const levelUp = [...levels]
    .map(([move, level]): LevelMove => [level, move])
    .sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  const lists = MOVE_LISTS.map((list) => {
    const taught = list === "earlier" ? earlier : sources.filter(([, source]) => LISTS[source[1]!] === list);
    return [list, [...new Set(taught.map(([move]) => move))].sort((a, b) => a - b)] as const;
  });
  return Object.fromEntries([["levelUp", levelUp] as const, ...lists].filter(([, list]) => list.length));
}

export async function makeLearnsets(generation: LearnsetGeneration): Promise<Table<Learnset>> {
  const { species, numbers, moves } = contentsOf(generation);
  const known = new Set(moves);
  const fileBefore = LEARNSET_GENERATIONS.findLast((one) => one < generation);
  const numbersBefore = new Set(fileBefore && contentsOf(fileBefore).numbers);
  const learnsets: Record<number, Learnset> = {};
  for (const number of numbers) {
    const entry = species[number]!;
    const all = (await sourcesOf(entry)).filter(([move]) => known.has(move));
    // The Alola forms are in the sixth generation's files, though they came with the seventh.
    const era = entry.name.endsWith("-Alola") ? 7 : generation;
    const own = all.filter(([, source]) => source.startsWith(String(era)));
    const taught = new Set(own.map(([move]) => move));
    const told = numbersBefore.has(number) ? fileBefore! : FIRST_ERA - 1;
    const earlier = all.filter(
      ([move, source]) =>
        !taught.has(move) &&
        Number(source[0]) > told &&
        Number(source[0]) < generation &&
        (source[1] === "L" || LISTS[source[1]!]),
    );
    learnsets[number] = learnsetFrom(own, earlier);
  }
  const unsketchable = Dex.forGen(generation)
    .moves.all()
    .filter(({ flags }) => flags.nosketch)
    .map(({ num }) => num);
  learnsets[SMEARGLE] = {
    ...learnsets[SMEARGLE],
    sketch: moves.filter((move) => !unsketchable.includes(move)),
  };
  return learnsets;
}

/** The Fairy moves that generation 6 teaches the Pokémon of the first four generations. */
export function fairyLearnsets(sixth: Table<Learnset>) {
  const fairy = (move: number) => move in loadFairy().newMoves;
  const levelUp: Record<number, LevelMove[]> = {};
  const learnsets: Record<number, Record<string, number[]>> = {};
  for (const number of contentsOf(4).numbers) {
    const learnset = sixth[number] ?? {};
    const byLevel = learnset.levelUp?.filter(([, move]) => fairy(move));
    if (byLevel?.length) levelUp[number] = byLevel;
    for (const list of MOVE_LISTS.filter((name) => name !== "sketch")) {
      const moves = learnset[list]?.filter(fairy);
      if (moves?.length) learnsets[number] = { ...learnsets[number], [list]: moves };
    }
  }
  return { levelUp, learnsets };
}
