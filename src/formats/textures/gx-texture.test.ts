/*
 * Encodes small images in the console's tiled formats and checks the decoded RGBA pixels against
 * colours worked out by hand. Direct and palette formats share one table of cases, the compressed
 * format has a test of its own, and standalone files go through their header to the same pixels.
 * Sizes that are no multiple of a tile show that the padding in the last tiles is left out.
 */
import { expect, test } from "vitest";
import { block, join } from "../../../world/bytes.ts";
import { compressedTexture, standaloneTexture, texture } from "../../../world/discs/textures.ts";
import { decode, decodeStandalone, GX, PALETTE, textureSize } from "./gx-texture.ts";

/** The pixel at x, y. */
function at(rgba: Uint8Array | null, width: number, x: number, y: number): number[] {
  return [...rgba!.subarray((y * width + x) * 4, (y * width + x) * 4 + 4)];
}

const values = Array.from({ length: 16 }, (_, i) => i);
/**
 * Entry i is an opaque RGB5A3 colour with just blue set to i. Five bits widen to eight, so entry 1
 * has blue 8 and entry 15 has blue 123.
 */
const palette = block(32).u16(0, ...values.map((i) => 0x8000 + i)).bytes;

// Each row gives a raw texel, a second one, and the pixels they must become. For RGB5A3 0x3000 the
// top bit is clear, so its alpha is the three bits 3, widened to 96 + 12 + 1 = 109. C8's index 200
// lies past the 16 palette entries and reads as the value 0, which is transparent in RGB5A3. C14X2
// drops the two high bits, so 0xc001 means entry 1.
test.each([
  ["I4", GX.I4, 15, 0, [255, 255, 255, 255], [0, 0, 0, 0]],
  ["I8", GX.I8, 200, 3, [200, 200, 200, 200], [3, 3, 3, 3]],
  ["IA4", GX.IA4, 0x1f, 0xf2, [255, 255, 255, 17], [34, 34, 34, 255]],
  ["IA8", GX.IA8, 0x10c8, 0xff01, [200, 200, 200, 16], [1, 1, 1, 255]],
  ["RGB565", GX.RGB565, 0xf800, 0x0410, [255, 0, 0, 255], [0, 130, 132, 255]],
  ["RGB5A3, opaque", GX.RGB5A3, 0x8000, 0xfc1f, [0, 0, 0, 255], [255, 0, 255, 255]],
  ["RGB5A3", GX.RGB5A3, 0x3000, 0x7fff, [0, 0, 0, 109], [255, 255, 255, 255]],
  ["RGBA8", GX.RGBA8, 0x80102030, 0xff0000ff, [16, 32, 48, 128], [0, 0, 255, 255]],
  ["C4", GX.C4, 1, 15, [0, 0, 8, 255], [0, 0, 123, 255]],
  ["C8, past the palette", GX.C8, 1, 200, [0, 0, 8, 255], [0, 0, 0, 0]],
  ["C14X2, high bits", GX.C14X2, 0xc001, 15, [0, 0, 8, 255], [0, 0, 123, 255]],
])("%s: every texel lands in its place", (_, format, value, other, colour, otherColour) => {
  // One texel of every tile differs, in an image that ends within its last tiles.
  const size = { width: 13, height: 11 };
  const isOther = (x: number, y: number) => x % 4 === 1 && y % 4 === 2;
  const source = texture(format, size, (x, y) => (isOther(x, y) ? other : value));
  expect(textureSize(format, 13, 11)).toBe(source.length);
  const rgba = decode(format, 13, 11, source, palette, PALETTE.RGB5A3);
  expect(rgba).toHaveLength(13 * 11 * 4);
  for (let y = 0; y < 11; y++) {
    for (let x = 0; x < 13; x++) expect(at(rgba, 13, x, y)).toEqual(isOther(x, y) ? otherColour : colour);
  }
  // One byte too few gives null, not a partly filled image.
  expect(decode(format, 13, 11, source.subarray(1), palette)).toBeNull();
});

test("CMPR mixes two colours, or their middle with nothing", () => {
  const size = { width: 12, height: 9 };
  // Two bits a pixel, the leftmost pixel in the highest: the first row picks colours 0, 1, 2, 3,
  // and the third picks colour 1 throughout.
  const rows: [number, number, number, number] = [0b00011011, 0, 0b01010101, 0];
  const source = compressedTexture(size, (x) => ({
    colours: x < 4 ? [0xf800, 0x001f] : [0x001f, 0xf800],
    rows,
  }));
  const rgba = decode(GX.CMPR, 12, 9, source);
  const row = (from: number, y: number) => [0, 1, 2, 3].map((x) => at(rgba, 12, from + x, y));
  const red = [255, 0, 0, 255];
  const blue = [0, 0, 255, 255];
  // The first colour is the greater number, so the other two are mixed by thirds: 170 and 85 out
  // of 255.
  expect(row(0, 0)).toEqual([red, blue, [170, 0, 85, 255], [85, 0, 170, 255]]);
  // With the smaller number first, the third colour is the middle, 127, and the fourth is
  // transparent.
  expect(row(4, 0)).toEqual([blue, red, [127, 0, 127, 255], [0, 0, 0, 0]]);
  expect(row(8, 8)).toEqual(row(4, 0));
  expect(row(0, 6)).toEqual([blue, blue, blue, blue]);
  // Equal colours count as not greater, so the fourth is transparent here too.
  const equal = compressedTexture({ width: 4, height: 4 }, () => ({ colours: [0x1234, 0x1234], rows }));
  expect(at(decode(GX.CMPR, 4, 4, equal), 4, 3, 0)).toEqual([0, 0, 0, 0]);
});

test("unknown formats and short images give none, before any memory is taken", () => {
  expect(textureSize(7, 8, 8)).toBe(0);
  expect(decode(7, 8, 8, new Uint8Array(999))).toBeNull();
  // Five by three pixels need two whole tiles of 32 bytes, and 63 is one short.
  expect(decode(GX.RGB565, 5, 3, new Uint8Array(63))).toBeNull();
  // The pixels would take some 17 GB, so the source's length has to be checked first.
  expect(decode(GX.I4, 65535, 65535, new Uint8Array(64))).toBeNull();
});

test("standalone files by their own format codes", () => {
  const size = { width: 4, height: 4 };
  const plain = texture(GX.RGB565, size, () => 0xf800);
  const read = decodeStandalone(standaloneTexture(size, 0x44, plain));
  expect(read).toMatchObject({ width: 4, height: 4, disc: { data: plain, format: GX.RGB565 } });
  expect(read!.disc.palette).toBeUndefined();
  expect(at(read!.rgba, 4, 3, 3)).toEqual([255, 0, 0, 255]);
  const deep = decodeStandalone(
    standaloneTexture(
      size,
      0x45,
      texture(GX.RGBA8, size, () => 0x01020304),
    ),
  );
  // RGBA8 values are written here with alpha in the highest byte, so 0x01020304 has alpha 1.
  expect(at(deep!.rgba, 4, 0, 0)).toEqual([2, 3, 4, 1]);
  expect(decodeStandalone(standaloneTexture(size, 0x20, plain))).toBeNull();
  expect(decodeStandalone(standaloneTexture({ width: 0, height: 4 }, 0x44, plain))).toBeNull();
  expect(decodeStandalone(new Uint8Array(0x7f))).toBeNull();

  // Columns hold the indices 0, 5, 10 and 15. Twelve bytes of palette keep entries 0 to 5, so
  // column 1 still finds blue 41 while column 2 falls past the end.
  const indexed = texture(GX.C4, size, (x) => x * 5);
  const file = (format: number, bytes = palette) => standaloneTexture(size, 0x00, indexed, { format, bytes });
  // Palette format 3 is RGB5A3; a palette cut by the file's end keeps the entries that are there.
  const cut = decodeStandalone(file(3, palette.subarray(0, 12)));
  expect(cut!.disc.palette).toEqual(palette.subarray(0, 12));
  expect([1, 2].map((x) => at(cut!.rgba, 4, x, 0))).toEqual([
    [0, 0, 41, 255],
    [0, 0, 0, 0],
  ]);
  expect([file(0), file(4), join(file(3)).fill(0, 0x48, 0x4c)].map(decodeStandalone)).toEqual([
    null,
    null,
    null,
  ]);
});
