import { expect, test } from "vitest";
import { CAST } from "../../../world/heroes/cast.ts";
import { heroBattle, MICHAEL_FIELDS } from "../../../world/heroes/hero-files.ts";
import { fieldModel } from "../../../world/heroes/people/person-files.ts";
import { apart, jointOf, onBothSides, stickFigure, watch } from "../../../world/heroes/watching.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import { apply, placeOf } from "../../turntable/matrices.ts";
import { scaled } from "../../turntable/vectors.ts";
import { clipSlots } from "../dat/clip-slots.ts";
import { asPkx } from "../dat/pkx.ts";
import { restClip } from "../pose/as-drawn.ts";
import { worlds } from "../pose/poser.ts";
import { fieldClip, softReach } from "./field-clip.ts";
import { buildFieldModel, fieldInfo, fieldSources } from "./field-model.ts";
import { figureOf, rigFor } from "./field-rig.ts";

const costumes = [0, 1, 3].map((i) => MICHAEL_FIELDS[i]![1]());
const sources = fieldSources(costumes[0]!, costumes.slice(1));
const battle = heroBattle("wes", "colosseum");
const made = buildFieldModel(battle, sources);
const wes = watch(asPkx(made));
const TALLER = CAST.wes.size / CAST.michael.size;

test("the model has the clips of all Michael's costumes under their numbers, and a rig that the field can move", () => {
  const slots = clipSlots(made);
  expect(slots).toHaveLength(155);
  expect(slots.flatMap((slot, i) => (slot ? i : []))).toEqual([3, 5, 8, 12, 14, 31, 32, 33, 34, 60]);
  expect(new Set(slots.flatMap((slot) => slot?.aobjs.length ?? [])).size).toBe(1);
  // Only the two balls still follow their palms.
  expect(
    wes.model.joints.flatMap(({ constraint }) => constraint?.refs[0]?.joint ?? constraint ?? []),
  ).toEqual([jointOf("palmR"), jointOf("palmL")]);
  expect(parseModel(asPkx(made), { animated: true }).textures).toHaveLength(3);
  expect(made.length).toBeLessThan(battle.length);
  expect(fieldInfo(battle, sources)).toEqual({
    neck: jointOf("head"),
    chest: jointOf("chest"),
    legScale: expect.closeTo(TALLER),
  });
});

test.each([
  ["standing", 3, 0, 60],
  ["walking", 5, 0, 32],
  ["running", 8, 0, 20],
  ["jumping", 34, 1, 32],
  ["dancing on legs that the game bends", 60, 2, 60],
])(
  "%s, the hero is Michael at his own size, on the ground when he is and in one piece",
  (_, clip, costume, frames) => {
    const michael = watch(asPkx(costumes[costume]!));
    for (let frame = 0; frame < frames; frame += 7) {
      michael.at(clip, frame);
      wes.at(clip, frame);
      for (const joint of ["thighR", "kneeR", "kneeL", "ankleL", "toesR", "head", "elbowL", "fingersR"]) {
        expect(
          apart(wes.place(joint), scaled(michael.place(joint), TALLER)),
          `${joint} ${frame}`,
        ).toBeLessThan(0.5);
      }
      expect(Math.abs(wes.lowest() - michael.lowest() * TALLER)).toBeLessThan(0.08);
      expect(wes.stretch()).toBeLessThan(1.5);
    }
  },
);

const stilted = (hips: number) =>
  stickFigure([
    ["root*", "", 0, 0, 0],
    ["hips*", "root*", 0, 0, 0],
    ...onBothSides("hips*", [
      ["thigh", 1, hips, 0],
      ["knee", 1, hips * 0.7, 0],
      ["ankle", 1, 2, 0.6],
      ["toes", 1, 0.2, 0.8],
    ]),
    ["head", "hips*", 0, hips + 5, 0],
  ]);

test("a hero with other legs and feet keeps a sole on the ground, with the knees to the front", () => {
  const hero = stilted(10);
  const michael = asPkx(costumes[0]!);
  const walk = fieldClip(rigFor(sources[0].figure(), figureOf(hero)), parseClip(michael, 5));
  for (let frame = 0; frame < walk.frames; frame++) {
    const pose = worlds(hero, walk.values, frame);
    const at = (name: string) => placeOf(pose[hero.number(name)]!);
    const soles = ["Rtoes", "Ltoes"].map((toes) => apply(pose[hero.number(toes)]!, [0, -0.2, 0])[1]);
    expect(Math.abs(Math.min(...soles)), `frame ${frame}`).toBeLessThan(0.12);
    expect(at("Lknee")[2]).toBeGreaterThan(at("Lthigh")[2] * 0.65 + at("Lankle")[2] * 0.35);
  }
});

test("an arm without a collarbone hangs from its shoulder", () => {
  const hero = stickFigure([
    ["hips", "", 0, 10, 0],
    ...onBothSides("hips", [
      ["thigh", 1, 9, 0],
      ["knee", 1, 5, 0],
      ["ankle", 1, 1, 0],
    ]),
    ["chest", "hips", 0, 14, 0],
    ...onBothSides("chest", [
      ["shoulder", 1, 15, 0],
      ["elbow", 4, 15, 0],
      ["wrist", 7, 15, 0],
    ]),
    ["head", "chest", 0, 18, 0],
  ]);
  const standing = fieldClip(rigFor(sources[0].figure(), figureOf(hero)), parseClip(asPkx(costumes[0]!), 3));
  expect(placeOf(worlds(hero, standing.values)[hero.number("Lelbow")]!)[1]).toBeLessThan(12.5);
});

test("a leg never quite straightens", () => {
  expect(softReach(5, 4, 6)).toBe(5);
  for (const distance of [10, 100])
    expect(softReach(distance, 4, 6)).toSatisfy((reach: number) => reach > 9.7 && reach < 10);
});

test("the hero's own clip takes a slot that Michael has, and ends with his when it is as long", () => {
  const { values } = restClip(wes.model);
  const still = (frames: number) => ({
    frames,
    values: Float32Array.from(
      Array(frames)
        .fill([...values])
        .flat(),
    ),
  });
  const replace = new Map([
    [5, still(33)],
    [8, still(4)],
    [9, still(4)],
  ]);
  const slots = clipSlots(buildFieldModel(battle, fieldSources(costumes[0]!), { replace }));
  expect([5, 8, 9, 31].map((slot) => slots[slot]?.end)).toEqual([32, 3, undefined, undefined]);
});

test("what can't be fitted says why", () => {
  expect(() => fieldSources(fieldModel(CAST.michael, "colosseum"))).toThrow(
    "Michael's field model isn't as expected.",
  );
  expect(() => rigFor(sources[0].figure(), figureOf(stilted(40)))).toThrow(
    "A hero's legs don't match Michael's.",
  );
  const stumps = stickFigure([["hips", "", 0, 5, 0], ...onBothSides("hips", [["foot", 1, 0, 0]])]);
  expect(() => figureOf(stumps)).toThrow("A hero's leg isn't a thigh, knee and ankle.");
});
