/** Sorts a texture's texels into a hero's colour regions. */
import type { Picture } from "../../formats/textures/gx-texture.ts";
import type { Hero } from "../catalogue/hero-record.ts";
import { placeSkirtAndSocks, sortMotorcycle } from "./by-place.ts";
import { sortFace } from "./face.ts";
import { labCache } from "./lab.ts";
import { tidy } from "./patches.ts";
import { countsOf, nearestOf, onBody, regionNumber, type Sorting, sortAll } from "./seeds.ts";
import { colourAt, type Masked, type Size, UNPAINTED } from "./texels.ts";

/** Up to this many texels on the disc, a texture is a gradient map. */
const SMALLEST = 32 * 32;
/** The least share of skin on a face. */
const FACE_SHARE = 0.6;
/** The most texels of other regions on a part's texture, for each of the region that it is drawn in. */
const PART_OTHERS = 0.5;

function isFace({ regions }: Sorting, texture: Masked): boolean {
  const { of, opaque } = countsOf(texture);
  return opaque > 0 && (of[regionNumber(regions, "skin")] ?? 0) / opaque >= FACE_SHARE;
}

/** Equipment that is drawn in another region's colours is known by having a texture to itself. */
function handToParts(sorting: Sorting, texture: Masked): void {
  const { rgba, mask } = texture;
  for (const [number, { part, keep }] of sorting.regions.entries()) {
    if (!part) continue;
    const { of, opaque } = countsOf(texture);
    const drawnIn = of[regionNumber(sorting.regions, part)] ?? 0;
    if (!drawnIn || opaque - of[UNPAINTED]! - drawnIn > PART_OTHERS * drawnIn) continue;
    const sorter = keep && nearestOf(sorting, () => true, keep);
    for (let texel = 0; texel < mask.length; texel++) {
      if (mask[texel] === UNPAINTED) continue;
      mask[texel] = sorter?.(colourAt(rgba, texel)) === UNPAINTED ? UNPAINTED : number;
    }
  }
}

/** `disc` is the size of the disc's texture, where the picture is an HD image of it. */
export function classify(
  hero: Hero,
  picture: Picture,
  disc: Size = picture,
  labOf = labCache(),
): { mask: Uint8Array; face: boolean } {
  const { width, height, rgba } = picture;
  const mask = new Uint8Array(width * height).fill(UNPAINTED);
  const texture = { width, height, rgba, mask };
  if (hero.vehicle) sortMotorcycle(hero.regions, texture, disc);
  if (hero.vehicle || disc.width * disc.height <= SMALLEST) return { mask, face: false };

  const sorting = { regions: hero.regions, labOf };
  const keepBody = hero.keepBody ?? hero.keep;
  sortAll(texture, nearestOf(sorting, onBody, keepBody));
  const face = isFace(sorting, texture);
  if (face) sortFace(sorting, texture, hero.keep);
  tidy(texture);
  if (!face) handToParts(sorting, texture);
  if (!face && hero.id === "rui") placeSkirtAndSocks(sorting, texture, keepBody);
  return { mask, face };
}
