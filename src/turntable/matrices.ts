/**
 * Matrices of 4 by 4 that act on columns, kept column by column with the place in elements 12 to 14. What gives a
 * matrix writes it into `out` when there is one, which may be one of the arguments.
 */
import type { Triple } from "../formats/models/model-data.ts";
import type { Vector } from "./vectors.ts";

export type Matrix = number[];
export type ReadMatrix = ArrayLike<number>;

export const identity = (): Matrix => [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/** Axis 0 is X, 1 Y, 2 Z. */
export const axisOf = (m: ReadMatrix, axis: number): Triple => [
  m[axis * 4]!,
  m[axis * 4 + 1]!,
  m[axis * 4 + 2]!,
];
export const placeOf = (m: ReadMatrix): Triple => axisOf(m, 3);

export function setAxis(m: Matrix, axis: number, v: Vector): void {
  m[axis * 4] = v[0];
  m[axis * 4 + 1] = v[1];
  m[axis * 4 + 2] = v[2];
}
export const setPlace = (m: Matrix, place: Vector): void => setAxis(m, 3, place);

export function copyMatrix(m: ReadMatrix, out: Matrix = identity()): Matrix {
  for (let i = 0; i < 16; i++) out[i] = m[i]!;
  return out;
}

/** `b` first, then `a`. Both must be affine, with the last row 0, 0, 0, 1. */
export function multiply(a: ReadMatrix, b: ReadMatrix, out: Matrix = identity()): Matrix {
  // biome-ignore format: the columns
  const a0 = a[0]!, a1 = a[1]!, a2 = a[2]!,
    a4 = a[4]!, a5 = a[5]!, a6 = a[6]!,
    a8 = a[8]!, a9 = a[9]!, a10 = a[10]!,
    a12 = a[12]!, a13 = a[13]!, a14 = a[14]!;
  for (let at = 0; at < 16; at += 4) {
    const x = b[at]!;
    const y = b[at + 1]!;
    const z = b[at + 2]!;
    const w = b[at + 3]!;
    out[at] = a0 * x + a4 * y + a8 * z + a12 * w;
    out[at + 1] = a1 * x + a5 * y + a9 * z + a13 * w;
    out[at + 2] = a2 * x + a6 * y + a10 * z + a14 * w;
    out[at + 3] = w;
  }
  return out;
}

export const applyVector = (m: ReadMatrix, [x, y, z]: Vector): Triple => [
  m[0]! * x + m[4]! * y + m[8]! * z,
  m[1]! * x + m[5]! * y + m[9]! * z,
  m[2]! * x + m[6]! * y + m[10]! * z,
];

export function apply(m: ReadMatrix, place: Vector): Triple {
  const [x, y, z] = applyVector(m, place);
  return [x + m[12]!, y + m[13]!, z + m[14]!];
}

/** A matrix that flattens everything has no inverse: its determinant is taken as 1, so the result stays finite. */
export function invertAffine(m: ReadMatrix, out: Matrix = identity()): Matrix {
  const [a, b, c] = axisOf(m, 0);
  const [d, e, f] = axisOf(m, 1);
  const [g, h, i] = axisOf(m, 2);
  const [x, y, z] = placeOf(m);
  const det = a * (e * i - f * h) - d * (b * i - c * h) + g * (b * f - c * e) || 1;
  setAxis(out, 0, [(e * i - f * h) / det, (c * h - b * i) / det, (b * f - c * e) / det]);
  setAxis(out, 1, [(f * g - d * i) / det, (a * i - c * g) / det, (c * d - a * f) / det]);
  setAxis(out, 2, [(d * h - e * g) / det, (b * g - a * h) / det, (a * e - b * d) / det]);
  setPlace(out, applyVector(out, [-x, -y, -z]));
  return affine(out);
}

function affine(m: Matrix): Matrix {
  m[3] = m[7] = m[11] = 0;
  m[15] = 1;
  return m;
}

/**
 * A joint under its parent: scaled, turned about X, then Y, then Z, then moved. With the parent's accumulated scale
 * it is the game's rule, by which a parent's uneven scale doesn't shear its child.
 */
export function jointMatrix(
  scale: Vector,
  rotation: Vector,
  translation: Vector,
  parentScale: Vector | null = null,
  out: Matrix = identity(),
): Matrix {
  const sx = Math.sin(rotation[0]);
  const cx = Math.cos(rotation[0]);
  const sy = Math.sin(rotation[1]);
  const cy = Math.cos(rotation[1]);
  const sz = Math.sin(rotation[2]);
  const cz = Math.cos(rotation[2]);
  out[0] = cz * cy * scale[0];
  out[1] = sz * cy * scale[0];
  out[2] = -sy * scale[0];
  out[4] = (cz * sx * sy - cx * sz) * scale[1];
  out[5] = (sz * sx * sy + cx * cz) * scale[1];
  out[6] = cy * sx * scale[1];
  out[8] = (cz * cx * sy + sx * sz) * scale[2];
  out[9] = (sz * cx * sy - sx * cz) * scale[2];
  out[10] = cy * cx * scale[2];
  // A parent scaled to nothing has nothing to make up for, and dividing by it would leave no number at all.
  if (parentScale?.[0] && parentScale[1] && parentScale[2]) {
    for (let column = 0; column < 3; column++) {
      for (let row = 0; row < 3; row++) out[column * 4 + row]! *= parentScale[column]! / parentScale[row]!;
    }
  }
  setPlace(out, translation);
  return affine(out);
}
