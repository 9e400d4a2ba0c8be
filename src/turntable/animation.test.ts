/*
 * Checks the timing of motions, blinks and effects with made-up clips whose values tell which
 * frame was shown. The helper `animated` builds an animation on a fake rig and fake effects that
 * record their calls, and each test moves it on by giving it times, so no real clock is involved.
 * One animation keeps its state from call to call, so the order of the times within a test
 * matters.
 */
import { expect, test } from "vitest";
import { layer, material, plainClip } from "../../world/models/read-models.ts";
import type { BakedClip } from "../formats/models/model-data.ts";
import { createAnimation } from "./animation.ts";
import { blinkChance } from "./blink.ts";
import { identity } from "./matrices.ts";
import { createSurfaces } from "./surfaces.ts";

/** Slides the one layer by `from` and one more at each frame. */
const sliding = (frames: number, from: number) =>
  plainClip(frames, {
    materials: [
      {
        material: 0,
        layer: 0,
        values: Float32Array.from(Array.from({ length: frames }, (_, f) => [-from - f, 0, 1, 1]).flat()),
      },
    ],
  });

/** A model that blinks only when it must, with what was asked of its rig and its effects. */
function animated(clip: BakedClip | null, blinks = false) {
  // At rest the layer reads as a slide of 7, which differs from the values of the clips, so a
  // reset can be told from a leftover.
  const surfaces = createSurfaces([material({ alpha: 0.75, layers: [layer({ translate: [-7, 0] })] })]);
  const seen = { x: Number.NaN as number | "rest", keys: [] as (number | "reset")[], steps: [] as number[] };
  const animation = createAnimation({
    surfaces,
    blink: sliding(10, 100),
    // Stays below no chance but the certain one, so a blink begins at the 180th tick and not
    // before.
    random: () => 0.999,
    rig: { world: [identity()], pose: (values) => (seen.x = values?.[6] ?? "rest") },
    effects: {
      place() {},
      key: (joint) => seen.keys.push(joint),
      reset: () => seen.keys.push("reset"),
      step: (steps) => seen.steps.push(steps),
    },
  });
  animation.setClip(clip, blinks, 0);
  const { placements, alpha } = surfaces.list[0]!;
  const at = (now: number, paused = false) => {
    animation.advance(now, paused);
    return { x: seen.x, slide: placements[0]!.value[2], alpha: alpha.value };
  };
  /** Draws every 10 ms from 0 on, until the first blink begins. */
  const untilBlink = () => {
    let now = 0;
    // 100 is the first frame of the eye clip. Without a blink the loop ends at 9000, which a
    // caller can take for "never".
    while (at(now).slide !== 100 && now < 9000) now += 10;
    return now;
  };
  return { animation, seen, at, untilBlink };
}

test("a motion loops at its own rate, holds while paused, and goes on from where it was put", () => {
  // At 30 frames a second, 500 ms is frame 15, and 1100 ms is frame 33, which wraps to 3.
  const { animation, at } = animated(plainClip(30, {}, 1));
  // The first frame's time may lie before the moment the motion was set.
  expect([-5, 500, 1100].map((now) => at(now).x)).toEqual([0, 15, 3]);
  expect(at(5000, true).x).toBe(3);
  // The motion goes on from frame 3, so 100 ms later it is at 6; the pause itself adds nothing.
  animation.resume(7000);
  expect(at(7100).x).toBe(6);
  // 99 is held to the last frame, 29. After 40 ms the motion is at 30.2, which wraps to 0.
  animation.setFrame(99, 8000);
  expect([at(8000).x, at(8040).x]).toEqual([29, 0]);
  animation.setClip(null, false, 9000);
  animation.setFrame(5, 9000);
  expect([at(9500).x, animation.frame]).toEqual(["rest", 0]);
});

test("a motion looks the same whatever was shown before it", () => {
  const hiding = { ...sliding(1, 50), alphas: [{ material: 0, values: Float32Array.of(0) }] };
  const { animation, at, untilBlink } = animated(hiding, true);
  expect(at(0)).toMatchObject({ slide: 50, alpha: 0 });
  const now = untilBlink();
  // Set in the middle of a blink, on a clip that moves neither layer nor alpha: only a reset can
  // bring back 7 and 0.75.
  animation.setClip(plainClip(1), false, now);
  expect(at(now + 10)).toMatchObject({ slide: 7, alpha: 0.75 });
});

test("the chance of a blink rises, and is certain after three seconds", () => {
  const chances = [9, 11, 35, 60, 179, 180].map(blinkChance);
  // At 35 ticks the rise is 25 / 50 = 0.5, and 0.5 × 1.5 / 60 = 0.0125.
  expect(chances).toEqual([0, 0.00066, 0.0125, 1 / 60, 1 / 60, 1].map((chance) => expect.closeTo(chance, 7)));
  // 180 ticks of a sixtieth of a second are 3000 ms. The precision of -1.5 allows about 16 ms,
  // more than one step of 10 ms.
  expect(animated(plainClip(1), true).untilBlink()).toBeCloseTo(3000, -1.5);
  expect(animated(plainClip(1), false).untilBlink()).toBe(9000);
});

test("a blink plays at half speed, ends with open eyes, and makes up for no lost time", () => {
  const { at, untilBlink } = animated(plainClip(1), true);
  const start = untilBlink();
  // Ten frames at 15 a second: 350 ms is frame 5, and at 700 ms the clip is over and its last
  // frame, 109, stays. The long gap adds no ticks, and the 24 ticks after it are too few for a
  // blink. Blinks run on although the motion is paused.
  expect([350, 700, 60_000, 60_400].map((later) => at(start + later, true).slide)).toEqual([
    105, 109, 109, 109,
  ]);
});

test("effects get each key that the motion passes, also over its end and backwards", () => {
  const particleKeys = [0, 10, 30, 55].map((frame) => ({ frame, joint: frame, what: 1 }));
  const { animation, seen, at } = animated(plainClip(60, { particleKeys }));
  const keysTo = (frame: number) => {
    animation.setFrame(frame, 0);
    at(0, true);
    return seen.keys.splice(0);
  };
  animation.warmUp();
  expect(seen.keys.splice(0)).toEqual(["reset", 0]);
  // Frame 0 had its key in the warm-up, so it gives none. From 50 back to 10 the way leads over
  // the end: 55, then 0 and 10, told in the clip's order.
  expect([0, 50, 10].map(keysTo)).toEqual([[], [10, 30], [0, 10, 55]]);
});

test("effects step sixty times a second, catch up six steps at most, and hold while paused", () => {
  const { seen, at } = animated(null);
  for (const now of [1000, 1010, 1020, 1055, 9000]) at(now);
  at(9500, true);
  at(9520);
  // The first draw has no earlier time to count from and gets the full six. 1020 leaves a rest of
  // 3.3 ms that counts toward 1055, while the jump to 9000 and the pause drop what was missed.
  expect(seen.steps).toEqual([6, 0, 1, 2, 6, 0, 1]);
});
