/*
 * Gives XD three spots with three visitors each, and Colosseum nothing. Each spot's rows and its
 * count go to separate places, both derived from the same list, so they cannot disagree.
 */
import { block } from "../bytes.ts";
import type { OnDisc } from "../discs/disc-part.ts";
import { speciesOf } from "./facts/facts.ts";

/** The rock, the oasis and the cave, with the National numbers that come to each. */
const SPOTS = [
  { table: 0x12fc, count: 0xa62f8, visitors: [27, 207, 328] },
  { table: 0x1320, count: 0xa6304, visitors: [187, 231, 283] },
  { table: 0x1344, count: 0xa6310, visitors: [41, 304, 194] },
];

/**
 * Twelve bytes for each visitor, with the National number turned into the game's own id.
 */
const rows = (visitors: number[]): Uint8Array =>
  visitors.reduce(
    (all, national, i) => all.u8(i * 12, 10, 21).u16(i * 12 + 2, speciesOf(national).id),
    block(visitors.length * 12),
  ).bytes;

export const onDisc: OnDisc = (game) =>
  game === "xd"
    ? {
        places: SPOTS.map(({ table, visitors }) => [table, rows(visitors)]),
        counts: SPOTS.map(({ count, visitors }) => [count, visitors.length]),
      }
    : {};
