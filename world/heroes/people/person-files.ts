/** People as the games' model files. */
import type { GameId } from "../../../src/settings/games.ts";
import { colosseumModel, type SlotSpec, xdModel } from "../../models/model.ts";
import { sceneFile } from "../../models/scene.ts";
import type { Look } from "./look.ts";
import { MOTIONS, type Motion } from "./motions.ts";
import { person } from "./person.ts";
import type { RigOptions } from "./skeleton.ts";

/** Motions by clip number or by slot. */
export type Numbered = Readonly<Record<number, Motion>>;

const { stand, walk, run, wave, nod } = MOTIONS;
export const FIELD_CLIPS: Readonly<Record<GameId, Numbered>> = {
  colosseum: { 0: stand, 1: stand, 2: walk, 3: run, 4: wave, 5: nod },
  xd: { 3: stand, 5: walk, 8: run, 12: wave },
};
const XD_CLIP_SLOTS = 155;

const countOf = (motions: Numbered) => Math.max(...Object.keys(motions).map(Number)) + 1;

/** A bare scene, as the people archives hold them. Numbers without a motion have a clip that moves nothing. */
export function fieldModel(
  look: Look,
  game: GameId,
  { clips = FIELD_CLIPS[game], rig = {} }: { clips?: Numbered; rig?: RigOptions } = {},
): Uint8Array<ArrayBuffer> {
  const { root, clip } = person(look, rig);
  const length = game === "xd" ? XD_CLIP_SLOTS : countOf(clips);
  return sceneFile({
    joints: [root],
    clips: Array.from({ length }, (_, i) => (clips[i] ? clip(clips[i]) : { end: 0 })),
  });
}

/** Every trainer's slots; 6 and 7 are a snag's. */
export const BATTLE_SLOTS: Numbered = {
  0: MOTIONS.stance,
  1: MOTIONS.throw,
  2: MOTIONS.wide,
  3: MOTIONS.lean,
  4: MOTIONS.guard,
  5: MOTIONS.tall,
  8: MOTIONS.turn,
  9: MOTIONS.turn,
  10: MOTIONS.headDown,
};
const SLOTS = 11;
/** The joints that a slot gives the battle's effects; the seventh holds a Snag Ball, the eighth a thrown one. */
const EFFECT_JOINTS = ["root", "head", "chest", "hips", "palmL", "palmR", "ballL", "ballR"];

/** A trainer's battle model file in a game's layout. */
export function battleModel(
  look: Look,
  game: GameId,
  { slots = BATTLE_SLOTS, rig = {} }: { slots?: Numbered; rig?: RigOptions } = {},
): Uint8Array<ArrayBuffer> {
  const { root, clip, joint } = person(look, { legs: "solved", hips: "floor", balls: true, ...rig });
  const motions = [...new Set(Object.values(slots))];
  const slotFor = (motion: Motion | undefined): SlotSpec =>
    motion
      ? {
          motions: [{ animation: motions.indexOf(motion) }],
          timings: [Math.round(motion.frames * (motion.release ?? 0.5)) / 30, motion.frames / 30, 0, 0],
          joints: EFFECT_JOINTS.map(joint),
        }
      : {};
  return (game === "xd" ? xdModel : colosseumModel)({
    scene: sceneFile({ joints: [root], clips: motions.map((motion) => clip(motion, { blinks: true })) }),
    slots: Array.from({ length: SLOTS }, (_, slot) => slotFor(slots[slot])),
  });
}
