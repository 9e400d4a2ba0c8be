/** Regions that only their place on the atlas tells apart: the motorcycle's, and Rui's skirt and socks. */
import type { Region } from "../catalogue/hero-record.ts";
import { type Rgb, unpacked } from "./lab.ts";
import { nearestOf, onBody, regionNumber, type Sorting } from "./seeds.ts";
import { across, colourAt, down, isOpaque, type Masked, type Size } from "./texels.ts";

/**
 * Side in texels of the disc texture whose parts are told apart by place.
 */
const ATLAS = 256;

const between = (value: number, low: number, high: number): boolean => value > low && value < high;

/**
 * Colour is tested before place, so red or blue paint wins wherever it lies: (192, 32, 32) is
 * "body" even inside the tires' rectangle. The order of the returns settles overlaps.
 */
function atlasRegion([r, g, b]: Rgb, u: number, v: number): string {
  if (r > 1.22 * g + 8 && r > 1.1 * b + 5) return "body";
  if (b > 1.14 * g + 4 && b > 1.08 * r + 3) return "decals";
  if (v < 0.075 && between(u, 0.36, 0.8)) return "exhaust";
  if (between(u, 0.11, 0.245) && between(v, 0.675, 0.79)) return "lamps";
  if (between(u, 0.51, 0.9) && v > 0.7) return "tires";
  const onSeat = (u < 0.38 && between(v, 0.43, 0.54)) || (between(u, 0.8, 0.91) && v < 0.08);
  // Brighter texels in the seat's rectangles fall through to the tests below.
  if (onSeat && Math.max(r, g, b) < 105) return "seat";
  const onGrille =
    (between(u, 0.41, 0.69) && between(v, 0.07, 0.21)) ||
    (u < 0.11 && between(v, 0.51, 0.8)) ||
    (u > 0.9 && between(v, 0.21, 0.86));
  if (onGrille) return "grilles";
  return u < 0.4 && v > 0.5 ? "engine" : "metal";
}

function reflectionRegion([r, g, b]: Rgb, { width, height }: Size): string {
  const allChrome = width === 32 && height === 16;
  return !allChrome && b > r + 3 && b > g ? "blueReflection" : "chrome";
}

export function sortMotorcycle(regions: readonly Region[], texture: Masked, disc: Size): void {
  const { rgba, mask } = texture;
  const numbers = new Map(regions.map(({ id }, number) => [id, number]));
  // Goes by the disc's size, since an HD image of the atlas has other dimensions.
  const isAtlas = disc.width === ATLAS && disc.height === ATLAS;
  for (let texel = 0; texel < mask.length; texel++) {
    if (!isOpaque(rgba, texel)) continue;
    const colour = unpacked(colourAt(rgba, texel));
    const id = isAtlas
      ? atlasRegion(colour, across(texture, texel), down(texture, texel))
      : reflectionRegion(colour, disc);
    // Every name returned above must be among the vehicle's regions; a missing one would be stored
    // as 0, the first region.
    mask[texel] = numbers.get(id)!;
  }
}

export function placeSkirtAndSocks(sorting: Sorting, texture: Masked, keep: readonly string[]): void {
  const { rgba, mask } = texture;
  const skirt = regionNumber(sorting.regions, "skirt");
  const socks = regionNumber(sorting.regions, "socks");
  // Skirt texels outside its panel go to the nearest other body region, or stay unpainted if a
  // kept colour is nearer.
  const withoutSkirt = nearestOf(sorting, (region) => onBody(region) && region.id !== "skirt", keep);
  for (let texel = 0; texel < mask.length; texel++) {
    if (!isOpaque(rgba, texel)) continue;
    const u = across(texture, texel);
    const v = down(texture, texel);
    const colour = colourAt(rgba, texel);
    if (mask[texel] === skirt && !(u >= 0.6 && v <= 0.41)) mask[texel] = withoutSkirt(colour);
    // Comes second so that a dark texel just moved out of the skirt can still become a sock. 110
    // is the limit for the brightest channel.
    if (u >= 0.895 && v >= 0.72 && v <= 0.88 && Math.max(...unpacked(colour)) < 110) mask[texel] = socks;
  }
}
