/** Colosseum's species row. */
import { dataView } from "../../formats/bytes.ts";
import { EVOLUTION_SIZE, evolutionsIn } from "../../formats/disc/species-table.ts";
import type { LevelMove } from "../../generations/data-types.ts";
import { ALL_LEVEL_MOVES, LEVEL_MOVES } from "../../rules/later/game-tables.ts";

/**
 * Byte offsets into a row. Five evolutions of 6 bytes end at 0x9c + 30 = 0xba, right where the
 * level-up moves begin, so a sixth would overwrite them.
 */
export const ROW = {
  growthRate: 0x00,
  catchRate: 0x01,
  gender: 0x02,
  baseExp: 0x06,
  baseFriendship: 0x08,
  height: 0x0a,
  weight: 0x0c,
  voice: 0x0e,
  national: 0x12,
  types: 0x30,
  abilities: 0x32,
  machines: 0x34,
  stats: 0x84,
  evYield: 0x90,
  evolutions: 0x9c,
  levelUp: 0xba,
} as const;

export const INCHES_IN_METRE = 39.37;
export const POUNDS_IN_KILOGRAM = 2.20462;

const ROW_EVOLUTIONS = 5;
export const ALL_EVOLUTIONS = 25;

/**
 * A view and not a copy: what is written to it lands in the row.
 */
const evolutionPlaces = (row: Uint8Array): Uint8Array =>
  row.subarray(ROW.evolutions, ROW.evolutions + ROW_EVOLUTIONS * EVOLUTION_SIZE);

export const rowEvolutions = (row: Uint8Array): Uint8Array[] =>
  evolutionsIn(evolutionPlaces(row)).map(({ bytes }) => bytes);

/** Gives those that don't fit. */
export function putEvolutions(row: Uint8Array, evolutions: readonly Uint8Array[]): Uint8Array[] {
  // Joined into a new buffer before the places are cleared, as the entries may be views of those
  // same bytes.
  const first = Buffer.concat(evolutions.slice(0, ROW_EVOLUTIONS));
  evolutionPlaces(row).fill(0).set(first);
  // Past the 25th they are dropped.
  return evolutions.slice(ROW_EVOLUTIONS, ALL_EVOLUTIONS);
}

/** Gives those that don't fit. */
export function putLevelUp(row: Uint8Array, moves: readonly LevelMove[]): LevelMove[] {
  const fields = dataView(row);
  for (let slot = 0; slot < LEVEL_MOVES; slot++) {
    // Slots without a move become 0, which wipes the row's former ones.
    const [level, move] = moves[slot] ?? [0, 0];
    // The level sits in the top byte and the move below it: level 16 with move 33 gives
    // 0x10000021.
    fields.setUint32(ROW.levelUp + slot * 4, (level << 24) | move);
  }
  return moves.slice(LEVEL_MOVES, ALL_LEVEL_MOVES);
}
