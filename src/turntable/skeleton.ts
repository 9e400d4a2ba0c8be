/** A model's joints, posed as the game poses them. A pose is nine values a joint: scale, rotation, translation. */
import type { ModelJoint, Triple } from "../formats/models/model-data.ts";
import { createLimbSolve } from "./limb-solve.ts";
import { identity, jointMatrix, type Matrix, multiply } from "./matrices.ts";

export const JOINT_VALUES = 9;

export type Skeleton = {
  /** Each joint's matrix in the model's space. Every pose writes over them. */
  world: Matrix[];
  /** Each joint's accumulated scale in that pose; 1, 1, 1 where it has none. */
  scales: Triple[];
  /** Poses one frame of `values`, with limbs bent and pinned joints in place, and gives `world`. */
  pose(values: ArrayLike<number>, frame?: number): Matrix[];
  /** The same without limbs and pins: what the values alone say. */
  plainPose(values: ArrayLike<number>, frame?: number): Matrix[];
};

export const restValues = ({ joints }: { joints: readonly ModelJoint[] }): Float32Array =>
  Float32Array.from(
    joints.flatMap(({ scale, rotation, translation }) => [...scale, ...rotation, ...translation]),
  );

/** Those who build clips multiply the joints' matrices as they are: `compensateScale: false`. */
export function createSkeleton(
  joints: readonly Pick<ModelJoint, "parent" | "classicalScale" | "constraint">[],
  { compensateScale = true } = {},
): Skeleton {
  const world = joints.map(identity);
  const scales = joints.map((): Triple => [1, 1, 1]);
  const scale: Triple = [1, 1, 1];
  const rotation: Triple = [0, 0, 0];
  const translation: Triple = [0, 0, 0];
  let values: ArrayLike<number> = [];
  let start = 0;
  const solve = createLimbSolve(joints, {
    world,
    scales,
    ownScaleX: (j) => values[start + j * JOINT_VALUES]!,
  });

  function pass(constrain?: (joint: number) => void): Matrix[] {
    for (let j = 0; j < joints.length; j++) {
      const { parent, classicalScale } = joints[j]!;
      const inherited = parent < 0 ? null : scales[parent]!;
      const at = start + j * JOINT_VALUES;
      for (let axis = 0; axis < 3; axis++) {
        scale[axis] = values[at + axis]!;
        rotation[axis] = values[at + 3 + axis]!;
        translation[axis] = values[at + 6 + axis]!;
        scales[j]![axis] = (inherited ? inherited[axis]! : 1) * (classicalScale ? 1 : scale[axis]!);
      }
      const matrix = jointMatrix(scale, rotation, translation, compensateScale ? inherited : null, world[j]);
      if (parent >= 0) multiply(world[parent]!, matrix, matrix);
      constrain?.(j);
    }
    return world;
  }

  function plainPose(given: ArrayLike<number>, frame = 0): Matrix[] {
    values = given;
    start = frame * joints.length * JOINT_VALUES;
    return pass();
  }

  return {
    world,
    scales,
    plainPose,
    pose(given, frame) {
      plainPose(given, frame);
      if (!solve) return world;
      solve.begin();
      return pass(solve.constrain);
    },
  };
}
