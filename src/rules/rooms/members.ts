/** A party as the checks of a room look at it. It may come from a stranger, so nothing is taken for granted. */
import { EV_TOTAL, IV_MAX } from "../team-sets.ts";
import { listOf } from "../values.ts";
import { WIRE_NUMBERS } from "../wire-member.ts";
import { within } from "./ranges.ts";

type Namer = (id: number) => string | null | undefined;

/** The caller's names for the game's numbers. */
export type Names = { species?: Namer; item?: Namer; move?: Namer };
export type Naming = Record<keyof Names, (id: number) => string>;

export const naming = (names?: Names | null): Naming => ({
  species: (id) => names?.species?.(id) || `Pokémon #${id}`,
  item: (id) => names?.item?.(id) || `item #${id}`,
  move: (id) => names?.move?.(id) || `move #${id}`,
});

/** A wire member by its fields. What is no number is NaN, which fails every test of a range. */
export type WireFields = {
  ball: number;
  abilitySlot: number;
  item: number;
  friendship: number;
  /** Without the empty slots. */
  moves: number[];
  ppUps: number[];
  ivs: number[];
  evs: number[];
  nickname: unknown;
};

const AT = { ball: 3, abilitySlot: 4, item: 5, friendship: 6, moves: [7, 9, 11, 13], ivs: 15, evs: 21 };

export function readWire(wire: readonly unknown[]): WireFields {
  const number = (at: number): number => {
    const value = wire[at];
    return typeof value === "number" ? value : Number.NaN;
  };
  const six = (first: number) => Array.from({ length: 6 }, (_, stat) => number(first + stat));
  return {
    ball: number(AT.ball),
    abilitySlot: number(AT.abilitySlot),
    item: wire[AT.item] ? number(AT.item) : 0,
    friendship: number(AT.friendship),
    moves: AT.moves.filter((at) => wire[at]).map(number),
    ppUps: AT.moves.map((at) => number(at + 1)),
    ivs: six(AT.ivs),
    evs: six(AT.evs),
    nickname: wire[WIRE_NUMBERS],
  };
}

/** The slots that hold a Pokémon, each with what was given as its wire member. */
export const filledSlots = (party: unknown, members: unknown): { species: number; wire: unknown }[] =>
  listOf(party).flatMap((species, slot) =>
    typeof species === "number" && species ? [{ species, wire: listOf(members)[slot] }] : [],
  );

export type Member = {
  species: number;
  item: number;
  moves: number[];
  /** Absent for a species alone, which battles with the moves it learns by level. */
  wire?: WireFields;
};

export function member(species: number, given: unknown): Member {
  if (!Array.isArray(given) || given[0] !== species) return { species, item: 0, moves: [] };
  const wire = readWire(given);
  return {
    species,
    item: wire.item,
    moves: wire.moves.filter((move) => Number.isInteger(move) && move > 0),
    wire,
  };
}

export const validBall = within([1, 12]);

/** EVs, IVs, PP Ups and friendship that no Pokémon can have. */
export function* trainingProblems(
  name: string,
  { evs, ivs, ppUps, friendship }: WireFields,
  mostEvs: number,
): Generator<string> {
  if (!evs.every(within([0, mostEvs])) || evs.reduce((sum, ev) => sum + ev) > EV_TOTAL) {
    yield `${name} has more EVs than a Pokémon can have (${mostEvs} in a stat, ${EV_TOTAL} in all).`;
  }
  if (!ivs.every(within([0, IV_MAX]))) yield `${name} has an IV above 31.`;
  if (!ppUps.every(within([0, 3]))) yield `${name} has more than 3 PP Ups on a move.`;
  if (!within([0, 255])(friendship)) yield `${name}'s friendship is more than 255.`;
}
