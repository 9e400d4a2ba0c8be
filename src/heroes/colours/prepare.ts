/** All that repainting needs to know of a model's textures, worked out once. */
import type { Picture } from "../../formats/textures/gx-texture.ts";
import type { Hero } from "../catalogue/hero-record.ts";
import { classify } from "./classify.ts";
import { BYTES_A_STEP, hex, type LabOf, lab, labCache, rgbOf, unpacked } from "./lab.ts";
import { colourAt, type Masked, neighbours, type Size, UNPAINTED } from "./texels.ts";

/** One byte a texel: its region, the region that it blends into and how much, and its lightness. */
export type SortedTexture = {
  mask: Uint8Array;
  second: Uint8Array;
  mix: Uint8Array;
  lightness: Uint8Array;
  face: boolean;
};

/** A region's typical colour, with its lightness from 0 to 100. */
export type Reference = { color: string; lightness: number };
/** In the regions' order; null for one that no texture has. */
export type References = (Reference | null)[];

export type Prepared = { refs: References; textures: SortedTexture[] };

type Lit = Masked & { lightness: Uint8Array };

/** Squared, in the plane of hues: nearer regions can't be told apart in a mixture. */
const HUE_GAP = 100;
const LEAST_BLEND = 0.04;

function lightnessOf({ rgba, width, height }: Picture, labOf: LabOf): Uint8Array {
  const bytes = new Uint8Array(width * height);
  for (let texel = 0; texel < bytes.length; texel++) {
    bytes[texel] = Math.round(labOf(colourAt(rgba, texel))[0] * BYTES_A_STEP);
  }
  return bytes;
}

/** The texel in the middle of a region's order of lightness, found from how many it has of each. */
function middleTexel(textures: Lit[], region: number, counts: Uint32Array): Reference | null {
  const total = counts.reduce((sum, count) => sum + count, 0);
  if (!total) return null;
  let before = total >> 1;
  let level = 0;
  while (before >= counts[level]!) before -= counts[level++]!;
  for (const { rgba, mask, lightness } of textures) {
    for (let texel = 0; texel < mask.length; texel++) {
      if (mask[texel] !== region || lightness[texel] !== level || before-- > 0) continue;
      return { color: hex(unpacked(colourAt(rgba, texel))), lightness: level / BYTES_A_STEP };
    }
  }
  return null;
}

function references({ regions }: Hero, textures: Lit[]): References {
  const counts = new Uint32Array(256 * 256);
  for (const { mask, lightness } of textures) {
    for (let texel = 0; texel < mask.length; texel++) counts[mask[texel]! * 256 + lightness[texel]!]!++;
  }
  return regions.map((_, region) =>
    middleTexel(textures, region, counts.subarray(region * 256, (region + 1) * 256)),
  );
}

/** Where two regions meet, the disc's texels are mixtures of both. */
function blendEdges(texture: Masked, refs: References, labOf: LabOf): Pick<SortedTexture, "second" | "mix"> {
  const { rgba, mask } = texture;
  const typical = refs.map((ref) => ref && lab(rgbOf(ref.color)));
  const second = new Uint8Array(mask.length).fill(UNPAINTED);
  const mix = new Uint8Array(mask.length);
  const around = new Int32Array(8);
  for (let texel = 0; texel < mask.length; texel++) {
    const from = mask[texel] !== UNPAINTED && typical[mask[texel]!];
    if (!from) continue;
    let least = Number.POSITIVE_INFINITY;
    for (let at = 0, count = neighbours(texture, texel, around); at < count; at++) {
      const region = mask[around[at]!]!;
      const to = region !== mask[texel] && typical[region];
      if (!to) continue;
      const [a, b] = [to[1] - from[1], to[2] - from[2]];
      const gap = a * a + b * b;
      if (gap < HUE_GAP) continue;
      const own = labOf(colourAt(rgba, texel));
      const [x, y] = [own[1] - from[1], own[2] - from[2]];
      const share = Math.min(1, Math.max(0, (x * a + y * b) / gap));
      const offset = (x - share * a) ** 2 + (y - share * b) ** 2;
      if (offset >= least) continue;
      least = offset;
      second[texel] = share > LEAST_BLEND ? region : UNPAINTED;
      mix[texel] = share > LEAST_BLEND ? Math.round(share * 255) : 0;
    }
  }
  return { second, mix };
}

/** `discs` are the sizes of the disc's textures, where HD images stand in for some. */
export function prepare(
  hero: Hero,
  pictures: readonly Picture[],
  discs: readonly Size[] = pictures,
): Prepared {
  const labOf = labCache();
  const sorted = pictures.map((picture, at) => ({
    width: picture.width,
    height: picture.height,
    rgba: picture.rgba,
    ...classify(hero, picture, discs[at], labOf),
    lightness: lightnessOf(picture, labOf),
  }));
  const refs = references(hero, sorted);
  const textures = sorted.map((texture) => {
    const { mask, lightness, face } = texture;
    return { mask, ...blendEdges(texture, refs, labOf), lightness, face };
  });
  return { refs, textures };
}
