/** What the sound is made of in each step, and how much that differs before and after it (Foote's novelty). */
import { bandEdge, bandsOf, clamp, loudness, mean, monoOf, type Sound } from "./spectrum.ts";

const BANDS = 40;
const BASS_BELOW = 260;
/** Two and four seconds to each side. */
const HALF_WIDTHS = [8, 16];

/** `centroid` is in hertz; `bass` is the low bands' share of the level. */
export type Texture = Record<"novelty" | "centroid" | "bass", Float32Array>;

/** Notes and instruments without loudness: each step's bands against the song's, at unit length. */
function shapesOf(features: Float64Array[]): Float64Array[] {
  const usual = new Float64Array(BANDS).map((_, band) => mean(features.map((feature) => feature[band]!)));
  return features.map((feature) => {
    const apart = feature.map((value, band) => value - usual[band]!);
    const middle = mean(apart);
    const shape = apart.map((value) => value - middle);
    const length = Math.hypot(...shape) || 1;
    return shape.map((value) => value / length);
  });
}

/**
 * The kernel is a taper times itself and the steps' similarity a dot product, so its sum is the squared length of the
 * tapered sum of the shapes: no matrix of all similarities is needed.
 */
function noveltyOf(shapes: Float64Array[]): Float32Array {
  const novelty = new Float32Array(shapes.length);
  const sum = new Float64Array(BANDS);
  for (const half of HALF_WIDTHS) {
    const taper = new Float64Array(2 * half).map((_, a) => {
      const u = a - half + 0.5;
      return Math.sign(u) * Math.exp(-0.5 * (u / (0.55 * half)) ** 2);
    });
    const weight = taper.reduce((total, value) => total + Math.abs(value), 0) ** 2;
    for (let t = 0; t < shapes.length; t++) {
      sum.fill(0);
      for (let a = 0; a < taper.length; a++) {
        const shape = shapes[clamp(t + a - half, 0, shapes.length - 1)]!;
        for (let band = 0; band < BANDS; band++) sum[band]! += taper[a]! * shape[band]!;
      }
      novelty[t]! += Math.hypot(...sum) ** 2 / weight / HALF_WIDTHS.length;
    }
  }
  return novelty;
}

export function textureOf(sound: Sound, count: number, size: number): Texture {
  const mono = monoOf(sound);
  const bands = bandsOf(mono, BANDS);
  const middles = Array.from({ length: BANDS }, (_, band) => bandEdge(band + 0.5, BANDS));
  const levels = Array.from({ length: count }, (_, step) => bands(((step + 0.5) * size) / mono.factor));
  const weighted = (weightOf: (middle: number) => number) =>
    Float32Array.from(levels, (level) => {
      const total = mean(level) * BANDS;
      return total > 1e-9
        ? level.reduce((sum, value, band) => sum + value * weightOf(middles[band]!), 0) / total
        : 0;
    });
  return {
    novelty: noveltyOf(shapesOf(levels.map((level) => level.map(loudness)))),
    centroid: weighted((middle) => middle),
    bass: weighted((middle) => Number(middle < BASS_BELOW)),
  };
}
