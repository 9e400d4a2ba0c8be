import { listOf } from "../handheld/little-endian.ts";

/** Everything that the Bonus Disc's Jirachi is made from, in the GBA games' own numbers and letters. */
export type JirachiGift = {
  species: number;
  level: number;
  /** All 0: the species' own for its level. */
  moves: number[];
  nickname: number[];
  otName: number[];
  otId: number;
  otGender: number;
  /** HP, Attack, Defense, Speed, Sp. Atk, Sp. Def. */
  baseStats: number[];
  friendship: number;
  ability: number;
  experience(level: number): number;
  levelUp: { level: number; move: number }[];
  pp(move: number): number;
  /** For each nature, what it does to the stats after HP: 1, -1 or 0. */
  natures: number[][];
  /** A Ganlon Berry and a Salac Berry. */
  items: [number, number];
  ball: number;
  metLocation: number;
  metGame: number;
  language: number;
};

const [WISH, CONFUSION, REST] = [273, 93, 156];
const PP: Record<number, number> = { [WISH]: 10, [CONFUSION]: 25, [REST]: 10 };

/** The North American disc's gift, for players without the disc. */
export const builtIn = (): JirachiGift => ({
  species: 409,
  level: 5,
  moves: [0, 0, 0, 0],
  // JIRACHI, of WISHMKR
  nickname: [0xc4, 0xc3, 0xcc, 0xbb, 0xbd, 0xc2, 0xc3, 0xff, 0xff, 0xff],
  otName: [0xd1, 0xc3, 0xcd, 0xc2, 0xc7, 0xc5, 0xcc],
  otId: 20043,
  otGender: 0,
  baseStats: listOf(6, () => 100),
  friendship: 100,
  ability: 32,
  experience: (level) => Math.floor((5 * level ** 3) / 4),
  levelUp: [
    { level: 1, move: WISH },
    { level: 1, move: CONFUSION },
    { level: 5, move: REST },
  ],
  pp: (move) => PP[move] ?? 0,
  natures: listOf(25, (nature) =>
    listOf(5, (stat) => Number(stat === Math.floor(nature / 5)) - Number(stat === nature % 5)),
  ),
  items: [169, 170],
  ball: 4,
  metLocation: 255,
  metGame: 2,
  language: 2,
});
