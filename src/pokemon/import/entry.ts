import { load } from "../../generations/data-files.ts";
import { STAT_KEYS } from "../../generations/data-types.ts";
import { speciesData } from "../../generations/later-species.ts";
import { moveNumber, numberOf } from "../../generations/numbering.ts";
import { levelOf } from "../../rules/experience.ts";
import { NATURES, stats } from "../../rules/team-sets.ts";
import type { PokemonFields } from "../../saves/pokemon/record.ts";
import { bits, listOf } from "../handheld/little-endian.ts";

/** One Pokémon of a handheld save in the common record, and what the readers of all generations share. */

export type LaterAbility = {
  /** 0 for a hidden ability. */
  slot: number;
  name: string;
  /** Its name, when it is the species' hidden one. */
  hidden: string | null;
  /** What it comes with instead, when the game's species can't have its own. */
  missing: string | null;
};

export type ImportEntry = {
  /** Null where it couldn't be read at all. */
  pokemon: PokemonFields | null;
  /** As its save numbers forms. */
  form: number;
  /** It holds an item that the game has no number for. */
  heldLost?: boolean;
  ability?: LaterAbility;
  notes?: string[];
};

export type ReadEntry = ImportEntry & { pokemon: PokemonFields };

function maxPp(id: number, ups: number): number {
  const number = moveNumber(id);
  const move = load(4).moves[number] ?? load(6).moves[number] ?? load(7).moves[number];
  return Math.floor(((move?.pp ?? 0) * (5 + ups)) / 5);
}

/** With its level and stats worked out afresh, as after a Pokémon Center. */
export function finished(pokemon: PokemonFields): PokemonFields {
  const data = speciesData(numberOf(pokemon.species));
  if (!data) return pokemon;
  const level = levelOf(data.growthRate, pokemon.exp);
  const { species, ivs, evs, rnd } = pokemon;
  const base = STAT_KEYS.map((key) => data.stats[key]);
  const six = stats(base, { species, ivs, evs, nature: rnd % NATURES.length }, level);
  const moves = pokemon.moves.map((move) => ({ ...move, pp: Math.min(move.pp, maxPp(move.id, move.ppUps)) }));
  return { ...pokemon, level, stats: six, hp: six[0]!, moves };
}

/** What a boxed Pokémon doesn't keep, and what only a GameCube game gives. */
export const unworked = () => ({ level: 0, hp: 0, stats: listOf(6, () => 0), shadowId: 0, shadowNow: false });

export const named = (nickname: number[]) => ({
  nickname,
  nicknameOrg: nickname,
  nicknameText: String.fromCharCode(...nickname).split("\0")[0]!,
});

/** The handhelds have Speed before the special stats. */
const STAT_ORDER = [0, 1, 2, 4, 5, 3];
/** The last bit is the ability on the GBA, and whether it has a nickname later. */
export const IV_WORD = { egg: 30, ability: 31, nicknamed: 31 };

export const evsAt = (bytes: Uint8Array, at: number): number[] => STAT_ORDER.map((stat) => bytes[at + stat]!);
export const ivsOf = (word: number): number[] => STAT_ORDER.map((stat) => bits(word, stat * 5, 5));
export const ribbonsOf = (word: number, first: number): boolean[] =>
  listOf(12, (ribbon) => bits(word, first + ribbon, 1) === 1);

/** The GameCube games' number of an origin game, and their region and number of a language. */
const VERSION: Record<number, number> = { 1: 8, 2: 9, 3: 10, 4: 1, 5: 2, 15: 11 };
const LANGUAGE: Record<number, [region: number, language: number]> = {
  1: [1, 1],
  2: [2, 2],
  3: [3, 4],
  4: [3, 5],
  5: [3, 3],
  7: [3, 6],
  8: [2, 8],
};

/** A 0 in it marks the Pokémon damaged, as the game's own trade does. */
export const gbaAttest = (origin: number, language: number): number[] => [
  VERSION[origin] ?? 0,
  3,
  ...(LANGUAGE[language] ?? [0, 0]),
];

/** Shown by the GameCube games as a Pokémon from a trade. */
const DS_GAME = 12;

export const laterAttest = (origin: number, language: number): number[] => [
  VERSION[origin] ?? DS_GAME,
  3,
  ...(LANGUAGE[language] ?? [2, 2]),
];
