/*
 * Plays short runs of key data through `Track` one frame at a time and compares what it hands out
 * with values worked out by hand. `play` builds the track and collects one value or null a frame.
 * Most data comes from `keyData`, while the cases about headers, waits and kinds of number spell
 * out their bytes.
 */
import { expect, test } from "vitest";
import { block, join } from "../../../world/bytes.ts";
import { keyData } from "../../../world/models/scene.ts";
import { hermite, Track } from "./track.ts";

type Options = { startFrame?: number; fracValue?: number; fracSlope?: number };

/** What a track gives on each frame; null where it gives nothing. */
function play(
  data: Uint8Array,
  frames: number,
  { startFrame = 0, fracValue = 0, fracSlope = 0 }: Options = {},
) {
  let given: number | null = null;
  const track = new Track({ data, at: 0, length: data.length, startFrame, fracValue, fracSlope }, (value) => {
    given = value;
  });
  return Array.from({ length: frames }, (_, frame) => {
    // Cleared before each step, so a value from an earlier frame can't pass for a new one. The
    // first step is 0, which shows the track at its start frame.
    given = null;
    track.advance(frame ? 1 : 0);
    return given;
  });
}

const linear = (...values: [value: number, wait: number][]) =>
  keyData(...values.map(([value, wait]) => ({ op: "linear" as const, value, wait })));

// In the raw cases a header's low four bits are the kind of key and the next three the count less
// one: 0x12 is two linear keys. 0xf2, 0x01 counts 8 + 1 * 8 = 16, and the wait 0x85, 0x01 is 5 +
// 128 = 133. `fracValue` has the kind of number in its top three bits and the fraction bits below,
// so 0x24 makes the halfword 0xfff8 -8 / 16 = -0.5.
test.each<[string, Uint8Array, (number | null)[], Options?]>([
  ["a linear track runs to its last key and stays", linear([0, 4], [4, 0]), [0, 1, 2, 3, 4, 4, 4]],
  [
    "a constant holds until the next",
    keyData({ op: "constant", value: 5, wait: 4 }, { op: "constant", value: 7 }),
    [5, 5, 5, 5, 7, 7],
  ],
  ["one linear key gives nothing", linear([3, 2]), [null, null, null]],
  [
    "one key that takes effect at once gives its value once",
    keyData({ op: "key", value: 3 }),
    [3, null, null],
  ],
  [
    "two such keys give theirs when they are due",
    keyData({ op: "key", value: 1, wait: 3 }, { op: "key", value: 2 }),
    [1, null, null, 2, null],
  ],
  [
    "a smooth track starts and ends level",
    keyData({ op: "smooth", value: 0, wait: 4 }, { op: "smooth", value: 8 }),
    [0, 1.25, 4, 6.75, 8, 8],
  ],
  [
    "a hermite track follows its slopes",
    keyData({ op: "hermite", value: 0, slope: 1, wait: 2 }, { op: "hermite", value: 0, slope: -1 }),
    [0, 0.5, 0],
  ],
  [
    "a slope alone changes the slope out of the key before it",
    keyData({ op: "hermite", value: 0, wait: 2 }, { op: "slope", slope: 4 }, { op: "hermite", value: 0 }),
    [0, 1, 0],
  ],
  ["a track that starts later waits", linear([5, 2], [5, 0]), [null, null, null, 5, 5], { startFrame: -3.7 }],
  [
    "a wait takes as many bytes as it needs",
    join([0x12, 0, 0x85, 0x01, 133, 0]),
    [...Array.from({ length: 134 }, (_, i) => i), 133],
    { fracValue: 0x80 },
  ],
  ["three keys share a header", join([0x22, 0, 1, 1, 1, 2, 0]), [0, 1, 2, 2], { fracValue: 0x80 }],
  [
    "sixteen keys share a header of two bytes",
    join([0xf2, 0x01], ...Array.from({ length: 16 }, (_, i) => [i, 1])),
    [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15],
    { fracValue: 0x80 },
  ],
  [
    "signed halfwords in sixteenths",
    join([0x11, 0xf8, 0xff, 1, 0x18, 0, 1]),
    [-0.5, 1.5],
    { fracValue: 0x24 },
  ],
  ["bytes in 128ths", join([0x11, 0xc0, 1, 0x40, 1]), [1.5, 0.5], { fracValue: 0x87 }],
  ["signed bytes", join([0x11, 0xff, 1, 2, 1]), [-1, 2], { fracValue: 0x60 }],
  ["an unknown kind of number is 0 and takes no bytes", join([0x11, 1, 1]), [0, 0], { fracValue: 0xa0 }],
  ["an unknown kind of key stops the track", join([0x07, 1, 1]), [null, null]],
])("%s", (_, data, values, options) => {
  const played = play(data, values.length, options);
  expect(played).toHaveLength(values.length);
  for (const [frame, value] of values.entries()) {
    if (value === null) expect(played[frame]).toBeNull();
    else expect(played[frame]).toBeCloseTo(value, 5);
  }
});

test("a damaged count of slopes that take no bytes ends", () => {
  // The count comes to about 2 ** 66, where taking one off no longer changes the number. Cut to
  // two slopes, the track gets on to the linear key behind them.
  const astronomic = join([0xf5, ...Array(8).fill(0xff), 0x7f, 0x02, 0, 0, 0, 0, 1]);
  expect(play(astronomic, 3, { fracSlope: 0xa0 })).toEqual([0, 0, 0]);
});

test("key data that runs past the file fails", () => {
  // The first data ends inside a four-byte float, the second inside a wait whose last byte says
  // that more follow.
  expect(() => play(block(3).u8(0, 2).bytes, 1)).toThrow("A model file is damaged.");
  expect(() => play(join([0x02, 0, 0, 0, 0, 0x80]), 1)).toThrow("A model file is damaged.");
});

test("the curve runs on past its end", () => {
  expect(hermite(1 / 2, 0, 3, 5, 1, 1)).toBe(3);
  expect(hermite(1 / 2, 2, 3, 5, 1, 1)).toBe(5);
  // At time 4 of a curve 2 long, u is 2 and the rise 4 * (3 - 4) = -4: time is not held to the
  // curve's length.
  expect(hermite(1 / 2, 4, 0, 1, 0, 0)).toBe(-4);
});
