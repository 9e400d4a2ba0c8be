/** Changes a clip by hand, frame by frame, in the model's space. */
import type { ModelJoint, Triple } from "../../formats/models/model-data.ts";
import {
  apply,
  invertAffine,
  jointMatrix,
  type Matrix,
  multiply,
  placeOf,
  type ReadMatrix,
} from "../../turntable/matrices.ts";
import { createSkeleton, type Skeleton } from "../../turntable/skeleton.ts";
import { tripleAt, type Vector } from "../../turntable/vectors.ts";
import { CHANNELS, ROTATION, TRANSLATION } from "../dat/layout.ts";
import { eulerOf, rotationOf, transposed } from "./turns.ts";

export type Jointed = { joints: readonly ModelJoint[] };

/** Poses as the builders do: a parent's scale is passed on as it is. Each pose writes over the one before. */
export const builderSkeleton = ({ joints }: Jointed): Skeleton =>
  createSkeleton(joints, { compensateScale: false });

/** Each joint's matrix on a frame, without bent limbs and pins; the caller's to keep. */
export const worlds = (model: Jointed, values: ArrayLike<number>, frame = 0): Matrix[] =>
  builderSkeleton(model).plainPose(values, frame);

/** A joint under its parent, from the nine values at `at`. */
export const localAt = (values: ArrayLike<number>, at: number, out?: Matrix): Matrix =>
  jointMatrix(
    tripleAt(values, at),
    tripleAt(values, at + ROTATION),
    tripleAt(values, at + TRANSLATION),
    null,
    out,
  );

/** A matrix of the model's space as its parent sees it; a root has none. */
export const under = (parent: ReadMatrix | undefined, world: Matrix): Matrix =>
  parent ? multiply(invertAffine(parent), world) : world;

/** Rewrites a joint's angles and translation so that it stands at `world`. */
export function valuesFor(
  values: Float32Array,
  at: number,
  parent: ReadMatrix | undefined,
  world: Matrix,
): void {
  const local = under(parent, world);
  values.set(eulerOf(rotationOf(local)), at + ROTATION);
  values.set(placeOf(local), at + TRANSLATION);
}

/** A joint and all below it, which follow it in the numbering. */
export function subtree({ joints }: Jointed, root: number): number[] {
  const found = root < joints.length ? [root] : [];
  for (let joint = root + 1; (joints[joint]?.parent ?? -1) >= root; joint++) found.push(joint);
  return found;
}

export class Poser {
  readonly #model: Jointed;
  readonly #values: Float32Array;
  readonly #skeleton: Skeleton;
  #start = 0;

  /** Writes into `values`. */
  constructor(model: Jointed, values: Float32Array) {
    this.#model = model;
    this.#values = values;
    this.#skeleton = builderSkeleton(model);
  }

  /** Each joint's plain matrix on the frame in hand, with every change so far. */
  get world(): Matrix[] {
    return this.#skeleton.world;
  }

  goTo(frame: number): this {
    this.#start = frame * this.#model.joints.length * CHANNELS;
    this.#skeleton.plainPose(this.#values, frame);
    return this;
  }

  place(joint: number): Triple {
    return placeOf(this.world[joint]!);
  }

  turn(joint: number): Matrix {
    return rotationOf(this.world[joint]!);
  }

  /** The joint's scale with that of the joints above it. */
  scale(joint: number): Vector {
    return this.#skeleton.scales[joint]!;
  }

  #parent(joint: number): Matrix | undefined {
    return this.world[this.#model.joints[joint]!.parent];
  }

  #write(joint: number, channel: number, values: Vector): void {
    this.#values.set(values, this.#start + joint * CHANNELS + channel);
    for (const below of subtree(this.#model, joint)) {
      const matrix = localAt(this.#values, this.#start + below * CHANNELS, this.world[below]);
      const parent = this.#parent(below);
      if (parent) multiply(parent, matrix, matrix);
    }
  }

  /** Under its parent. */
  ownTurn(joint: number): Matrix {
    const parent = this.#parent(joint);
    return parent ? multiply(transposed(rotationOf(parent)), this.turn(joint)) : this.turn(joint);
  }

  setOwnTurn(joint: number, turn: Matrix): void {
    this.#write(joint, ROTATION, eulerOf(turn));
  }

  setTurn(joint: number, turn: Matrix): void {
    const parent = this.#parent(joint);
    this.setOwnTurn(joint, parent ? multiply(transposed(rotationOf(parent)), turn) : turn);
  }

  setPlace(joint: number, place: Vector): void {
    const parent = this.#parent(joint);
    this.#write(joint, TRANSLATION, parent ? apply(invertAffine(parent), place) : place);
  }

  /** Turns a joint on top of its present turn. */
  turnBy(joint: number, turn: Matrix): void {
    this.setTurn(joint, multiply(turn, this.turn(joint)));
  }
}
