import { marked, u8 } from "../../formats/bytes.ts";
import { listOf } from "../handheld/little-endian.ts";

/** A Colosseum-e card, from the dump of its long strip of dots. */

export type TrainerCard = {
  kind: "trainer";
  series: number;
  title: string;
  /** On its series' panel, from 0. */
  row: number;
  column: number;
  /** The same place counted from 1, row by row. */
  number: number;
  levelNames: string[];
  /** Its first. */
  trainer: string;
};
export type StadiumCard = { kind: "stadium"; name: string };

export const DUMP_SIZE = 2912;
const BLOCK = { size: 104, header: 2 };
/** The codewords are interleaved; what follows each one's data mends read errors. */
const CODEWORDS = { count: 44, data: 48 };
const MAKER_AT = 0x1a;
const STREAM_AT = 0x51;
const KIND = { trainer: 0, stadium: 1 };
const E_MARK = 0x337c;

function cardBytes(raw: Uint8Array): Uint8Array | null {
  if (raw.length !== DUMP_SIZE) return null;
  const joined = raw.filter((_, at) => at % BLOCK.size >= BLOCK.header);
  const { count, data } = CODEWORDS;
  const card = Uint8Array.from({ length: count * data }, (_, at) =>
    u8(joined, Math.floor(at / data) + count * (at % data)),
  );
  return marked(card, "NINTENDO", MAKER_AT) ? card : null;
}

function bitStream(card: Uint8Array) {
  let at = STREAM_AT * 8;
  function take(count: number): number {
    let value = 0;
    for (const end = at + count; at < end; at++)
      value = (value << 1) | ((u8(card, at >> 3) >> (7 - (at & 7))) & 1);
    return value;
  }
  function text(letters: number): string {
    const units = listOf(letters, () => take(16));
    return units
      .slice(0, [...units, 0].indexOf(0))
      .filter((unit) => unit >= 0x20 && unit < 0xffff)
      .map((unit) => (unit === E_MARK ? "e+" : String.fromCharCode(unit)))
      .join("")
      .trim();
  }
  function skip(count: number): void {
    at += count;
  }
  return { take, text, skip };
}

/** Null for a dump that isn't such a card. */
export function readCard(raw: Uint8Array): TrainerCard | StadiumCard | null {
  const card = cardBytes(raw);
  if (!card) return null;
  const { take, text, skip } = bitStream(card);
  const kind = take(4);
  if (kind === KIND.stadium) {
    skip(6);
    return { kind: "stadium", name: text(15) };
  }
  if (kind !== KIND.trainer) return null;
  skip(13);
  const series = take(8);
  const title = text(12);
  const row = take(3) - 1;
  skip(3); // the row's type
  const column = take(3) - 1;
  const levelNames = listOf(3, () => text(7)).slice(0, take(2));
  skip(3); // the panel's rows
  const columns = take(3);
  skip(6567); // the battles' rules and words
  return {
    kind: "trainer",
    series,
    title,
    row,
    column,
    number: row * columns + column + 1,
    levelNames,
    trainer: text(5),
  };
}
