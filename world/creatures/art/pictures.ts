import { PNG } from "pngjs";
import type { Picture } from "./space.ts";

/** The GX formats that pictures are kept in, and the games' own codes of them. */
export const RGB5A3 = { format: 5, code: 0x90 };
export const RGBA8 = { format: 6, code: 0x45 };

function rgb5a3(r: number, g: number, b: number, a: number): number {
  return a > 237
    ? 0x8000 | ((r >> 3) << 10) | ((g >> 3) << 5) | (b >> 3)
    : (Math.round((a * 7) / 255) << 12) | ((r >> 4) << 8) | ((g >> 4) << 4) | (b >> 4);
}

/** A picture's texels in tiles of 4 by 4. `texture` does the same for every format, too slowly for thousands. */
export function texels({ width, height, rgba }: Picture, { format }: typeof RGBA8): Uint8Array {
  const across = Math.ceil(width / 4);
  const tile = format === RGBA8.format ? 64 : 32;
  const data = new DataView(new ArrayBuffer(across * Math.ceil(height / 4) * tile));
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i += 4) {
      const at = ((y >> 2) * across + (x >> 2)) * tile + ((y & 3) * 4 + (x & 3)) * 2;
      if (tile === 32) data.setUint16(at, rgb5a3(rgba[i]!, rgba[i + 1]!, rgba[i + 2]!, rgba[i + 3]!));
      else {
        data.setUint16(at, (rgba[i + 3]! << 8) | rgba[i]!);
        data.setUint16(at + 32, (rgba[i + 1]! << 8) | rgba[i + 2]!);
      }
    }
  }
  return new Uint8Array(data.buffer);
}

export const pngOf = ({ width, height, rgba }: Picture): Buffer =>
  PNG.sync.write(Object.assign(new PNG({ width, height }), { data: Buffer.from(rgba) }));
