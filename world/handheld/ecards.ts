/*
 * Card dumps begin as lists of bit fields, which `dumpOf` strings together, cuts into bytes,
 * interleaves and splits into headed blocks. A field's place follows from the widths before it, so
 * changing one width moves everything behind it. `panelRecord` has no part in that: it writes
 * plain bytes at fixed offsets, with the same panel size as the trainer cards.
 */
import { block, join } from "../bytes.ts";

/** Dumps of Colosseum-e cards, and a save's notes of the battles won. */

type Field = [bits: number, value: number | string];

/**
 * A number is padded in front and a text behind, at 16 bits a letter. Neither is cut, so a value
 * too big for its field shifts the rest.
 */
const bitsOf = ([bits, value]: Field): string =>
  typeof value === "number"
    ? value.toString(2).padStart(bits, "0")
    : [...value]
        .map((letter) => bitsOf([16, letter.charCodeAt(0)]))
        .join("")
        .padEnd(bits, "0");

function dumpOf(fields: Field[]): Uint8Array {
  // The seven spare zeros keep the last, partly filled byte from being dropped by the match.
  const stream = `${fields.map(bitsOf).join("")}0000000`
    .match(/.{8}/g)!
    .map((byte) => Number.parseInt(byte, 2));
  const card = block(2112).text(0x1a, "NINTENDO").put(0x51, stream).bytes;
  // What isn't the card's mends read errors, or heads a block.
  const joined = new Uint8Array(2856).fill(0xec);
  // Neighbours end up 44 bytes apart: byte 49 of the card, word 1 and j 1, goes to 45.
  for (let word = 0; word < 44; word++)
    for (let j = 0; j < 48; j++) joined[word + 44 * j] = card[word * 48 + j]!;
  return join(...Array.from({ length: 28 }, (_, i) => join([0, 3], joined.subarray(i * 102, (i + 1) * 102))));
}

const PANEL = { rows: 3, columns: 4 };

type TrainerCard = {
  trainer: string;
  series?: number;
  title?: string;
  row?: number;
  column?: number;
  levels?: string[];
};

export function trainerCard({
  trainer,
  series = 1,
  title = "Dune Cup",
  row = 0,
  column = 0,
  levels = ["Easy", "Normal", "Hard"],
}: TrainerCard): Uint8Array {
  const names = [0, 1, 2].map((level): Field => [112, levels[level] ?? "Unused"]);
  return dumpOf([
    [4, 0],
    [13, 0x1555],
    [8, series],
    [192, title],
    [3, row + 1],
    [3, 2],
    [3, column + 1],
    ...names,
    [2, levels.length],
    [3, PANEL.rows],
    [3, PANEL.columns],
    [6567, 1],
    [80, trainer],
  ]);
}

export const stadiumCard = (name: string): Uint8Array =>
  dumpOf([
    [4, 1],
    [6, 0x2a],
    [240, name],
  ]);

/** One series' record; a save has them one after another from 0x9A24 of its body. */
export function panelRecord(
  series: number,
  won: [level: number, row: number, column: number][],
  levels = 3,
): Uint8Array {
  const { rows, columns } = PANEL;
  const levelSize = 0x76 + rows * columns * 0x10;
  const record = block(0x24 + levels * levelSize)
    .u16(0, 0x44)
    .u8(0x1a, series, levels, rows, columns);
  // Level, row and column count from 0. With 310 bytes a level, [1, 2, 3] sets byte 652.
  for (const [level, row, column] of won)
    record.u8(0x24 + level * levelSize + 0x76 + (row * columns + column) * 0x10 + 0xc, 1);
  return record.bytes;
}
