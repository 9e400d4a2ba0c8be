/** A model at rest: where its joints and its skin are. */
import type { ModelData, Shape, Triple } from "../../formats/models/model-data.ts";
import { apply, type Matrix, multiply, placeOf } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { add, length, scaled, sub, tripleAt, type Vector } from "../../turntable/vectors.ts";
import { worlds } from "./poser.ts";
import { ORIGIN } from "./turns.ts";

export type SkinnedModel = Pick<ModelData, "joints" | "inverseBind" | "draw"> & {
  shapes: Pick<Shape, "position" | "drawIndex">[];
};

/** With the joint that moves it most. */
export type RestVertex = { place: Triple; joint: number };

export type Rest = {
  model: SkinnedModel;
  parent: readonly number[];
  world: readonly Matrix[];
  place: readonly Triple[];
  vertices: readonly RestVertex[];
  /** The middle of the vertices that each joint moves most; null where it moves none. */
  middle: readonly (Triple | null)[];
  /** Where the lowest vertex is, and how far up from there the highest. */
  ground: number;
  height: number;
};

export const distance = (a: Vector, b: Vector): number => length(sub(a, b));
export const halfway = (a: Vector, b: Vector): Triple => scaled(add(a, b), 0.5);

function restVertices({ inverseBind, draw, shapes }: SkinnedModel, world: readonly Matrix[]): RestVertex[] {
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

export function restOf(model: SkinnedModel): Rest {
  const world = worlds(model, restValues(model));
  const vertices = restVertices(model, world);
  const sums = model.joints.map(() => ({ sum: ORIGIN, count: 0 }));
  let [ground, top] = [Infinity, -Infinity];
  for (const { place, joint } of vertices) {
    ground = Math.min(ground, place[1]);
    top = Math.max(top, place[1]);
    sums[joint]!.sum = add(sums[joint]!.sum, place);
    sums[joint]!.count++;
  }
  return {
    model,
    parent: model.joints.map(({ parent }) => parent),
    world,
    place: world.map(placeOf),
    vertices,
    middle: sums.map(({ sum, count }) => (count ? scaled(sum, 1 / count) : null)),
    ground,
    height: top > ground ? top - ground : 1,
  };
}

/** A joint, its parent and so on. */
export function ancestry({ parent }: Pick<Rest, "parent">, joint: number): number[] {
  const found: number[] = [];
  for (let at = joint; at >= 0; at = parent[at]!) found.push(at);
  return found;
}

/** The joints below `from` that lead to `to`, which comes last. */
export function pathDown(rest: Pick<Rest, "parent">, from: number, to: number): number[] {
  const above = ancestry(rest, to);
  return above.includes(from) ? above.slice(0, above.indexOf(from)).reverse() : [to];
}
