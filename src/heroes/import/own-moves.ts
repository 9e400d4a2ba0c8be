/**
 * A character's own animations as its standing, walking and running in the story. The game moves the character itself,
 * by a fixed distance for each play of a clip: so an animation must stay in place and be as long as the hero's.
 */
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import type { GameId } from "../../settings/games.ts";
import { axisOf, placeOf } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { dot, length, scaled, sub, type Vector } from "../../turntable/vectors.ts";
import type { RoleId, Roles } from "../catalogue/hero-record.ts";
import { ROLES } from "../catalogue/roles.ts";
import { clipSlots, framesTo } from "../dat/clip-slots.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS, ROTATION, TRANSLATION } from "../dat/layout.ts";
import { bodyOf } from "../pose/body.ts";
import { builderSkeleton, type Jointed } from "../pose/poser.ts";
import type { Rest, SkinnedModel } from "../pose/rest.ts";
import { steadyTurns } from "../pose/steady.ts";

const IN_PLACE = 1e-6;
const AT_REST = 1e-4;

/** `pace` is how many times faster than made it plays. */
export type OwnClip = Clip & { pace: number };

/** The hips' way across the ground is taken out evenly; their bounce stays. */
function withoutTravel(model: SkinnedModel, { frames, values }: Clip): Clip {
  const { hips } = bodyOf(model);
  const skeleton = builderSkeleton(model);
  const placed = { frames, values: values.slice() };
  if (frames < 2) return placed;
  const hipsOn = (frame: number) => placeOf(skeleton.plainPose(values, frame)[hips]!);
  const [x, , z] = sub(hipsOn(frames - 1), hipsOn(0));
  const travel: Vector = [x, 0, z];
  if (length(travel) < IN_PLACE) return placed;
  for (let frame = 0; frame < frames; frame++) {
    const back = scaled(travel, -frame / (frames - 1));
    const parent = skeleton.plainPose(values, frame)[model.joints[hips]!.parent];
    const at = (frame * model.joints.length + hips) * CHANNELS + TRANSLATION;
    for (let axis = 0; axis < 3; axis++) {
      const along = parent && axisOf(parent, axis);
      placed.values[at + axis]! += along ? dot(back, along) / (dot(along, along) || 1) : back[axis]!;
    }
  }
  return placed;
}

/** Between two frames the values lie on a line, so the angles must be steady. */
function stretched(clip: Clip, frames: number): Clip {
  const size = clip.values.length / clip.frames;
  const values = new Float32Array(frames * size);
  for (let frame = 0; frame < frames; frame++) {
    const shown = (frame * (clip.frames - 1)) / (frames - 1);
    const before = Math.min(Math.floor(shown), clip.frames - 2);
    const share = shown - before;
    for (let i = 0, from = before * size; i < size; i++, from++)
      values[frame * size + i] = clip.values[from]! * (1 - share) + clip.values[from + size]! * share;
  }
  return { frames, values };
}

/** An animation as the story plays it in a role. `frames` is the length of the game hero's clip, where it is known. */
export function prepare(model: SkinnedModel, clip: Clip, role: RoleId, frames: number | null): OwnClip {
  const placed = withoutTravel(model, clip);
  const paced = ROLES.some(({ id, paced }) => id === role && paced);
  if (!paced || frames === null || frames < 2 || clip.frames < 2 || frames === clip.frames)
    return { ...placed, pace: 1 };
  steadyTurns(placed, restValues(model));
  return { ...stretched(placed, frames), pace: (clip.frames - 1) / (frames - 1) };
}

/** How many frames the game counts in a clip of a bare people model; null where it has none. */
export function clipFrames(peopleDat: Uint8Array, index: number): number | null {
  const slot = clipSlots(peopleDat)[index];
  return slot ? framesTo(slot.end) : null;
}

export type Casting = {
  roles: Roles | null;
  game: GameId;
  /** The bare field model of the game's hero, who sets the pace. */
  field: Uint8Array;
};

/** The picked animations, by the number of the clip that each stands in for. */
export function fieldClips(heroPkx: Uint8Array, { roles, game, field }: Casting): Map<number, OwnClip> {
  const clips = new Map<number, OwnClip>();
  if (!roles || ROLES.every(({ id }) => roles[id] === null)) return clips;
  const model = parseModel(heroPkx);
  for (const { id, slot } of ROLES) {
    const index = roles[id] ?? -1;
    if (index in model.animations)
      clips.set(slot[game], prepare(model, parseClip(heroPkx, index), id, clipFrames(field, slot[game])));
  }
  return clips;
}

/** The joints that any of the clips turns or moves from their rest. */
export function movedJoints(model: Jointed, clips: Iterable<Clip>): Set<number> {
  const rest = restValues(model);
  const moved = new Set<number>();
  for (const { values } of clips) {
    for (let at = 0; at < values.length; at++) {
      const inFrame = at % rest.length;
      if (at % CHANNELS >= ROTATION && Math.abs(values[at]! - rest[inFrame]!) > AT_REST)
        moved.add(Math.floor(inFrame / CHANNELS));
    }
  }
  return moved;
}

/** Skin that is smaller than this share of the height, such as a finger's, can as well stand still. */
const TRIFLE = 0.1;

function sizeOfSkin({ vertices }: Pick<Rest, "vertices">, joint: number): number {
  const places = vertices.flatMap((vertex) => (vertex.joint === joint ? [vertex.place] : []));
  const across = ([0, 1, 2] as const).map((axis) => {
    const [least, most] = places.reduce(
      ([low, high], place) => [Math.min(low, place[axis]), Math.max(high, place[axis])] as const,
      [Infinity, -Infinity] as const,
    );
    return most - least;
  });
  return Math.max(...across);
}

/**
 * The moved joints that must go on moving though no part of the hero's moves them: those that carry one that is moved,
 * such as collarbones, and those with more than a trifle of the mesh.
 */
export function unfolded(
  rest: Pick<Rest, "parent" | "vertices" | "height">,
  map: readonly number[],
  moved: Set<number>,
): Set<number> {
  const { parent, height } = rest;
  const carrying = new Set<number>();
  for (let joint = parent.length - 1; joint >= 0; joint--) {
    if (map[joint]! >= 0 || carrying.has(joint)) carrying.add(parent[joint]!);
  }
  return new Set(
    [...moved].filter(
      (joint) => map[joint]! < 0 && (carrying.has(joint) || sizeOfSkin(rest, joint) > height * TRIFLE),
    ),
  );
}

export function holdAtRest({ frames, values }: Clip, rest: Float32Array, joints: Iterable<number>): void {
  for (const joint of joints) {
    const resting = rest.subarray(joint * CHANNELS, (joint + 1) * CHANNELS);
    for (let frame = 0; frame < frames; frame++) values.set(resting, frame * rest.length + joint * CHANNELS);
  }
}
