/*
 * Checks the beat, motion and quality helpers with small inputs whose answers can be worked out by
 * hand. The tracker, clock and quality judge keep state between calls, so their cases build a
 * fresh one and feed it in order of time. The motion functions are checked as plain inputs against
 * results.
 */
import { describe, expect, test } from "vitest";
import { bassEnergy, createBeatClock, createBeatTracker } from "./live-beat.ts";
import { airborne, angleLerp, landings, move, pickMove, warp } from "./motion.ts";
import { createQuality } from "./quality.ts";

describe("the live beat", () => {
  // A bin is 48000 / 2 / 512 = 46.875 Hz wide, so 160 Hz takes four: (255 + 255) / 4 / 255 = 0.5.
  // The loud bins beyond must not count.
  test("is heard in the first bins", () => {
    const bins = [255, 255, 0, 0, ...Array(508).fill(255)];
    expect([
      bassEnergy(bins, 48000),
      bassEnergy(bins, 48000, 1),
      bassEnergy(bins, 0),
      bassEnergy([], 48000),
    ]).toEqual([0.5, 1, 0, 0]);
  });

  // Spacings of 0.4 and 0.6 give the upper one; one of 2 s isn't kept, which leaves too few for a
  // tempo.
  test.each([
    [[0, 0.21], [true, false], 0],
    [[0, 0.5, 1.02, 1.5], [true, true, true, true], 0.5],
    [[0, 0.4, 1], [true, true, true], 0.6],
    [[0, 2, 2.5], [true, true, true], 0],
  ])("drums at %j are beats %j, %f s apart", (times, beats, tempo) => {
    const tracker = createBeatTracker();
    const heard = times.map((time) => {
      // Without these quiet pushes the first drum would set the average to 0.8, and the next would
      // have to pass 1.3 * 0.8 = 1.04.
      for (let i = 0; i < 20; i++) tracker.push(0.01, time - 0.001);
      // Copied, since the tracker hands out one object and writes over it.
      return { ...tracker.push(0.8, time) };
    });
    expect(heard.map(({ beat }) => beat)).toEqual(beats);
    expect(heard.at(-1)!.tempo).toBeCloseTo(tempo);
  });

  test("stops in a steady loud passage", () => {
    const tracker = createBeatTracker();
    expect(Array.from({ length: 100 }, (_, i) => tracker.push(0.8, i / 60).beat).lastIndexOf(true)).toBe(0);
  });

  test("nudges the clock, which ignores hits between beats and never jumps for a new tempo", () => {
    const clock = createBeatClock();
    clock.at(10);
    clock.onset(11.1);
    expect(clock.at(11.1)).toBe(2);
    clock.onset(11.65);
    expect(clock.at(11.65)).toBeCloseTo(3.07);
    // The count is 3.35 here, and an error of 0.35 is outside the window of 0.3.
    clock.onset(11.79);
    clock.setTempo(0.4, 11.79);
    clock.setTempo(0.8, 11.79);
    expect([clock.at(11.79), clock.period]).toEqual([expect.closeTo(3.35), expect.closeTo(0.449, 3)]);
  });
});

test("a motion's landings and flight are found", () => {
  // In the second and third, low frames near both ends are under four frames apart through the
  // loop, so only the lower stays.
  expect(
    [
      [0, 5, 10, 5, 0, 5, 10, 5],
      [2, 0, 0, 0, 5, 9, 5, 2],
      [1, 5, 9, 9, 9, 5, 0, 5],
      [0, 0.3, 0, 0.3],
      [0, 9, 0],
    ].map((one) => landings(one)),
  ).toEqual([[0, 4], [1], [6], [], []]);
  expect([[0, 0, 2, 6, 10, 6, 2, 0], [5, 5.9, 0], []].map((one) => airborne(one))).toEqual([
    { take: 3, land: 5 },
    null,
    null,
  ]);
});

test("landings fall on beats, through the loop's end and before the first beat", () => {
  expect([0, 0.5, 1, 1.5, 1.8, 2, -1].map((beat) => warp([5, 20], 30, beat))).toEqual([
    5, 12.5, 20, 27.5, 2, 5, 20,
  ]);
  // A lone landing is followed by itself a loop later: 5 + 30 / 2 = 20.
  expect(warp([5], 30, 0.5)).toBe(20);
});

test("a body is down on the beat, turns the shorter way, and neighbours take turns", () => {
  expect(move({ seconds: 0.3, beat: 3, pulse: 1 })).toMatchObject({
    y: expect.closeTo(0),
    squash: expect.closeTo(0.94),
  });
  expect(move({ seconds: 0.25, tempo: 2 }).y).toBeCloseTo(0.08);
  // An exact half turn goes the negative way.
  expect([angleLerp(3, -3, 0.5), angleLerp(0, Math.PI, 1)]).toEqual([expect.closeTo(Math.PI), -Math.PI]);
  expect([0, 1].map((dancer) => [0, 4, 8].map((beats) => pickMove({ beats, moves: 2, dancer })))).toEqual([
    [0, -1, 1],
    [-1, 1, -1],
  ]);
});

describe("quality", () => {
  const frames = (count: number, gap: number): number[] => Array(count).fill(gap);
  // Judging takes 45 frames to settle and 75 to average, 120 in all; after a stall it takes 10 +
  // 75, so 84 aren't enough.
  test.each([
    ["slow frames step it down", frames(120, 27), [1]],
    ["not before they have settled and are judged", frames(119, 27), []],
    ["fast enough ones don't", frames(400, 25), []],
    ["a stall begins the judging anew", [...frames(119, 27), 300, ...frames(84, 27)], []],
    ["nothing but stalls is too slow", [...frames(7, 300), 16, ...frames(8, 300)], [1]],
    ["it ends at the lowest", frames(1000, 100), [1, 0]],
  ])("%s", (_, gaps, expected) => {
    const saved: number[] = [];
    // Reduced motion starts it at tier 2, so the first step down reports 1.
    const quality = createQuality(3, true, (tier) => saved.push(tier));
    for (const gap of gaps) quality.judge(gap);
    expect(saved).toEqual(expected);
    // Only the lowest tier has a cap: 1000 / 30 - 5 = 28.3 ms, between the two gaps.
    expect([quality.tooSoon(20), quality.tooSoon(29)]).toEqual([expected.includes(0), false]);
  });
});
