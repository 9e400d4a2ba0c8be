/**
 * A skin's inverse binds say how its person stood when the mesh was put on the joints. The nodes often don't: many
 * programs write them as on whichever frame was showing, so that somebody may lie dead in their own file.
 */
import {
  axisOf,
  identity,
  invertAffine,
  type Matrix,
  multiply,
  placeOf,
  type ReadMatrix,
} from "../../../turntable/matrices.ts";
import { length } from "../../../turntable/vectors.ts";
import { rotationOf, turnApart } from "../../pose/turns.ts";
import type { Glb } from "../gltf/glb.ts";
import type { Scene, SceneNode } from "../gltf/scene.ts";
import { readSkin } from "./skeleton.ts";

/** In radians. What is turned less was only rounded. */
const ROUNDED = 0.02;
/** Whoever stretches out both arms is about as wide as tall. */
const TALLER = 1.2;

/** Some programs write this for the joints that move no mesh. */
const saysNothing = (bind: ReadMatrix): boolean => identity().every((part, i) => part === bind[i]);

type Bound = { node: SceneNode; bind: ReadMatrix };

/**
 * What the joints of a skin were bound in: its own node, or the whole scene, as Blender has it. Only one of the two has
 * the size that the mesh is drawn in; else it is the one in which the person stands rather than lies. Where neither has
 * that size but all joints agree on it, the mesh is in units of its own, and both are brought to them.
 */
function frameOf(joints: readonly Bound[], frames: readonly Matrix[]): Matrix | undefined {
  const sizeOf = (matrix: ReadMatrix) => length(axisOf(matrix, 0));
  const sizes = joints.map(({ node, bind }) => sizeOf(multiply(node.world, bind)));
  const [drawn = 0] = sizes;
  const isDrawn = (size: number) => size > 0.5 * drawn && size < 2 * drawn;
  const tall = (frame: Matrix) => {
    const heights = joints.map(({ bind }) => placeOf(multiply(frame, invertAffine(bind)))[1]);
    return heights.reduce((a, b) => Math.max(a, b)) - heights.reduce((a, b) => Math.min(a, b));
  };
  const resized = (frame: Matrix) => {
    const by = drawn / (sizeOf(frame) || 1);
    return frame.map((part, i) => (i < 12 ? part * by : part));
  };
  const fitting = frames.filter((frame) => isDrawn(sizeOf(frame)));
  const possible = fitting.length || !sizes.every(isDrawn) ? fitting : frames.map(resized);
  return possible.reduce<Matrix | undefined>(
    (best, frame) => (best && tall(best) * TALLER > tall(frame) ? best : frame),
    undefined,
  );
}

/** Where the joints were, or nothing where each skin is bent nowhere: then the file's own pose is as good. */
function boundWorlds(file: Glb, scene: Scene): Map<SceneNode, Matrix> {
  const bound = new Map<SceneNode, Matrix>();
  const skinned = new Map([...scene.values()].map((node) => [node.record.skin, node]));
  skinned.delete(undefined);
  const [top] = scene.values();
  let isBent = false;
  for (const [skin, { world }] of skinned) {
    const joints = readSkin(file, skin, scene).flatMap(({ node, bind }) =>
      bind && !saysNothing(bind) ? { node, bind } : [],
    );
    if (!joints.length) continue;
    const turns = joints.map(({ node, bind }) => rotationOf(multiply(node.world, bind)));
    isBent ||= turns.some((turn) => turnApart(turn, turns[0]!) > ROUNDED);
    const frame = frameOf(joints, [world, top!.world]);
    if (!frame) return new Map();
    for (const { node, bind } of joints)
      if (!bound.has(node)) bound.set(node, multiply(frame, invertAffine(bind)));
  }
  return isBent ? bound : new Map();
}

/** Puts the scene's nodes as they were bound, and answers how each joint stood before; none if that was no other way. */
export function standAsBound(file: Glb, scene: Scene): Map<SceneNode, Matrix> {
  const bound = boundWorlds(file, scene);
  const before = new Map([...bound.keys()].map((node) => [node, node.world]));
  for (const node of bound.size ? scene.values() : []) {
    const world = bound.get(node) ?? (node.parent && multiply(node.parent.world, node.local));
    if (world) node.world = world;
  }
  return before;
}
