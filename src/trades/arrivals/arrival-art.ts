import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import type { Picture } from "../../formats/textures/gx-texture.ts";
import { decodePng } from "../../formats/textures/png-reader.ts";
import { listImageBytes, TEXTURE_SCHEME } from "../../pokedex/list-images.ts";
import { pictureAt } from "../../pokedex/texture-scheme.ts";

/** The pictures on an arrival's card. */

const LARGEST_SIDE = 192;
const LARGEST_SOURCE = 4096;

/** The source pixels that one of `to` pixels covers, each with how much of it. */
function covered(index: number, from: number, to: number): [at: number, weight: number][] {
  const [start, end] = [(index * from) / to, ((index + 1) * from) / to];
  const first = Math.floor(start);
  return Array.from({ length: Math.min(from, Math.ceil(end)) - first }, (_, step) => {
    const at = first + step;
    return [at, Math.min(at + 1, end) - Math.max(at, start)];
  });
}

/** Averages by area, colours weighed by their alpha so that what is see-through leaves no fringe, and is black. */
function fitted({ width, height, rgba }: Picture): Picture {
  const scale = Math.min(1, LARGEST_SIDE / Math.max(width, height));
  const side = (length: number): number => Math.max(1, Math.round(length * scale));
  const made = {
    width: side(width),
    height: side(height),
    rgba: new Uint8Array(side(width) * side(height) * 4),
  };
  const columns = Array.from({ length: made.width }, (_, x) => covered(x, width, made.width));
  const area = (width / made.width) * (height / made.height);
  for (let y = 0; y < made.height; y++) {
    const rows = covered(y, height, made.height);
    for (const [x, column] of columns.entries()) {
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      for (const [row, tall] of rows) {
        for (const [across, wide] of column) {
          const at = (row * width + across) * 4;
          const weight = tall * wide * rgba[at + 3]!;
          red += weight * rgba[at]!;
          green += weight * rgba[at + 1]!;
          blue += weight * rgba[at + 2]!;
          alpha += weight;
        }
      }
      const pixel = [red / alpha, green / alpha, blue / alpha, alpha / area].map(Math.round);
      if (pixel[3]) made.rgba.set(pixel, (y * made.width + x) * 4);
    }
  }
  return made;
}

async function bytesBehind(link: string): Promise<Uint8Array | null> {
  if (link.startsWith(`${TEXTURE_SCHEME}:`)) return pictureAt(link);
  return listImageBytes(link) ?? readFile(link.startsWith("file:") ? fileURLToPath(link) : link);
}

/** A sprite of the Pokédex's list, small enough for the game; null for one that can't be read. */
export async function arrivalArt(link: string | null | undefined): Promise<Picture | null> {
  try {
    const bytes = link ? await bytesBehind(link) : null;
    return bytes && fitted(decodePng(bytes, { maxSide: LARGEST_SOURCE }));
  } catch {
    return null;
  }
}
