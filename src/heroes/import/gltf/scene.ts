/** A model's tree of nodes, and where each stands. */
import type { Triple } from "../../../formats/models/model-data.ts";
import { type AnyRecord, listOf, recordOf } from "../../../rules/values.ts";
import { placementOf } from "../../../turntable/effects/placement.ts";
import { identity, type Matrix, multiply, type ReadMatrix } from "../../../turntable/matrices.ts";
import { entry, numbers, whole } from "./glb.ts";

/** The rotation is a quaternion: x, y, z, w. */
export type Pose = Record<"translation" | "rotation" | "scale", readonly number[]>;

export type SceneNode = {
  /** Its place in the file's list. */
  index: number;
  record: AnyRecord;
  parent: SceneNode | undefined;
  local: Matrix;
  /** At rest. */
  world: Matrix;
  /** What an animation starts from. */
  pose: Pose;
};

/** The nodes that the scene reaches, by index, parents before their children. */
export type Scene = ReadonlyMap<unknown, SceneNode>;

export function fromTrs({ translation, rotation, scale }: Pose): Matrix {
  const [x = 0, y = 0, z = 0, w = 1] = rotation;
  const [sx = 1, sy = 1, sz = 1] = scale;
  // biome-ignore format: the columns
  return [
    (1 - 2 * (y * y + z * z)) * sx, 2 * (x * y + z * w) * sx, 2 * (x * z - y * w) * sx, 0,
    2 * (x * y - z * w) * sy, (1 - 2 * (x * x + z * z)) * sy, 2 * (y * z + x * w) * sy, 0,
    2 * (x * z + y * w) * sz, 2 * (y * z - x * w) * sz, (1 - 2 * (x * x + y * y)) * sz, 0,
    translation[0]!, translation[1]!, translation[2]!, 1,
  ];
}

function poseOf(matrix: ReadMatrix): Pose {
  const { t, q, s } = placementOf(matrix);
  return { translation: t, rotation: q, scale: s };
}

function placed({ matrix, translation, rotation, scale }: AnyRecord): Pick<SceneNode, "local" | "pose"> {
  const what = "a node's place";
  if (matrix !== undefined) {
    const local = numbers(matrix, identity(), what);
    return { local, pose: poseOf(local) };
  }
  const pose = {
    translation: numbers(translation, [0, 0, 0], what),
    rotation: numbers(rotation, [0, 0, 0, 1], what),
    scale: numbers(scale, [1, 1, 1], what),
  };
  return { local: fromTrs(pose), pose };
}

function rootsOf({ scenes, scene = 0, nodes }: AnyRecord): readonly unknown[] {
  const listed = recordOf(listOf(scenes)[whole(scene, "its scene")]).nodes;
  if (listed !== undefined) return listOf(listed);
  const children = new Set(listOf(nodes).flatMap((node) => listOf(recordOf(node).children)));
  return [...listOf(nodes).keys()].filter((index) => !children.has(index));
}

/** Where a whole scene is put: turned to the left by so many quarters, then moved. */
export type Standing = { quarters: number; moved: Triple };

/** Above all others. */
function standingNode({ quarters, moved }: Standing): SceneNode {
  const [sin, cos] = [
    Math.round(Math.sin((quarters * Math.PI) / 2)),
    Math.round(Math.cos((quarters * Math.PI) / 2)),
  ];
  const place = [cos, 0, -sin, 0, 0, 1, 0, 0, sin, 0, cos, 0, ...moved, 1];
  return { index: -1, record: {}, parent: undefined, local: place, world: place, pose: poseOf(place) };
}

/** A node that is met again keeps its first parent. */
export function sceneNodes(json: AnyRecord, standing: Standing): Scene {
  const top = standingNode(standing);
  const scene = new Map<unknown, SceneNode>([[top, top]]);
  const waiting: { index: unknown; parent?: SceneNode }[] = rootsOf(json)
    .map((index) => ({ index, parent: top }))
    .reverse();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { index, parent } = next;
    if (scene.has(index)) continue;
    const record = entry(json.nodes, index, "a node");
    const { local, pose } = placed(record);
    const world = parent ? multiply(parent.world, local) : local;
    const node = { index: Number(index), record, parent, local, world, pose };
    scene.set(index, node);
    for (const child of listOf(record.children).toReversed()) waiting.push({ index: child, parent: node });
  }
  return scene;
}
