/** A source's snag clips and Poké Ball throw, moved onto a hero's battle model. */
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import type { ModelData } from "../../formats/models/model-data.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import { placeOf } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { scaled } from "../../turntable/vectors.ts";
import { clipTiming } from "../dat/clip-slots.ts";
import type { Keyed, TimedClip } from "../dat/clip-writer.ts";
import { readDat } from "../dat/editable-dat.ts";
import { ROTATION, TRANSLATION } from "../dat/layout.ts";
import { bareDat, slotClip, slotJoints, xdLayout, xdSlot } from "../dat/pkx.ts";
import { fieldClip } from "../field/field-clip.ts";
import { type FieldRig, type Figure, figureOf, rigFor } from "../field/field-rig.ts";
import { pinsOf, withLimbsSet, withTargets } from "../pose/as-drawn.ts";
import { ancestry } from "../pose/body.ts";
import { builderSkeleton, worlds } from "../pose/poser.ts";
import { keyGroup, steadyTurns } from "../pose/steady.ts";
import { type HoldPoint, palmPoint, withBallJoint, withHandAt } from "./ball.ts";
import { fitToKeys } from "./fit-to-keys.ts";

const LEAST_SLOTS = 8;

export function unexpected(): never {
  throw new Error("A battle model file isn't as expected.");
}

function missing(): never {
  throw new Error("Michael's Snag Machine motions aren't on this disc.");
}

/** A battle model file in both layouts, and its model. */
export type Trainer = { xd: Uint8Array; pkx: Uint8Array; model: ModelData };

export function trainerOf(xd: Uint8Array): Trainer {
  const { count } = xdLayout(xd);
  const pkx = colosseumPkx(xd);
  const model = parseModel(pkx);
  if (count < LEAST_SLOTS) unexpected();
  return { xd, pkx, model };
}

export type Source = Trainer & { rig: FieldRig };

export function sourceFor(xd: Uint8Array, hero: Figure): Source {
  const trainer = trainerOf(xd);
  return { ...trainer, rig: rigFor(figureOf(trainer.model), hero) };
}

export type SnagMotion = {
  source: Source;
  slot: number;
  /** The hero's slot whose face it shows. */
  face: number;
  /** Which of a slot's joints carries the ball, and the hero's joint for it. */
  ballEntry: number;
  ball: number;
  /** The ball leaves the hand. */
  thrown: boolean;
  /** What the source's ball's place is multiplied by, and how far the hand goes there on a frame. */
  goalScale: number;
  weight(frame: number): number;
  /** What it may key. A snag clip adds to it. */
  keyed: Keyed;
};

export function snagClip(motion: SnagMotion, { sourcePins }: { sourcePins: boolean }): TimedClip {
  const { source, thrown, keyed } = motion;
  const { hero, match } = source.rig;
  const slot = xdSlot(source.xd, motion.slot);
  const index = slotClip(slot);
  const hisBall = slotJoints(slot)[motion.ballEntry]!;
  if (index === null || !hero.model.joints[motion.ball] || !source.model.joints[hisBall]) missing();

  const raw = parseClip(source.pkx, index);
  const drawn = withLimbsSet(source.model, raw, { pins: sourcePins });
  let moved = fieldClip(source.rig, drawn);

  const [reach = motion.ball] = pinsOf(hero.model.joints[motion.ball]);
  const held: HoldPoint = thrown
    ? (pose) => placeOf(pose[reach]!)
    : palmPoint(source.rig.source, hisBall, hero.body, hero.body.parent[reach]!);
  const above = ancestry(hero.body.parent, reach);
  const arm = hero.limbs.arms.find(
    (chain) => chain.length >= 4 && (chain.includes(reach) || above.includes(chain[3]!)),
  );
  if (arm) {
    const his = builderSkeleton(source.model);
    const goal = (frame: number) =>
      scaled(placeOf(his.pose(drawn.values, frame)[hisBall]!), motion.goalScale);
    moved = withHandAt(hero.model, moved, { arm, held, goal, weight: motion.weight });
  }

  const targeted = withTargets(hero.model, moved, (joint) => match.map[joint]! >= 0);
  // After a throw the model returns to its idle, where a channel that only the throw keys would stay put.
  if (!thrown) {
    for (const joint of [...targeted.feet, ...targeted.pins, match.hips])
      keyGroup(keyed[joint]!, TRANSLATION);
    keyGroup(keyed[match.hips]!, ROTATION);
  }
  const fitted = fitToKeys(hero.model, targeted, keyed, targeted.pinned);
  steadyTurns(fitted, restValues(hero.model));
  const path = Array.from(
    { length: raw.frames },
    (_, frame) => worlds(source.model, raw.values, frame)[hisBall]!,
  );
  return {
    ...withBallJoint(hero.model, fitted, { held, path, flies: thrown }),
    ...clipTiming(readDat(bareDat(source.pkx)), index),
  };
}
