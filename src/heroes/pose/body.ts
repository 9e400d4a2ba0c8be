/** A model at rest, seen as a person: where its joints and skin are, and which joints are its legs, spine and arms. */
import type { ModelData, Shape, Triple } from "../../formats/models/model-data.ts";
import { apply, type Matrix, multiply, placeOf } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { add, scaled, sub, type Vector } from "../../turntable/vectors.ts";
import { tripleAt, worlds } from "./poser.ts";
import { ORIGIN } from "./turns.ts";

export type SkinnedModel = Pick<ModelData, "joints" | "inverseBind" | "draw"> & {
  shapes: Pick<Shape, "position" | "drawIndex">[];
};

/** With the joint that moves it most. */
export type RestVertex = { place: Triple; joint: number };

export type Body = {
  parent: number[];
  /** Each joint's rest matrix. */
  world: Matrix[];
  vertices: RestVertex[];
  /** Where its lowest vertex is, and how far up from there its highest. */
  ground: number;
  height: number;
  /** Each joint's rest place, on the model made one high and stood on the origin. */
  at: Triple[];
  /** In the same frame, the middle of the vertices that each joint moves most; null where it moves none. */
  middle: (Triple | null)[];
};

function restVertices({ inverseBind, draw, shapes }: SkinnedModel, world: Matrix[]): RestVertex[] {
  const entries = draw.map(({ parts }) => {
    const matrix: Matrix = Array(16).fill(0);
    for (const { joint, weight, inverse } of parts) {
      const bind = inverse && inverseBind[joint];
      const part = bind ? multiply(world[joint]!, bind) : world[joint]!;
      for (let i = 0; i < 16; i++) matrix[i]! += part[i]! * weight;
    }
    const main = parts.find(({ weight }) => parts.every((other) => other.weight <= weight));
    return main && { matrix, joint: main.joint };
  });
  const vertices: RestVertex[] = [];
  for (const { position, drawIndex } of shapes) {
    for (const [vertex, index] of drawIndex.entries()) {
      const entry = entries[index];
      if (entry)
        vertices.push({ place: apply(entry.matrix, tripleAt(position, vertex * 3)), joint: entry.joint });
    }
  }
  return vertices;
}

export function skeletonOf(model: SkinnedModel): Body {
  const world = worlds(model, restValues(model));
  const vertices = restVertices(model, world);
  const low: Triple = [Infinity, Infinity, Infinity];
  const high: Triple = [-Infinity, -Infinity, -Infinity];
  const sums = model.joints.map(() => ({ sum: ORIGIN, count: 0 }));
  for (const { place, joint } of vertices) {
    for (let axis = 0; axis < 3; axis++) {
      low[axis] = Math.min(low[axis]!, place[axis]!);
      high[axis] = Math.max(high[axis]!, place[axis]!);
    }
    sums[joint]!.sum = add(sums[joint]!.sum, place);
    sums[joint]!.count++;
  }
  const height = high[1] - low[1] || 1;
  const centre: Vector = [(low[0] + high[0]) / 2, low[1], (low[2] + high[2]) / 2];
  const framed = (place: Vector) => scaled(sub(place, centre), 1 / height);
  return {
    parent: model.joints.map(({ parent }) => parent),
    world,
    vertices,
    ground: low[1],
    height,
    at: world.map((matrix) => framed(placeOf(matrix))),
    middle: sums.map(({ sum, count }) => (count ? framed(scaled(sum, 1 / count)) : null)),
  };
}

/** The side of negative x first. */
export type Sides<Each> = [Each, Each];
export const bothSides = <Each>(each: (side: 0 | 1) => Each): Sides<Each> => [each(0), each(1)];

export type Limbs = {
  /** Where the legs meet. */
  hips: number;
  /** The hips and all above them. */
  root: number[];
  /** From the hips' child down to the foot. */
  legs: Sides<number[]>;
  /** From below the spine down to the hand; empty where no hand was found. */
  arms: Sides<number[]>;
  /** From the hips' child up to the head. */
  spine: number[];
  /** The spine joint that carries the arms, or -1. */
  chest: number;
};

/** A joint, its parent and so on. */
export function ancestry(parent: readonly number[], joint: number): number[] {
  const found: number[] = [];
  for (let at = joint; at >= 0; at = parent[at]!) found.push(at);
  return found;
}

function pathDown({ parent }: Body, from: number, to: number): number[] {
  const above = ancestry(parent, to);
  return above.includes(from) ? above.slice(0, above.indexOf(from)).reverse() : [to];
}

const NO_FEET =
  "This model doesn't stand on two feet: the game's moves are put on a character by its legs, and no leg with the mesh on it was found on each side of its body. Check that it stands upright, facing forward, and that each leg is weighted to its own bones (Mixamo rigs a model this way for free), then import it again.";

export function limbs(body: Body): Limbs {
  const { parent, middle } = body;
  const skinned = [...middle.keys()].filter((joint) => middle[joint]);
  const onSide = (side: number) => skinned.filter((joint) => middle[joint]![0] * (side ? 1 : -1) > 0);
  /** The first of those furthest by that measure. */
  const furthest = (joints: number[], measure: (place: Vector) => number): number | undefined =>
    joints.reduce(
      (best, joint) => (measure(middle[joint]!) > measure(middle[best!]!) ? joint : best),
      joints[0],
    );

  const [left, right] = bothSides((side) => furthest(onSide(side), ([, y]) => -y));
  if (left === undefined || right === undefined) throw new Error(NO_FEET);
  const aboveLeft = ancestry(parent, left);
  const hips = ancestry(parent, right).find((joint) => aboveLeft.includes(joint)) ?? 0;
  const legs = bothSides((side) => pathDown(body, hips, side ? right : left));
  const noLeg = (joint: number) => !legs.some((leg) => leg.includes(joint));

  const head = furthest(skinned.filter(noLeg), ([, y]) => y);
  const spine = head === undefined ? [] : pathDown(body, hips, head);
  const isTrunk = (joint: number) => joint === hips || spine.includes(joint);
  let chest = -1;
  const arms = bothSides((side) => {
    const free = onSide(side).filter((joint) => noLeg(joint) && !isTrunk(joint));
    const hand = furthest(free, ([x]) => Math.abs(x));
    if (hand === undefined) return [];
    const shoulder = ancestry(parent, hand).find(isTrunk);
    if (shoulder === undefined) return [hand];
    if (spine.indexOf(shoulder) > spine.indexOf(chest)) chest = shoulder;
    return pathDown(body, shoulder, hand);
  });
  return { hips, root: ancestry(parent, hips), legs, arms, spine, chest };
}
