/** The games' packed data: Okumura's LZSS with a window of 4096 bytes. */
import { dataView, marked, u32 } from "../bytes.ts";

const HEADER = 0x10;
const WINDOW = 4096;
/** Where the ring's first byte is written; references name places in the ring. */
const FIRST = 0xfee;
/** Eight references of 18 bytes take 17 coded bytes: no stream gives more than this for each of its bytes. */
const MOST_PER_BYTE = 9;

/** What eight items may read and write at most, with room for the fast road's copies of fixed length. */
const GROUP_READS = 32;
const GROUP_WRITES = 8 * 18 + 20;

/**
 * A reference nearer than a word of four bytes repeats what it writes. Its first word is made from the bytes there
 * are (`KEEP` them, `REPEAT` them); after that a multiple of its distance, `STEPS`, reads the same bytes.
 */
const NEAREST = Uint8Array.from({ length: WINDOW + 1 }, (_, distance) => Math.min(distance, 4));
const KEEP = Int32Array.of(0, 0xff, 0xffff, 0xffffff, -1);
const REPEAT = Int32Array.of(0, 0x01010101, 0x00010001, 0x01000001, 1);
const STEPS = Uint16Array.from({ length: WINDOW + 1 }, (_, distance) => [0, 4, 4, 6][distance] ?? distance);

// The ring holds the last 4096 bytes written, so the output itself can stand for it.
const distanceTo = (place: number, at: number) => ((FIRST + at - place - 1) & (WINDOW - 1)) + 1;

/**
 * Whole groups of eight items, away from either end. Every item copies whole words and then moves on by its own
 * length: the next item overwrites the rest. That spares the processor most of the branches it can't foresee.
 */
function unpackGroups(bytes: Uint8Array, out: Uint8Array): { from: number; at: number } {
  const source = dataView(bytes);
  const target = new DataView(out.buffer);
  const lastFrom = bytes.length - GROUP_READS;
  const lastAt = out.length - GROUP_WRITES;
  let from = HEADER;
  let at = 0;
  while (from < lastFrom && at < lastAt) {
    // Bit 8 comes down as a marker: only it is left when the eight flags are used up.
    let flags = 0x100 | bytes[from++]!;
    while (flags > 1) {
      target.setInt32(at, source.getInt32(from, true), true);
      target.setInt32(at + 4, source.getInt32(from + 4, true), true);
      const ones = 31 - Math.clz32(~flags & (flags + 1));
      const literals = Math.min(ones, 31 - Math.clz32(flags));
      at += literals;
      from += literals;
      flags >>= literals;
      if (flags === 1) break;

      const second = bytes[from + 1]!;
      const distance = distanceTo(bytes[from]! | ((second & 0xf0) << 4), at);
      const stop = at + (second & 15) + 3;
      const start = at - distance;
      from += 2;
      flags >>= 1;
      if (start < 0) {
        for (; at < stop; at++) out[at] = at < distance ? 0 : out[at - distance]!;
        continue;
      }
      const near = NEAREST[distance]!;
      target.setInt32(at, Math.imul(target.getInt32(start, true) & KEEP[near]!, REPEAT[near]!), true);
      const next = at + 4 - STEPS[distance]!;
      target.setInt32(at + 4, target.getInt32(next, true), true);
      if (stop > at + 8) {
        target.setInt32(at + 8, target.getInt32(next + 4, true), true);
        target.setInt32(at + 12, target.getInt32(next + 8, true), true);
        target.setInt32(at + 16, target.getInt32(next + 12, true), true);
      }
      at = stop;
    }
  }
  return { from, at };
}

/** Unpacks a stream; bytes that are none come back as they are, and one cut short gives what it held. */
export function lzss(bytes: Uint8Array): Uint8Array {
  if (!marked(bytes, "LZSS")) return bytes;
  const end = bytes.length;
  const size = end > HEADER ? Math.min(u32(bytes, 4), (end - HEADER) * MOST_PER_BYTE) : 0;
  const out = new Uint8Array(size);
  let { from, at } = unpackGroups(bytes, out);
  let flags = 1;
  while (at < size && from < end) {
    if (flags === 1) {
      flags = 0x100 | bytes[from++]!;
      if (from >= end) break;
    }
    const isLiteral = flags & 1;
    flags >>= 1;
    if (isLiteral) {
      out[at++] = bytes[from++]!;
      continue;
    }
    if (from + 1 >= end) break;
    const second = bytes[from + 1]!;
    const distance = distanceTo(bytes[from]! | ((second & 0xf0) << 4), at);
    const stop = Math.min(size, at + (second & 15) + 3);
    from += 2;
    // Places never written read as zero.
    for (; at < stop; at++) out[at] = at < distance ? 0 : out[at - distance]!;
  }
  return at < size ? out.subarray(0, at) : out;
}
