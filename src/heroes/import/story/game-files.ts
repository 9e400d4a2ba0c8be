/** The files that a story loads in Wes's place: an imported character with the clips of the game's own hero. */
import { dataView, u16, u32 } from "../../../formats/bytes.ts";
import { parseModel } from "../../../formats/models/hsd-model.ts";
import { align32, HEADER_SIZE, LOAD_MODE } from "../../../formats/models/pkx-header.ts";
import { colosseumPkx, X_HEAD } from "../../../formats/models/xd-model.ts";
import { placeOf } from "../../../turntable/matrices.ts";
import { restValues } from "../../../turntable/skeleton.ts";
import { clamp } from "../../../turntable/vectors.ts";
import type { Roles } from "../../catalogue/hero-record.ts";
import { clipSlots, wholeClips } from "../../dat/clip-slots.ts";
import { type Clip, type TimedClip, tolerancesFor } from "../../dat/clip-writer.ts";
import { joined } from "../../dat/editable-dat.ts";
import { fieldDat } from "../../dat/field-dat.ts";
import {
  asPkx,
  bareDat,
  colosseumLayout,
  colosseumSlot,
  setSlotJoints,
  slotJoints,
  withColosseumModel,
  xdOf,
} from "../../dat/pkx.ts";
import type { MichaelFiles } from "../../disc-models.ts";
import { buildFieldModel, fieldInfo, fieldSources, inSlot } from "../../field/field-model.ts";
import { asDrawn, withLimbsSet } from "../../pose/as-drawn.ts";
import { distance, type Match, matchJoints } from "../../pose/match.ts";
import { worlds } from "../../pose/poser.ts";
import { retarget } from "../../pose/retarget.ts";
import { movedChannels, steadyTurns } from "../../pose/steady.ts";
import { buildSnagModel } from "../../snag/snag-model.ts";
import { FIRST_JOINT, OWNER_JOINT } from "../character.ts";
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
export type Character = { pkx: Uint8Array; glb: Uint8Array; roles: Roles | null };

type OwnClips = ReadonlyMap<number, Clip>;

/**
 * The game keeps every mesh and envelope in a small heap, which a whole rig with its fingers would exhaust. So the
 * character is converted again with coarse weights, and with the joints that no clip will turn folded into those above.
 * These are held still in its own clips too.
 */
function reduced({ pkx, glb }: Character, heroDat: Uint8Array, own: OwnClips): Uint8Array {
  const imported = parseModel(pkx);
  const { map } = matchJoints(asDrawn(parseModel(asPkx(heroDat))), imported);
  const turned = unfolded(imported, map, movedJoints(imported, own.values()));
  const folded = [...map.keys()].filter(
    (joint) => joint >= FIRST_JOINT && map[joint]! < 0 && !turned.has(joint),
  );
  const remade = convert(glb, {
    weights: GAME_WEIGHTS,
    still: new Set(folded.map((joint) => joint - FIRST_JOINT)),
  });
  if (own.size && FIRST_JOINT + remade.info.joints !== imported.joints.length)
    throw new Error("The character's model changed as it was made again.");
  for (const clip of own.values()) holdAtRest(clip, restValues(imported), folded);
  return remade.pkx;
}

/** A bare model of the character with each clip of a hero's bare model under its number, but where it has its own. */
function withHeroClips(character: Character, heroDat: Uint8Array, own: OwnClips = new Map()) {
  const pkx = reduced(character, heroDat, own);
  const hero = parseModel(asPkx(heroDat));
  const [source, target] = [asDrawn(hero), parseModel(pkx)];
  const match = matchJoints(source, target);
  const rest = restValues(target);
  const slots = clipSlots(heroDat);
  const bake = wholeClips(heroDat, slots);
  const moved = (index: number) =>
    retarget(source, withLimbsSet(hero, bake(index)!, { pins: true }), target, match);
  const clips = slots.map((slot, index): TimedClip | null => {
    if (!slot) return null;
    const clip = own.has(index)
      ? inSlot(own.get(index)!, slot)
      : { ...moved(index), end: slot.end, flags: slot.flags };
    steadyTurns(clip, rest);
    return clip;
  });
  const keyed = movedChannels(clips, rest);
  // The game places the model by it, as by the root.
  keyed[OWNER_JOINT]!.clear();
  const heights = match.targetRest.map((world) => placeOf(world)[1]);
  const tolerances = tolerancesFor(Math.max(1, Math.max(...heights) - Math.min(...heights)));
  return { dat: fieldDat(bareDat(pkx), clips, { keyed, tolerances }), match };
}

/** For each of the hero's joints the nearest of the character's own. */
function jointMap({ sourceAt, targetAt }: Match): number[] {
  return sourceAt.map((place) => {
    const away = targetAt.slice(FIRST_JOINT).map((other) => distance(place, other));
    return FIRST_JOINT + away.indexOf(Math.min(...away));
  });
}

/** Both files are in Colosseum's layout. Wes's particles and the clips that change his eyes are left behind. */
function battleModel(character: Character, wes: Uint8Array): { pkx: Uint8Array; nearest: number[] } {
  if (u32(wes, COLOSSEUM_HEADER.loadMode) !== LOAD_MODE)
    throw new Error("Wes's battle model isn't as expected.");
  const { dat, match } = withHeroClips(character, bareDat(wes));
  const layout = colosseumLayout(wes);
  const plain = joined(wes.subarray(0, HEADER_SIZE + align32(layout.dat)), wes.subarray(layout.slots));
  dataView(plain).setUint32(COLOSSEUM_HEADER.particles, 0);
  plain.fill(0xff, COLOSSEUM_HEADER.eyeClips, COLOSSEUM_HEADER.eyeClipsEnd);
  const pkx = withColosseumModel(plain, dat);
  const nearest = jointMap(match);
  for (let index = 0; index < layout.count; index++) {
    const slot = colosseumSlot(pkx, index);
    setSlotJoints(
      slot,
      slotJoints(slot).map((joint) => (joint < 0 ? joint : (nearest[joint] ?? FIRST_JOINT))),
    );
  }
  return { pkx, nearest };
}

export type GameFiles = {
  field: Uint8Array;
  battle: Uint8Array;
  /** XD's people routines and cameras need the character's neck and chest joints, leg scale and neck height. */
  fit?: string;
};

export function colosseumFiles(character: Character, wes: Record<"field" | "battle", Uint8Array>): GameFiles {
  const own = fieldClips(character.pkx, { roles: character.roles, game: "colosseum", field: wes.field });
  return {
    field: withHeroClips(character, wes.field, own).dat,
    battle: battleModel(character, wes.battle).pkx,
  };
}

/** XD takes only a file with a trainer's header, so it gets Wes's, without his face's clips. */
function xdBattleModel(character: Character, wesXd: Uint8Array): Uint8Array {
  const { pkx, nearest } = battleModel(character, colosseumPkx(wesXd));
  const xd = xdOf(pkx);
  xd.set(wesXd.subarray(XD_HEADER.own, X_HEAD), XD_HEADER.own);
  for (let part = 0; part < FACE_CLIPS; part++) {
    const face = xd.subarray(XD_HEADER.faceClips + part * FACE_CLIP.size);
    face.fill(0xff, FACE_CLIP.list, FACE_CLIP.clip);
    face[FACE_CLIP.flag] = 0;
    face[FACE_CLIP.clip] = 0;
  }
  const head = u16(xd, XD_HEADER.head);
  dataView(xd).setUint16(XD_HEADER.head, nearest[head] ?? head);
  return xd;
}

export function xdFiles(character: Character, michael: MichaelFiles, wesXd: Uint8Array): GameFiles {
  const own = fieldClips(character.pkx, { roles: character.roles, game: "xd", field: michael.field });
  const pkx = reduced(character, michael.field, own);
  const sources = fieldSources(michael.field, michael.more);
  const { neck, chest, legScale } = fieldInfo(pkx, sources);
  const model = parseModel(pkx);
  const [, neckHeight] = placeOf(worlds(model, restValues(model))[neck]!);
  return {
    field: buildFieldModel(pkx, sources, { replace: own }),
    battle: buildSnagModel(xdBattleModel(character, wesXd), michael.snagXd, {
      throwXd: michael.throwXd,
      cameraScale: clamp(neckHeight / MICHAEL_NECK_Y, CAMERA_SCALE.least, CAMERA_SCALE.most),
    }),
    fit: `${neck} ${chest} ${legScale.toFixed(4)} ${neckHeight.toFixed(3)}\n`,
  };
}
