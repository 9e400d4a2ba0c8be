/** Places and directions: three numbers x, y, z. */
import type { Triple } from "../formats/models/model-data.ts";

export type Vector = Readonly<Triple>;

export const tripleAt = (values: ArrayLike<number>, at: number): Triple => [
  values[at]!,
  values[at + 1]!,
  values[at + 2]!,
];

export const add = (a: Vector, b: Vector): Triple => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
export const sub = (a: Vector, b: Vector): Triple => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
export const scaled = (v: Vector, by: number): Triple => [v[0] * by, v[1] * by, v[2] * by];
/** Axis by axis. */
export const times = (a: Vector, b: Vector): Triple => [a[0] * b[0], a[1] * b[1], a[2] * b[2]];
export const dot = (a: Vector, b: Vector): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const length = (v: Vector): number => Math.sqrt(dot(v, v));

export const cross = (a: Vector, b: Vector): Triple => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];

/** `a`, and `b` taken `by` times. */
export const addScaled = (a: Vector, b: Vector, by: number): Triple => [
  a[0] + b[0] * by,
  a[1] + b[1] * by,
  a[2] + b[2] * by,
];

/** A direction without length stays so. */
export const unit = (v: Vector): Triple => scaled(v, 1 / (length(v) || 1));

/** The game's own way to a length of one, which its limbs are bent with. */
export const gameUnit = (v: Vector): Triple => scaled(v, Math.sqrt(1 / (1e-10 + dot(v, v))));

/** `v` turned about `axis` by the right-hand rule. */
export function turnAbout(axis: Vector, angle: number, v: Vector): Triple {
  const k = gameUnit(axis);
  const cos = Math.cos(angle);
  return addScaled(addScaled(scaled(v, cos), cross(k, v), Math.sin(angle)), k, dot(k, v) * (1 - cos));
}

export const clamp = (value: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, value));

/** The way from 0 to 1, which begins and ends slowly. */
export function ease(t: number): number {
  const within = clamp(t, 0, 1);
  return within * within * (3 - 2 * within);
}
