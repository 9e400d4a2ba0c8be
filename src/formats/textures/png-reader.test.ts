/*
 * Holds decodePng to two standards: pixels must equal what pngjs reads from the same bytes, and
 * unsuitable files must fail with a given reason. Some pictures are written by pngjs itself;
 * `file` assembles the others chunk by chunk, so that a test can set header fields, palettes and
 * raw rows directly.
 */
import { crc32, deflateSync } from "node:zlib";
import { type ColorType, PNG } from "pngjs";
import { expect, test } from "vitest";
import { block, dice, join, letters } from "../../../world/bytes.ts";
import { standsDamage } from "../../../world/damage.ts";
import { decodePng } from "./png-reader.ts";

const roll = dice(5);
const noise = (length: number) => Uint8Array.from({ length }, () => roll(256));

/**
 * The length counts the body alone, while the checksum covers type and body.
 */
function chunk(type: string, body: Uint8Array) {
  const named = join(letters(type), body);
  return join(block(4).u32(0, body.length).bytes, named, block(4).u32(0, crc32(named)).bytes);
}

type Made = {
  size?: number[];
  depth?: number;
  kind?: number;
  interlaced?: number;
  rows?: Uint8Array;
  more?: Uint8Array[];
};

/**
 * The default rows fit the default header: one RGBA pixel is a filter byte and four channels, so
 * five bytes.
 */
function file({
  size = [1, 1],
  depth = 8,
  kind = 6,
  interlaced = 0,
  rows = new Uint8Array(5),
  more = [],
}: Made) {
  const header = block(13)
    .u32(0, ...size)
    .u8(8, depth, kind, 0, 0, interlaced).bytes;
  const packed = deflateSync(rows);
  // Two IDAT chunks split the zlib stream after its fifth byte, so a reader must join them before
  // inflating.
  const data = [packed.subarray(0, 5), packed.subarray(5)].map((part) => chunk("IDAT", part));
  const start = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  return Buffer.from(join(start, chunk("IHDR", header), ...more, ...data, chunk("IEND", new Uint8Array())));
}

function expectAsPngjs(bytes: Buffer): void {
  const { width, height, data } = PNG.sync.read(bytes);
  expect(decodePng(bytes)).toEqual({ width, height, rgba: new Uint8Array(data) });
}

test.each([0, 2, 4, 6] as ColorType[])(
  "colour type %i reads as pngjs reads it, under every filter",
  (colorType) => {
    const image = Object.assign(new PNG({ width: 13, height: 7 }), { data: Buffer.from(noise(13 * 7 * 4)) });
    for (const filterType of [0, 1, 2, 3, 4]) expectAsPngjs(PNG.sync.write(image, { colorType, filterType }));
  },
);

test.each([1, 2, 4, 8])("a palette of %i bits reads as pngjs reads it, with its transparency", (depth) => {
  // One row for each filter; at 4 bits, 13 pixels take 52 bits, so 7 bytes.
  const rows = join(...[0, 1, 2, 3, 4].map((filter) => join([filter], noise(Math.ceil((13 * depth) / 8)))));
  // Alphas cover just half the palette; the other entries must come out opaque.
  const more = [chunk("PLTE", noise(3 * 2 ** depth)), chunk("tRNS", noise(2 ** depth / 2))];
  expectAsPngjs(file({ size: [13, 5], depth, kind: 3, rows, more }));
});

test("one colour of a grey or RGB image can be transparent", () => {
  // tRNS holds 16 bits a channel, so 7 becomes the bytes 0, 7.
  const key = (...colour: number[]) => [chunk("tRNS", join(...colour.map((value) => [0, value])))];
  expectAsPngjs(file({ size: [2, 1], kind: 0, rows: Uint8Array.of(0, 7, 8), more: key(7) }));
  expectAsPngjs(
    file({ size: [2, 1], kind: 2, rows: Uint8Array.of(0, 1, 2, 3, 1, 2, 4), more: key(1, 2, 3) }),
  );
});

// The last case packs 16 MiB of zeros under a 1 by 1 header that calls for 5 bytes, which stops
// the inflating at its limit.
test.each([
  ["a JPEG", Buffer.from("\xff\xd8\xff\xe0", "latin1"), "isn't a PNG image"],
  ["a large one", file({ size: [1025, 1] }), "has no size, or is over 1024 pixels on a side"],
  ["16 bits", file({ depth: 16 }), "is a kind of PNG this can't read"],
  ["interlacing", file({ interlaced: 1 }), "is a kind of PNG this can't read"],
  ["too few rows", file({ size: [1, 2] }), "is cut short"],
  [
    "far more than its header says",
    file({ rows: new Uint8Array(2 ** 24) }),
    "is a kind of PNG this can't read",
  ],
])("refuses %s", (_, bytes, reason) => expect(() => decodePng(bytes)).toThrow(reason));

test("stands damage", async () => {
  // 27 is 00 01 10 11 in bits, so the four pixels use palette entries 0 to 3.
  const bytes = file({
    size: [4, 1],
    depth: 2,
    kind: 3,
    rows: Uint8Array.of(0, 27),
    more: [chunk("PLTE", noise(12))],
  });
  await standsDamage({ bytes, read: decodePng }, /^(isn't a PNG|has no size|is a kind of PNG|is cut short)/);
});
