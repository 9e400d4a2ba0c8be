/** One animation of a model baked to the values of every frame, as the games would play it. */
import { type Dat, damaged } from "./hsd-file.ts";
import { type Joint, pairWithJoints } from "./hsd-joints.ts";
import { layerObjects } from "./hsd-material.ts";
import { eachDisplayObject } from "./hsd-shapes.ts";
import { Track } from "./hsd-track.ts";
import type { BakedClip } from "./model-data.ts";

const FRAME_RATE = 30;
const MAX_FRAMES = 1200;
const MIN_SCALE = 0.001;
const CHANNELS = 9;

/** Which of a joint's nine values a track type sets. */
const TRACK_CHANNEL: Readonly<Record<number, number>> = {
  8: 0,
  9: 1,
  10: 2,
  1: 3,
  2: 4,
  3: 5,
  5: 6,
  6: 7,
  7: 8,
};
const LAST_SCALE_CHANNEL = 2;
const PARTICLE_TRACK = 0x28;
/** Which of a layer's four values a track type sets: translation U, V and scale U, V. */
const TEXTURE_CHANNEL: Readonly<Record<number, number>> = { 2: 0, 3: 1, 4: 2, 5: 3 };
const MATERIAL_ALPHA = 10;

/** What one frame of one track counts for, against the file's `spend`. */
const TRACK_FRAME = 4;

/** A track of an animation object: its type and how to play it. */
type TrackPlace = { type: number; play(update: (value: number) => void): Track };

/** The tracks that have key data, of the animation object at `aobj` (0 for none). */
function readTracks(dat: Dat, aobj: number, frames: number): TrackPlace[] {
  if (!aobj) return [];
  return dat
    .chain(dat.pointer(aobj + 0x08), 0x00)
    .filter((fobj) => dat.pointer(fobj + 0x10) !== 0)
    .map((fobj) => ({
      type: dat.u8(fobj + 0x0c),
      play(update) {
        const at = dat.pointer(fobj + 0x10);
        const length = dat.u32(fobj + 0x04);
        if (at + length > dat.data.length) damaged();
        dat.spend(length + frames * TRACK_FRAME);
        const startFrame = dat.f32(fobj + 0x08);
        const fracValue = dat.u8(fobj + 0x0d);
        const fracSlope = dat.u8(fobj + 0x0e);
        return new Track({ data: dat.data, at, length, startFrame, fracValue, fracSlope }, update);
      },
    }));
}

/** The model set's animations, one tree of nodes each. */
export function readClipRoots(dat: Dat, set: number): number[] {
  return dat.list(dat.pointer(set + 0x04));
}

/** The materials' animations, matched to the model's animations by their place. */
export function readMaterialRoots(dat: Dat, set: number): number[] {
  return dat.list(dat.pointer(set + 0x08));
}

export function clipLength(dat: Dat, root: number): number {
  let length = 0;
  for (const node of dat.tree(root)) {
    const aobj = dat.pointer(node + 0x08);
    const end = aobj && dat.f32(aobj + 0x04);
    if (end > length) length = end;
  }
  return length;
}

/** Bakes the animation at `root`; `textureRoot` is the materials' animation that plays with it (0 for none). */
export function bakeClip(dat: Dat, joints: Joint[], root: number, textureRoot: number): BakedClip {
  const frames = Math.min(Math.max(Math.ceil(clipLength(dat, root)), 1), MAX_FRAMES);
  const current = new Float32Array(joints.length * CHANNELS);
  joints.forEach(({ scale, rotation, translation }, joint) => {
    current.set([...scale, ...rotation, ...translation], joint * CHANNELS);
  });
  const particleKeys: BakedClip["particleKeys"] = [];
  let frame = 0;
  const players: Track[] = [];
  for (const { node, joint } of pairWithJoints(dat, joints, root)) {
    const tracks = readTracks(dat, dat.pointer(node + 0x08), frames);
    for (const { type, play } of tracks) {
      const channel = TRACK_CHANNEL[type];
      if (channel === undefined) continue;
      const slot = joint * CHANNELS + channel;
      const least = channel <= LAST_SCALE_CHANNEL ? MIN_SCALE : 0;
      players.push(
        play((value) => {
          current[slot] = Math.abs(value) < least ? least : value;
        }),
      );
    }
    for (const { type, play } of tracks) {
      if (type !== PARTICLE_TRACK) continue;
      players.push(
        play((value) => {
          const what = (floatBits(value) >> 6) & 0x0f;
          if (what) particleKeys.push({ frame, joint, what });
        }),
      );
    }
  }
  const textures = bakeTextureTracks(dat, joints, textureRoot, frames);

  const values = new Float32Array(frames * current.length);
  for (; frame < frames; frame++) {
    for (const player of players) player.advance(frame ? 1 : 0);
    values.set(current, frame * current.length);
    textures.bakeFrame(frame);
  }
  return {
    frames,
    fps: FRAME_RATE,
    values,
    particleKeys,
    materials: textures.materials,
    alphas: textures.alphas,
  };
}

const float = new Float32Array(1);
const bits = new Uint32Array(float.buffer);

function floatBits(value: number): number {
  float[0] = value;
  return bits[0]!;
}

/** Every display object animation beside the display object it runs with, for one tree of material animations. */
function displayObjectPairs(dat: Dat, joints: Joint[], root: number) {
  return pairWithJoints(dat, joints, root).flatMap(({ node, joint }) => {
    const dobjs = dat.chain(dat.pointer(joints[joint]!.offset + 0x10), 0x04);
    const animations = dat.chain(dat.pointer(node + 0x08), 0x00);
    return animations.slice(0, dobjs.length).map((animation, i) => ({ animation, dobj: dobjs[i]! }));
  });
}

type Slide = { material: number; layer: number; values: Float32Array; current: Float32Array };
type Fade = { material: number; values: Float32Array; current: number };

/** The moving textures and alphas of a material animation tree (none for root 0), to be baked frame by frame. */
function bakeTextureTracks(
  dat: Dat,
  joints: Joint[],
  root: number,
  frames: number,
): Pick<BakedClip, "materials" | "alphas"> & { bakeFrame(frame: number): void } {
  const slides = new Map<string, Slide>();
  const fades = new Map<number, Fade>();
  const players: Track[] = [];

  const drawn = new Map<number, { material: number; materialIndex: number }>();
  if (root) eachDisplayObject(dat, joints, (found) => drawn.set(found.dobj, found));

  for (const { animation, dobj } of displayObjectPairs(dat, joints, root)) {
    const shown = drawn.get(dobj);
    if (!shown) continue;
    const material = shown.materialIndex;
    const layers = layerObjects(dat, shown.material);
    for (const texAnim of dat.chain(dat.pointer(animation + 0x08), 0x00)) {
      const aobj = dat.pointer(texAnim + 0x08);
      const id = dat.u32(texAnim + 0x04);
      const layer = layers.findIndex((tobj) => dat.u32(tobj + 0x08) === id);
      if (!aobj || layer < 0) continue;
      const slide = getOrMake(slides, `${material} ${layer}`, () => {
        dat.spend(frames * 16);
        const at = layers[layer]!;
        const current = Float32Array.of(
          dat.f32(at + 0x28),
          dat.f32(at + 0x2c),
          dat.f32(at + 0x1c),
          dat.f32(at + 0x20),
        );
        return { material, layer, values: new Float32Array(frames * 4), current };
      });
      for (const { type, play } of readTracks(dat, aobj, frames)) {
        const slot = TEXTURE_CHANNEL[type];
        if (slot === undefined) continue;
        players.push(
          play((value) => {
            slide.current[slot] = value;
          }),
        );
      }
    }
    for (const { type, play } of readTracks(dat, dat.pointer(animation + 0x04), frames)) {
      if (type !== MATERIAL_ALPHA) continue;
      const fade = getOrMake(fades, material, () => ({
        material,
        values: new Float32Array(frames),
        current: 1,
      }));
      players.push(
        play((value) => {
          // The games store how clear the material is.
          fade.current = Math.min(Math.max(1 - value, 0), 1);
        }),
      );
    }
  }
  return {
    materials: Array.from(slides.values(), ({ material, layer, values }) => ({ material, layer, values })),
    alphas: Array.from(fades.values(), ({ material, values }) => ({ material, values })),
    bakeFrame(frame) {
      for (const player of players) player.advance(frame ? 1 : 0);
      for (const { values, current } of slides.values()) values.set(current, frame * 4);
      for (const { values, current } of fades.values()) values[frame] = current;
    },
  };
}

function getOrMake<K, V>(map: Map<K, V>, key: K, make: () => V): V {
  let value = map.get(key);
  if (value === undefined) {
    value = make();
    map.set(key, value);
  }
  return value;
}
