/**
 * Colosseum's title logo: one texture of the title screen's scene. The scene is read by its pointers alone, so any
 * pack's scene of the same kind works.
 */
import { allowance, u16, u32 } from "../bytes.ts";
import type { Disc } from "../disc/disc.ts";
import { entries } from "../disc/fsys.ts";
import {
  type DiscTexture,
  decode,
  GX,
  isColourIndex,
  type Picture,
  textureSize,
} from "../textures/gx-texture.ts";

/** A picture with its texture, by which HD texture packs name theirs; a drawn one has none. */
export type Logo = Picture & { disc: DiscTexture | null };
type SceneTexture = Picture & { disc: DiscTexture };

const HEADER = 0x20;
/** Where a texture object points at its image header. */
const IMAGE_POINTER = 0x4c;
const IMAGE_HEADER = 12;
const LARGEST_SIDE = 1024;
/** Damaged scenes may name the same texels again and again; a true one holds each once. */
const MOST_SHARING = 4;

/** Every texture of a scene, in the order of its relocation table. */
export function datTextures(scene: Uint8Array): SceneTexture[] {
  const textures: SceneTexture[] = [];
  if (scene.length < HEADER) return textures;
  const size = u32(scene, 0x04);
  const relocations = u32(scene, 0x08);
  if (HEADER + size + relocations * 4 > scene.length) return textures;
  const data = scene.subarray(HEADER, HEADER + size);
  const pointers = new Set<number>();
  for (let i = 0; i < relocations; i++) pointers.add(u32(scene, HEADER + size + i * 4));

  const taken = new Set<number>();
  const affords = allowance(size * MOST_SHARING);
  for (const pointer of pointers) {
    if (pointer < IMAGE_POINTER || pointer + 4 > size) continue;
    const image = u32(data, pointer);
    if (!pointers.has(image) || taken.has(image) || image + IMAGE_HEADER > size) continue;
    const width = u16(data, image + 4);
    const height = u16(data, image + 6);
    const format = u32(data, image + 8);
    if (!width || !height || Math.max(width, height) > LARGEST_SIDE || format > GX.CMPR) continue;
    if (isColourIndex(format)) continue;
    taken.add(image);
    const texels = u32(data, image);
    const length = textureSize(format, width, height);
    if (!length || texels + length > size) continue;
    if (!affords(length)) break;
    const disc = { data: data.subarray(texels, texels + length), format, width, height };
    const rgba = decode(format, width, height, disc.data);
    if (rgba) textures.push({ width, height, rgba, disc });
  }
  return textures;
}

function hasClearCorners({ width, height, rgba }: Picture): boolean {
  const corners = [0, width - 1, (height - 1) * width, height * width - 1];
  return corners.every((texel) => rgba[texel * 4 + 3] === 0);
}

/** The widest deep-coloured picture with nothing in its corners; the scene's other textures are clouds and stone. */
export function pickColosseumLogo(textures: readonly SceneTexture[]): SceneTexture | null {
  let best: SceneTexture | null = null;
  for (const texture of textures) {
    const { width, height, disc } = texture;
    if (disc.format !== GX.RGBA8 || width <= height * 1.5 || !hasClearCorners(texture)) continue;
    if (!best || width * height > best.width * best.height) best = texture;
  }
  return best;
}

/** The logo from the disc, or from `override`, a language pack's own unpacked scene. */
export function colosseumLogo(disc: Disc, override?: Uint8Array | null): Logo {
  const scene =
    override ??
    entries(disc.file("title.fsys"))
      .find(({ name }) => name === "logo_demo")
      ?.data();
  if (!scene) throw new Error("The disc's title screen has no logo scene.");
  const logo = pickColosseumLogo(datTextures(scene));
  if (!logo) throw new Error("The disc's title screen has no logo picture.");
  return logo;
}
