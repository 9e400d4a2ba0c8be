/** On a face colour alone misleads: brows and lashes are drawn in the eyes' colour, and lids shade the iris. */
import type { Ellipse, Region } from "../catalogue/hero-record.ts";
import { patchFinder } from "./patches.ts";
import { nearestOf, regionNumber, type Sorter, type Sorting, sortAll } from "./seeds.ts";
import { across, colourAt, down, type Masked } from "./texels.ts";

const SMALL_FACE = 64 * 64;
/** In shares of an ellipse's radius. */
const IRIS_MIDDLE = 0.6;
const CENTRED = 0.5;
/** The least share of its ellipse's height that an iris spans. */
const IRIS_HEIGHT = 0.3;

/** A region with ellipses, and for each texel the number of the one that holds it, or -1. */
type Placed = { region: Region; number: number; at: readonly Ellipse[]; within: Int8Array };
type Face = Sorting & { texture: Masked; keep: readonly string[]; placed: Placed[]; skin: number };

/** The square of a point's distance from the centre, in radii. */
const reach = ([cu, cv, ru, rv]: Ellipse, u: number, v: number): number =>
  ((u - cu) / ru) ** 2 + ((v - cv) / rv) ** 2;

function ellipseNumbers(texture: Masked, at: readonly Ellipse[]): Int8Array {
  return new Int8Array(texture.mask.length).map((_, texel) =>
    at.findIndex((ellipse) => reach(ellipse, across(texture, texel), down(texture, texel)) <= 1),
  );
}

/** Sorts the region's texels that are `wrong` among the other regions that may lie there. */
function sortWithout(face: Face, { region, number }: Placed, wrong: (texel: number) => boolean): void {
  const { rgba, mask } = face.texture;
  const keep = region.onePatch && region.strays !== "sort" ? [...face.keep, ...region.seeds] : face.keep;
  const sorters: Sorter[] = [];
  for (let texel = 0; texel < mask.length; texel++) {
    if (mask[texel] !== number || !wrong(texel)) continue;
    const isAway = ({ within }: Placed) => within[texel]! < 0;
    const key = face.placed.reduce((bits, one) => bits * 2 + Number(isAway(one)), 0);
    if (!sorters[key]) {
      const barred = [region, ...face.placed.filter(isAway).map((one) => one.region)];
      sorters[key] = nearestOf(face, (one) => one.face && !barred.includes(one), keep);
    }
    mask[texel] = sorters[key](colourAt(rgba, texel));
  }
}

/** On a small face the iris's outer shades mix with the skin's, yet no skin belongs in its middle. */
function clearMiddles(face: Face, { region, at, within }: Placed): void {
  const { texture, skin, keep } = face;
  const sorter = nearestOf(face, (one) => one.face && one.id !== "skin" && (one === region || !one.at), keep);
  for (const [texel, ellipse] of within.entries()) {
    if (texture.mask[texel] !== skin || ellipse < 0) continue;
    if (reach(at[ellipse]!, across(texture, texel), down(texture, texel)) <= IRIS_MIDDLE ** 2) {
      texture.mask[texel] = sorter(colourAt(texture.rgba, texel));
    }
  }
}

function irisTexels(texture: Masked, { number, at, within }: Placed): Set<number> {
  const patches = Array.from(patchFinder(texture)(number, within), ({ texels }) => texels.slice().sort());
  const largest: Int32Array[] = [];
  for (const texels of patches) {
    const ellipse = within[texels[0]!]!;
    if (texels.length > (largest[ellipse]?.length ?? 0)) largest[ellipse] = texels;
  }
  function isIris(texels: Int32Array): boolean {
    const ellipse = at[within[texels[0]!]!]!;
    const mean = (of: typeof across) =>
      texels.reduce((sum, one) => sum + of(texture, one), 0) / texels.length;
    const rows = Math.floor(texels.at(-1)! / texture.width) - Math.floor(texels[0]! / texture.width) + 1;
    const tall = texture.mask.length <= SMALL_FACE || rows >= IRIS_HEIGHT * 2 * ellipse[3] * texture.height;
    return tall && (largest.includes(texels) || reach(ellipse, mean(across), mean(down)) <= CENTRED ** 2);
  }
  return new Set(patches.filter(isIris).flatMap((texels) => [...texels]));
}

/** An iris in the lid's shadow can look like skin. Unlike the lid's own shadow, it ends inside the ellipse. */
function takeShadedIris({ texture, skin }: Face, { number, within }: Placed, iris: Set<number>): void {
  for (const { texels, border } of patchFinder(texture)(skin, within)) {
    const enclosed = border.every((texel) => iris.has(texel) || within[texel] === within[texels[0]!]);
    if (enclosed && border.some((texel) => iris.has(texel))) {
      for (const texel of texels) texture.mask[texel] = number;
    }
  }
}

export function sortFace(sorting: Sorting, texture: Masked, keep: readonly string[]): void {
  sortAll(
    texture,
    nearestOf(sorting, ({ face }) => face, keep),
  );
  const placed = sorting.regions.flatMap((region, number) =>
    region.face && region.at
      ? { region, number, at: region.at, within: ellipseNumbers(texture, region.at) }
      : [],
  );
  const face = { ...sorting, texture, keep, placed, skin: regionNumber(sorting.regions, "skin") };
  for (const one of placed) {
    sortWithout(face, one, (texel) => one.within[texel]! < 0);
    if (!one.region.onePatch) continue;
    if (texture.mask.length <= SMALL_FACE) clearMiddles(face, one);
    const iris = irisTexels(texture, one);
    sortWithout(face, one, (texel) => !iris.has(texel));
    takeShadedIris(face, one, iris);
  }
}
