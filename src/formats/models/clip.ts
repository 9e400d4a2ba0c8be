/** One animation of a model baked to the values of every frame, as the games would play it. */
import type { Dat } from "./hsd-file.ts";
import { type Joint, pairWithJoints } from "./joints.ts";
import { bakeTextureTracks } from "./material-tracks.ts";
import type { BakedClip } from "./model-data.ts";
import { readTracks, type Track } from "./track.ts";

const FRAME_RATE = 30;
/**
 * Forty seconds at 30 frames a second. It bounds the memory, as each frame stores nine floats for
 * each joint.
 */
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

/** The model set's animations, one tree of nodes each. */
export function readClipRoots(dat: Dat, set: number): number[] {
  return dat.list(dat.pointer(set + 0x04));
}

/**
 * The latest end among the tree's nodes, in frames and not yet rounded; 0 when no node has an
 * animation.
 */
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
  // This one pose lives on from frame to frame: a channel without a track, or whose track hasn't
  // begun, keeps its resting value.
  const current = new Float32Array(joints.length * CHANNELS);
  joints.forEach(({ scale, rotation, translation }, joint) => {
    current.set([...scale, ...rotation, ...translation], joint * CHANNELS);
  });
  const particleKeys: BakedClip["particleKeys"] = [];
  // The particle callbacks below read this while the tracks advance, so the loop that bakes must
  // count with this same variable.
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
          // Rotations and translations have a least of 0 and pass unchanged. A scale too near zero
          // becomes +0.001, even from below.
          current[slot] = Math.abs(value) < least ? least : value;
        }),
      );
    }
    for (const { type, play } of tracks) {
      if (type !== PARTICLE_TRACK) continue;
      players.push(
        play((value) => {
          // Bits 6 to 9 of the float's pattern name the effect: a pattern of 0x80 gives 2.
          const what = (floatBits(value) >> 6) & 0x0f;
          if (what) particleKeys.push({ frame, joint, what });
        }),
      );
    }
  }
  const textures = bakeTextureTracks(dat, joints, textureRoot, frames);

  const values = new Float32Array(frames * current.length);
  for (; frame < frames; frame++) {
    // The first step is 0, so that keys at the start take effect before frame 0 is copied. Players
    // run in the order they were added, so the later of two on one channel wins.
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
/**
 * Both arrays share the same four bytes, so a number stored as a float can be read back as its bit
 * pattern.
 */
const bits = new Uint32Array(float.buffer);

function floatBits(value: number): number {
  float[0] = value;
  return bits[0]!;
}
