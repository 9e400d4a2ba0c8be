/** A model's joints as the game has them: turned and placed, but never scaled or mirrored. */
import type { Triple } from "../../../formats/models/model-data.ts";
import { type AnyRecord, listOf, recordOf, textOf } from "../../../rules/values.ts";
import {
  axisOf,
  identity,
  type Matrix,
  placeOf,
  type ReadMatrix,
  setAxis,
  setPlace,
} from "../../../turntable/matrices.ts";
import { addScaled, cross, dot, length, scaled, unit } from "../../../turntable/vectors.ts";
import { under } from "../../pose/poser.ts";
import { eulerOf } from "../../pose/turns.ts";
import { accessor } from "../gltf/accessors.ts";
import { damaged, entry, type Glb, tooMany } from "../gltf/glb.ts";
import type { Scene, SceneNode } from "../gltf/scene.ts";

const MAX_JOINTS = 2000;
/** The game's numbers have 32 bits, and end not far beyond this. */
const FURTHEST = 1e30;

/** A top joint's parent is -1: the joint that owns the meshes. */
export type Joint = { node: SceneNode; parent: number; name: string };

export type Skeleton = {
  /** Each is followed by all below it. */
  joints: Joint[];
  /** For each node its own joint, or else the nearest above it, or -1. */
  jointOf: ReadonlyMap<SceneNode | undefined, number>;
};

const skinNodes = (skin: unknown, scene: Scene): SceneNode[] =>
  listOf(recordOf(skin).joints).map((index) => scene.get(index) ?? damaged("a joint isn't in its scene"));

/** A skin's joints, each with the matrix that brings the mesh into its frame. */
export function readSkin(file: Glb, index: unknown, scene: Scene): { node: SceneNode; bind?: ReadMatrix }[] {
  const skin = entry(file.json.skins, index, "a skin");
  const nodes = skinNodes(skin, scene);
  const binds =
    skin.inverseBindMatrices === undefined ? null : accessor(file, skin.inverseBindMatrices, "MAT4");
  if (binds && binds.length < nodes.length * 16) damaged("its data ends early");
  return nodes.map((node, i) => ({ node, bind: binds?.subarray(i * 16, i * 16 + 16) }));
}

/** What hangs elsewhere than in the file: a node's index, and that of the one that carries it. */
export type Hung = ReadonlyMap<number, number>;

export function readJoints({ skins }: AnyRecord, scene: Scene, hung: Hung = new Map()): Skeleton {
  const listed = new Set(listOf(skins).flatMap((skin) => skinNodes(skin, scene)));
  if (listed.size > MAX_JOINTS)
    tooMany(listed.size, "joints", MAX_JOINTS, "Export only the bones that move its mesh");
  const above = (node: SceneNode) => scene.get(hung.get(node.index)) ?? node.parent;
  const below = new Map<SceneNode | undefined, SceneNode[]>();
  for (const node of scene.values()) {
    const beside = below.get(above(node));
    if (beside) beside.push(node);
    else below.set(above(node), [node]);
  }
  const joints: Joint[] = [];
  const jointOf = new Map<SceneNode | undefined, number>();
  const waiting: SceneNode[] = [];
  const wait = (nodes: SceneNode[] = []) => {
    for (const node of nodes.toReversed()) waiting.push(node);
  };
  wait(below.get(undefined));
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const parent = jointOf.get(above(node)) ?? -1;
    jointOf.set(node, listed.has(node) ? joints.length : parent);
    if (listed.has(node))
      joints.push({ node, parent, name: textOf(node.record.name) || `joint ${node.index}` });
    wait(below.get(node));
  }
  return { joints, jointOf };
}

/** A joint that is scaled to nothing has no turn to tell; it gets none. */
function rigid(world: ReadMatrix, scale: number): Matrix {
  const x = unit(axisOf(world, 0));
  const y = unit(addScaled(axisOf(world, 1), x, -dot(axisOf(world, 1), x)));
  const z = cross(x, y);
  const matrix = identity();
  if (length(z) > 0.5) for (const [axis, along] of [x, y, z].entries()) setAxis(matrix, axis, along);
  const place = scaled(placeOf(world), scale);
  if (!(length(place) < FURTHEST)) damaged("a joint lies nowhere");
  setPlace(matrix, place);
  return matrix;
}

/** In the model's space, and under its parent. */
export type JointPlace = { world: Matrix; rotation: Triple; translation: Triple };

export function jointPlaces(
  joints: readonly Joint[],
  worldOf: (node: SceneNode) => ReadMatrix,
  scale: number,
): JointPlace[] {
  const worlds = joints.map(({ node }) => rigid(worldOf(node), scale));
  return worlds.map((world, joint) => {
    const local = under(worlds[joints[joint]!.parent], world);
    return { world, rotation: eulerOf(local), translation: placeOf(local) };
  });
}
