/** Repainting. A texel keeps its brightness against its region's typical one, so the disc's shading survives. */
import type { Hero, HeroColors, Region } from "../catalogue/hero-record.ts";
import { BYTES_A_STEP, hex, isColour, type Lab, lab, rgbFromLab, rgbOf } from "./lab.ts";
import type { Reference, References, SortedTexture } from "./prepare.ts";
import { regionNumber } from "./seeds.ts";

/** From this chroma on a region has full highlights. White cloth has none: its brightest texels are its colour. */
const GREY_CHROMA = 12;
const LEVELS = 256;
const MOST_SATURATION = 1.5;

/** A region's new colour for a lightness that a texel had on the disc. */
type Ramp = (lightness: number) => Lab;

const labOf = (colour: string): Lab => lab(rgbOf(colour));

/** Raised a little, so that black has a ratio too. */
const ratio = (lightness: number, to: number): number => (lightness + 10) / (to + 10);
const saturation = (brighter: number): number => Math.sqrt(Math.min(MOST_SATURATION, brighter));

function ramp(colour: string, typical: Reference): Ramp {
  const [own, a, b] = labOf(colour);
  const gloss = Math.min(1, (Math.hypot(...labOf(typical.color).slice(1)) / GREY_CHROMA) ** 2);
  return (lightness) => {
    const k = ratio(lightness, typical.lightness);
    if (lightness <= typical.lightness) return [own * k, a * k, b * k];
    const above = Math.min(1, (lightness - typical.lightness) / Math.max(1, 100 - typical.lightness));
    const white = gloss * above ** 2;
    const lit = Math.min(100, own * k);
    return [lit + (100 - lit) * white, a * k * (1 - white), b * k * (1 - white)];
  };
}

/** What a region without a colour of its own follows: the other's new colour, and its typical one. */
type Lead = { colour: string; typical: Reference };

function leadOf(hero: Hero, { id, follows }: Region, refs: References, chosen: HeroColors): Lead | null {
  if (!follows || isColour(chosen[id])) return null;
  const typical = refs[regionNumber(hero.regions, follows)];
  const colour = chosen[follows];
  return typical && isColour(colour) ? { colour, typical } : null;
}

/** A follower keeps its hue and changes its brightness as its lead does. */
function followRamp(typical: Reference, lead: Lead): Ramp {
  const [, a, b] = labOf(typical.color);
  const k = ratio(labOf(lead.colour)[0], lead.typical.lightness);
  return (lightness) => [Math.min(100, (lightness + 10) * k - 10), a * saturation(k), b * saturation(k)];
}

/** The chosen colours, and those that following regions have by them. */
export function effectiveColors(hero: Hero, refs: References, chosen: HeroColors): HeroColors {
  const colors = { ...chosen };
  for (const [number, region] of hero.regions.entries()) {
    const typical = refs[number];
    const lead = leadOf(hero, region, refs, chosen);
    if (!typical || !lead) continue;
    const [own, a, b] = labOf(typical.color);
    const k = ratio(labOf(lead.colour)[0], labOf(lead.typical.color)[0]);
    colors[region.id] = hex(rgbFromLab([Math.min(100, own * k), a * saturation(k), b * saturation(k)]));
  }
  return colors;
}

/** Which values of a mask are painted, and for each of those and each lightness byte a texel without alpha. */
export type Paints = { painted: Uint8Array; shades: Uint8Array };

/** One set of paints serves all the textures of a preparation. */
export function paintsFor(hero: Hero, refs: References, chosen: HeroColors): Paints {
  const painted = new Uint8Array(LEVELS);
  const shades = new Uint8Array(hero.regions.length * LEVELS * 4);
  for (const [number, region] of hero.regions.entries()) {
    const typical = refs[number];
    const colour = chosen[region.id];
    const lead = leadOf(hero, region, refs, chosen);
    const shade = typical && (isColour(colour) ? ramp(colour, typical) : lead && followRamp(typical, lead));
    if (!shade) continue;
    painted[number] = 1;
    for (let level = 0; level < LEVELS; level++) {
      shades.set(rgbFromLab(shade(level / BYTES_A_STEP)), (number * LEVELS + level) * 4);
    }
  }
  return { painted, shades };
}

const words = (bytes: Uint8Array) => new Int32Array(bytes.buffer, bytes.byteOffset, bytes.length >> 2);

/** Where each run of texels of one region and one alpha ends, and the few texels that blend. */
type Layout = { runEnds: Int32Array; blended: Int32Array };

const layouts = new WeakMap<SortedTexture, Layout>();

/** Worked out at a texture's first repaint: the others come at every step of a dragged picker. */
function layoutOf(rgba: Uint8Array, sorted: SortedTexture): Layout {
  let layout = layouts.get(sorted);
  if (!layout) {
    const { mask, mix } = sorted;
    const runEnds: number[] = [];
    const blended: number[] = [];
    for (let end = 1; end < mask.length; end++) {
      if (mask[end] !== mask[end - 1] || rgba[end * 4 + 3] !== rgba[end * 4 - 1]) runEnds.push(end);
    }
    runEnds.push(mask.length);
    for (let texel = 0; texel < mix.length; texel++) if (mix[texel]) blended.push(texel);
    layout = { runEnds: Int32Array.from(runEnds), blended: Int32Array.from(blended) };
    layouts.set(sorted, layout);
  }
  return layout;
}

/** A texel is one word, and four go to a step: a loop's own checks cost more than a texel does. */
function paintRuns(
  out: Uint8Array,
  { mask, lightness }: SortedTexture,
  { painted, shades }: Paints,
  runEnds: Int32Array,
): void {
  const texels = words(out);
  const shadeWords = words(shades);
  const alphaBits = words(Uint8Array.of(0, 0, 0, 255))[0]!;
  for (let run = 0, at = 0; run < runEnds.length; at = runEnds[run++]!) {
    if (!painted[mask[at]!]) continue;
    const end = runEnds[run]!;
    const row = mask[at]! * LEVELS;
    const alpha = texels[at]! & alphaBits;
    for (; at < end - 3; at += 4) {
      texels[at] = alpha | shadeWords[row | lightness[at]!]!;
      texels[at + 1] = alpha | shadeWords[row | lightness[at + 1]!]!;
      texels[at + 2] = alpha | shadeWords[row | lightness[at + 2]!]!;
      texels[at + 3] = alpha | shadeWords[row | lightness[at + 3]!]!;
    }
    for (; at < end; at++) texels[at] = alpha | shadeWords[row | lightness[at]!]!;
  }
}

function blend(out: Uint8Array, rgba: Uint8Array, sorted: SortedTexture, { painted, shades }: Paints): void {
  const { second, mix, lightness } = sorted;
  const rounded = new Uint8ClampedArray(out.buffer, out.byteOffset, out.length);
  for (const texel of layoutOf(rgba, sorted).blended) {
    const other = second[texel]!;
    const shade = (other * LEVELS + lightness[texel]!) * 4;
    const share = mix[texel]! / 255;
    for (let channel = 0, at = texel * 4; channel < 3; channel++, at++) {
      const towards = painted[other] ? shades[shade + channel]! : rgba[at]!;
      rounded[at] = out[at]! + (towards - out[at]!) * share;
    }
  }
}

export function recolor(
  rgba: Uint8Array,
  sorted: SortedTexture,
  paints: Paints,
  out: Uint8Array = new Uint8Array(rgba.length),
): Uint8Array {
  out.set(rgba);
  if (paints.painted.includes(1)) {
    paintRuns(out, sorted, paints, layoutOf(rgba, sorted).runEnds);
    blend(out, rgba, sorted, paints);
  }
  return out;
}
