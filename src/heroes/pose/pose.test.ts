import fc from "fast-check";
import { expect, test } from "vitest";
import { heroBattle } from "../../../world/heroes/hero-files.ts";
import { apart, jointOf, onBothSides, type Stick, stickFigure } from "../../../world/heroes/watching.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import type { Triple } from "../../formats/models/model-data.ts";
import { applyVector, placeOf } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { sub, unit } from "../../turntable/vectors.ts";
import { withLimbsSet, withTargets } from "./as-drawn.ts";
import { limbs, skeletonOf } from "./body.ts";
import { matchJoints } from "./match.ts";
import { builderSkeleton, worlds } from "./poser.ts";
import { retarget } from "./retarget.ts";
import { movedChannels, steadyTurns } from "./steady.ts";
import { eulerOf, turnApart, turnBetween, turnOf } from "./turns.ts";

const near = (values: ArrayLike<number>, digits = 4) =>
  Array.from(values, (value) => expect.closeTo(value, digits));

test("angles give their turn back, also at a quarter turn about Y", () => {
  const angle = fc.oneof(
    fc.double({ min: -7, max: 7, noNaN: true }),
    fc.constantFrom(Math.PI / 2, -Math.PI / 2),
  );
  fc.assert(
    fc.property(fc.tuple(angle, angle, angle), (angles) => {
      expect(turnApart(turnOf(eulerOf(turnOf(angles))), turnOf(angles))).toBeLessThan(0.01);
    }),
    { seed: 1 },
  );
});

test.each<[Triple, Triple]>([
  [
    [0, 0, 1],
    [0, 0, -1],
  ],
  [
    [1, 0, 0],
    [-1, 0, 0],
  ],
  [
    [0, 1, 0],
    [0, 1, 0],
  ],
  [
    [0.6, 0.8, 0],
    [0, 0, 1],
  ],
])("%j is turned onto %j", (from, to) => {
  expect(applyVector(turnBetween(from, to), from)).toEqual(near(to));
});

const LEGS = onBothSides("hips", [
  ["thigh", 1, 9, 0],
  ["knee", 1, 5, 0],
  ["foot", 1, 1, 0],
]);
const TRUNK: Stick[] = [["root*", "", 0, 0, 0], ["hips", "root*", 0, 10, 0], ...LEGS];
const source = stickFigure([
  ...TRUNK,
  ["coat", "hips", 1, 5, -1],
  ["chest", "hips", 0, 14, 0],
  ...onBothSides("chest", [
    ["socket*", 2, 15, 0],
    ["shoulder", 2, 15, 0],
    ["elbow", 5, 15, 0],
    ["hand", 8, 15, 0],
  ]),
  ["head", "chest", 0, 18, 0],
]);
/** Twice the size, with a longer spine, collarbones, a hat, a bag, and arms that slope down. */
const target = stickFigure(
  (
    [
      ...TRUNK,
      ["waist", "hips", 0, 12, 0],
      ["chest", "waist", 0, 15.5, 0],
      ...onBothSides("chest", [
        ["collar", 0.7, 15, 0],
        ["shoulder", 2, 15, 0],
        ["elbow", 4.5, 14, 0],
        ["hand", 7, 13, 0],
      ]),
      ["bag", "chest", 1, 13, -1],
      ["head", "chest", 0, 17, 0],
      ["hat", "head", 0, 18, 0],
    ] satisfies Stick[]
  ).map(([name, parent, x, y, z]): Stick => [name, parent, x * 2, y * 2 - 0.2, z * 2]),
);

test("limbs are paired where they bend, and what is on no limb is left alone", () => {
  const pairs = matchJoints(source, target).map.map((s, t) => [target.name(t), source.name(s)]);
  expect(Object.fromEntries(pairs)).toMatchObject({
    "root*": "root*",
    hips: "hips",
    Rknee: "Rknee",
    Lfoot: "Lfoot",
    waist: "chest",
    chest: "chest",
    head: "head",
    hat: "head",
    bag: null,
    Lcollar: "Lsocket*",
    Lshoulder: "Lshoulder",
    Rhand: "Rhand",
  });
});

test("narrow shoulders without collarbones turn as the source's shoulders", () => {
  const narrow = stickFigure([
    ...TRUNK,
    ["chest", "hips", 0, 15, 0],
    ...onBothSides("chest", [
      ["shoulder", 1, 15, 0],
      ["elbow", 4.5, 14, 0],
      ["hand", 7, 13, 0],
    ]),
    ["head", "chest", 0, 18, 0],
  ]);
  expect(target.name(matchJoints(target, narrow).map[narrow.number("Lshoulder")]!)).toBe("Lshoulder");
});

test("bones point as the source's do, and the hips move as far for their size", () => {
  const values = restValues(source);
  values.set([0, -1, 0.4], source.number("Lshoulder") * 9 + 3);
  values.set([1, 9, 0], source.number("hips") * 9 + 6);
  const [his, mine] = [
    worlds(source, values),
    worlds(target, retarget(source, { frames: 1, values }, target).values),
  ];
  const bone = (figure: typeof source, pose: typeof his, from: string, to: string) =>
    unit(sub(placeOf(pose[figure.number(to)]!), placeOf(pose[figure.number(from)]!)));
  for (const side of "RL") {
    expect(bone(target, mine, `${side}shoulder`, `${side}hand`)).toEqual(
      near(bone(source, his, `${side}shoulder`, `${side}hand`)),
    );
  }
  expect(placeOf(mine[target.number("hips")]!)).toEqual(near([2, 17.8, 0]));

  values[source.number("Lshoulder") * 9 + 3] = Number.NaN;
  expect(retarget(source, { frames: 1, values }, target).values.every(Number.isFinite)).toBe(true);
});

test("a model needs a leg on each side, but no head", () => {
  expect(() => limbs(skeletonOf(stickFigure(TRUNK.slice(0, 2))))).toThrow(
    "This model doesn't stand on two feet",
  );
  const legsAlone = stickFigure([["hips*", "", 0, 10, 0], ...onBothSides("hips*", [["foot", 1, 1, 0]])]);
  expect(limbs(skeletonOf(legsAlone))).toMatchObject({ spine: [], arms: [[], []], chest: -1 });
});

test("turns are written as the angles nearest the frame before, and only what moves is keyed", () => {
  const rest = Float32Array.from([0, 1, 2].flatMap(() => [1, 1, 1, 0, 0, 0, 0, 0, 0]));
  const values = rest.slice();
  values.set([1, 0, 0], 3);
  values.set([Math.PI - 0.1, Math.PI - 0.2, Math.PI - 0.1], 12);
  values.set([2 * Math.PI, 0, 0], 21);
  const clip = { frames: 1, values };
  steadyTurns(clip, rest);
  expect([...values.subarray(12, 15)]).toEqual(near([-0.1, 0.2, -0.1]));
  expect(movedChannels([null, clip], rest).map((channels) => [...channels])).toEqual([[], [3, 4, 5], []]);
});

test("what the game draws can be written into a clip, and targets put so that it draws that again", () => {
  const pkx = heroBattle("wes", "colosseum");
  const model = parseModel(pkx);
  const clip = parseClip(pkx, 1);
  const set = withLimbsSet(model, clip, { pins: true });
  const body = jointOf("tail") + 1;
  const size = model.joints.length * 9;
  const lost = {
    ...set,
    values: set.values.map((value, at) => (at % size >= body * 9 ? restValues(model)[at % size]! : value)),
  };
  const targeted = withTargets(model, lost, (joint) => joint < body);
  expect(targeted).toMatchObject({ feet: { length: 2 }, pinned: [jointOf("hips")] });

  const drawn = builderSkeleton(model).pose(clip.values, 30);
  for (const pose of [worlds(model, set.values, 30), builderSkeleton(model).pose(targeted.values, 30)]) {
    for (let joint = 0; joint < body; joint++)
      expect(apart(placeOf(pose[joint]!), placeOf(drawn[joint]!))).toBeLessThan(0.01);
  }
});
