/** All of a model's meshes as one, in its rest pose and its file's own units. */
import type { Triple } from "../../../formats/models/model-data.ts";
import { type AnyRecord, listOf, recordOf } from "../../../rules/values.ts";
import {
  apply,
  axisOf,
  identity,
  type Matrix,
  multiply,
  type ReadMatrix,
} from "../../../turntable/matrices.ts";
import { addScaled, cross, dot, scaled, tripleAt, unit, type Vector } from "../../../turntable/vectors.ts";
import { ORIGIN } from "../../pose/turns.ts";
import { damaged, entry, type Glb, tooMany } from "../gltf/glb.ts";
import { isPointsOrLines, type Primitive, readPrimitive, sizeOf } from "../gltf/primitives.ts";
import type { Scene, SceneNode } from "../gltf/scene.ts";
import { addPart, type Envelope, Envelopes, type Part, type Weights } from "./envelopes.ts";
import { readSkin, type Skeleton } from "./skeleton.ts";

const MAX_TRIANGLES = 150_000;
/** Far more than its triangles can use: primitives may share one long list of vertices, and each gets all of it. */
const MAX_VERTICES = 2_000_000;
const MAX_PRIMITIVES = 20_000;
const REDUCE = "Reduce it first (Blender's Decimate modifier does)";

export type Mesh = {
  positions: Float64Array;
  normals: Float32Array;
  uvs: Float32Array;
  /** What is painted on the vertices, in shares of light; null where nothing is. */
  colours: Float32Array | null;
  /** Each vertex's place in `envelopes`. */
  envelopeOf: Uint32Array;
  envelopes: readonly Envelope[];
  /** For each joint the middle of the vertices it moves, by its weight in them; null where it moves none. */
  middle: (Triple | null)[];
  /** Three vertices a triangle, by material index, in the order of each material's first triangle. */
  triangles: Map<number, number[]>;
};

/** Where the lowest vertex is, and how far up from there the highest. */
export function extentOf(positions: Float64Array): { ground: number; height: number } {
  let [ground, top] = [Infinity, -Infinity];
  for (let at = 1; at < positions.length; at += 3) {
    ground = Math.min(ground, positions[at]!);
    top = Math.max(top, positions[at]!);
  }
  return { ground, height: top - ground };
}

export type Model = { file: Glb; scene: Scene; skeleton: Skeleton; warn(warning: string): void };

export type Skinning = {
  weights: Weights;
  /** Joints that never move against their parent: their vertices can as well follow that. */
  still: ReadonlySet<number>;
};

/** A joint of a skin, and what it does to a vertex at rest. */
type Bone = { matrix: Matrix; joint: number };

/** Counted before any of it is read. */
function drawnPrimitives({ file, scene, warn }: Model) {
  const drawn: { node: SceneNode; primitive: AnyRecord }[] = [];
  let [vertices, triangles] = [0, 0];
  const pieces = [...scene.values()]
    .filter(({ record }) => record.mesh !== undefined)
    .map((node) => ({ node, all: listOf(entry(file.json.meshes, node.record.mesh, "a mesh").primitives) }));
  const count = pieces.reduce((sum, { all }) => sum + all.length, 0);
  if (count > MAX_PRIMITIVES) tooMany(count, "meshes", MAX_PRIMITIVES, "Join them");
  for (const { node, all } of pieces) {
    for (const primitive of all.map(recordOf)) {
      if (isPointsOrLines(primitive)) {
        warn("A mesh drawn as points or lines was left out.");
        continue;
      }
      const size = sizeOf(file, primitive);
      vertices += size.vertices;
      triangles += size.triangles;
      drawn.push({ node, primitive });
    }
  }
  if (!triangles) throw new Error("That model has no triangles to draw.");
  if (triangles > MAX_TRIANGLES) tooMany(triangles, "triangles", MAX_TRIANGLES, REDUCE);
  if (vertices > MAX_VERTICES) tooMany(vertices, "vertices", MAX_VERTICES, REDUCE);
  return { drawn, vertices };
}

const determinant = (m: ReadMatrix): number => dot(axisOf(m, 0), cross(axisOf(m, 1), axisOf(m, 2)));

/** By the inverse's transpose, whose columns are these cross products over the determinant. */
function movedNormal(m: ReadMatrix, normal: Vector): Vector {
  const [x, y, z] = [axisOf(m, 0), axisOf(m, 1), axisOf(m, 2)];
  const across = cross(y, z);
  const moved = addScaled(
    addScaled(scaled(across, normal[0]), cross(z, x), normal[1]),
    cross(x, y),
    normal[2],
  );
  const side = Math.sign(dot(x, across));
  return unit(side ? scaled(moved, side) : normal);
}

/** Writes the blend of a vertex's joints into `matrix`, and answers what moves it. */
function blend({ influences }: Primitive, vertex: number, bones: readonly Bone[], matrix: Matrix): Part[] {
  const parts: Part[] = [];
  let total = 0;
  matrix.fill(0);
  const take = (index: number, weight: number): void => {
    const bone = bones[index] ?? damaged("a vertex's joint is missing");
    for (let i = 0; i < 16; i++) matrix[i]! += bone.matrix[i]! * weight;
    addPart(parts, bone.joint, weight);
    total += weight;
  };
  for (const { joints, weights } of influences) {
    for (let at = vertex * 4; at < vertex * 4 + 4; at++)
      if (weights[at]! > 0) take(joints[at]!, weights[at]!);
  }
  if (!total) take(0, 1);
  for (let i = 0; i < 16; i++) matrix[i]! /= total;
  return parts;
}

/** Gives each node's bones; one without a skin has only the joint that it rides. */
function bonesOfNodes({ file, scene, skeleton }: Model): (node: SceneNode) => Bone[] {
  const jointOf = (node: SceneNode) => skeleton.jointOf.get(node) ?? -1;

  const bonesOf = (skin: unknown): Bone[] =>
    readSkin(file, skin, scene).map(({ node, bind }) => ({
      matrix: bind ? multiply(node.world, bind) : node.world,
      joint: jointOf(node),
    }));

  const skins = new Map<unknown, Bone[]>();
  return (node) => {
    const { skin } = node.record;
    if (skin === undefined) return [{ matrix: node.world, joint: jointOf(node) }];
    if (!skins.has(skin)) skins.set(skin, bonesOf(skin));
    return skins.get(skin)!;
  };
}

/** The parts by the joint that each follows in the game. */
function foldedParts(parts: Part[], folded: readonly number[]): Part[] {
  const kept: Part[] = [];
  for (const { joint, weight } of parts) addPart(kept, folded[joint] ?? -1, weight);
  return kept;
}

export function readMesh(model: Model, { weights, still }: Skinning): Mesh {
  const { drawn, vertices } = drawnPrimitives(model);
  const { joints } = model.skeleton;
  const envelopes = new Envelopes(weights);
  const folded: number[] = [];
  for (const [joint, { parent }] of joints.entries())
    folded.push(still.has(joint) ? (folded[parent] ?? -1) : joint);
  const moved = joints.map(() => ({ sum: ORIGIN, weight: 0 }));
  const mesh: Mesh = {
    middle: [],
    positions: new Float64Array(vertices * 3),
    normals: new Float32Array(vertices * 3),
    uvs: new Float32Array(vertices * 2),
    colours: null,
    envelopeOf: new Uint32Array(vertices),
    envelopes: envelopes.list,
    triangles: new Map(),
  };
  const bonesOf = bonesOfNodes(model);
  const matrix = identity();
  let first = 0;
  for (const { node, primitive } of drawn) {
    const piece = readPrimitive(model.file, primitive);
    const skinned = node.record.skin !== undefined;
    if (!skinned) piece.influences = [];
    const bones = bonesOf(node);
    const count = piece.positions.length / 3;
    for (let vertex = 0; vertex < count; vertex++) {
      const at = first + vertex;
      const parts = blend(piece, vertex, bones, matrix);
      const place = apply(matrix, tripleAt(piece.positions, vertex * 3));
      for (const { joint, weight } of parts) {
        const own = moved[joint];
        if (own) [own.sum, own.weight] = [addScaled(own.sum, place, weight), own.weight + weight];
      }
      mesh.envelopeOf[at] = envelopes.numberOf(foldedParts(parts, folded));
      mesh.positions.set(place, at * 3);
      mesh.normals.set(movedNormal(matrix, tripleAt(piece.normals, vertex * 3)), at * 3);
    }
    if (piece.uvs) mesh.uvs.set(piece.uvs.subarray(0, count * 2), first * 2);
    if (piece.colours) {
      const size = piece.colours.length / count;
      mesh.colours ??= new Float32Array(vertices * 3).fill(1);
      for (let at = 0; at < count * 3; at++)
        mesh.colours[first * 3 + at] = piece.colours[Math.floor(at / 3) * size + (at % 3)]!;
    }

    // A mirrored copy, such as the second of two boots, would be drawn inside out.
    if (!skinned && determinant(node.world) < 0) piece.corners.reverse();
    const corners = mesh.triangles.get(piece.material) ?? [];
    for (const corner of piece.corners) corners.push(first + corner);
    if (corners.length) mesh.triangles.set(piece.material, corners);
    first += count;
  }
  mesh.middle = moved.map(({ sum, weight }) => (weight ? scaled(sum, 1 / weight) : null));
  return mesh;
}
