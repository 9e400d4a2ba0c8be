/*
 * Builds battle models with snag and throw clips added and checks them against both the hero's old
 * file and the source's motions. The XD tests take Michael's clips and the Colosseum one takes
 * Wes's; each build is posed at chosen frames and its joints are measured against the source's.
 * Alongside the poses, they compare slots, header bytes and file endings, so that whatever isn't
 * replaced stays as it was. The last tests fit a two-joint arm to its keys by hand-checked
 * numbers, then feed in unsuitable and damaged files.
 */
import { expect, test } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { CAST } from "../../../world/heroes/cast.ts";
import { heroBattle, michaelBattle, michaelSnag, type Traveller } from "../../../world/heroes/hero-files.ts";
import { MOTIONS } from "../../../world/heroes/people/motions.ts";
import { battleModel } from "../../../world/heroes/people/person-files.ts";
import type { RigOptions } from "../../../world/heroes/people/skeleton.ts";
import { apart, stickFigure, watch } from "../../../world/heroes/watching.ts";
import { parseClip } from "../../formats/models/hsd-model.ts";
import type { Triple } from "../../formats/models/model-data.ts";
import { slotClips } from "../../formats/models/pkx-header.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { dot, scaled, sub, unit } from "../../turntable/vectors.ts";
import { keyedChannels } from "../dat/clip-slots.ts";
import { readDat } from "../dat/editable-dat.ts";
import { SET } from "../dat/layout.ts";
import { bareDat, colosseumSlot, slotClip, slotJoints, xdSlot } from "../dat/pkx.ts";
import { sceneSet } from "../dat/scene.ts";
import { fitToKeys } from "./fit-to-keys.ts";
import { buildColosseumSnagModel, buildSnagModel, CAMERA_SCALE } from "./snag-model.ts";

const [snagXd, throwXd] = [michaelSnag(), michaelBattle()];
const tail = (file: Uint8Array) => Buffer.from(file.subarray(-16));

const BARE: RigOptions = { collarbones: false, balls: "wrist" };

test.each<[string, "may" | "wes", number, RigOptions?]>([
  ["May", "may", 1.15],
  ["Wes", "wes", 1.38],
  ["a Wes without collarbones, whose ball follows his wrist,", "wes", 1.38, BARE],
])("in XD %s snags and throws as Michael does, and keeps all else", (_, id, cameraScale, rig = {}) => {
  const before = heroBattle(id, "xd", rig);
  const made = buildSnagModel(before, snagXd, { throwXd, cameraScale });
  const [old, hero] = [before, made].map((file) => watch(colosseumPkx(file), rig)) as [
    ReturnType<typeof watch>,
    ReturnType<typeof watch>,
  ];
  // The ball is the root's last child and the new clips go at the end of the list, so the old
  // counts are the new numbers.
  const ball = old.model.joints.length;
  const first = old.model.animations.length;
  const [ready, snag, thrown] = [first, first + 1, first + 2];

  expect(hero.model.joints.slice(0, -1)).toEqual(old.model.joints);
  expect([6, 7, 1].map((slot) => slotClip(xdSlot(made, slot)))).toEqual([ready, snag, thrown]);
  expect([slotJoints(xdSlot(made, 7))[6], slotJoints(xdSlot(made, 1))[7]]).toEqual([ball, ball]);
  expect(xdSlot(made, 7).subarray(0x10, 0x20)).toEqual(xdSlot(snagXd, 7).subarray(0x10, 0x20));
  for (const slot of [0, 2, 10]) expect(xdSlot(made, slot)).toEqual(xdSlot(before, slot));
  // The file ends in 16 bytes that hold a tag and then the camera's scale. It is stored in single
  // precision, which can't hold 1.15 exactly, hence `fround`.
  expect([tail(made).toString("latin1", 0, 4), tail(made).readFloatBE(4)]).toEqual([
    "CHCS",
    Math.fround(cameraScale),
  ]);
  const dat = readDat(bareDat(colosseumPkx(made)));
  const faces = dat.list(dat.pointer(sceneSet(dat) + SET.materialClips));
  // New clips reuse the material animations of old ones: the first clip's for getting ready, the
  // second's for the snag and the throw.
  expect(faces.slice(first)).toEqual([faces[0], faces[1], faces[1]]);

  // The close-up finds the ball where Michael's is, pulled back by the camera's scale, and in the hero's hand.
  const michael = watch(colosseumPkx(snagXd));
  for (const [clip, his, frame] of [
    [ready, 1, 50],
    [snag, 2, 40],
  ] as const) {
    hero.at(clip, frame);
    expect(apart(hero.place(ball), scaled(michael.at(his, frame).place("palmL"), cameraScale))).toBeLessThan(
      0.1,
    );
    expect(apart(hero.place(ball), hero.place("palmL"))).toBeLessThan(0.3);
  }
  // A frame holds nine channels for each of `ball + 1` joints, and a joint's first channel is its
  // x scale. With 60 old joints, frame 30 would be read at (30 * 61 + 60) * 9 = 17010.
  const size = (frame: number) =>
    parseClip(colosseumPkx(made), ready).values[(frame * (ball + 1) + ball) * 9];
  expect([size(0), size(30)]).toEqual([expect.closeTo(0.1), expect.closeTo(1)]);

  // The thrown ball leaves the hand where Michael's does, and flies on as his.
  expect(apart(hero.at(thrown, 25).place(ball), hero.place("palmR"))).toBeLessThan(0.3);
  // Arguments are evaluated left to right, so the first place is still that of frame 25. A larger
  // step to frame 26 would mean that the ball jumps as it is let go.
  expect(apart(hero.place(ball), hero.at(thrown, 26).place(ball))).toBeLessThan(1.6);
  expect(hero.at(thrown, 40).place(ball)[2]).toBeGreaterThan(15);

  for (const [clip, frame] of [
    [ready, 0],
    [snag, 94],
    [snag, 104],
    [thrown, 17],
    [thrown, 30],
  ] as const) {
    expect(Math.abs(hero.at(clip, frame).lowest())).toBeLessThan(0.1);
    expect(hero.stretch()).toBeLessThan(1.5);
  }
});

const michaelThrows = watch(colosseumPkx(throwXd));

test.each(Object.entries(CAMERA_SCALE))("%s throws overarm, and no elbow snaps", (id, cameraScale) => {
  const made = buildSnagModel(heroBattle(id as Traveller, "xd"), snagXd, { throwXd, cameraScale });
  const hero = watch(colosseumPkx(made));
  const clip = slotClip(xdSlot(made, 1))!;
  const bones = (frame: number) => {
    const [shoulder, elbow, wrist] = (["shoulderR", "elbowR", "wristR"] as const).map((joint) =>
      hero.at(clip, frame).place(joint),
    ) as [Triple, Triple, Triple];
    return [sub(elbow, shoulder), sub(wrist, elbow)].map(unit);
  };
  // Neither the upper arm nor the forearm may turn by 0.7 radians, about 40 degrees, from one
  // frame to the next. Reaching for the swung ball anew on each frame could break this, which is
  // why a throw uses the reach of a single moment.
  for (let frame = 14; frame < 50; frame++) {
    const before = bones(frame - 1);
    for (const [i, bone] of bones(frame).entries())
      expect(dot(bone, before[i]!), `frame ${frame}`).toBeGreaterThan(Math.cos(0.7));
  }
  hero.at(clip, 17);
  expect(hero.place("wristR")[1]).toBeGreaterThan(hero.place("shoulderR")[1]);
  // Where Michael's hand lets go, the ball leaves the hero's.
  michaelThrows.at(slotClip(xdSlot(throwXd, 1))!, 25);
  // Michael's palm is taken unscaled here, unlike in the close-up: the throw's ball goes to his
  // own place whatever the camera's scale.
  const ball = hero.at(clip, 25).place(hero.model.joints.length - 1);
  expect(apart(ball, michaelThrows.place("palmR"))).toBeLessThan(0.1);
});

test("in Colosseum a hero crouches and throws as Wes does, on his pinned hips", () => {
  const [before, wesPkx] = [heroBattle("leaf", "colosseum"), heroBattle("wes", "colosseum")];
  const made = buildColosseumSnagModel(before, wesPkx, { cameraScale: 0.884 });
  const [leaf, wes] = [watch(made), watch(wesPkx)];
  const [hers, his] = [
    slotClips(made, leaf.model.animations.length),
    slotClips(wesPkx, wes.model.animations.length),
  ];
  // Slots 6 and 7 get clips 8 and 9 while slot 1 plays clip 1; the XD build gives all three slots
  // an added clip.
  expect([1, 6, 7].map((slot) => hers[slot])).toEqual([1, 8, 9]);
  expect(colosseumSlot(made, 7).subarray(0x10, 0x20)).toEqual(colosseumSlot(wesPkx, 7).subarray(0x10, 0x20));
  expect(made.subarray(4, 0x40)).toEqual(before.subarray(4, 0x40));
  // The 16 new bytes follow the old ending, so the old file's last 20 bytes now lie just before
  // them.
  expect(made.subarray(-36, -16)).toEqual(before.subarray(-20));
  expect(tail(made).readFloatBE(4)).toBe(Math.fround(0.884));
  leaf.at(9, 72);
  wes.at(his[7]!, 72);
  for (const joint of ["kneeL", "ankleR", "head", "wristL"]) {
    // Wes's places are scaled by the ratio of the two sizes, since a shorter hero in the same pose
    // has her joints nearer the origin.
    expect(apart(leaf.place(joint), scaled(wes.place(joint), CAST.leaf.size / CAST.wes.size))).toBeLessThan(
      0.5,
    );
  }
  // The root keys nothing, while the ball, numbered last, keys all nine channels.
  const keyed = keyedChannels(readDat(bareDat(made)), leaf.model.joints.length);
  expect([keyed[0]!.size, keyed.at(-1)!.size]).toEqual([0, 9]);
});

test("a joint takes what its keyed channels allow, and its child makes up for the rest", () => {
  const arm = stickFigure([
    ["shoulder", "", 0, 0, 0],
    ["elbow", "shoulder", 1, 0, 0],
  ]);
  const values = restValues(arm);
  // Channels 3 to 5 are the shoulder's rotation; the elbow's start at 12.
  values.set([0.5, 0, 0.25], 3);
  // The shoulder may turn only about z, so it keeps 0.25 and loses the 0.5 about x. The elbow is
  // fitted under the shoulder's real pose and takes up that 0.5, while its unkeyed translation
  // stays at 1, 0, 0.
  const fitted = fitToKeys(arm, { frames: 1, values }, [new Set([5]), new Set([3, 4, 5])]).values;
  expect([...fitted.subarray(3, 6), ...fitted.subarray(12, 18)]).toEqual(
    [0, 0, 0.25, 0.5, 0, 0, 1, 0, 0].map((value) => expect.closeTo(value, 3)),
  );
});

test("what can't be built says why", () => {
  const may = heroBattle("may", "xd");
  // With a stance in the throw's slot the ball never leaves its first place, so no release is
  // found.
  const neverThrows = battleModel(CAST.michael, "xd", { slots: { 1: MOTIONS.stance } });
  expect(() => buildSnagModel(may, snagXd, { cameraScale: 2.5 })).toThrow(
    "A hero's height isn't as expected.",
  );
  // Michael's ordinary battle model stands in for the one with the Snag Machine, and is refused
  // for lacking its motions.
  expect(() => buildSnagModel(may, throwXd)).toThrow("Michael's Snag Machine motions aren't on this disc.");
  expect(() => buildSnagModel(may, snagXd, { throwXd: neverThrows })).toThrow(
    "Michael's Poké Ball throw isn't as expected.",
  );
  expect(() => buildSnagModel(may.subarray(0, 5000), snagXd)).toThrow("A battle model file is damaged.");
});

test("a damaged hero is built or refused in a sentence", async () => {
  const quick = battleModel(CAST.michael, "xd", { slots: { 6: MOTIONS.nod, 7: MOTIONS.nod } });
  const bytes = battleModel(CAST.may, "xd", { slots: { 1: MOTIONS.nod } });
  // Only the hero's bytes are damaged; the source stays whole. The pattern holds a refusal to one
  // line that starts with a known word and ends in a full stop, which a raw range or type error
  // wouldn't match.
  await standsDamage(
    { bytes, read: (damaged) => buildSnagModel(damaged, quick), runs: 25 },
    /^(A|This|Michael's) .*\.$/,
  );
});
