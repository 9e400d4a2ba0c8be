/*
 * Packs RGBA pictures into GX textures by giving `texture` a callback that encodes one pixel at a
 * time, and writes the same pictures out as PNG bytes.
 */
import { PNG } from "pngjs";
import { texture } from "../../discs/textures.ts";
import type { Picture } from "./space.ts";

/** The GX formats that pictures are kept in, and the games' own codes of them. */
export const RGB5A3 = { format: 5, code: 0x90 };
export const RGBA8 = { format: 6, code: 0x45 };

/**
 * Alpha above 237 is dropped in favour of five bits a channel. Lower alpha keeps three bits, so
 * 128 becomes round(3.51) = 4.
 */
const rgb5a3 = (r: number, g: number, b: number, a: number): number =>
  a > 237
    ? 0x8000 | ((r >> 3) << 10) | ((g >> 3) << 5) | (b >> 3)
    : (Math.round((a * 7) / 255) << 12) | ((r >> 4) << 8) | ((g >> 4) << 4) | (b >> 4);
const rgba8 = (r: number, g: number, b: number, a: number): number => (a << 24) | (r << 16) | (g << 8) | b;

export function texels({ width, height, rgba }: Picture, { format }: typeof RGBA8): Uint8Array {
  const stored = format === RGBA8.format ? rgba8 : rgb5a3;
  return texture(format, { width, height }, (x, y) => {
    const at = (y * width + x) * 4;
    // Positions past the picture's edge become transparent instead of reading into the next row.
    return x < width && y < height ? stored(rgba[at]!, rgba[at + 1]!, rgba[at + 2]!, rgba[at + 3]!) : 0;
  });
}

export const pngOf = ({ width, height, rgba }: Picture): Buffer =>
  PNG.sync.write(Object.assign(new PNG({ width, height }), { data: Buffer.from(rgba) }));
