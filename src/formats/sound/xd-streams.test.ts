/*
 * Packs known samples into streams and checks what decodeStream makes of them. The cases cover
 * channels in alternating blocks, data that ends early, loops given as nibble addresses, and
 * headers that must be refused.
 */
import { expect, test } from "vitest";
import { type StreamParts, stream } from "../../../world/sound/streams.ts";
import { decodeStream } from "./xd-streams.ts";

const WRONG = "That sound isn't on the disc as it should be.";
const run = (length: number, from = 0) => Array.from({ length }, (_, i) => ((i + from) % 16) - 8);

function decoded(parts: StreamParts, most?: number) {
  const { head, data } = stream(parts);
  return decodeStream(head, data, most);
}

test("two channels take turns, block by block", () => {
  const [left, right] = [run(100), run(100, 5)];
  const both = decoded({ channels: [left, right], blockSize: 0x10 });
  expect(both.channels.map((samples) => [...samples])).toEqual([left, right]);
  expect(decoded({ channels: [left, right], blockSize: 0x10 }, 30).channels[1]).toHaveLength(30);
  // Missing frames are silent.
  const { head, data } = stream({ channels: [left] });
  // Eight bytes are one frame, which holds 14 samples; the other 86 of the 100 come from frames
  // left at zero.
  expect([...decodeStream(head, data.subarray(0, 8)).channels[0]!]).toEqual([
    ...left.slice(0, 14),
    ...new Array(86).fill(0),
  ]);
});

test("a loop lasts to the stream's last nibble, cut to what is decoded", () => {
  const channels = [run(28)];
  // Nibble 31 is sample 27, and the end is exclusive, hence 28.
  expect(decoded({ channels, loop: { start: 2, end: 31 } }).loop).toEqual({ start: 0, end: 28 });
  expect(decoded({ channels, loop: { start: 18, end: 31 } }, 20).loop).toEqual({ start: 14, end: 20 });
  // Cut to 14 samples, the loop would start where it ends, so there is none.
  expect(decoded({ channels, loop: { start: 18, end: 31 } }, 14).loop).toBeNull();
  expect(decoded({ channels, loop: { flag: 2, start: 2, end: 31 } }).loop).toBeNull();
});

test("damaged headers are refused before they take memory", () => {
  const channels = [[1]];
  for (const parts of [
    { channels, rate: 0 },
    { channels, claimed: 0 },
    { channels, claimed: 3 },
    { channels, count: 0xffffffff },
  ]) {
    // The huge count passes readHead and is stopped by decodeStream's check of the claimed size
    // against the data.
    expect(() => decoded(parts)).toThrow(WRONG);
  }
  const { head, data } = stream({ channels });
  expect(() => decodeStream(head.subarray(0, 0x50), data)).toThrow(WRONG);
  // The fill wipes the mark's first byte in the header itself, so this check has to come last.
  expect(() => decodeStream(head.fill(0, 0, 1), data)).toThrow(WRONG);
});
