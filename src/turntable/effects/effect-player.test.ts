/*
 * Plays small effects written as specs and compares the quads they draw with numbers worked out by
 * hand. A spec is built into a model file, parsed back and given to a player, so the readers of
 * curves and definitions are tested along with the simulation. Most tests then send a START key,
 * run a number of steps of a 60th of a second and look at the corners, colours or count of the
 * quads. The last tests feed in endless, oversized and damaged effects and check that the work
 * stays bounded.
 */
import { expect, test, vi } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { smallBody } from "../../../world/models/bodies.ts";
import {
  type CurveSpec,
  EMITTER,
  type EmitterSpec,
  effectSection,
  flame,
  QUAD,
  type QuadSpec,
  sparkles,
} from "../../../world/models/effects.ts";
import { colosseumModel } from "../../../world/models/model.ts";
import { sceneFile } from "../../../world/models/scene.ts";
import { parseModel } from "../../formats/models/hsd-model.ts";
import type { Particles, Triple } from "../../formats/models/model-data.ts";
import { apply, jointMatrix } from "../matrices.ts";
import { add, scaled } from "../vectors.ts";
import { createRandom } from "./births.ts";
import { createEffectPlayer, HIDE, SHOW, START, STOP } from "./effect-player.ts";

const near = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 3));
const DOT: QuadSpec = { size: [1, 1] };

const particlesOf = (root: EmitterSpec): Particles =>
  parseModel(
    colosseumModel({ scene: sceneFile(smallBody()), particles: effectSection([{ joint: 0, root }]) }),
  ).particles!;

/**
 * `after(0)` draws without moving time on. The facing is fixed, with right along x and up along y,
 * so unplaced quads lie flat in the xy plane.
 */
function playing(particles: Particles) {
  const player = createEffectPlayer(particles);
  const after = (steps: number) => {
    player.step(steps);
    return player.quads({ right: [1, 0, 0], up: [0, 1, 0] });
  };
  // The middle of two opposite corners is the quad's place, whatever its size and angle.
  const centresAfter = (steps: number) =>
    after(steps).map(({ corners }) => scaled(add(corners[0]!, corners[2]!), 0.5));
  return { ...player, after, centresAfter };
}

/** One quad that lives for a second, unless said otherwise. */
const burst = (own: Partial<EmitterSpec> = {}): EmitterSpec => ({
  rate: 1,
  window: 0,
  life: 9,
  children: [DOT],
  ...own,
});

/**
 * A root that doesn't loop waits for this key, while a looping one starts by itself at its first
 * step.
 */
function started(root: EmitterSpec) {
  const player = playing(particlesOf(root));
  player.key(0, START);
  return player;
}

test("the random numbers are the game's, drawn in its order", () => {
  // A second generator gives the same row as the player's own, so its draws can be used to predict
  // the quad.
  const random = createRandom();
  const draws = Array.from({ length: 14 }, random);
  expect(draws.slice(0, 3)).toEqual([0.011688232421875, 0.31524658203125, 0.066009521484375]);
  // Window, three spins and rate; then place on the line, speed, life, weight; then size, angle and spin.
  const [quad] = started(
    burst({
      shape: { kind: "line", start: [0, 0, 0], line: [100, 0, 0] },
      velocity: { speed: [0, 60] },
      children: [{ size: [0, 0], sizeRandom: [10, 0], flags: QUAD.anyAngle }],
    }),
  ).after(1);
  // `draws[5]` is the first draw after the window, the spins and the rate. The speed needs no
  // factor: up to 60 a second over one step of a 60th leaves the draw itself.
  const [along, speed, half, angle] = [draws[5]! * 100, draws[6]!, draws[9]! * 10, draws[10]! * 2 * Math.PI];
  expect(quad?.corners[1]).toEqual(near([along + speed + half * Math.cos(angle), half * Math.sin(angle), 0]));
});

const curve = (kind: CurveSpec["kind"], ...keys: CurveSpec["keys"]): CurveSpec => ({ kind, keys });

test.for<[string, CurveSpec, number]>([
  ["of no kind", curve("none", [0, 5], [1, 5]), 1],
  ["of one key", curve("linear", [0, 5]), 1],
  ["of two steps", curve("step", [0, 2], [1, 3]), 3],
  ["of two keys", curve("linear", [0, 2], [1, 4]), 3],
  ["of steps", curve("step", [0, 2], [0.4, 3], [0.6, 4], [1, 5]), 4],
  ["of lines", curve("linear", [0, 0], [0.25, 2], [0.75, 6], [1, 0]), 4],
  ["that ends early", curve("linear", [0, 7], [0.1, 7], [0.2, 7]), 1],
  ["that bends", curve("hermite", [0, 0], [0.25, 0.2, 2], [0.75, 0.6, -1], [1, 0]), 0.5875],
  ["that overshoots", curve("hermite", [0, 0], [0.25, 1, 9], [1, 1]), 1],
  ["that may go below 0", { ...curve("hermite", [0, 0], [0.25, -3], [1, -3]), belowZero: true }, -1],
])("half way through its life a quad is as wide as its curve %s says", ([, width, value]) => {
  // A quad is moved in the same step that bears it, so 30 steps use up exactly half of its second.
  // Corner 1 then shows the width as x, beside a height of 1.
  expect(started(burst({ children: [{ ...DOT, width }] })).after(30)[0]?.corners[1]).toEqual(
    near([value, 1, 0]),
  );
});

test("a quad's colours follow its curve, lightened and faded by the emitters above it", () => {
  const steady = (colour: Triple): EmitterSpec["tint"] => [0, 1].map((time) => [time, colour]);
  const half = curve("step", [0, 0.5], [1, 0.5]);
  const colours: QuadSpec["colours"] = [
    [0, [0, 0, 0]],
    [0.25, [0, 0, 100]],
    [1, [0, 0, 251]],
  ];
  const child = burst({ tint: steady([128, 0, 0]), alpha: half, children: [{ ...DOT, colours }] });
  const [quad] = started(burst({ tint: steady([128, 128, 0]), alpha: half, children: [child] })).after(30);
  // Tints combine as a + b - a * b: red is 0.5 + 0.5 - 0.25 = 0.75, or 191 of 255, and green 0.5,
  // or 128. Blue is the quad's own, a third of the way from 100 to 251. The two alphas of a half
  // leave a quarter, 64.
  expect(quad).toMatchObject({ colour: [191, 128, 150], secondColour: [255, 255, 255], alpha: 64 });
});

// At 120 a second two quads come in each step. A window of 0.24 lets through the 15 steps that
// begin at 0 to 14 sixtieths, which makes 30. A life of 0.016 is shorter than a step, so the quad
// ends in the step of its birth.
test.for<[string, Partial<EmitterSpec>, steps: number, quads: number]>([
  ["a burst comes once, 64 at most", { rate: 99 }, 30, 64],
  ["the lowest rate still makes a first child", { rate: 0.01, window: 5 }, 30, 1],
  ["a rate counts by the second", { rate: 120, window: 5 }, 30, 60],
  ["nothing comes before the delay", { delay: 0.6 }, 30, 0],
  ["nothing comes after the window", { rate: 120, window: 0.24 }, 30, 30],
  ["the pool is the most there are", { rate: 20, pool: 5 }, 1, 5],
  ["four lists are the most there are", { children: [7, DOT, DOT, DOT, DOT, DOT] }, 1, 4],
  ["a life of one step is never seen", { childLife: 0.016 }, 1, 0],
  ["the root's end takes all with it", { life: 0.25 }, 30, 0],
  ["a hidden emitter shows nothing below it", { flags: EMITTER.hidden, children: [burst()] }, 1, 0],
])("%s", ([, own, steps, quads]) => {
  expect(started(burst(own)).after(steps)).toHaveLength(quads);
});

test("force and drag move only children with weight", () => {
  const thrown = {
    velocity: { speed: 60, direction: [0, 1, 0] },
    force: [3600, 0, 0],
    drag: 0.5,
  } satisfies Partial<EmitterSpec>;
  expect(started(burst(thrown)).centresAfter(2)).toEqual([near([0, 2, 0])]);
  // The force adds 60 to x in each step, then the drag halves the speed. The speeds are [30, 30]
  // and [45, 15], and a 60th of their sum is [1.25, 0.75]. Without weight the quad keeps its 60
  // upward and rises by 2.
  expect(started(burst({ ...thrown, childWeight: 1 })).centresAfter(2)).toEqual([near([1.25, 0.75, 0])]);
});

test("shapes that follow the phase lay their children out in turn, newest first", () => {
  const inTurn = (shape: EmitterSpec["shape"]) =>
    started(burst({ rate: 2, phaseStep: 0.25, shape })).centresAfter(1);
  // The two children have the phases 0.5 and 0.25. On the disc these are half a turn and a quarter
  // turn from x, and the later phase belongs to the newest child.
  expect(
    inTurn({ kind: "disc", flags: 0x80, axis: [0, 0, 1], startDirection: [1, 0, 0], radius: 2 }),
  ).toEqual([near([-2, 0, 0]), near([0, 2, 0])]);
  expect(
    inTurn({
      kind: "sphere",
      flags: 0xc0,
      direction: [0, 1, 0],
      tilt: [1, 0, 0],
      radius: 2,
      elevation: [0, Math.PI],
    }),
  ).toEqual([near([0, 0, -2]), near([Math.SQRT2, Math.SQRT2, 0])]);
});

// The last three turns are close to half a turn, about a different axis each, where the w of a
// quaternion is near 0. The second case also mirrors x.
test.for<[Triple, Triple]>([
  [
    [2, 3, 4],
    [0.3, 0.4, 0.5],
  ],
  [
    [-1, 1, 1],
    [3, 0.1, 0.2],
  ],
  [
    [1, 1, 1],
    [0.1, 3, 0.2],
  ],
  [
    [1, 1, 1],
    [0.1, 0.2, 3],
  ],
])("children follow a joint scaled %j and turned %j, unless they are left behind", ([scale, rotation]) => {
  const matrix = jointMatrix(scale, rotation, [5, 6, 7]);
  // The quad is born before the joint is placed, so the second step tells whether it follows the
  // new matrix or keeps the placement of its birth.
  const movedWith = (flags: number) => {
    const player = started(burst({ flags, translation: [1, 2, 3] }));
    player.step(1);
    player.place([matrix]);
    return player.centresAfter(1);
  };
  expect(movedWith(0)).toEqual([near(apply(matrix, [1, 2, 3]))]);
  expect(movedWith(EMITTER.leavesBehind)).toEqual([near([1, 2, 3])]);
});

test("keys start, stop and hide effects", () => {
  const player = playing(
    particlesOf({ flags: EMITTER.loops, rate: 120, window: 0.25, childLife: 0.51, children: [DOT] }),
  );
  const after = (what: number, steps: number) => {
    player.key(0, what);
    return player.after(steps).length;
  };
  // Thirty steps of two quads, but for the two steps in which the window wraps.
  expect([after(HIDE, 200), after(SHOW, 0), after(START, 1)]).toEqual([0, 56, 56]);
  // STOP lets the live quads of a loop run out, and a key of 0 does nothing. START begins a
  // stopped loop anew, with two quads a step. When both come together STOP is handled first, so
  // the loop restarts. Above, START left a running loop alone.
  expect([after(STOP, 10), after(0, 99), after(START, 5), after(STOP | START, 1)]).toEqual([38, 0, 10, 2]);

  // Without a loop, STOP removes the effect at once, together with its quads.
  const once = playing(particlesOf(burst()));
  expect(once.after(5)).toEqual([]);
  once.key(0, START);
  expect(once.after(5)).toHaveLength(1);
  once.key(0, STOP);
  expect(once.after(0)).toEqual([]);
});

test("effects that never end, or hold no numbers, can't hang the page or spoil its camera", () => {
  expect(started(burst({ children: [DOT, "again"] })).after(1)).toHaveLength(1);
  expect(started(burst({ translation: [Number.NaN, 0, 0] })).after(1)).toEqual([]);

  const chain = burst();
  chain.children.push(chain);
  // The emitters at depths 0 to 16 are all born in the first step, and each shows one quad.
  expect(started(chain).after(1)).toHaveLength(17);
  // The rate is cut to 64 births a step for each emitter, but three copies of itself would still
  // multiply without the shared limits.
  const swarm = burst({ rate: 9999, window: 9, pool: 65535 });
  swarm.children.push(swarm, swarm, swarm);
  expect(started(swarm).after(30).length).toBeLessThanOrEqual(8192);
  // Its children end at once, so that their number alone bounds nothing; each costs a few random numbers.
  const work = vi.spyOn(Math, "imul");
  started({ ...swarm, childLife: 0.001 }).after(30);
  // Counting calls instead of time keeps the result independent of the machine's speed.
  expect(work.mock.calls.length).toBeLessThan(500_000);
  work.mockRestore();
});

test("a damaged effect plays what is left of it, and never fails", async () => {
  const particles = particlesOf({ ...sparkles(1, [0, 0, 255]), children: [flame(1), ...flame(2).children] });
  expect(playing(particles).after(10)[0]?.def.texture).toBe(particles.textures[0]);
  // Only the section is exchanged. The textures stay those decoded from the whole file.
  const read = (section: Uint8Array) => playing({ ...particles, section }).after(10);
  expect(
    await standsDamage({ bytes: particles.section.subarray(0, particles.textures[0]!.at), read }, /^$/),
  ).toEqual(new Set());
});
