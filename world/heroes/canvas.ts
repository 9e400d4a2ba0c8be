import type { Picture } from "../../src/formats/textures/gx-texture.ts";

/** Left, top, width and height in texels, and "rrggbb" or "rrggbbaa". */
export type Stroke = [x: number, y: number, width: number, height: number, colour: string];

/** A square picture of one colour with rectangles of others on it. */
export function canvas(side: number, ground: string, ...strokes: Stroke[]): Picture {
  const rgba = new Uint8Array(side * side * 4);
  for (const [x, y, width, height, colour] of [[0, 0, side, side, ground] as Stroke, ...strokes]) {
    const row = Buffer.from(colour.padEnd(8, "f").repeat(width), "hex");
    for (let line = y; line < y + height; line++) rgba.set(row, (line * side + x) * 4);
  }
  return { width: side, height: side, rgba };
}
