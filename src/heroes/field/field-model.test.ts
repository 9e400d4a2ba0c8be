/*
 * Fits the clips of three of Michael's field models to Wes's battle model once, at load, and lets
 * the tests share the result. They check its slots and rig, compare sampled frames with the
 * costume that each clip came from, and try replacement clips and models that must be refused.
 */
import { expect, test } from "vitest";
import { CAST } from "../../../world/heroes/cast.ts";
import { heroBattle, MICHAEL_FIELDS } from "../../../world/heroes/hero-files.ts";
import { fieldModel } from "../../../world/heroes/people/person-files.ts";
import {
  jointOf,
  onBothSides,
  stickFigure,
  strayBones,
  type Watched,
  watch,
} from "../../../world/heroes/watching.ts";
import { parseModel } from "../../formats/models/hsd-model.ts";
import { clipSlots } from "../dat/clip-slots.ts";
import { asPkx } from "../dat/pkx.ts";
import { restClip } from "../pose/as-drawn.ts";
import { softReach } from "../pose/bend.ts";
import { bodyOf } from "../pose/body.ts";
import { pairBodies } from "../pose/pairing.ts";
import { fieldSources, withClipsOf } from "./field-model.ts";

const costumes = [0, 1, 3].map((i) => MICHAEL_FIELDS[i]![1]());
/**
 * Order matters: the first source that has a slot gives its clip, and the rig edits come from the
 * pairing with the first.
 */
const sources = fieldSources(costumes[0]!, costumes.slice(1));
const battle = heroBattle("wes", "colosseum");
const made = withClipsOf(sources, battle);
const wes = watch(asPkx(made));

test("the model has the clips of all Michael's costumes under their numbers, and a rig that the field can move", () => {
  const slots = clipSlots(made);
  expect(slots).toHaveLength(155);
  // The 155 slots include empty ones, which are null; these ten numbers are the filled ones of all
  // three costumes together.
  expect(slots.flatMap((slot, i) => (slot ? i : []))).toEqual([3, 5, 8, 12, 14, 31, 32, 33, 34, 60]);
  expect(new Set(slots.flatMap((slot) => slot?.aobjs.length ?? [])).size).toBe(1);
  // Only the two balls still follow their palms.
  expect(
    wes.model.joints.flatMap(({ constraint }) => constraint?.refs[0]?.joint ?? constraint ?? []),
  ).toEqual([jointOf("palmR"), jointOf("palmL")]);
  expect(parseModel(asPkx(made), { animated: true }).textures).toHaveLength(3);
  expect(made.length).toBeLessThan(battle.length);
});

// Slot, place in `costumes` and frame count. The costume has to be the one that supplies the slot:
// 2 means the third loaded, `MICHAEL_FIELDS[3]`.
test.each([
  ["standing", 3, 0, 60],
  ["walking", 5, 0, 32],
  ["running", 8, 0, 20],
  ["jumping", 34, 1, 32],
  ["dancing on legs that the game bends", 60, 2, 60],
])("%s, the hero moves as Michael, on the ground when he is and in one piece", (_, clip, costume, frames) => {
  const michael = watch(asPkx(costumes[costume]!));
  const hipsOf = (body: Watched) => body.at(-1).place("thighR")[1];
  // Wes's thigh height over Michael's. At a ratio of 1.2, a lift of 0.5 should become 0.6, give or
  // take 0.1.
  const longer = hipsOf(wes) / hipsOf(michael);
  for (let frame = 0; frame < frames; frame += 7) {
    const on = { clip, frame, joint: jointOf };
    expect(strayBones({ body: wes, ...on }, { body: michael, ...on }), `frame ${frame}`).toEqual([]);
    const lift = michael.at(clip, frame).lowest();
    expect(Math.abs(wes.at(clip, frame).lowest() - lift * longer)).toBeLessThan(0.1);
    expect(wes.stretch()).toBeLessThan(1.5);
  }
});

test("a leg never quite straightens", () => {
  // Bones of 4 and 6 span 10. A distance of 5 comes back as it is, but 10 and 100 must both end
  // short of 10.
  expect(softReach(5, 4, 6)).toBe(5);
  for (const distance of [10, 100])
    expect(softReach(distance, 4, 6)).toSatisfy((reach: number) => reach > 9.7 && reach < 10);
});

test("the hero's own clip takes a slot that Michael has, and ends with his when it is as long", () => {
  const { values } = restClip(wes.model);
  // The resting values once per frame. They are spread into a plain array because `flat` doesn't
  // open typed arrays.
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
  const slots = clipSlots(withClipsOf(fieldSources(costumes[0]!), battle, { replace }));
  // Slot 5 ends at 32 with 33 frames, and slot 8 at 3 with four. Slot 9 stays empty despite its
  // replacement, since no source gives it a timing; 31 is empty because only the first costume was
  // passed.
  expect([5, 8, 9, 31].map((slot) => slots[slot]?.end)).toEqual([32, 3, undefined, undefined]);
});

test("what can't be fitted says why", () => {
  expect(() => fieldSources(fieldModel(CAST.michael, "colosseum"))).toThrow(
    "Michael's field model isn't as expected.",
  );
  const legless = stickFigure([
    ["hips", "", 0, 2, 0],
    ...onBothSides("hips", [["leg", 1, 1, 0]]),
    ["head", "hips", 0, 99, 0],
  ]);
  expect(() => pairBodies(sources[0].body(), bodyOf(legless))).toThrow(
    "A hero's legs don't match Michael's.",
  );
});
