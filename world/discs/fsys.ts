/** FSYS archives and LZSS streams. */
import { block, join, letters, roundUp } from "../bytes.ts";

export type Entry = {
  name?: string;
  id?: number;
  type?: number;
  data: Uint8Array;
  /** LZSS-packed, as most entries of the discs are. */
  packed?: boolean;
};

/** An archive of these entries; `number` is the one by which the game's tables name it. */
export function archive(entries: Entry[], { number = 0 } = {}): Uint8Array<ArrayBuffer> {
  const recordSize = 0x28;
  const list = 0x60;
  const records = list + roundUp(entries.length * 4, 0x10);
  const names = records + entries.length * recordSize;
  const texts = entries.map(({ name = "" }) => letters(`${name}\0`));
  const stored = entries.map(({ data, packed }) => (packed ? lzssStream(data) : data));
  let nameAt = names;
  let dataAt = roundUp(names + texts.reduce((sum, text) => sum + text.length, 0), 0x20);
  const head = block(dataAt)
    .text(0, "FSYS")
    .u32(0x08, number, entries.length)
    .u32(0x18, 0x40)
    .u32(0x40, list);
  const parts: Uint8Array[] = [head.bytes];
  for (const [i, { id = i + 1, type = 0, data, packed }] of entries.entries()) {
    const record = records + i * recordSize;
    const bytes = stored[i]!;
    head
      .u32(list + i * 4, record)
      .u32(record, id, dataAt, data.length, packed ? 0x80000000 : 0)
      .u32(record + 0x14, packed ? bytes.length : 0)
      .u32(record + 0x20, type, nameAt)
      .put(nameAt, texts[i]!);
    nameAt += texts[i]!.length;
    const room = block(roundUp(bytes.length, 0x20)).put(0, bytes).bytes;
    parts.push(room);
    dataAt += room.length;
  }
  return join(...parts);
}

const LONGEST = 18;

/**
 * Packs bytes: a match where three bytes or more came before, else a literal. The search follows the last places
 * where three bytes of the same hash began.
 */
export function lzssStream(data: Uint8Array): Uint8Array<ArrayBuffer> {
  const latest = new Int32Array(0x4000).fill(-1);
  const earlier = new Int32Array(data.length).fill(-1);
  const out = new Uint8Array(Math.ceil((data.length * 9) / 8) + 1);
  let size = 0;
  const remember = (at: number) => {
    if (at + 2 >= data.length) return;
    const key = Math.imul((data[at]! << 16) | (data[at + 1]! << 8) | data[at + 2]!, 0x9e3779b1) >>> 18;
    earlier[at] = latest[key]!;
    latest[key] = at;
  };
  let at = 0;
  while (at < data.length) {
    const flagAt = size++;
    for (let bit = 0; bit < 8 && at < data.length; bit++) {
      remember(at);
      let length = 0;
      let from = 0;
      for (let place = earlier[at]!, tries = 0; place >= 0 && at - place < 4096 && tries < 4; tries++) {
        let same = 0;
        while (same < LONGEST && at + same < data.length && data[place + same] === data[at + same]) same++;
        if (same > length) {
          length = same;
          from = place;
        }
        if (same === LONGEST) break;
        place = earlier[place]!;
      }
      if (length < 3) {
        out[flagAt]! |= 1 << bit;
        out[size++] = data[at++]!;
        continue;
      }
      const ring = (from + 0xfee) % 4096;
      out[size++] = ring & 255;
      out[size++] = ((ring >> 8) << 4) | (length - 3);
      for (let i = 1; i < length; i++) remember(at + i);
      at += length;
    }
  }
  return join(lzssHeader(data.length), out.subarray(0, size));
}

/** The header before a stream's coded bytes. */
export const lzssHeader = (size: number): Uint8Array => block(0x10).text(0, "LZSS").u32(4, size).bytes;
