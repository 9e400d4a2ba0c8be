/** The first guess at a texel's region: the one with the nearest sample colour. */
import type { Region } from "../catalogue/hero-record.ts";
import { distance, type LabOf, onceAColour } from "./lab.ts";
import { colourAt, isOpaque, type Masked, UNPAINTED } from "./texels.ts";

/** A colour's region number, or `UNPAINTED`. */
export type Sorter = (packed: number) => number;

export type Sorting = { regions: readonly Region[]; labOf: LabOf };

export const onBody = ({ body }: Region): boolean => body !== false;

export const regionNumber = (regions: readonly Region[], id: string | undefined): number =>
  regions.findIndex((region) => region.id === id);

/** Of equally near colours the earliest wins, and those to `keep` come last. */
export function nearestOf(
  { regions, labOf }: Sorting,
  allowed: (region: Region) => boolean | undefined,
  keep: readonly string[],
): Sorter {
  const samples = (colours: readonly string[], answer: number) =>
    colours.map((colour) => ({ lab: labOf(Number.parseInt(colour, 16)), answer }));
  const all = [
    ...regions.flatMap((region, number) => (allowed(region) ? samples(region.seeds, number) : [])),
    ...samples(keep, UNPAINTED),
  ];
  return onceAColour((packed) => {
    const own = labOf(packed);
    let least = Number.POSITIVE_INFINITY;
    let best = UNPAINTED;
    for (const { lab, answer } of all) {
      const apart = distance(own, lab);
      if (apart >= least) continue;
      least = apart;
      best = answer;
    }
    return best;
  });
}

export function sortAll({ rgba, mask }: Masked, sorter: Sorter): void {
  for (let texel = 0; texel < mask.length; texel++) {
    if (isOpaque(rgba, texel)) mask[texel] = sorter(colourAt(rgba, texel));
  }
}

/** How many opaque texels each value of the mask has. */
export function countsOf({ rgba, mask }: Masked): { of: Uint32Array; opaque: number } {
  const of = new Uint32Array(256);
  for (let texel = 0; texel < mask.length; texel++) if (isOpaque(rgba, texel)) of[mask[texel]!]!++;
  return { of, opaque: of.reduce((sum, count) => sum + count, 0) };
}
