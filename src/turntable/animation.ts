/** What moves on one model from one drawn frame to the next: its motion, its blink and its effects. */
import type { BakedClip } from "../formats/models/model-data.ts";
import { createBlink } from "./blink.ts";
import type { EffectPlayer } from "./effects/effect-player.ts";
import type { ReadMatrix } from "./matrices.ts";
import type { Rig } from "./model-rig.ts";
import { JOINT_VALUES } from "./skeleton.ts";
import type { Surfaces } from "./surfaces.ts";

/** Effects take this many steps a second, and a model that has them is drawn as often. */
const PARTICLE_RATE = 60;
const PARTICLE_WARMUP = 60;
/** The most steps that one drawn frame makes up for. */
const PARTICLE_CATCH_UP = 6;
export const PLAIN_RATE = 30;

type Animated = {
  rig: Pick<Rig<unknown>, "pose" | "world">;
  surfaces: Surfaces;
  effects: Omit<EffectPlayer, "quads"> | null;
  /** The eye clip that the game plays over the idle. */
  blink: BakedClip | null;
  random?: () => number;
};

export type Animation = {
  readonly clip: BakedClip | null;
  readonly frame: number;
  /** How often a second it is worth drawing. */
  readonly rate: number;
  /** None is the rest pose. */
  setClip(clip: BakedClip | null, blinks: boolean, now: number): void;
  setFrame(index: number, now: number): void;
  /** The motion goes on at `now` from the frame it holds. */
  resume(now: number): void;
  /** Poses the model for the frame it holds. A model with billboards needs the `view`. */
  show(view?: ReadMatrix | null): void;
  /** Runs the effects for a second, so that they burn when first seen. */
  warmUp(): void;
  /** Moves everything on to `now` and shows it. */
  advance(now: number, paused: boolean, view?: ReadMatrix | null): void;
};

/** The keys passed on the way from one frame to another, which leads over the end when it goes backwards. */
const keysBetween = ({ particleKeys }: BakedClip, from: number, to: number) =>
  particleKeys.filter(({ frame }) => (from < to ? frame > from && frame <= to : frame > from || frame <= to));

export function createAnimation({ rig, surfaces, effects, blink: eyes, random }: Animated): Animation {
  const blink = eyes && createBlink(eyes, random);
  const poseSize = rig.world.length * JOINT_VALUES;
  let clip: BakedClip | null = null;
  let blinks = false;
  let blinkFrame: number | null = null;
  let frame = 0;
  let posed = false;
  let since = { time: 0, frame: 0 };
  /** The frame up to which the effects have had their keys. */
  let keyFrame = -1;
  let particleTime = Number.NEGATIVE_INFINITY;

  function resume(now: number): void {
    since = { time: now, frame };
  }

  function goTo(next: number): void {
    if (next !== frame) posed = false;
    frame = next;
  }

  function show(view?: ReadMatrix | null): void {
    if (clip) {
      surfaces.placeLayers(clip, frame);
      surfaces.setAlphas(clip, frame);
    }
    if (eyes && blinkFrame !== null) surfaces.placeLayers(eyes, blinkFrame);
    if (posed && !view) return;
    rig.pose(clip?.values.subarray(frame * poseSize, (frame + 1) * poseSize), view);
    effects?.place(rig.world);
    posed = true;
  }

  function stepBlink(now: number): void {
    if (!eyes || !blink || !blinks) return;
    const next = blink.frameAt(now);
    // However few of its frames were drawn, a blink ends with open eyes.
    if (next === null && blinkFrame !== null) surfaces.placeLayers(eyes, eyes.frames - 1);
    blinkFrame = next;
  }

  function playKeys(): void {
    if (!clip || frame === keyFrame) return;
    for (const { joint, what } of keysBetween(clip, keyFrame, frame)) effects?.key(joint, what);
    keyFrame = frame;
  }

  function stepsDue(now: number, paused: boolean): number {
    const due = paused ? 0 : Math.max(0, Math.floor(((now - particleTime) * PARTICLE_RATE) / 1000));
    particleTime = paused || due > PARTICLE_CATCH_UP ? now : particleTime + (due * 1000) / PARTICLE_RATE;
    return Math.min(due, PARTICLE_CATCH_UP);
  }

  return {
    get clip() {
      return clip;
    },
    get frame() {
      return frame;
    },
    get rate() {
      return effects ? PARTICLE_RATE : (clip?.fps ?? PLAIN_RATE);
    },
    resume,
    show,
    setClip(next, nextBlinks, now) {
      [clip, blinks, blinkFrame] = [next, nextBlinks, null];
      [frame, keyFrame, posed] = [0, -1, false];
      blink?.drop();
      // What the last motion moved and this one doesn't would stay as it was left: eyes shut, wings hidden.
      surfaces.reset();
      effects?.reset();
      resume(now);
    },
    setFrame(index, now) {
      goTo(Math.min((clip?.frames ?? 1) - 1, Math.max(0, Math.round(index) || 0)));
      resume(now);
    },
    warmUp() {
      playKeys();
      effects?.step(PARTICLE_WARMUP);
    },
    advance(now, paused, view) {
      stepBlink(now);
      if (clip && !paused) {
        // An animation frame's time is that of its beginning, and can lie before the moment the motion was set.
        const played = (Math.max(0, now - since.time) / 1000) * clip.fps;
        goTo(Math.floor(since.frame + played) % clip.frames);
      }
      show(view);
      playKeys();
      effects?.step(stepsDue(now, paused));
    },
  };
}
