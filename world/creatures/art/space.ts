/** Places and colours are both three numbers. Y is up, a creature looks along Z, and its head is about 1 in radius. */
export type Vec = readonly [number, number, number];

export const plus = (a: Vec, b: Vec, times = 1): Vec => [
  a[0] + b[0] * times,
  a[1] + b[1] * times,
  a[2] + b[2] * times,
];
export const minus = (a: Vec, b: Vec): Vec => plus(a, b, -1);
export const times = (a: Vec, by: number): Vec => [a[0] * by, a[1] * by, a[2] * by];
export const dot = (a: Vec, b: Vec): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const cross = (a: Vec, b: Vec): Vec => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];
export const span = (a: Vec): number => Math.sqrt(dot(a, a));
export const unit = (a: Vec): Vec => times(a, 1 / (span(a) || 1));
export const mix = (a: Vec, b: Vec, part: number): Vec => plus(a, minus(b, a), part);
export const clamp = (value: number): number => Math.max(0, Math.min(1, value));

/** From 0 at `from` to 1 at `to`, without a kink. */
export function ease(from: number, to: number, value: number): number {
  const t = clamp((value - from) / (to - from));
  return t * t * (3 - 2 * t);
}

/** The Bézier curve of these values. */
export function curve(values: readonly number[], t: number): number {
  const left = [...values];
  for (let n = left.length - 1; n > 0; n--)
    for (let i = 0; i < n; i++) left[i]! += (left[i + 1]! - left[i]!) * t;
  return left[0]!;
}

export function along(points: readonly Vec[]): (t: number) => Vec {
  const [x = [], y = [], z = []] = [0, 1, 2].map((axis) => points.map((point) => point[axis]!));
  return (t) => [curve(x, t), curve(y, t), curve(z, t)];
}

/** The direction at a longitude from the front and a latitude from the equator. */
export const towards = (around: number, up: number): Vec => [
  Math.sin(around) * Math.cos(up),
  Math.sin(up),
  Math.cos(around) * Math.cos(up),
];

export function hsl(hue: number, saturation: number, lightness: number): Vec {
  const reach = clamp(saturation) * Math.min(lightness, 1 - lightness);
  const channel = (n: number) => {
    const k = (((n + hue / 30) % 12) + 12) % 12;
    return lightness - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1));
  };
  return [channel(0), channel(8), channel(4)];
}

export const WHITE: Vec = [1, 1, 1];
export const INK: Vec = [0.13, 0.09, 0.18];
export const SIDES = [1, -1] as const;

/** RGBA bytes, the top row first. */
export type Picture = { width: number; height: number; rgba: Uint8Array };
