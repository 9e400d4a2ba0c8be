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
  type ReadMatrix,
} from "../../../turntable/matrices.ts";
import { length } from "../../../turntable/vectors.ts";
import { rotationOf, turnApart } from "../../pose/turns.ts";
import type { Glb } from "../gltf/glb.ts";
import type { Scene, SceneNode } from "../gltf/scene.ts";
import { readSkin } from "./skeleton.ts";

/** In radians. What is turned less was only rounded. */
const ROUNDED = 0.02;

/** Some programs write this for the joints that move no mesh. */
const saysNothing = (bind: ReadMatrix): boolean => identity().every((part, i) => part === bind[i]);

/** Where the joints were, or nothing where each skin is bent nowhere: then its own node may stand anyhow. */
function boundWorlds(file: Glb, scene: Scene): Map<SceneNode, Matrix> {
  const bound = new Map<SceneNode, Matrix>();
  const skinned = new Map([...scene.values()].map((node) => [node.record.skin, node]));
  skinned.delete(undefined);
  let isBent = false;
  for (const [skin, { world }] of skinned) {
    let first: Matrix | undefined;
    for (const { node, bind } of readSkin(file, skin, scene)) {
      if (!bind || saysNothing(bind)) continue;
      const now = multiply(node.world, bind);
      first ??= now;
      isBent ||= turnApart(rotationOf(now), rotationOf(first)) > ROUNDED;
      if (!bound.has(node)) bound.set(node, multiply(world, invertAffine(bind)));
    }
    const size = first ? length(axisOf(first, 0)) / length(axisOf(world, 0)) : 1;
    if (!(size > 0.5 && size < 2)) return new Map();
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
