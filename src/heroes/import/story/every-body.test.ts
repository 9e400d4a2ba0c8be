/** People who are rigged and built in every way, in the files that a story loads. */
import { expect, test } from "vitest";
import { CAST } from "../../../../world/heroes/cast.ts";
import {
  heroBattle,
  MICHAEL_FIELDS,
  michaelBattle,
  michaelSnag,
  motorcycle,
  scooter,
} from "../../../../world/heroes/hero-files.ts";
import { type StickOptions, stickJoint, stickPersonGlb } from "../../../../world/heroes/own/stick-person.ts";
import { MOTIONS } from "../../../../world/heroes/people/motions.ts";
import { fieldModel } from "../../../../world/heroes/people/person-files.ts";
import type { RigOptions } from "../../../../world/heroes/people/skeleton.ts";
import { apart, jointOf, strayBones, type Watched, watch } from "../../../../world/heroes/watching.ts";
import { colosseumPkx } from "../../../formats/models/xd-model.ts";
import { asPkx } from "../../dat/pkx.ts";
import { buildVehicle } from "../../rides/rides.ts";
import { VEHICLES } from "../../rides/vehicles.ts";
import { FIRST_JOINT } from "../character.ts";
import { checkStands, convert } from "../convert/convert.ts";
import { colosseumFiles, xdFiles } from "./game-files.ts";

/**
 * Finds a joint's number by the bone's name, so that the same names can be asked of two skeletons
 * numbered differently.
 */
type Joints = (name: string) => number;

/**
 * Poses both bodies at the same clip and frame and compares them bone by bone, then by how low
 * they reach. Clips are sampled at the start, at frame 5 and halfway: one of 33 frames at 0, 5 and
 * 16.
 */
function expectMovesAs(
  his: Watched,
  hisJoint: Joints,
  hers: Watched,
  joint: Joints,
  clips: readonly number[],
) {
  // Index 0 is x. Her hips have to be near x = 0 even if her file sets her elsewhere, as the rows
  // with `at` do.
  expect(Math.abs(hers.at(clips[0]!).place(joint("hips"))[0]), "beside her place").toBeLessThan(0.5);
  for (const clip of clips) {
    const { [clip]: frames = 0 } = his.model.animations;
    for (const frame of [0, 5, frames >> 1]) {
      const where = `clip ${clip}, frame ${frame}`;
      const stray = strayBones(
        { body: hers, clip, frame, joint },
        { body: his, clip, frame, joint: hisJoint },
      );
      expect(stray, where).toEqual([]);
      // Matching bones don't show that she stands as high as he does, so the lowest points are
      // compared too. The run is known by its frame count alone: another clip of that length would
      // get the wider limit as well.
      const off = Math.abs(hers.at(clip, frame).lowest() - his.at(clip, frame).lowest());
      // At a run the last push is from the toes, and hers are short.
      expect(off, where).toBeLessThan(frames === MOTIONS.run.frames ? 0.5 : 0.05);
    }
  }
}

/** The rider's ankles and wrists are where the seat's own rider has his. */
function expectSits(vehicle: Uint8Array, made: Uint8Array, joint: Joints, rider: number): void {
  const [before, after] = [watch(asPkx(vehicle)).at(0, 12), watch(asPkx(made)).at(0, 12)];
  // Her joints are numbered on from the vehicle's own. If that has 40, her joint 5 is number 45 in
  // the built model.
  const first = before.model.joints.length;
  for (const side of ["R", "L"]) {
    for (const [hers, his] of [
      ["foot", "ankle"],
      ["hand", "wrist"],
    ])
      expect(
        apart(after.place(first + joint(hers + side)), before.place(his + side, rider)),
        hers,
      ).toBeLessThan(0.5);
  }
}

/**
 * Built once and read by all the tests below. With `more` empty, `field` is the one model given
 * for field clips.
 */
const michael = {
  field: MICHAEL_FIELDS[0]![1](),
  more: [],
  snagXd: michaelSnag(),
  throwXd: michaelBattle(),
};

// Each row gives the title's ending, how the person is built and, in the last one, how the hero's
// skeleton differs. So the body that takes the clips and the one they were made for can vary
// separately.
test.each<[string, StickOptions, RigOptions?]>([
  ["with the arms out", {}],
  ["with limbs in halves, and fingers", { halves: true, fingers: true }],
  ["whose feet hang from the root", { looseFeet: true }],
  ["whose limbs hang from nothing", { looseLimbs: true, halves: true }],
  ["with a big head", { bigHead: true }],
  ["whose arms hang down", { armsDown: true }],
  ["with fingers but no collarbones", { collarbones: false, fingers: true }],
  ["whose arms hang from a spine of controls", { controls: true }],
  ["whose spine hangs beside the pelvis", { split: true }],
  ["with wings, on a shadow", { wings: true, shadow: true }],
  ["whose file has its middle at the hips", { at: [2, -0.95, 0] }],
  ["who faces away", { turned: true }],
  ["who looks to the side", { sideways: true }],
  ["with short toes, who faces away", { turned: true, shortToes: true }],
  ["with short forearms, in halves", { arms: "short forearms", halves: true }],
  ["with big hands", { arms: "big hands", fingers: true }],
  ["whose file was saved in the middle of a somersault", { saved: "tumbling", controls: true }],
  ["whom Blender saved in the middle of a somersault", { saved: "tumbling", inScene: true }],
  ["who holds a big crossbow", { armed: true }],
  [
    "with all of that at once, as a hero without collarbones moves",
    {
      halves: true,
      looseFeet: true,
      bigHead: true,
      armsDown: true,
      fingers: true,
      wings: true,
      turned: true,
      at: [0.5, 0.3, 2],
    },
    { collarbones: false },
  ],
])(
  "a person %s moves as the games' heroes do",
  async (_, options, rig = {}) => {
    const glb = await stickPersonGlb(options);
    const { pkx, info } = convert(glb);
    // `jointNames` counts the file's joints from 0, while in the converted model they begin at
    // `FIRST_JOINT`. The third name in the list is therefore joint `FIRST_JOINT + 2`.
    const joint: Joints = (name) => FIRST_JOINT + info.jointNames.indexOf(stickJoint(name));
    const hisJoint: Joints = (name) => jointOf(name, rig);
    // `rig` changes the field model alone, so `hisJoint` serves that comparison and plain
    // `jointOf` the battle model's.
    const wes = { field: fieldModel(CAST.wes, "colosseum", { rig }), battle: heroBattle("wes", "colosseum") };

    const colosseum = colosseumFiles({ pkx, glb, roles: null }, wes);
    // Clips 1, 2 and 3 are idle, walk and run in Colosseum's field model; in XD's they are 3, 5
    // and 8.
    expectMovesAs(watch(asPkx(wes.field)), hisJoint, watch(asPkx(colosseum.field)), joint, [1, 2, 3]);
    expectMovesAs(watch(wes.battle), jointOf, watch(colosseum.battle), joint, [0, 1]);
    const bike = motorcycle(115);
    expectSits(bike, buildVehicle(bike, colosseum.battle, VEHICLES.colosseum[2]!), joint, 115);

    const xd = xdFiles({ pkx, glb, roles: null }, michael, heroBattle("wes", "xd"));
    expectMovesAs(watch(asPkx(michael.field)), jointOf, watch(asPkx(xd.field)), joint, [3, 5, 8]);
    const ride = scooter("scooter", 2, 77);
    // XD's battle file has a layout of its own, so it is put into Colosseum's before the vehicle
    // is built with it.
    expectSits(ride, buildVehicle(ride, colosseumPkx(xd.battle), VEHICLES.xd[0]!), joint, 2);
  },
  60_000,
);

test("legs whose feet hang from the root take part in the person's own walk", async () => {
  const glb = await stickPersonGlb({ looseFeet: true });
  const { pkx } = convert(glb);
  const { field } = xdFiles(
    { pkx, glb, roles: { idle: null, walk: 0, run: null } },
    michael,
    heroBattle("wes", "xd"),
  );
  // `own` plays the clips from her file and `story` the field file made of it. Her walk must first
  // prove to move her, or the comparison after it would also pass if neither body moved.
  const [own, story] = [watch(pkx), watch(asPkx(field))];
  // A foot is highest at a quarter of the way.
  expect(apart(own.at(0, 8).middle(), own.at(-1).middle())).toBeGreaterThan(0.2);
  expect(apart(story.at(5, 8).middle(), own.at(0, 8).middle())).toBeLessThan(0.05);
});

test("a person who is no more than hips on legs plays XD's story too", async () => {
  const glb = await stickPersonGlb({ stiff: true });
  const { pkx } = checkStands(convert(glb));
  const { fit } = xdFiles({ pkx, glb, roles: null }, michael, heroBattle("wes", "xd"));
  // With neither head nor chest, `neckOf` falls back to `chestOf` and that to the hips, so `fit`
  // begins with the same joint twice. `3 3 0.9500 8.100` would match, `5 4 0.9500 8.100` wouldn't.
  expect(fit).toMatch(/^(\d+) \1 \d/);
});

test("a person of blocks walks on straight legs, and swings straight arms", async () => {
  const glb = await stickPersonGlb({ blocks: true, armsDown: true });
  const { pkx } = checkStands(convert(glb));
  const { field } = xdFiles({ pkx, glb, roles: null }, michael, heroBattle("wes", "xd"));
  const blocks = watch(asPkx(field));
  for (const frame of [0, 8, 16, 24]) {
    expect(Math.abs(blocks.at(5, frame).lowest())).toBeLessThan(0.6);
    // Arms that stuck out would lift it.
    expect(Math.abs(blocks.middle()[1] - blocks.at(-1).middle()[1])).toBeLessThan(0.3);
  }
});

test("a person with bent knees, whose foot bones move no mesh, walks forward", async () => {
  const glb = await stickPersonGlb({ crouching: true });
  const { pkx, info } = checkStands(convert(glb));
  const { field } = xdFiles({ pkx, glb, roles: null }, michael, heroBattle("wes", "xd"));
  const joint: Joints = (name) => FIRST_JOINT + info.jointNames.indexOf(stickJoint(name));
  const [hers, his] = [watch(asPkx(field)), watch(asPkx(michael.field))];
  for (const frame of [0, 8, 16, 24]) {
    const at = { clip: 5, frame };
    expect(strayBones({ body: hers, ...at, joint }, { body: his, ...at, joint: jointOf })).toEqual([]);
    // Her lowest point is held to the ground at y = 0 here, not to the height of his, so bent
    // knees may not leave her hanging or sunk.
    expect(Math.abs(hers.at(5, frame).lowest())).toBeLessThan(0.5);
  }
});
