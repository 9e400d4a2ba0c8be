import { u8 } from "../../formats/bytes.ts";

/** The handheld consoles' byte order. A read past the end fails. */

export const le16 = (bytes: Uint8Array, at: number): number => u8(bytes, at) | (u8(bytes, at + 1) << 8);

export const le32 = (bytes: Uint8Array, at: number): number =>
  (le16(bytes, at) | (le16(bytes, at + 2) << 16)) >>> 0;

/** The 16-bit sum of 16-bit words that every generation's Pokémon carries. */
export function wordSum(bytes: Uint8Array): number {
  let sum = 0;
  for (let at = 0; at + 1 < bytes.length; at += 2) sum += bytes[at]! | (bytes[at + 1]! << 8);
  return sum & 0xffff;
}

export const bits = (word: number, from: number, count: number): number =>
  (word >>> from) & ((1 << count) - 1);

export const listOf = <Item>(length: number, item: (index: number) => Item): Item[] =>
  Array.from({ length }, (_, index) => item(index));
