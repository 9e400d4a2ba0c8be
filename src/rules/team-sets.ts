import { listOf, oneOf, recordOf, textOf, wholeWithin } from "./values.ts";

/**
 * A built party's Pokémon. Stats are in the game's order: HP, Attack, Defense, Sp. Atk, Sp. Def, Speed;
 * species, moves, items and balls by the game's own numbers.
 */
export type TeamSet = {
  species: number;
  /** Empty for the species' name. */
  nickname: string;
  item: number;
  /** 0 the species' first, 1 its second, 2 its hidden ability. */
  ability: number;
  nature: number;
  gender: "" | "M" | "F";
  shiny: boolean;
  moves: number[];
  evs: number[];
  ivs: number[];
  friendship: number;
  ball: number;
};

export const EV_MAX = 252;
export const EV_TOTAL = 510;
export const IV_MAX = 31;
export const NICKNAME_LENGTH = 10;
export const MOVE_LAST = 354;
export const HIDDEN_ABILITY = 2;

/** The Fairy type's moves, which any party can have in a room with that type. */
export const FAIRY_MOVES: readonly number[] = [577, 580, 586, 587, 588, 608, 611];
/** Colosseum's own Shadow Rush and two unnamed moves. */
const NO_PARTYS_MOVES: readonly number[] = [355, 356, 357];

/** Whose Pokémon, moves and items a party may have: the third generation's, or a later one's too. */
export const GENERATIONS = [3, 4, 6, 7] as const;

/** Where each generation's things lie after the game's own. */
export const LATER = [
  { generation: 4, species: [413, 519], lastMove: 470 },
  { generation: 6, species: [520, 791], lastMove: 624 },
  { generation: 7, species: [792, 887], lastMove: 745 },
] as const;

export const generationOf = (value: unknown): number => oneOf<number>(GENERATIONS, value, 3);

export const lastMove = (generation: number): number =>
  LATER.findLast((later) => later.generation <= generation)?.lastMove ?? MOVE_LAST;

export function validSpecies(id: unknown, generation = 3): id is number {
  const within = (low: number, high: number): boolean => wholeWithin(id, low, high, 0) !== 0;
  if (within(1, 251) || within(277, 411)) return true;
  return LATER.some((later) => later.generation <= generation && within(later.species[0], later.species[1]));
}

/** The letters both games can show. */
function nicknameLetter(unit: number): boolean {
  return (
    (unit >= 0x20 && unit <= 0x7e) ||
    (unit >= 0xa0 && unit <= 0x17f) ||
    (unit >= 0x3041 && unit <= 0x30fe) ||
    unit === 0x2640 ||
    unit === 0x2642
  );
}

export function cleanNickname(value: unknown): string {
  const letters = [...textOf(value).replace(/\s+/g, " ").trim()].filter((letter) =>
    nicknameLetter(letter.charCodeAt(0)),
  );
  return letters.join("").slice(0, NICKNAME_LENGTH).trim();
}

const six = (value: unknown) => Array.from({ length: 6 }, (_, index) => listOf(value)[index]);

/** The earlier stats keep their EVs; the last ones are cut to what is left. */
export function cleanEvs(evs: unknown): number[] {
  let left = EV_TOTAL;
  return six(evs).map((value) => {
    const taken = Math.min(wholeWithin(value, 0, EV_MAX, 0), left);
    left -= taken;
    return taken;
  });
}

export function cleanMoves(moves: unknown, generation: number): number[] {
  const last = lastMove(generation);
  const known = listOf(moves).filter(
    (move): move is number => wholeWithin(move, 1, last, 0) !== 0 || FAIRY_MOVES.includes(move as number),
  );
  return [...new Set(known)].filter((move) => !NO_PARTYS_MOVES.includes(move)).slice(0, 4);
}

export const defaultSet = (species: number): TeamSet => ({
  species,
  nickname: "",
  item: 0,
  ability: 0,
  nature: 0,
  gender: "",
  shiny: false,
  moves: [],
  evs: [0, 0, 0, 0, 0, 0],
  ivs: [IV_MAX, IV_MAX, IV_MAX, IV_MAX, IV_MAX, IV_MAX],
  friendship: 255,
  ball: 4,
});

/** A set as the game accepts it in a party of this generation; one saved for another species starts over. */
export function normalizeSet(input: unknown, species: number, generation = 3): TeamSet {
  const saved = recordOf(input);
  if (saved.species !== species) return defaultSet(species);
  return {
    species,
    nickname: cleanNickname(saved.nickname),
    item: wholeWithin(saved.item, 0, 0xffff, 0),
    ability: wholeWithin(saved.ability, 0, generation >= 6 ? HIDDEN_ABILITY : 1, 0),
    nature: wholeWithin(saved.nature, 0, 24, 0),
    gender: oneOf(["M", "F"], saved.gender, ""),
    shiny: saved.shiny === true,
    moves: cleanMoves(saved.moves, generation),
    evs: cleanEvs(saved.evs),
    ivs: six(saved.ivs).map((value) => wholeWithin(value, 0, IV_MAX, IV_MAX)),
    friendship: wholeWithin(saved.friendship, 0, 255, 255),
    ball: wholeWithin(saved.ball, 1, 12, 4),
  };
}
