/** Islands of one region on a texture. */
import { isOpaque, type Masked, neighbours } from "./texels.ts";

/** Views that hold until the next patch is found. The border's order decides ties. */
export type Patch = { texels: Int32Array; border: Int32Array };

const TEXELS_A_SPECK = 12_000;
const SMALLEST_SPECK = 3;
const TIDY_PASSES = 2;

/**
 * Gives the patches of a value of the mask, in the order of their first texels. With `groups`, only texels of the
 * same number join, and those of a negative one are in no patch.
 */
export function patchFinder(texture: Masked): (label: number, groups?: Int8Array) => Generator<Patch> {
  const { rgba, mask } = texture;
  const stack = new Int32Array(mask.length);
  const texels = new Int32Array(mask.length);
  const border = new Int32Array(mask.length);
  const taken = new Uint8Array(mask.length);
  /** The last patch that a texel bordered on. */
  const bordered = new Int32Array(mask.length);
  const around = new Int32Array(8);
  let number = 0;

  function grow(start: number, groups: Int8Array | undefined): Patch {
    const label = mask[start];
    let [height, size, edge] = [1, 0, 0];
    number++;
    stack[0] = start;
    taken[start] = 1;
    while (height) {
      const texel = stack[--height]!;
      texels[size++] = texel;
      for (let at = 0, count = neighbours(texture, texel, around); at < count; at++) {
        const other = around[at]!;
        if (!isOpaque(rgba, other)) continue;
        if (mask[other] === label && (!groups || groups[other] === groups[start])) {
          if (!taken[other]) stack[height++] = other;
          taken[other] = 1;
        } else if (bordered[other] !== number) {
          bordered[other] = number;
          border[edge++] = other;
        }
      }
    }
    return { texels: texels.subarray(0, size), border: border.subarray(0, edge) };
  }

  return function* (label, groups) {
    taken.fill(0);
    for (let start = 0; start < mask.length; start++) {
      if (mask[start] !== label || taken[start] || !isOpaque(rgba, start)) continue;
      if (!groups || groups[start]! >= 0) yield grow(start, groups);
    }
  };
}

function commonest(mask: Uint8Array, border: Int32Array): number {
  const counts = new Map<number, number>();
  for (const texel of border) counts.set(mask[texel]!, (counts.get(mask[texel]!) ?? 0) + 1);
  return [...counts].reduce((best, next) => (next[1] > best[1] ? next : best))[0];
}

/** Merges specks, unpainted ones too, into what lies around them. */
export function tidy(texture: Masked): void {
  const { mask } = texture;
  const speck = Math.max(SMALLEST_SPECK, Math.round(mask.length / TEXELS_A_SPECK));
  const patchesOf = patchFinder(texture);
  for (let pass = 0, changed = true; changed && pass < TIDY_PASSES; pass++) {
    changed = false;
    for (const label of new Set(mask)) {
      for (const { texels, border } of patchesOf(label)) {
        if (texels.length >= speck || !border.length) continue;
        const surrounding = commonest(mask, border);
        for (const texel of texels) mask[texel] = surrounding;
        changed = true;
      }
    }
  }
}
