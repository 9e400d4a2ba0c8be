/** The files that a story loads in Wes's place: an imported character with the clips of the game's own hero. */
import { dataView, u16, u32 } from "../../../formats/bytes.ts";
import { parseModel } from "../../../formats/models/hsd-model.ts";
import { align32, HEADER_SIZE, LOAD_MODE } from "../../../formats/models/pkx-header.ts";
import { colosseumPkx, X_HEAD } from "../../../formats/models/xd-model.ts";
import { restValues } from "../../../turntable/skeleton.ts";
import { clamp } from "../../../turntable/vectors.ts";
import type { Roles } from "../../catalogue/hero-record.ts";
import type { Clip } from "../../dat/clip-writer.ts";
import { joined } from "../../dat/editable-dat.ts";
import {
  bareDat,
  colosseumLayout,
  colosseumSlot,
  setSlotJoints,
  slotJoints,
  withColosseumModel,
  xdOf,
} from "../../dat/pkx.ts";
import type { MichaelFiles } from "../../disc-models.ts";
import { fieldSources, type Source, sourceOf, withClipsOf } from "../../field/field-model.ts";
import { type Body, bodyOf } from "../../pose/body.ts";
import { pairBodies } from "../../pose/pairing.ts";
import { partnerOf } from "../../pose/partners.ts";
import { buildSnagModel } from "../../snag/snag-model.ts";
import { FIRST_JOINT } from "../character.ts";
import { convert } from "../convert/convert.ts";
import type { Weights } from "../convert/envelopes.ts";
import { fieldClips, holdAtRest, movedJoints, unfolded } from "../own-moves.ts";

const GAME_WEIGHTS: Weights = { steps: 5, joints: 2 };
const MICHAEL_NECK_Y = 10.27;
const CAMERA_SCALE = { least: 0.6, most: 2.4 };

const COLOSSEUM_HEADER = { particles: 0x04, loadMode: 0x10, eyeClips: 0x18, eyeClipsEnd: 0x24 };
/** From `own` on it tells of the trainer, not of the file's parts. */
const XD_HEADER = { own: 0x18, faceClips: 0x1c, head: 0x6e };
const FACE_CLIPS = 4;
const FACE_CLIP = { size: 19, flag: 0, list: 2, clip: 18 };

/** As it was imported, with the file it was made from. */
export type Character = { pkx: Uint8Array; glb: Uint8Array; turned?: boolean; roles: Roles | null };

type OwnClips = ReadonlyMap<number, Clip>;

/**
 * The game keeps every mesh and envelope in a small heap, which a whole rig with its fingers would exhaust. So the
 * character is converted again with coarse weights, and with the joints that no clip will turn folded into those above.
 * These are held still in its own clips too.
 */
function reduced({ pkx, glb, turned }: Character, source: Source, own: OwnClips = new Map()): Uint8Array {
  const body = bodyOf(parseModel(pkx));
  const { map } = pairBodies(source.body(), body);
  const freed = unfolded(body, map, movedJoints(body.model, own.values()));
  const folded = [...map.keys()].filter(
    (joint) => joint >= FIRST_JOINT && map[joint]! < 0 && !freed.has(joint),
  );
  const remade = convert(glb, {
    weights: GAME_WEIGHTS,
    animated: false,
    turned,
    still: new Set(folded.map((joint) => joint - FIRST_JOINT)),
  });
  if (own.size && FIRST_JOINT + remade.info.joints !== map.length)
    throw new Error("The character's model changed as it was made again.");
  for (const clip of own.values()) holdAtRest(clip, restValues(body.model), folded);
  return remade.pkx;
}

/** Both files are in Colosseum's layout. Wes's particles and the clips that change his eyes are left behind. */
function withWesClips(
  character: Character,
  wes: Uint8Array,
): { pkx: Uint8Array; partner(joint: number): number } {
  if (u32(wes, COLOSSEUM_HEADER.loadMode) !== LOAD_MODE)
    throw new Error("Wes's battle model isn't as expected.");
  const source = sourceOf(bareDat(wes));
  const own = reduced(character, source);
  const pairing = pairBodies(source.body(), bodyOf(parseModel(own)));
  const partner = (joint: number) =>
    joint in pairing.source.parent ? Math.max(FIRST_JOINT, partnerOf(pairing, joint)) : FIRST_JOINT;
  const layout = colosseumLayout(wes);
  const plain = joined(wes.subarray(0, HEADER_SIZE + align32(layout.dat)), wes.subarray(layout.slots));
  dataView(plain).setUint32(COLOSSEUM_HEADER.particles, 0);
  plain.fill(0xff, COLOSSEUM_HEADER.eyeClips, COLOSSEUM_HEADER.eyeClipsEnd);
  const pkx = withColosseumModel(plain, withClipsOf([source], own));
  for (let index = 0; index < layout.count; index++) {
    const slot = colosseumSlot(pkx, index);
    setSlotJoints(
      slot,
      slotJoints(slot).map((joint) => (joint < 0 ? joint : partner(joint))),
    );
  }
  return { pkx, partner };
}

/** XD takes only a file with a trainer's header, so it gets Wes's, without his face's clips. */
function withWesHeader(character: Character, wesXd: Uint8Array): Uint8Array {
  const { pkx, partner } = withWesClips(character, colosseumPkx(wesXd));
  const xd = xdOf(pkx);
  xd.set(wesXd.subarray(XD_HEADER.own, X_HEAD), XD_HEADER.own);
  for (let part = 0; part < FACE_CLIPS; part++) {
    const face = xd.subarray(XD_HEADER.faceClips + part * FACE_CLIP.size);
    face.fill(0xff, FACE_CLIP.list, FACE_CLIP.clip);
    face[FACE_CLIP.flag] = 0;
    face[FACE_CLIP.clip] = 0;
  }
  dataView(xd).setUint16(XD_HEADER.head, partner(u16(xd, XD_HEADER.head)));
  return xd;
}

/** A character may be no more than hips on legs. */
const chestOf = ({ chest, hips }: Body): number => (chest < 0 ? hips : chest);
/** The joint that the game's people record calls the neck is the head's. */
const neckOf = (body: Body): number => (body.head < 0 ? chestOf(body) : body.head);

/** What a game's battles load; `wes` is in that game's layout. Only XD's has Michael's throws. */
export type BattleSources = { wes: Uint8Array; michael?: Pick<MichaelFiles, "snagXd" | "throwXd"> };

export function battleModel(character: Character, { wes, michael }: BattleSources): Uint8Array {
  if (!michael) return withWesClips(character, wes).pkx;
  const body = bodyOf(parseModel(character.pkx));
  const neckHeight = body.place[neckOf(body)]![1];
  return buildSnagModel(withWesHeader(character, wes), michael.snagXd, {
    throwXd: michael.throwXd,
    cameraScale: clamp(neckHeight / MICHAEL_NECK_Y, CAMERA_SCALE.least, CAMERA_SCALE.most),
  });
}

export type GameFiles = {
  field: Uint8Array;
  battle: Uint8Array;
  /** XD's people routines and cameras need the character's neck and chest joints, leg scale and neck height. */
  fit?: string;
};

export function colosseumFiles(character: Character, wes: Record<"field" | "battle", Uint8Array>): GameFiles {
  const own = fieldClips(character.pkx, { roles: character.roles, game: "colosseum", field: wes.field });
  const source = sourceOf(wes.field);
  return {
    field: withClipsOf([source], reduced(character, source, own), { replace: own }),
    battle: battleModel(character, { wes: wes.battle }),
  };
}

export function xdFiles(character: Character, michael: MichaelFiles, wes: Uint8Array): GameFiles {
  const own = fieldClips(character.pkx, { roles: character.roles, game: "xd", field: michael.field });
  const sources = fieldSources(michael.field, michael.more);
  const pkx = reduced(character, sources[0], own);
  const { hero, scale } = pairBodies(sources[0].body(), bodyOf(parseModel(pkx)));
  const neck = neckOf(hero);
  return {
    field: withClipsOf(sources, pkx, { replace: own }),
    battle: battleModel(character, { wes, michael }),
    fit: `${neck} ${chestOf(hero)} ${scale.toFixed(4)} ${hero.place[neck]![1].toFixed(3)}\n`,
  };
}
