/** Turns: matrices that only rotate, and the three angles that a joint keeps one as. */
import type { Triple } from "../../formats/models/model-data.ts";
import {
  axisOf,
  identity,
  jointMatrix,
  type Matrix,
  type ReadMatrix,
  setAxis,
} from "../../turntable/matrices.ts";
import { addScaled, cross, dot, length, scaled, unit, type Vector } from "../../turntable/vectors.ts";

export const ORIGIN: Vector = [0, 0, 0];
export const UNSCALED: Vector = [1, 1, 1];

/** The matrix whose three axes `axis` gives, at the origin. */
export function withAxes(axis: (index: number) => Vector): Matrix {
  const turn = identity();
  for (let index = 0; index < 3; index++) setAxis(turn, index, axis(index));
  return turn;
}

/** A matrix without its scale and place. */
export const rotationOf = (m: ReadMatrix): Matrix => withAxes((axis) => unit(axisOf(m, axis)));

/** For a turn, the way back. */
export const transposed = (m: ReadMatrix): Matrix => withAxes((row) => [m[row]!, m[4 + row]!, m[8 + row]!]);

export const turnOf = (angles: Vector): Matrix => jointMatrix(UNSCALED, angles, ORIGIN);

/** The angles about X, then Y, then Z. At a quarter turn about Y the other two fall together; X then takes it all. */
export function eulerOf(turn: ReadMatrix): Triple {
  const sine = Math.min(1, Math.max(-1, -turn[2]!));
  return Math.abs(sine) < 0.99999
    ? [Math.atan2(turn[6]!, turn[10]!), Math.asin(sine), Math.atan2(turn[1]!, turn[0]!)]
    : [Math.atan2(-turn[9]!, turn[5]!), Math.asin(sine), 0];
}

const AXES: readonly Vector[] = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
];

/** By the right-hand rule about a unit axis. */
function axisTurn(axis: Vector, angle: number): Matrix {
  const [sin, cos] = [Math.sin(angle), Math.cos(angle)];
  return withAxes((i) =>
    addScaled(addScaled(scaled(AXES[i]!, cos), cross(axis, AXES[i]!), sin), axis, axis[i]! * (1 - cos)),
  );
}

/** The shortest turn from one unit direction to another; they count as parallel below that sine. */
export function turnBetween(from: Vector, to: Vector, parallel = 1e-6): Matrix {
  const axis = cross(from, to);
  const sine = length(axis);
  if (sine >= parallel) return axisTurn(scaled(axis, 1 / sine), Math.atan2(sine, dot(from, to)));
  if (dot(from, to) > 0) return identity();
  return axisTurn(unit(cross(AXES[Math.abs(from[0]) < 0.9 ? 0 : 1]!, from)), Math.PI);
}

/** The angle between two turns. */
export function turnApart(a: ReadMatrix, b: ReadMatrix): number {
  let trace = 0;
  for (let axis = 0; axis < 3; axis++) trace += dot(axisOf(a, axis), axisOf(b, axis));
  return Math.acos(Math.min(1, Math.max(-1, (trace - 1) / 2)));
}

/** A turn taken only so far. Half a turn has no one axis to tell; it is taken whole or not at all. */
export function partOfTurn(turn: ReadMatrix, share: number): Matrix {
  const axis: Vector = [turn[6]! - turn[9]!, turn[8]! - turn[2]!, turn[1]! - turn[4]!];
  const angle = turnApart(turn, identity());
  if (length(axis) < 1e-6) return share < 0.5 ? identity() : withAxes((i) => axisOf(turn, i));
  return axisTurn(unit(axis), angle * share);
}
