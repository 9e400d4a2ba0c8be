/*
 * Checks the pose modules from the smallest part up: first the conversion between angles and
 * turns, then how a body's legs are found in a skeleton, then whole clips carried, steadied and
 * redrawn. Small stick figures pin down single rules of leg finding, while parsed hero files show
 * that real skeletons and clips come through. Poses are compared by where joints stand, or by the
 * angle between turns, because different numbers can describe the same pose. Each test builds its
 * own data, so those that overwrite a clip or a model don't disturb the others.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { heroBattle, michaelSnag } from "../../../world/heroes/hero-files.ts";
import { apart, jointOf, onBothSides, stickFigure } from "../../../world/heroes/watching.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import type { Triple } from "../../formats/models/model-data.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import { applyVector, placeOf } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { withLimbsSet, withTargets } from "./as-drawn.ts";
import { bodyOf } from "./body.ts";
import { carry } from "./carry.ts";
import { pairBodies } from "./pairing.ts";
import { anchorOf } from "./partners.ts";
import { builderSkeleton, worlds } from "./poser.ts";
import { movedChannels, steadyTurns } from "./steady.ts";
import { eulerOf, turnApart, turnBetween, turnOf } from "./turns.ts";

/**
 * Gives matchers instead of numbers, so that toEqual allows rounding: with 4 digits a value may be
 * off by less than 0.00005.
 */
const near = (values: ArrayLike<number>, digits = 4) =>
  Array.from(values, (value) => expect.closeTo(value, digits));

test("angles give their turn back, also at a quarter turn about Y", () => {
  // Random numbers would hardly ever hit a quarter turn exactly, and there eulerOf takes its other
  // branch, so both signs are put in by hand.
  const angle = fc.oneof(
    fc.double({ min: -7, max: 7, noNaN: true }),
    fc.constantFrom(Math.PI / 2, -Math.PI / 2),
  );
  fc.assert(
    fc.property(fc.tuple(angle, angle, angle), (angles) => {
      // Turns are compared, not angles: 7 is more than a whole turn and comes back as about 0.72.
      expect(turnApart(turnOf(eulerOf(turnOf(angles))), turnOf(angles))).toBeLessThan(0.01);
    }),
    { seed: 1 },
  );
});

// Opposite directions have no cross product to turn about, so turnBetween picks a helper axis: X
// for the first pair, Y for the second, which lies along X itself. The third pair needs no turn,
// and the last is an ordinary quarter turn.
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

test("a model needs a leg on each side, but neither knees nor a head", () => {
  expect(() => bodyOf(stickFigure([["hips", "", 0, 10, 0]]))).toThrow("This model doesn't stand on two feet");
  // With the hips as joint 0, the two legs are joints 1 and 2; -1 stands for a part that wasn't
  // found.
  const peg = bodyOf(stickFigure([["hips*", "", 0, 10, 0], ...onBothSides("hips*", [["leg", 1, 9, 0]])]));
  expect(peg).toMatchObject({
    chest: -1,
    head: -1,
    legs: [
      { upper: 1, lower: -1 },
      { upper: 2, lower: -1 },
    ],
  });
});

test("the thigh of who crouches like a frog leads to the side, and is one", () => {
  // The knee is higher than the thigh's start, 4 against 3, so a search for bones that lead down
  // would miss this thigh.
  const leg = onBothSides("hips*", [
    ["thigh", 1.2, 3, 0],
    ["knee", 4, 4, 1],
    ["ankle", 3, 0.8, -3],
    ["toes", 3.5, 0.3, 0],
  ]);
  const frog = stickFigure([["hips*", "", 0, 3, 0], ...leg]);
  expect(bodyOf(frog).legs).toMatchObject([
    { upper: 1, lower: 2, end: 3 },
    { upper: 5, lower: 6, end: 7 },
  ]);
});

test("what leads from the middle of the pelvis to a leg is no thigh", () => {
  // The pelvis joint lies exactly on the hips, and the leg below it is straight, so no bend gives
  // the knee away. Counted from the hips as 0, the thigh is 2, the knee 4 and the ankle 6.
  const leg = onBothSides("hips*", [
    ["pelvis", 0, 10, 0],
    ["thigh", 2, 9.5, 0],
    ["thigh2", 2, 7.5, 0],
    ["knee", 2, 5.5, 0],
    ["shin2", 2, 3.5, 0],
    ["ankle", 2, 1.5, 0],
    ["toes", 2, 0.3, 2],
  ]);
  const { legs } = bodyOf(stickFigure([["hips*", "", 0, 10, 0], ...leg]));
  expect(legs[0]).toMatchObject({ upper: 2, lower: 4, end: 6 });
});

test("a clip carried to oneself is the same clip, but for what is damaged in it", () => {
  const pkx = heroBattle("leaf", "colosseum");
  const leaf = bodyOf(parseModel(pkx));
  // The limbs are written into the clip first, because worlds reads plain values and doesn't bend
  // limbs itself.
  const clip = withLimbsSet(leaf.model, parseClip(pkx, 1));
  const same = carry(pairBodies(leaf, leaf), clip);
  const [before, after] = [clip, same].map(({ values }) => worlds(leaf.model, values, 30).map(placeOf));
  for (const name of ["hips", "kneeL", "ankleR", "toesR", "head", "elbowL", "fingersR"])
    expect(apart(after![jointOf(name)]!, before![jointOf(name)]!), name).toBeLessThan(0.1);
  // Nine values a joint, with the angles from the fourth on: this is the elbow's angle about X on
  // frame 0. It is spoilt only after the comparison above has been made.
  clip.values[jointOf("elbowL") * 9 + 3] = Number.NaN;
  expect(carry(pairBodies(leaf, leaf), clip).values.every(Number.isFinite)).toBe(true);
});

test("a held ball goes to the hand that it follows, whatever it hangs from", () => {
  const michael = parseModel(colosseumPkx(michaelSnag()));
  const ball = jointOf("ballL", { legs: "targets", balls: true });
  // Hung from the hips, the ball would end up there if only its parents were asked; the joint it
  // follows has to win.
  michael.joints[ball]!.parent = jointOf("hips");
  const may = bodyOf(parseModel(heroBattle("may", "colosseum")));
  expect(anchorOf(pairBodies(bodyOf(michael), may), ball)?.part).toBe(jointOf("wristL"));
});

test("turns are written as the angles nearest the frame before, and only what moves is keyed", () => {
  const rest = Float32Array.from([0, 1, 2].flatMap(() => [1, 1, 1, 0, 0, 0, 0, 0, 0]));
  const values = rest.slice();
  values.set([1, 0, 0], 3);
  // The same turn can be written as x + π, π - y, z + π. Less whole turns that is -0.1, 0.2, -0.1,
  // far nearer to the rest angles of 0.
  values.set([Math.PI - 0.1, Math.PI - 0.2, Math.PI - 0.1], 12);
  // A whole turn equals the rest turn, so it is written back as the rest angles and needs no key.
  // The root's angle, set above, does differ from rest but is never keyed.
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
  const set = withLimbsSet(model, clip);
  const body = jointOf("tail") + 1;
  const size = model.joints.length * 9;
  // Everything numbered after the tail goes back to rest on every frame, so withTargets can't lean
  // on what the clip held there.
  const lost = {
    ...set,
    values: set.values.map((value, at) => (at % size >= body * 9 ? restValues(model)[at % size]! : value)),
  };
  const targeted = withTargets(model, lost, (joint) => joint < body);
  expect(targeted).toMatchObject({ feet: { length: 2 }, pinned: [jointOf("hips")] });

  const drawn = builderSkeleton(model).pose(clip.values, 30);
  // Each pose has a skeleton of its own, since a skeleton writes its next pose over the last and
  // would spoil `drawn`.
  for (const pose of [worlds(model, set.values, 30), builderSkeleton(model).pose(targeted.values, 30)]) {
    for (let joint = 0; joint < body; joint++)
      expect(apart(placeOf(pose[joint]!), placeOf(drawn[joint]!))).toBeLessThan(0.01);
  }
});
