/**
 * A skin's inverse binds say how its person stood when the mesh was put on the joints. The nodes often don't: many
 * programs write them as on whichever frame was showing, so that somebody may lie dead in their own file.
 */
import {
  identity,
  invertAffine,
  type Matrix,
  multiply,
  type ReadMatrix,
} from "../../../turntable/matrices.ts";
import { rotationOf, turnApart } from "../../pose/turns.ts";
import type { Glb } from "../gltf/glb.ts";
import type { Scene, SceneNode } from "../gltf/scene.ts";
import { readSkin } from "./skeleton.ts";

/** In radians. What is turned less was only rounded. */
const ROUNDED = 0.02;

/** Some programs write this for the joints that move no mesh. */
const saysNothing = (bind: ReadMatrix): boolean => identity().every((part, i) => part === bind[i]);

function boundWorlds(file: Glb, scene: Scene): Map<SceneNode, Matrix> {
  const bound = new Map<SceneNode, Matrix>();
  const skinned = new Map([...scene.values()].map((node) => [node.record.skin, node]));
  skinned.delete(undefined);
  for (const [skin, mesh] of skinned) {
    for (const { node, bind } of readSkin(file, skin, scene)) {
      if (bind && !saysNothing(bind) && !bound.has(node))
        bound.set(node, multiply(mesh.world, invertAffine(bind)));
    }
  }
  return bound;
}

/** Puts the scene's nodes as they were bound, and answers how each joint stood before; none if that was no other way. */
export function standAsBound(file: Glb, scene: Scene): Map<SceneNode, Matrix> {
  const bound = boundWorlds(file, scene);
  const before = new Map([...bound.keys()].map((node) => [node, node.world]));
  if ([...bound].every(([{ world }, own]) => turnApart(rotationOf(world), rotationOf(own)) < ROUNDED))
    return new Map();
  for (const node of scene.values()) {
    const world = bound.get(node) ?? (node.parent && multiply(node.parent.world, node.local));
    if (world) node.world = world;
  }
  return before;
}
