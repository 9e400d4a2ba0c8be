/**
 * A snag plays slots 6 and 7 of the trainer's battle model, which only the games' own heroes have. These are the other
 * heroes' battle model files with those motions added.
 */
import { dataView } from "../../formats/bytes.ts";
import { MOST_MOTIONS, SLOT_MOTIONS } from "../../formats/models/pkx-header.ts";
import { ease } from "../../turntable/vectors.ts";
import { keyedChannels } from "../dat/clip-slots.ts";
import { tolerancesFor } from "../dat/clip-writer.ts";
import { joined } from "../dat/editable-dat.ts";
import {
  bareDat,
  colosseumSlot,
  SLOT_MOTION_COUNT,
  setSlotJoints,
  slotAsColosseum,
  slotClip,
  slotJoints,
  withColosseumModel,
  withXdModel,
  xdLayout,
  xdOf,
  xdSlot,
} from "../dat/pkx.ts";
import { bodyOf } from "../pose/body.ts";
import { partnerOf } from "../pose/partners.ts";
import { type SnagMotion, snagClip, sourceFor, type Trainer, trainerOf } from "./snag-clips.ts";
import { withBall, withClips } from "./snag-dat.ts";

export const SLOT = { idle: 0, throw: 1, ready: 6, snag: 7 };
/** Which of a slot's joints holds a Snag Ball, and which the ball of a Poké Ball throw. */
const BALL = 6;
const THROWN_BALL = 7;

/**
 * Each hero's eye height against Michael's: the game pulls its close-up back by this, and the hand goes out by it.
 * May's would be 1.3, but her arms are short: reaching that far would turn her hand out of the picture.
 */
export const CAMERA_SCALE: Readonly<Record<string, number>> = {
  wes: 1.38,
  brendan: 1.3,
  may: 1.15,
  red: 1.27,
  leaf: 1.22,
};
/** The same against Wes. */
export const COLOSSEUM_SCALE: Readonly<Record<string, number>> = {
  brendan: 0.942,
  may: 0.833,
  red: 0.92,
  leaf: 0.884,
};

/** The hand is in the close-up after `in` frames of the first clip, and leaves it over these frames of the second. */
type CloseUp = { in: number; out: readonly [number, number] };
const MICHAEL_CLOSE_UP: CloseUp = { in: 40, out: [80, 100] };
const WES_CLOSE_UP: CloseUp = { in: 6, out: [48, 60] };

/** For so many frames before and after a throw's release the hand comes to where Michael's lets go. */
const LETTING_GO = 8;

const SCALE_MAGIC = "CHCS";
const TRAILER = 16;

function trailer(cameraScale: number): Uint8Array {
  const bytes = new Uint8Array(TRAILER);
  bytes.set(Array.from(SCALE_MAGIC, (letter) => letter.charCodeAt(0)));
  dataView(bytes).setFloat32(SCALE_MAGIC.length, cameraScale);
  return bytes;
}

/** The source's slot, with his timings, playing the new clip on the hero's joints. */
function slotFor(hero: Trainer, { source, slot, ballEntry }: SnagMotion, clip: number): Uint8Array {
  const made = joined(xdSlot(source.xd, slot));
  const his = slotJoints(made);
  const own = xdSlot(hero.xd, slot);
  const joints = slotJoints(slotClip(own) === null ? xdSlot(hero.xd, SLOT.throw) : own).map((joint, entry) =>
    joint < 0 && his[entry]! >= 0 ? partnerOf(source.pairing, his[entry]!) : joint,
  );
  setSlotJoints(made, joints.with(ballEntry, hero.model.joints.length));
  made.fill(0, SLOT_MOTIONS, SLOT_MOTIONS + MOST_MOTIONS * 8);
  const view = dataView(made);
  view.setUint32(SLOT_MOTION_COUNT, 1);
  view.setUint32(SLOT_MOTIONS, 1);
  view.setUint32(SLOT_MOTIONS + 4, clip);
  return made;
}

type Options = {
  /** Michael's battle model, for his Poké Ball throw: XD launches the ball from where his hand lets it go. */
  throwXd?: Uint8Array;
  cameraScale?: number;
  closeUp?: CloseUp;
};

/** Both files, and the one that is made, are in XD's layout. */
export function buildSnagModel(
  heroXd: Uint8Array,
  michaelXd: Uint8Array,
  { throwXd, cameraScale = 1, closeUp = MICHAEL_CLOSE_UP }: Options = {},
): Uint8Array<ArrayBuffer> {
  const hero = trainerOf(heroXd);
  if (!(cameraScale > 0.5 && cameraScale < 2.5)) throw new Error("A hero's height isn't as expected.");
  const body = bodyOf(hero.model);
  const thrownBall = slotJoints(xdSlot(heroXd, SLOT.throw))[THROWN_BALL]!;
  const dat = withBall(bareDat(hero.pkx), thrownBall);
  const ownKeys = () => keyedChannels(dat, hero.model.joints.length);

  const shared = { source: sourceFor(michaelXd, body), keyed: ownKeys(), goalScale: cameraScale };
  const snag = (slot: number, face: number, weight: SnagMotion["weight"]): SnagMotion => {
    return { ...shared, slot, face, weight, ballEntry: BALL, thrown: false };
  };
  const [leaves, left] = closeUp.out;
  const motions = [
    snag(SLOT.ready, SLOT.idle, (frame) => ease(frame / closeUp.in)),
    snag(SLOT.snag, SLOT.throw, (frame) => 1 - ease((frame - leaves) / (left - leaves))),
  ];
  if (throwXd) {
    motions.push({
      source: sourceFor(throwXd, body),
      keyed: ownKeys(),
      goalScale: 1,
      slot: SLOT.throw,
      face: SLOT.throw,
      weight: (frame, release) => ease(1 - (Math.abs(frame + 0.5 - release) - 0.5) / LETTING_GO),
      ballEntry: THROWN_BALL,
      thrown: true,
    });
  }

  const clips = motions.map((motion) => ({
    clip: snagClip(motion),
    keyed: motion.keyed,
    face: slotClip(xdSlot(heroXd, motion.face)) ?? 0,
  }));
  const made = withXdModel(heroXd, withClips(dat, clips, tolerancesFor(body.height)));
  for (const [i, motion] of motions.entries()) {
    xdSlot(made, motion.slot).set(slotFor(hero, motion, hero.model.animations.length + i));
  }
  return joined(made, trailer(cameraScale));
}

/** The same with Wes in Michael's place; all three files are in Colosseum's layout. */
export function buildColosseumSnagModel(
  heroPkx: Uint8Array,
  wesPkx: Uint8Array,
  { cameraScale = 1 } = {},
): Uint8Array<ArrayBuffer> {
  const xd = buildSnagModel(xdOf(heroPkx), xdOf(wesPkx), {
    cameraScale,
    closeUp: WES_CLOSE_UP,
  });
  const { modelAt, size } = xdLayout(xd);
  const made = withColosseumModel(heroPkx, xd.subarray(modelAt, modelAt + size));
  for (const slot of [SLOT.ready, SLOT.snag])
    colosseumSlot(made, slot).set(slotAsColosseum(xdSlot(xd, slot)));
  return joined(made, trailer(cameraScale));
}
