/** The games' packed data: Okumura's LZSS with a window of 4096 bytes. */
import { marked, u32 } from "./bytes.ts";

const HEADER = 0x10;
const WINDOW = 4096;
/** Where the ring's first byte is written; references name places in the ring. */
const FIRST = 0xfee;
/** Eight references of 18 bytes take 17 coded bytes: no stream gives more than this for each of its bytes. */
const MOST_PER_BYTE = 9;

/** Unpacks a stream; bytes that are none come back as they are, and one cut short gives what it held. */
export function lzss(bytes: Uint8Array): Uint8Array {
  if (!marked(bytes, "LZSS") || bytes.length < HEADER) return bytes;
  const size = Math.min(u32(bytes, 4), (bytes.length - HEADER) * MOST_PER_BYTE);
  const out = new Uint8Array(size);
  const end = bytes.length;
  let from = HEADER;
  let at = 0;
  // The marker bit that comes down from bit 8 tells when the eight flags are used up.
  let flags = 1;
  while (at < size && from < end) {
    if (flags === 1) {
      flags = 0x100 | bytes[from++]!;
      if (from >= end) break;
    }
    const literal = flags & 1;
    flags >>= 1;
    if (literal) {
      out[at++] = bytes[from++]!;
      continue;
    }
    if (from + 1 >= end) break;
    const second = bytes[from + 1]!;
    const place = bytes[from]! | ((second & 0xf0) << 4);
    from += 2;
    // The ring holds the last 4096 bytes written, so the output itself can stand for it.
    const distance = ((FIRST + at - place - 1) & (WINDOW - 1)) + 1;
    const stop = Math.min(size, at + (second & 15) + 3);
    // What was never written reads as zero, and the output is zero there already.
    if (at < distance) at = Math.min(stop, distance);
    for (; at < stop; at++) out[at] = out[at - distance]!;
  }
  return at < size ? out.subarray(0, at) : out;
}
