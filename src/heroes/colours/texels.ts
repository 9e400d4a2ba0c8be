import type { Picture } from "../../formats/textures/gx-texture.ts";

export type Size = { width: number; height: number };

/** A picture with each texel's place in the hero's regions. */
export type Masked = Picture & { mask: Uint8Array };

/** In a mask: the texel stays as drawn. */
export const UNPAINTED = 255;

const OPAQUE = 8;

export const isOpaque = (rgba: Uint8Array, texel: number): boolean => rgba[texel * 4 + 3]! >= OPAQUE;

/** As 0xrrggbb. */
export const colourAt = (rgba: Uint8Array, texel: number): number =>
  (rgba[texel * 4]! << 16) | (rgba[texel * 4 + 1]! << 8) | rgba[texel * 4 + 2]!;

/** A texel's centre, in shares of the picture's size. */
export const across = ({ width }: Size, texel: number): number => ((texel % width) + 0.5) / width;
export const down = ({ width, height }: Size, texel: number): number =>
  (Math.floor(texel / width) + 0.5) / height;

/** Fills `into` with the texels around one, row by row from the upper left, and answers their number. */
export function neighbours({ width, height }: Size, texel: number, into: Int32Array): number {
  const x = texel % width;
  const y = (texel - x) / width;
  let count = 0;
  for (let row = Math.max(0, y - 1); row <= y + 1 && row < height; row++) {
    for (let column = Math.max(0, x - 1); column <= x + 1 && column < width; column++) {
      if (row !== y || column !== x) into[count++] = row * width + column;
    }
  }
  return count;
}
