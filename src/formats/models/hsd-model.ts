/** Battle models: a whole model as plain records, and its animations baked frame by frame. */
import { readAnimatedImages } from "./animated-images.ts";
import { bakeClip, clipLength, readClipRoots } from "./clip.ts";
import { open } from "./hsd-file.ts";
import {
  BILLBOARD_MASK,
  BILLBOARD_SHIFT,
  CLASSICAL_SCALE,
  type Joint,
  PERSPECTIVE_BILLBOARD,
  readJoints,
} from "./joints.ts";
import type { TextureList } from "./material.ts";
import { readMaterialRoots } from "./material-tracks.ts";
import type { BakedClip, ModelData, ModelJoint } from "./model-data.ts";
import { readHeader } from "./pkx-header.ts";
import { readParticles } from "./pkx-particles.ts";
import { readShapes } from "./shapes.ts";
import { makeDrawTable } from "./skinning.ts";

function modelJoint({ parent, flags, scale, rotation, translation, constraint }: Joint): ModelJoint {
  return {
    parent,
    classicalScale: (flags & CLASSICAL_SCALE) !== 0,
    scale,
    rotation,
    translation,
    ...(constraint && { constraint }),
    billboard: (flags >> BILLBOARD_SHIFT) & BILLBOARD_MASK,
    perspective: (flags & PERSPECTIVE_BILLBOARD) !== 0,
  };
}

/**
 * Reads a battle model file in Colosseum's layout. `animated` adds the images that only texture animations show.
 * The textures' `disc` records are views of the file's bytes; everything else is the model's own.
 */
export function parseModel(pkx: Uint8Array, { animated = false } = {}): ModelData {
  const { dat, set, firstJoint } = open(pkx);
  const skeleton = readJoints(dat, firstJoint);
  const table = makeDrawTable();
  const list: TextureList = { textures: [], indices: new Map() };
  const { shapes, materials } = readShapes(dat, skeleton, table, list);
  if (!shapes.length) throw new Error("A Pokémon's model has nothing to draw.");
  if (animated) readAnimatedImages(dat, set, list.textures);
  const animations = readClipRoots(dat, set).map((root) => Math.ceil(clipLength(dat, root)));
  return {
    joints: skeleton.joints.map(modelJoint),
    inverseBind: skeleton.joints.map((joint) => joint.inverseBind),
    draw: table.draw,
    shapes,
    materials,
    textures: list.textures,
    animations,
    ...readHeader(pkx, animations.length),
    particles: readParticles(pkx),
  };
}

/** Bakes the animation at `index` of a battle model file in Colosseum's layout. */
export function parseClip(pkx: Uint8Array, index: number): BakedClip {
  const { dat, set, firstJoint } = open(pkx);
  const root = readClipRoots(dat, set)[index];
  if (!root) throw new Error("That animation isn't in this Pokémon's model.");
  const { joints } = readJoints(dat, firstJoint);
  return bakeClip(dat, joints, root, readMaterialRoots(dat, set)[index] ?? 0);
}
