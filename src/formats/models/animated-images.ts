/**
 * The images that texture animations swap in. Nothing on the page draws them: whoever repaints a model needs every
 * texel that the game may show.
 */
import type { Dat } from "./hsd-file.ts";
import { readImage } from "./material.ts";
import { readMaterialRoots } from "./material-tracks.ts";
import type { ModelTexture } from "./model-data.ts";

function swappedImages(dat: Dat, set: number): Set<number> {
  const images = new Set<number>();
  const texAnims = readMaterialRoots(dat, set)
    .flatMap((root) => dat.tree(root))
    .flatMap((node) => dat.chain(dat.pointer(node + 0x08), 0x00))
    .flatMap((animation) => dat.chain(dat.pointer(animation + 0x08), 0x00));
  for (const texAnim of texAnims) {
    const table = dat.pointer(texAnim + 0x0c);
    const swapsPalettes = dat.u32(texAnim + 0x10) !== 0;
    if (!table || swapsPalettes) continue;
    const count = dat.u16(texAnim + 0x14);
    dat.spend(count);
    for (let i = 0; i < count; i++) images.add(dat.pointer(table + i * 4));
  }
  images.delete(0);
  return images;
}

/** Adds them to the model's textures; where a texture has the same texels already, it notes the other image. */
export function readAnimatedImages(dat: Dat, set: number, textures: ModelTexture[]): void {
  const byPixels = new Map<number, ModelTexture>();
  for (const texture of textures) {
    if (!byPixels.has(texture.disc.pixels)) byPixels.set(texture.disc.pixels, texture);
  }
  for (const image of swappedImages(dat, set)) {
    const pixels = dat.pointer(image);
    if (!pixels || !dat.u16(image + 4) || !dat.u16(image + 6)) continue;
    const known = byPixels.get(pixels);
    if (known) {
      if (known.disc.image !== image) known.disc.also = [...(known.disc.also ?? []), image];
      continue;
    }
    const read = readImage(dat, image, null);
    if (!read) continue;
    const texture = { ...read, wrapS: 0, wrapT: 0, animated: true };
    textures.push(texture);
    byPixels.set(pixels, texture);
  }
}
