/** A model's animations frame by frame, at the game's rate. */
import { listOf, recordOf, textOf } from "../../../rules/values.ts";
import { type Matrix, multiply } from "../../../turntable/matrices.ts";
import { clamp, tripleAt } from "../../../turntable/vectors.ts";
import type { Clip } from "../../dat/clip-writer.ts";
import { CHANNELS, ROTATION, TRANSLATION } from "../../dat/layout.ts";
import { nearestEuler } from "../../pose/steady.ts";
import { type Channel, channelsOf } from "../gltf/channels.ts";
import { fromTrs, type Pose, type SceneNode } from "../gltf/scene.ts";
import type { Model } from "./mesh.ts";
import { jointPlaces } from "./skeleton.ts";

const FRAME_RATE = 30;
const MAX_FRAMES = 3600;
/** Of one node on one frame, in all animations together: a few bytes of a file can ask for any number. */
const MAX_POSES = 20_000_000;
/** Even an animation of one frame gets a whole tree of nodes, which costs about as much as this many more. */
const TREE_FRAMES = 60;

export type Animation = {
  name: string;
  frames: number;
  /** Works out its values, for the skeleton's joints; they are large, so one animation is held at a time. */
  bake(): Clip;
};

/** The joints' nodes and all above them, parents first. */
function carriers({ scene, skeleton }: Model): SceneNode[] {
  const needed = new Set<SceneNode>();
  for (const joint of skeleton.joints) {
    for (let node: SceneNode | undefined = joint.node; node && !needed.has(node); node = node.parent)
      needed.add(node);
  }
  return [...scene.values()].filter((node) => needed.has(node));
}

function posing(nodes: readonly SceneNode[], channels: readonly Channel[]) {
  const moving = new Map<unknown, Partial<Record<keyof Pose, Channel["at"]>>>();
  for (const { node, path, at } of channels) moving.set(node, { ...moving.get(node), [path]: at });
  const worlds = new Map<SceneNode | undefined, Matrix>();
  return (time: number) => {
    for (const node of nodes) {
      const moves = moving.get(node.index);
      const part = (path: keyof Pose) => moves?.[path]?.(time) ?? node.pose[path];
      const local = moves
        ? fromTrs({ translation: part("translation"), rotation: part("rotation"), scale: part("scale") })
        : node.local;
      const above = worlds.get(node.parent);
      worlds.set(node, above ? multiply(above, local, worlds.get(node)) : local);
    }
    return (node: SceneNode) => worlds.get(node)!;
  };
}

export function readAnimations(model: Model, scale: number): Animation[] {
  const { file, skeleton, warn } = model;
  const nodes = carriers(model);
  const size = skeleton.joints.length * CHANNELS;

  function baked(channels: readonly Channel[], frames: number): Clip {
    const poseAt = posing(nodes, channels);
    const values = new Float32Array(frames * size).fill(1);
    let at = 0;
    for (let frame = 0; frame < frames; frame++) {
      for (const { rotation, translation } of jointPlaces(
        skeleton.joints,
        poseAt(frame / FRAME_RATE),
        scale,
      )) {
        values.set(
          frame ? nearestEuler(rotation, tripleAt(values, at - size + ROTATION)) : rotation,
          at + ROTATION,
        );
        values.set(translation, at + TRANSLATION);
        at += CHANNELS;
      }
    }
    return { frames, values };
  }

  const animations = listOf(file.json.animations)
    .map(recordOf)
    .flatMap((animation, i) => {
      const channels = channelsOf(file, animation);
      if (!channels.length) return [];
      const name = textOf(animation.name) || `Animation ${i + 1}`;
      const whole =
        Math.round(channels.reduce((latest, { end }) => Math.max(latest, end), 0) * FRAME_RATE) + 1;
      if (whole > MAX_FRAMES) warn(`The animation "${name}" is cut to ${MAX_FRAMES / FRAME_RATE} seconds.`);
      const frames = clamp(whole, 1, MAX_FRAMES);
      return { name, frames, bake: () => baked(channels, frames) };
    });
  if (animations.reduce((sum, { frames }) => sum + (frames + TREE_FRAMES) * nodes.length, 0) > MAX_POSES)
    throw new Error(
      "That model has more animation than this can take. Export it with fewer, then import it again.",
    );
  return animations;
}
