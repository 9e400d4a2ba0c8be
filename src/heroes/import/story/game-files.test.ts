/*
 * Checks the field and battle files that a story loads for an imported character, in both games.
 * One character is converted as the tests load, and they share the result. Each game's test builds
 * both files, compares the field file with her own clips and the hero's slots, and poses every
 * clip of the battle file. A last test looks at the choice of joints that may not be folded away.
 */
import { expect, test } from "vitest";
import { CAST } from "../../../../world/heroes/cast.ts";
import {
  heroBattle,
  MICHAEL_FIELDS,
  michaelBattle,
  michaelSnag,
} from "../../../../world/heroes/hero-files.ts";
import { characterGlb } from "../../../../world/heroes/own/character.ts";
import { fieldModel } from "../../../../world/heroes/people/person-files.ts";
import { apart, jointOf, type Watched, watch } from "../../../../world/heroes/watching.ts";
import { colosseumPkx } from "../../../formats/models/xd-model.ts";
import { clipSlots } from "../../dat/clip-slots.ts";
import { asPkx, colosseumSlot, slotJoints } from "../../dat/pkx.ts";
import { bodyOf } from "../../pose/body.ts";
import { FIRST_JOINT } from "../character.ts";
import { convert } from "../convert/convert.ts";
import { unfolded } from "../own-moves.ts";
import { colosseumFiles, xdFiles } from "./game-files.ts";

const glb = await characterGlb();
const { pkx } = convert(glb);
/** She waves where the hero stands, and her walk is longer than his and moves forward. */
const character = { pkx, glb, roles: { idle: 3, walk: 1, run: null } };
const her = (name: string) => FIRST_JOINT + jointOf(name);

/**
 * These limits catch a body that has come apart, without a pose to compare it with: feet 1 or more
 * from the ground, overstretched skin, or a head no higher than 10.
 */
function expectSound(file: Watched, clips: Iterable<number>): void {
  for (const clip of clips) {
    for (const frame of [0, file.model.animations[clip]! >> 1]) {
      const pose = file.at(clip, frame);
      expect(Math.abs(pose.lowest()), `feet in clip ${clip}`).toBeLessThan(1);
      expect(pose.stretch(), `skin in clip ${clip}`).toBeLessThan(1.5);
      expect(pose.place(her("head"))[1], `head in clip ${clip}`).toBeGreaterThan(10);
    }
  }
}

function expectOwnMoves(
  dat: Uint8Array,
  heroDat: Uint8Array,
  [idle, walk, run]: [number, number, number],
): void {
  const [field, own] = [watch(asPkx(dat)), watch(pkx)];
  const ends = (file: Uint8Array) => [walk, run].map((clip) => clipSlots(file)[clip]!.end);
  // Her longer walk has to fit the hero's slot, so walk and run must end where his do.
  expect(ends(dat)).toEqual(ends(heroDat));
  expect(apart(field.at(idle, 20).place(her("wristR")), own.at(3, 20).place(her("wristR")))).toBeLessThan(
    0.05,
  );
  // Her own walk takes the hips more than 7 forward by frame 30. Without that, the check below
  // that she walks on the spot would prove nothing.
  expect(own.at(1, 30).place(her("hips"))[2]).toBeGreaterThan(7);
  for (const frame of [0, 16, 31])
    expect(Math.abs(field.at(walk, frame).place(her("hips"))[2])).toBeLessThan(0.5);
  expect(field.model.shapes.length).toBeLessThan(own.model.shapes.length);
  expectSound(field, [idle, walk, run]);
}

test("in Colosseum she has Wes's clips and slots, but for those she brings herself", () => {
  const wes = { field: fieldModel(CAST.wes, "colosseum"), battle: heroBattle("wes", "colosseum") };
  const { field, battle } = colosseumFiles(character, wes);
  expectOwnMoves(field, wes.field, [1, 2, 3]);

  const [hers, his] = [watch(battle), watch(wes.battle)];
  expect(hers.model).toMatchObject({ animations: his.model.animations, sleep: -1, wake: -1, blink: -1 });
  expectSound(hers, hers.model.animations.keys());
  const joints = slotJoints(colosseumSlot(battle, 1));
  // The slot's joints are turned into hers one by one, but a negative entry is left as it is, as
  // entry 15 shows.
  expect([1, 2, 3, 15].map((entry) => joints[entry])).toEqual([her("head"), her("chest"), her("hips"), -1]);
  expect(["wristR", "palmR"].map(her)).toContain(joints[7]);
  // The throwing hand goes up on the same side as his.
  expect(apart(hers.at(1, 20).place(her("wristR")), his.at(1, 20).place("wristR"))).toBeLessThan(3);
}, 60_000);

test("in XD she has Michael's clips and snag motions under Wes's header, and the game is told her measures", () => {
  const michael = {
    field: MICHAEL_FIELDS[0]![1](),
    more: [],
    snagXd: michaelSnag(),
    throwXd: michaelBattle(),
  };
  // The sevens show which bytes are copied and which rewritten. The fill stops before 0x6e, where
  // the head joint's number must stay readable.
  const wes = heroBattle("wes", "xd").fill(7, 0x18, 0x6e);
  const { field, battle, fit } = xdFiles(character, michael, wes);
  expectOwnMoves(field, michael.field, [3, 5, 8]);
  expect(fit).toMatch(new RegExp(`^${her("head")} ${her("chest")} \\d\\.\\d{4} 13\\.000\n$`));
  // Four sevens come over from 0x18. The first face entry then has its flag cleared, one byte left
  // at 7, its list of 16 bytes set to 255 and its clip set to 0: 4 + 19 = 23 bytes.
  expect([...battle.subarray(0x18, 0x2f)]).toEqual([7, 7, 7, 7, 0, 7, ...Array(16).fill(255), 0]);
  // Her neck height over his, about 1.27, lies between the camera's limits of 0.6 and 2.4, so it
  // isn't clamped.
  expect(Buffer.from(battle).readFloatBE(battle.length - 12)).toBeCloseTo(13 / 10.27);
  const hers = watch(colosseumPkx(battle));
  expectSound(hers, hers.model.animations.keys());
}, 60_000);

test("what her own moves turn stays a joint where it carries the arm or much of the mesh; her fingers don't", () => {
  const body = bodyOf(watch(pkx).model);
  const [collar, fingers, knee] = [her("collarR"), her("fingersR"), her("kneeR")];
  // -1 marks a joint without a partner in the hero. The chest is among the moved joints too but
  // keeps its partner, so it isn't in the result.
  const map = body.parent.map((_, joint) => ([collar, fingers, knee].includes(joint) ? -1 : joint));
  expect([...unfolded(body, map, new Set([collar, fingers, knee, her("chest")]))]).toEqual([collar, knee]);
});
