/** The game's move row of 0x38 bytes, and how a later generation's values go into one. */
import { copy, u16 } from "../../formats/bytes.ts";
import type { GenerationFile, MoveEntry, MoveFlag } from "../../generations/data-types.ts";
import { FIRST_NEW_MOVE, nameKey } from "../../generations/numbering.ts";
import type { GameTables } from "./game-tables.ts";

/** Power and effect are 16 bits wide, the others a byte. */
export const MV = {
  priority: 0,
  pp: 1,
  type: 2,
  target: 3,
  accuracy: 4,
  chance: 5,
  power: 0x16,
  effect: 0x1a,
} as const;

export const FLAGS: Readonly<Record<MoveFlag, number>> = {
  contact: 0x06,
  protect: 0x07,
  reflectable: 0x08,
  snatch: 0x09,
  mirror: 0x0a,
  kingsRock: 0x0b,
  metronome: 0x0c,
  mimic: 0x0d,
  assist: 0x0e,
  sleepTalk: 0x0f,
  sound: 0x10,
  hm: 0x12,
};
const FLAG_NAMES = Object.keys(FLAGS) as MoveFlag[];

export const effectOf = (row: Uint8Array): number => u16(row, MV.effect);

function setWord(row: Uint8Array, at: number, value: number): void {
  row[at] = value >> 8;
  row[at + 1] = value;
}

export const setEffect = (row: Uint8Array, effect: number): void => setWord(row, MV.effect, effect);

/** The game's own moves that a generation has too. */
export function ownMoves(
  tables: GameTables,
  data: GenerationFile,
): { id: number; row: Uint8Array; move: MoveEntry }[] {
  return tables.moveRows.slice(0, FIRST_NEW_MOVE).flatMap((row, id) => {
    const move = data.moves[id];
    return move ? [{ id, row, move }] : [];
  });
}

/** The bytes that the game's rows use for each range of the data files, and for a move that never misses. */
export type RangeTable = { targets: ReadonlyMap<string, number>; neverMiss: number };

/** The smallest of the most frequent; 0 of none. */
function mostFrequent(bytes: readonly number[]): number {
  const votes = new Uint16Array(256);
  for (const byte of bytes) votes[byte]!++;
  return votes.indexOf(Math.max(...votes));
}

/** Learns the game's bytes from its own moves. A few changed between the generations, hence the vote. */
export function learnMoveTable(tables: GameTables, data: GenerationFile): RangeTable {
  const own = ownMoves(tables, data);
  const byteOf = (at: number, counts: (move: MoveEntry) => boolean) =>
    mostFrequent(own.filter(({ move }) => counts(move)).map(({ row }) => row[at]!));
  const ranges = [...new Set(own.map(({ move }) => move.range))];
  return {
    targets: new Map(ranges.map((range) => [range, byteOf(MV.target, (move) => move.range === range)])),
    neverMiss: byteOf(MV.accuracy, (move) => move.accuracy === 0),
  };
}

type Writing = { ranges: RangeTable; tables: GameTables; power?: number; chance?: number };

/** A copy of a row with a move's values and flags. A type or range that the game lacks leaves the row's own. */
export function writeMove(
  start: Uint8Array,
  move: MoveEntry,
  { ranges, tables, power = move.power, chance = move.effectChance }: Writing,
): Uint8Array {
  const row = copy(start);
  const type = tables.types.indexOf(nameKey(move.type));
  row[MV.priority] = move.priority;
  row[MV.pp] = move.pp;
  if (type >= 0) row[MV.type] = type;
  row[MV.target] = ranges.targets.get(move.range) ?? row[MV.target]!;
  row[MV.accuracy] = move.accuracy || ranges.neverMiss;
  row[MV.chance] = chance;
  for (const flag of FLAG_NAMES) row[FLAGS[flag]] = Number(move[flag]);
  setWord(row, MV.power, power);
  return row;
}

/**
 * In the later games a chance of 0 or 100 is no roll: the move's own script decides. The game always rolls, so a move
 * that plays its own effect keeps the chance of that effect's row (100 for Bind).
 */
export const chanceFor = ({ effectChance }: MoveEntry, effectRow: Uint8Array, sameEffect: boolean): number =>
  sameEffect && (effectChance === 0 || effectChance === 100) ? effectRow[MV.chance]! : effectChance;
