/** Textures painted texel by texel. */
import { compressedTexture, texture } from "../discs/textures.ts";
import type { ImageSpec } from "../models/scene.ts";
import { type Cell, mix, within } from "./surfaces.ts";

export type Colour = readonly [number, number, number];
/** A stuff's deepest, middle and brightest shade. */
export type Ramp = readonly [Colour, Colour, Colour];
export type Painter = (u: number, v: number) => Colour;

export function colour(hex: string): Colour {
  const value = Number.parseInt(hex, 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

export const blend = (a: Colour, b: Colour, t: number): Colour => [
  mix(a[0], b[0], within(t)),
  mix(a[1], b[1], within(t)),
  mix(a[2], b[2], within(t)),
];

/** From three shades "rrggbb rrggbb rrggbb", or around one. */
export function ramp(shades: string): Ramp {
  const [first, middle, bright] = shades.split(" ").map(colour);
  if (middle && bright) return [first!, middle, bright];
  return [blend(first!, [10, 8, 24], 0.3), first!, blend(first!, [255, 250, 235], 0.14)];
}

/** -1 is the deepest shade and 1 the brightest. */
export const shade = (shades: Ramp, light = 0): Colour =>
  blend(shades[1], shades[light < 0 ? 0 : 2], Math.abs(light));

/** A texture with the rule it was painted by, for those who want it in another format. */
export type PaintedImage = ImageSpec & { paint: Painter };

const to565 = ([r, g, b]: Colour): number =>
  (Math.round((r * 31) / 255) << 11) | (Math.round((g * 63) / 255) << 5) | Math.round((b * 31) / 255);

const apart = (a: Colour, b: Colour) => (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2;

/** Sixteen bits a texel, for what has fine lines. */
export function plainImage(width: number, height: number, paint: Painter): PaintedImage {
  const texel = (x: number, y: number) => to565(paint((x + 0.5) / width, (y + 0.5) / height));
  return { format: 4, width, height, texels: texture(4, { width, height }, texel), paint };
}

/** The place among these colours of the one that is nearest to `to`, or with a `way` of -1 furthest from it. */
function nearest(colours: readonly Colour[], to: Colour, way = 1): number {
  let best = 0;
  let least = Infinity;
  for (let i = 0; i < colours.length; i++) {
    const distance = apart(colours[i]!, to) * way;
    if (distance >= least) continue;
    best = i;
    least = distance;
  }
  return best;
}

/** Compressed, as most of the games' textures are. */
export function compressedImage(width: number, height: number, paint: Painter): PaintedImage {
  const texels = compressedTexture({ width, height }, (left, top) => {
    const all: Colour[] = [];
    for (let i = 0; i < 16; i++)
      all.push(paint((left + (i & 3) + 0.5) / width, (top + (i >> 2) + 0.5) / height));
    const one = all[nearest(all, all[0]!, -1)]!;
    const other = all[nearest(all, one, -1)]!;
    const [high, low] = to565(other) > to565(one) ? [other, one] : [one, other];
    const choices =
      to565(high) === to565(low) ? [high] : [high, low, blend(high, low, 1 / 3), blend(high, low, 2 / 3)];
    const rows: [number, number, number, number] = [0, 0, 0, 0];
    for (let i = 0; i < 16; i++) rows[i >> 2] = (rows[i >> 2]! << 2) | nearest(choices, all[i]!);
    return { colours: [to565(high), to565(low)], rows };
  });
  return { format: 14, width, height, texels, paint };
}

const ATLAS = 256;
/** Left, top, width and height in texels. */
export type Patch = readonly [number, number, number, number];
/** Surfaces keep this far from a patch's edge, or its neighbour would show when the texture is filtered. */
const MARGIN = 2;

export const cellOf = ([left, top, width, height]: Patch): Cell => [
  (left + MARGIN) / ATLAS,
  (top + MARGIN) / ATLAS,
  (width - 2 * MARGIN) / ATLAS,
  (height - 2 * MARGIN) / ATLAS,
];

export function atlas<Name extends string>(
  patches: Record<Name, Patch>,
  painters: Record<Name, Painter>,
  ground: Colour,
): PaintedImage {
  const all = (Object.keys(patches) as Name[]).map((name) => ({
    patch: patches[name],
    cell: cellOf(patches[name]),
    paint: painters[name],
  }));
  const owners = new Int8Array(ATLAS * ATLAS).fill(-1);
  for (const [i, { patch }] of all.entries()) {
    const [left, top, width, height] = patch;
    for (let y = top; y < top + height; y++) owners.fill(i, y * ATLAS + left, y * ATLAS + left + width);
  }
  return compressedImage(ATLAS, ATLAS, (u, v) => {
    const found = all[owners[Math.floor(v * ATLAS) * ATLAS + Math.floor(u * ATLAS)]!];
    if (!found) return ground;
    const { cell, paint } = found;
    return paint(within((u - cell[0]) / cell[2]), within((v - cell[1]) / cell[3]));
  });
}
