/*
 * Checks joint matrices, the scale handed from parent to child, and the solving of limbs and pins
 * against poses worked out by hand. Most cases build a short list of joints, pose the joints' own
 * values as a single frame, and read places or axes from the resulting world matrices. Joints name
 * their parents and targets by index in that list, so its order is part of each case. Expected
 * numbers are mostly compared within a small tolerance.
 */
import { Euler, Matrix4, Quaternion, Vector3 } from "three";
import { expect, test } from "vitest";
import { joint } from "../../world/models/read-models.ts";
import type { Constraint, ModelJoint, Triple } from "../formats/models/model-data.ts";
import { EFFECTOR, JOINT1, JOINT2, PLACE, POLE } from "./limb-solve.ts";
import { axisOf, identity, invertAffine, jointMatrix, multiply, placeOf } from "./matrices.ts";
import { createSkeleton, restValues } from "./skeleton.ts";
import { dot, length } from "./vectors.ts";

const near = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 4));
/**
 * Goes through `pose`, so limbs and pins are solved too. Each call makes its own skeleton, so a
 * second result doesn't write over the matrices of the first.
 */
const atRest = (joints: ModelJoint[], options = {}) =>
  createSkeleton(joints, options).pose(restValues({ joints }));

test("a joint is scaled, turned about X, Y and Z, then moved, and can be undone", () => {
  const matrix = jointMatrix([1, 2, 3], [0.3, -0.8, 2], [4, 5, 6]);
  // Three's "ZYX" order multiplies Z · Y · X, so a point is turned about X first and Z last.
  const turn = new Quaternion().setFromEuler(new Euler(0.3, -0.8, 2, "ZYX"));
  expect(matrix).toEqual(
    near(new Matrix4().compose(new Vector3(4, 5, 6), turn, new Vector3(1, 2, 3)).elements),
  );
  expect(multiply(invertAffine(matrix), matrix)).toEqual(near(identity()));
});

test("a parent's uneven scale doesn't shear its child, unless the plain product is asked for", () => {
  const joints = [
    joint(-1, { scale: [2, 1, 1] }),
    joint(0, { rotation: [0, 0, Math.PI / 4], translation: [1, 0, 0] }),
  ];
  const [, child] = atRest(joints);
  expect([dot(axisOf(child!, 0), axisOf(child!, 1)), length(axisOf(child!, 0)), child![12]]).toEqual(
    near([0, 2, 2]),
  );
  // The plain product stretches the turned axes along the parent's X: (1.414, 0.707) and (-1.414,
  // 0.707), whose dot product is -2 + 0.5 = -1.5.
  const [, sheared] = atRest(joints, { compensateScale: false });
  expect(dot(axisOf(sheared!, 0), axisOf(sheared!, 1))).toBeCloseTo(-1.5);
});

test("a classical joint hands down its parent's scale and not its own; a scale of nothing leaves numbers", () => {
  const classical = { classicalScale: true, scale: [5, 5, 5] satisfies Triple };
  const joints = [joint(-1, classical), joint(0, { scale: [2, 3, 0] }), joint(1, classical), joint(2)];
  const skeleton = createSkeleton(joints);
  expect(skeleton.pose(restValues({ joints })).flat().every(Number.isFinite)).toBe(true);
  // Both classical joints leave out their own 5s: the first hands down 1, 1, 1 and the third
  // passes on the 2, 3, 0 it inherited.
  expect(skeleton.scales.map(String)).toEqual(["1,1,1", "2,3,0", "2,3,0", "2,3,0"]);
});

const rule = (limb: number, own: Partial<Constraint>) => ({
  constraint: { limb, refs: [], hint: null, ...own },
});
const follows = (type: number, ...joints: number[]) => ({ refs: joints.map((joint) => ({ type, joint })) });

type Limb = { target: Triple; pole?: Triple; flip?: boolean; turn?: number; size?: number };

/** Bones of 3 and 4 from the origin, a toe beyond their end, and then the target and the pole. */
function limb({ target, pole, flip = false, turn = 0, size = 1 }: Limb): ModelJoint[] {
  // The refs count on this order: 3 is the limb's end, 4 the toe, 5 the target and 6 the pole. The
  // bones' lengths come from the hints alone. Target and pole hang on the root, so `size` scales
  // their places as well.
  return [
    joint(-1, { scale: [size, size, size] }),
    joint(0, rule(JOINT1, { hint: { length: 3, turn, flip: false }, ...(pole && follows(POLE, 6)) })),
    joint(1, rule(JOINT2, { hint: { length: 4, turn: 0, flip } })),
    joint(2, rule(EFFECTOR, follows(PLACE, 5))),
    joint(3, { translation: [1, 0, 0] }),
    joint(0, { translation: target }),
    joint(0, { translation: pole ?? [0, 0, 0] }),
  ];
}

test.for<[string, Limb, elbow: Triple, end: Triple]>([
  ["reaches its target", { target: [5, 0, 0] }, [1.8, 2.4, 0], [5, 0, 0]],
  ["bends the other way when flipped", { target: [5, 0, 0], flip: true }, [1.8, -2.4, 0], [5, 0, 0]],
  ["bends toward its pole", { target: [5, 0, 0], pole: [1, 0, 9] }, [1.8, 0, 2.4], [5, 0, 0]],
  ["turns its plane", { target: [5, 0, 0], pole: [1, 0, 9], turn: Math.PI / 2 }, [1.8, -2.4, 0], [5, 0, 0]],
  ["folds back for a near target", { target: [2, 0, 0] }, [-0.75, Math.sqrt(8.4375), 0], [2, 0, 0]],
  ["grows with its body", { target: [5, 0, 0], size: 2 }, [3.6, 4.8, 0], [10, 0, 0]],
  ["points at what it can't reach", { target: [0, 20, 0] }, [0, 3, 0], [0, 7, 0]],
  ["aims only its second bone at a target on its base", { target: [0, 0, 0] }, [3, 0, 0], [-1, 0, 0]],
])("a limb %s", ([, given, elbow, end]) => {
  const world = atRest(limb(given));
  expect([...placeOf(world[2]!), ...placeOf(world[3]!)]).toEqual(near([...elbow, ...end]));
});

test("what hangs on a limb follows it, in the frame asked for", () => {
  const joints = limb({ target: [5, 0, 0] });
  const values = [...restValues({ joints }), ...restValues({ joints: limb({ target: [0, 20, 0] }) })];
  const skeleton = createSkeleton(joints);
  // Frame 1 has the target out of reach, so the limb stands straight up to 7 and the toe adds 1.
  expect(placeOf(skeleton.pose(values, 1)[4]!)).toEqual(near([0, 8, 0]));
  expect(placeOf(skeleton.plainPose(values, 1)[4]!)).toEqual(near([1, 0, 0]));
});

test("a pinned joint sees earlier joints as solved, and later ones as plainly posed", () => {
  const pinned = (...to: number[]) => rule(0, follows(PLACE, ...to));
  const world = atRest([
    joint(-1, { translation: [8, 0, 0] }),
    joint(-1, pinned(2)),
    joint(-1, { translation: [0, 2, 0], ...pinned(0) }),
    joint(-1, pinned(1, 2)),
  ]);
  // Joint 1 finds joint 2 still at its plain 0, 2, 0, though joint 2 is then pinned to 8, 0, 0.
  // Joint 3 lands midway between the solved places of both.
  expect(world.slice(1).map(placeOf).map(String)).toEqual(["0,2,0", "8,0,0", "4,1,0"]);
});
