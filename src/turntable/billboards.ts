/** Joints whose meshes the game turns to the camera. Everything here is in the camera's space. */
import type { Triple } from "../formats/models/model-data.ts";
import { axisOf, copyMatrix, type Matrix, placeOf, type ReadMatrix, setAxis } from "./matrices.ts";
import { cross, length, scaled, unit, type Vector } from "./vectors.ts";

/**
 * Keeps divisions by a length from dividing by zero, and marks the cross products too short to
 * give a direction.
 */
const EPSILON = 1.1920929e-7;

const FACING = 1;
const UPRIGHT = 2;
const LEVEL = 3;
const TURNING = 4;

const withLength = (v: Vector, size: number): Triple => scaled(v, size / (EPSILON + length(v)));

/** What is up for someone looking along `v`. */
function upAcross([x, y, z]: Vector): Triple {
  // Square to `v`, and of length one if `v` is: (0, 0.6, 0.8) gives (0, 0.8, -0.6).
  const level = EPSILON + Math.hypot(x, z);
  return [x * (-y / level), level, z * (-y / level)];
}

export function billboardMatrix(
  kind: number,
  perspective: boolean,
  rotateZ: number,
  view: ReadMatrix,
  out: Matrix,
): Matrix {
  const [x, y, z, place] = [axisOf(view, 0), axisOf(view, 1), axisOf(view, 2), placeOf(view)];
  // The lengths of the axes are the joint's scale, put back on each axis that is turned.
  const [sx, sy, sz] = [length(x), length(y), length(z)];
  // The camera is at the origin of its own space, so the way to it is the joint's place reversed.
  // Without perspective it is the same for all joints.
  const toEye: Vector = perspective ? withLength(place, -1) : [0, 0, 1];
  copyMatrix(view, out);

  if (kind === FACING) {
    const right = cross(withLength(y, 1), toEye);
    // When the joint's up axis points at the eye, the product vanishes and gives no right; up is
    // then worked out from the eye's direction.
    if (length(right) >= EPSILON) {
      setAxis(out, 0, scaled(unit(right), sx));
      setAxis(out, 1, withLength(cross(toEye, right), sy));
    } else {
      const up = upAcross(toEye);
      setAxis(out, 0, withLength(cross(up, toEye), sx));
      setAxis(out, 1, scaled(up, sy));
    }
    setAxis(out, 2, scaled(toEye, sz));
  } else if (kind === UPRIGHT) {
    const up = withLength(y, 1);
    const right = cross(up, toEye);
    // Nothing has been set yet, so the joint keeps the matrix it came with.
    if (length(right) < EPSILON) return out;
    setAxis(out, 0, scaled(unit(right), sx));
    setAxis(out, 2, withLength(cross(right, up), sz));
  } else if (kind === LEVEL) {
    const right = withLength(x, 1);
    const front = cross(right, perspective ? unit(upAcross(place)) : [0, 1, 0]);
    if (length(front) < EPSILON) return out;
    setAxis(out, 2, scaled(unit(front), sz));
    setAxis(out, 1, withLength(cross(front, right), sy));
  } else if (kind === TURNING) {
    // Takes only scale and place from the view; the turn is `rotateZ` alone.
    const [cos, sin] = [Math.cos(rotateZ), Math.sin(rotateZ)];
    setAxis(out, 0, [cos * sx, sin * sx, 0]);
    setAxis(out, 1, [-sin * sy, cos * sy, 0]);
    setAxis(out, 2, [0, 0, sz]);
  }
  return out;
}
