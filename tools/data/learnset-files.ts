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

/** The second letter of a source such as "4M"; Virtual Console and Dream World moves are left out. */
const LISTS: Table<(typeof MOVE_LISTS)[number]> = { M: "tm", T: "tutor", R: "tutor", E: "egg", S: "event" };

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

/** Showdown's sources of a species' moves in one generation, as [move id, source] pairs. */
async function sourcesOf(entry: SpeciesEntry, generation: number): Promise<[string, string][]> {
  const sourcesByName = async (name: string) => {
    const { learnset } = await Dex.learnsets.get(Dex.species.get(name).id);
    return Object.entries(learnset ?? {}).flatMap(([move, sources]) =>
      sources.map((source): [string, string] => [move, source]),
    );
  };
  const own = await sourcesByName(entry.name);
  const { gameName, formOf = 0 } = entry;
  const base =
    gameName && (!own.length || FORMS_ADDING_TO.includes(formOf)) ? await sourcesByName(gameName) : [];
  // The Alola forms are in the sixth generation's files, though they came with the seventh.
  const era = entry.name.endsWith("-Alola") ? 7 : generation;
  return [...own, ...base].filter(([, source]) => source.startsWith(String(era)));
}

function learnsetFrom(sources: readonly [move: number, source: string][]): Learnset {
  const levels = new Map<number, number>();
  for (const [move, source] of sources.filter(([, source]) => source[1] === "L")) {
    levels.set(move, Math.min(Math.max(1, Number(source.slice(2))), levels.get(move) ?? Infinity));
  }
  const levelUp = [...levels]
    .map(([move, level]): LevelMove => [level, move])
    .sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  const lists = MOVE_LISTS.map((list) => {
    const moves = sources.filter(([, source]) => LISTS[source[1]!] === list).map(([move]) => move);
    return [list, [...new Set(moves)].sort((a, b) => a - b)] as const;
  });
  return Object.fromEntries([["levelUp", levelUp] as const, ...lists].filter(([, list]) => list.length));
}

export async function makeLearnsets(generation: LearnsetGeneration): Promise<Table<Learnset>> {
  const { species, numbers, moves } = contentsOf(generation);
  const known = new Set(moves);
  const learnsets: Record<number, Learnset> = {};
  for (const number of numbers) {
    const sources = await sourcesOf(species[number]!, generation);
    const numbered = sources.map(([id, source]): [number, string] => [Dex.moves.get(id).num, source]);
    learnsets[number] = learnsetFrom(numbered.filter(([move]) => known.has(move)));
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
