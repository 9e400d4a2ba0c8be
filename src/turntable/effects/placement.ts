/** Where an emitter stands: a point is scaled, turned, then moved. Turns are quaternions x, y, z, w. */
import type { Triple } from "../../formats/models/model-data.ts";
import { axisOf, placeOf, type ReadMatrix } from "../matrices.ts";
import { add, addScaled, cross, dot, length, scaled, sub, times, unit, type Vector } from "../vectors.ts";

export type Turn = readonly [number, number, number, number];
export type Placement = { t: Vector; q: Turn; s: Vector };

/**
 * Sizes below this count as zero in `normalised`, `qnormal` and `rotateAbout`, which then skip
 * dividing by them.
 */
const NOTHING = 1e-12;

export const NO_TURN: Turn = [0, 0, 0, 1];
export const ZERO: Vector = [0, 0, 0];
export const UNPLACED: Placement = { t: ZERO, q: NO_TURN, s: [1, 1, 1] };

export const normalised = (v: Vector): Vector => (length(v) > NOTHING ? unit(v) : ZERO);

export function qnormal([x, y, z, w]: Turn): Turn {
  const size = Math.sqrt(x * x + y * y + z * z + w * w);
  return size < NOTHING ? NO_TURN : [x / size, y / size, z / size, w / size];
}

/** `b` first, then `a`. */
export const qmul = (a: Turn, b: Turn): Turn => [
  a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1],
  a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
  a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3],
  a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2],
];

/**
 * The axis must have a length of 1, or the result is no unit quaternion. The parts hold half the
 * angle: half a turn about Z gives 0, 0, 1, 0.
 */
function qaxis(axis: Vector, angle: number): Turn {
  const sin = Math.sin(angle / 2);
  return [axis[0] * sin, axis[1] * sin, axis[2] * sin, Math.cos(angle / 2)];
}

/** About X first, then Y, then Z. */
export const qeuler = ([x, y, z]: Vector): Turn =>
  qmul(qaxis([0, 0, 1], z), qmul(qaxis([0, 1, 0], y), qaxis([1, 0, 0], x)));

/**
 * This is q v q⁻¹ written out with two cross products: v + 2w(a × v) + a × 2(a × v), where a is
 * the first three parts. It holds only for a quaternion of length 1, so callers pass normalised
 * ones.
 */
function turned(q: Turn, v: Vector): Triple {
  const axis: Vector = [q[0], q[1], q[2]];
  const twice = scaled(cross(axis, v), 2);
  return add(addScaled(v, twice, q[3]), cross(axis, twice));
}

export const rotateAbout = (v: Vector, axis: Vector, angle: number): Vector =>
  length(axis) > NOTHING ? turned(qaxis(unit(axis), angle), v) : v;

function qslerp(a: Turn, b: Turn, part: number): Turn {
  // `q` and `-q` are the same turn, so a negative cosine flips the sign of `b`'s weight below, and
  // the blend takes the shorter way round.
  const cos = a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
  const angle = Math.acos(Math.min(1, Math.abs(cos)));
  // For small angles the quotient of sines nears the plain share, and at 0 it would be 0 divided
  // by 0.
  const weight = (share: number) => (angle < 1e-4 ? share : Math.sin(share * angle) / Math.sin(angle));
  const [ofA, ofB] = [weight(1 - part), cos < 0 ? -weight(part) : weight(part)];
  const mixed = (i: number) => a[i]! * ofA + b[i]! * ofB;
  return qnormal([mixed(0), mixed(1), mixed(2), mixed(3)]);
}

export const placed = ({ t, q, s }: Placement, point: Vector): Triple => add(t, turned(q, times(s, point)));

/** How much a placement stretches what lies along a direction. */
export const scaleAlong = ({ q, s }: Placement, direction: Vector): number => {
  // The conjugate turns the direction back into the placement's own axes, along which the scale
  // applies.
  const own = turned([-q[0], -q[1], -q[2], q[3]], direction);
  // For a unit direction this weighs each axis's scale by the square of its part. With a scale of
  // 2, 1, 1, a direction halfway between X and Y gives 0.5 * 2 + 0.5 * 1 = 1.5.
  return dot(own, times(s, own));
};

/**
 * Scales are multiplied axis by axis, since a placement can't hold the shear that an uneven parent
 * scale would give a turned child. The child's place does go through the parent's full scale and
 * turn.
 */
export const fcompose = (parent: Placement, { t, q, s }: Placement): Placement => ({
  t: placed(parent, t),
  q: qnormal(qmul(parent.q, q)),
  s: times(parent.s, s),
});

export const flerp = (a: Placement, b: Placement, part: number): Placement => ({
  t: addScaled(a.t, sub(b.t, a.t), part),
  q: qslerp(a.q, b.q, part),
  s: addScaled(a.s, sub(b.s, a.s), part),
});

/** A joint's matrix taken apart. One that mirrors gets a negative scale along X. */
export function placementOf(matrix: ReadMatrix): Placement {
  const [axisX, axisY, axisZ] = [axisOf(matrix, 0), axisOf(matrix, 1), axisOf(matrix, 2)];
  // A quaternion can't mirror. Negating both the X axis and its scale leaves their product as it
  // was, but makes the axes right-handed.
  const hand = dot(cross(axisX, axisY), axisZ) < 0 ? -1 : 1;
  const [x, y, z] = [scaled(unit(axisX), hand), unit(axisY), unit(axisZ)];
  // Each row is the quaternion times one of its own parts; the row of the largest part is the most exact.
  const rows: Turn[] = [
    [1 + x[0] - y[1] - z[2], x[1] + y[0], x[2] + z[0], y[2] - z[1]],
    [x[1] + y[0], 1 - x[0] + y[1] - z[2], y[2] + z[1], z[0] - x[2]],
    [x[2] + z[0], y[2] + z[1], 1 - x[0] - y[1] + z[2], x[1] - y[0]],
    [y[2] - z[1], z[0] - x[2], x[1] - y[0], 1 + x[0] + y[1] + z[2]],
  ];
  // Each diagonal element is four times the square of one part. For perpendicular unit axes the
  // four add up to 4, so the largest is at least 1 and its row is never near zero. Ties keep the
  // earlier pick, starting from w.
  const best = rows.reduce((most, row, i) => (row[i]! > rows[most]![most]! ? i : most), 3);
  return {
    t: placeOf(matrix),
    q: qnormal(rows[best]!),
    s: [length(axisX) * hand, length(axisY), length(axisZ)],
  };
}
