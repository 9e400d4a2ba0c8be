/** The game's own bending of limbs toward their targets, and its pinning of joints to other joints' places. */
import type { Constraint, ModelJoint, Triple } from "../formats/models/model-data.ts";
import { axisOf, type Matrix, placeOf, type ReadMatrix, setAxis, setPlace } from "./matrices.ts";
import { add, addScaled, cross, dot, gameUnit, scaled, sub, turnAbout, type Vector } from "./vectors.ts";

/** A joint's part in a limb. */
export const JOINT1 = 1;
export const JOINT2 = 2;
export const EFFECTOR = 3;
/** How a joint follows another: it takes its place, or its limb bends toward it. */
export const PLACE = 1;
export const POLE = 3;

/** A target nearer than this, squared, gives its limb no direction. */
const SHORTEST_REACH = 1e-8;
const ORIGIN: Vector = [0, 0, 0];

type Linked = Pick<ModelJoint, "parent" | "constraint">;
type Hint = NonNullable<Constraint["hint"]>;

/** The joints that a joint follows in one way. */
export const followed = (joint: Linked | undefined, type: number): number[] =>
  (joint?.constraint?.refs ?? []).filter((ref) => ref.type === type).map((ref) => ref.joint);

/** The first child of a joint with that part in a limb, or -1. */
export const limbChild = (joints: readonly Linked[], parent: number, limb: number): number =>
  parent < 0 ? -1 : joints.findIndex((joint) => joint.parent === parent && joint.constraint?.limb === limb);

/** Where a bone of that length ends: bones lie along their joint's X axis. */
export const boneEnd = (joint: ReadMatrix, length: number): Triple =>
  addScaled(placeOf(joint), gameUnit(axisOf(joint, 0)), length);

type Reach = { toward: Vector; upper: number; lower: number; side: Vector; flip: boolean };

/** The direction of a limb's first bone, so that the second ends at the target or as near as it gets. */
function firstBone({ toward, upper, lower, side, flip }: Reach): Triple {
  const d2 = dot(toward, toward);
  const a2 = upper * upper;
  const b2 = lower * lower;
  const h2 = Math.max(0, 0.25 * (2 * (a2 + b2) - d2 - (a2 - b2) ** 2 / d2));
  const along = Math.sqrt(Math.max(0, (a2 - h2) / d2));
  const height = flip ? -Math.sqrt(h2) : Math.sqrt(h2);
  return gameUnit(addScaled(scaled(toward, b2 - h2 >= d2 ? -along : along), side, height));
}

function setJoint(m: Matrix, axes: [Vector, Vector, Vector], scale: Vector, place: Vector): void {
  for (let i = 0; i < 3; i++) setAxis(m, i, scaled(axes[i]!, scale[i]!));
  setPlace(m, place);
}

/** The pose being worked out: each joint's matrix, accumulated scale and own scale. */
type Pose = { world: readonly Matrix[]; scales: readonly Vector[]; ownScaleX(joint: number): number };

type LimbSolve = {
  /** Takes note of the pose without constraints, which stands in `world`. */
  begin(): void;
  /** Changes a joint's matrix, just made from its parent's, as its constraint says. */
  constrain(joint: number): void;
};

/** Null for a model without constraints. */
export function createLimbSolve(joints: readonly Linked[], pose: Pose): LimbSolve | null {
  if (!joints.some((joint) => joint.constraint)) return null;
  const { world, scales } = pose;
  const allFollowed = new Set(
    joints.flatMap((joint) => joint.constraint?.refs.map((ref) => ref.joint) ?? []),
  );
  const plainPlaces = new Map<number, Vector>();
  const targets = new Map<number, Vector>();

  /** Joints that come after the one being solved still stand where they would without constraints. */
  function middleOf(others: number[], from: number): Triple {
    const places = others.map((k) => (k < from ? placeOf(world[k]!) : plainPlaces.get(k)!));
    return scaled(places.reduce(add), 1 / others.length);
  }
  const endOf = (joint: number, { length }: Hint) => boneEnd(world[joint]!, length * scales[joint]![0]);

  function upperBone(j: number, hint: Hint): (() => void) | null {
    const second = limbChild(joints, j, JOINT2);
    const effector = limbChild(joints, second < 0 ? j : second, EFFECTOR);
    const goals = followed(joints[effector], PLACE);
    if (!goals.length) return null;
    const poles = followed(joints[j], POLE);
    const secondHint = joints[second]?.constraint?.hint;
    const { parent } = joints[j]!;
    return () => {
      const base = parent < 0 ? ORIGIN : placeOf(world[parent]!);
      const target = middleOf(goals, j);
      targets.set(effector, target);
      const toward = sub(target, base);
      if (dot(toward, toward) <= SHORTEST_REACH) return;

      let side = poles.length ? sub(middleOf(poles, j), base) : cross(axisOf(world[j]!, 2), toward);
      if (poles.length && hint.turn) side = turnAbout(toward, hint.turn, side);
      const across = cross(toward, side);
      if (poles.length) side = cross(across, toward);
      const normal = gameUnit(across);
      const scale = scales[j]!;
      const x = firstBone({
        toward,
        upper: hint.length * scale[0],
        lower: secondHint ? secondHint.length * pose.ownScaleX(second) * scale[0] : 0,
        side: gameUnit(side),
        flip: secondHint?.flip ?? false,
      });
      setJoint(world[j]!, [x, cross(normal, x), normal], scale, base);
    };
  }

  function lowerBone(j: number, parent: number, parentHint: Hint): () => void {
    const effector = limbChild(joints, j, EFFECTOR);
    return () => {
      const target = targets.get(effector);
      if (!target) return;
      const elbow = endOf(parent, parentHint);
      const x = gameUnit(sub(target, elbow));
      const y = gameUnit(cross(axisOf(world[parent]!, 2), x));
      setJoint(world[j]!, [x, y, cross(x, y)], scales[j]!, elbow);
    };
  }

  const rules = joints.map((joint, j) => {
    if (!joint.constraint) return null;
    const { limb, hint } = joint.constraint;
    const parentHint = joints[joint.parent]?.constraint?.hint;
    if (limb === JOINT1 && hint) return upperBone(j, hint);
    if (limb === JOINT2 && parentHint) return lowerBone(j, joint.parent, parentHint);
    if (limb === EFFECTOR && parentHint) return () => setPlace(world[j]!, endOf(joint.parent, parentHint));
    const pins = limb === 0 ? followed(joint, PLACE) : [];
    return pins.length ? () => setPlace(world[j]!, middleOf(pins, j)) : null;
  });

  return {
    begin() {
      targets.clear();
      for (const k of allFollowed) plainPlaces.set(k, placeOf(world[k]!));
    },
    constrain: (joint) => rules[joint]?.(),
  };
}
