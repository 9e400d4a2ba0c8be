/** A source's snag clips and Poké Ball throw, moved onto a hero's battle model. */
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import type { ModelData } from "../../formats/models/model-data.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { clipTiming } from "../dat/clip-slots.ts";
import type { Keyed, TimedClip } from "../dat/clip-writer.ts";
import { readDat } from "../dat/editable-dat.ts";
import { ROTATION, TRANSLATION } from "../dat/layout.ts";
import { bareDat, slotClip, slotJoints, xdLayout, xdSlot } from "../dat/pkx.ts";
import { withLimbsSet, withTargets } from "../pose/as-drawn.ts";
import { type Body, bodyOf } from "../pose/body.ts";
import { carry } from "../pose/carry.ts";
import { movedWith, type Pairing, pairBodies } from "../pose/pairing.ts";
import { anchored, anchorOf } from "../pose/partners.ts";
import { worlds } from "../pose/poser.ts";
import { keyGroup, steadyTurns } from "../pose/steady.ts";
import { type HoldPoint, releaseOf, withBallJoint, withHandAt } from "./ball.ts";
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

export type Source = Trainer & { pairing: Pairing };

export function sourceFor(xd: Uint8Array, hero: Body): Source {
  const trainer = trainerOf(xd);
  return { ...trainer, pairing: pairBodies(bodyOf(trainer.model), hero) };
}

export type SnagMotion = {
  source: Source;
  slot: number;
  /** The hero's slot whose face it shows. */
  face: number;
  /** Which of a slot's joints carries the ball. */
  ballEntry: number;
  /** The ball leaves the hand. */
  thrown: boolean;
  goalScale: number;
  /** How far the hand goes to where the source has the ball, on a frame; `release` is when it flies. */
  weight(frame: number, release: number): number;
  /** What it may key. A snag clip adds to it. */
  keyed: Keyed;
};

export function snagClip({
  source,
  slot: number,
  ballEntry,
  thrown,
  goalScale,
  weight,
  keyed,
}: SnagMotion): TimedClip {
  const { pairing, model } = source;
  const { hero } = pairing;
  const slot = xdSlot(source.xd, number);
  const index = slotClip(slot);
  const ball = slotJoints(slot)[ballEntry]!;
  if (index === null || !model.joints[ball]) missing();

  const raw = parseClip(source.pkx, index);
  const drawn = withLimbsSet(model, raw);
  const path = Array.from({ length: raw.frames }, (_, frame) => worlds(model, raw.values, frame)[ball]!);
  const release = thrown ? releaseOf(path) : Infinity;
  const hand = anchorOf(pairing, ball);
  if (!hand) throw new Error("Michael's Snag Machine motions aren't as expected.");
  const held: HoldPoint = (pose) => anchored(pose, hand);

  let moved = carry(pairing, drawn);
  const side = hero.arms.findIndex(({ end }) => end === hand.part);
  if (side === 0 || side === 1) {
    const moment = thrown ? release - 1 : undefined;
    const reach = { side, held, drawn, ball, goalScale, moment } as const;
    moved = withHandAt(pairing, moved, { ...reach, weight: (frame) => weight(frame, release) });
  }

  const isMoved = movedWith(pairing);
  const targeted = withTargets(hero.model, moved, (joint) => isMoved[joint]!);
  // After a throw the model returns to its idle, where a channel that only the throw keys would stay put.
  if (!thrown) {
    for (const joint of [...targeted.feet, ...targeted.pins, hero.hips]) keyGroup(keyed[joint]!, TRANSLATION);
    keyGroup(keyed[hero.hips]!, ROTATION);
  }
  const fitted = fitToKeys(hero.model, targeted, keyed, targeted.pinned);
  steadyTurns(fitted, restValues(hero.model));
  return {
    ...withBallJoint(hero.model, fitted, { held, path, release }),
    ...clipTiming(readDat(bareDat(source.pkx)), index),
  };
}
