/** A Pokémon's PNG files as the pictures that the game's menus draw. */
import { readFileSync } from "node:fs";
import { u16 } from "../../formats/bytes.ts";
import { GX, type Picture, textureSize } from "../../formats/textures/gx-texture.ts";
import { decodePng } from "../../formats/textures/png-reader.ts";
import { withFile } from "../folder/pack-files.ts";
import type { Pictures } from "../pack-pokemon.ts";
import type { SpriteHeaders } from "../tables.ts";

/** One texture of the game, and the files that fill it from top to bottom. */
export type Sprite = { header: Uint8Array; width: number; height: number; files: string[] };

/** The body, the shiny body and the face; null where the Pokémon has none of its own. */
export function spritesOf(pictures: Pictures, headers: SpriteHeaders): (Sprite | null)[] {
  const sprite = (header: Uint8Array, file?: string, below?: string): Sprite | null => {
    const [width, height] = [u16(header, 0), u16(header, 2)];
    if (!file) return null;
    return { header, width, height, files: below && height === width * 2 ? [file, below] : [file] };
  };
  const { body, bodyShiny, face, faceShiny = face } = pictures;
  return [sprite(headers.body, body), sprite(headers.body, bodyShiny), sprite(headers.face, face, faceShiny)];
}

/** Centred in its own proportions. Colours count by their alpha, or edges would darken. */
function drawInto(source: Picture, width: number, height: number, into: Uint8Array): void {
  const { rgba, width: across, height: down } = source;
  const step = Math.max(across / width, down / height);
  const [left, top] = [(across - width * step) / 2, (down - height * step) / 2];
  for (let y = 0; y < height; y++) {
    const y0 = top + y * step;
    for (let x = 0; x < width; x++) {
      const x0 = left + x * step;
      let red = 0;
      let green = 0;
      let blue = 0;
      let alpha = 0;
      for (let row = Math.max(0, Math.floor(y0)); row < y0 + step && row < down; row++) {
        const tall = Math.min(row + 1, y0 + step) - Math.max(row, y0);
        for (let column = Math.max(0, Math.floor(x0)); column < x0 + step && column < across; column++) {
          const at = (row * across + column) * 4;
          if (!rgba[at + 3]) continue;
          const weight = tall * (Math.min(column + 1, x0 + step) - Math.max(column, x0)) * rgba[at + 3]!;
          red += rgba[at]! * weight;
          green += rgba[at + 1]! * weight;
          blue += rgba[at + 2]! * weight;
          alpha += weight;
        }
      }
      if (!alpha) continue;
      const at = (y * width + x) * 4;
      into[at] = red / alpha + 0.5;
      into[at + 1] = green / alpha + 0.5;
      into[at + 2] = blue / alpha + 0.5;
      into[at + 3] = alpha / (step * step) + 0.5;
    }
  }
}

export function drawSprite(sprite: Sprite, scale = 1): Picture {
  const [width, height] = [sprite.width * scale, sprite.height * scale];
  const rgba = new Uint8Array(width * height * 4);
  const each = height / sprite.files.length;
  for (const [index, file] of sprite.files.entries()) {
    const source = withFile(file, () => decodePng(readFileSync(file)));
    drawInto(source, width, each, rgba.subarray(index * each * width * 4));
  }
  return { width, height, rgba };
}

/** Tiles of 4 by 4: first each texel's alpha and red, then its green and blue. */
export function rgba8({ width, height, rgba }: Picture): Uint8Array {
  const texels = new Uint8Array(textureSize(GX.RGBA8, width, height));
  const across = Math.ceil(width / 4);
  for (let y = 0, from = 0; y < height; y++) {
    for (let x = 0; x < width; x++, from += 4) {
      const at = ((y >> 2) * across + (x >> 2)) * 64 + ((y & 3) * 4 + (x & 3)) * 2;
      texels[at] = rgba[from + 3]!;
      texels[at + 1] = rgba[from]!;
      texels[at + 32] = rgba[from + 1]!;
      texels[at + 33] = rgba[from + 2]!;
    }
  }
  return texels;
}
