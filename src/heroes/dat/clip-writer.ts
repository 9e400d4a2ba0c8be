/** Writes a clip as a tree of animation nodes in the shape of a model's joints. */
import type { Added, Block, EditableDat } from "./editable-dat.ts";
import { encodeTrack } from "./key-data.ts";
import { ANIM_JOINT, AOBJ, CHANNEL_TYPE, CHANNELS, FOBJ, JOBJ } from "./layout.ts";
import { jointOffsets } from "./scene.ts";

/** Nine values for each joint, frame after frame. Baked clips are of this kind too. */
export type Clip = { frames: number; values: Float32Array };
export type Timing = { end: number; flags: number };
export type TimedClip = Clip & Timing;

/** For each joint the channels that get keys. */
export type Keyed = Set<number>[];
/** How far keys may miss the scale, the rotation and the translation. */
export type Tolerances = readonly [number, number, number];
export type Keying = { keyed: Keyed; tolerances: Tolerances };

/** Too little to see on a body of that height: a twentieth of a degree. */
export const tolerancesFor = (height: number): Tolerances => [1e-4, Math.PI / 3600, height * 1e-4];

const FIELD_MISFIT = "A field motion doesn't fit the hero's skeleton.";

/** Answers where a joint's animation lies; 0 for one without keys. */
export function addTracks(
  added: Added,
  clip: TimedClip,
  joint: number,
  { keyed, tolerances }: Keying,
): number {
  const channels = [...keyed[joint]!].sort((a, b) => a - b);
  if (!channels.length) return 0;
  const aobj = added.alloc(AOBJ.size);
  aobj.view.setUint32(AOBJ.flags, clip.flags);
  aobj.view.setFloat32(AOBJ.end, clip.end);
  const track = new Float32Array(clip.frames);
  let previous: Block | undefined;
  for (const channel of channels) {
    for (let frame = 0; frame < clip.frames; frame++) {
      track[frame] = clip.values[(frame * keyed.length + joint) * CHANNELS + channel]!;
    }
    const keys = encodeTrack(track, tolerances[Math.floor(channel / 3)]!);
    const fobj = added.alloc(FOBJ.size);
    fobj.view.setUint32(FOBJ.length, keys.length);
    fobj.view.setUint8(FOBJ.type, CHANNEL_TYPE[channel]!);
    added.pointer(fobj, FOBJ.keys, added.put(keys, 1));
    added.pointer(previous ?? aobj, previous ? FOBJ.next : AOBJ.tracks, fobj.at);
    previous = fobj;
  }
  return aobj.at;
}

type Options = Keying & {
  /** The sentence for a clip of another skeleton. */
  misfit?: string;
};

/** Adds a clip for the joints of `dat` and answers where its tree lies. `added` may belong to another file. */
export function addClip(added: Added, dat: EditableDat, clip: TimedClip, options: Options): number {
  const joints = jointOffsets(dat);
  if (joints.length !== options.keyed.length) throw new Error(options.misfit ?? FIELD_MISFIT);
  const nodes = joints.map((_, joint) => {
    const node = added.alloc(ANIM_JOINT.size);
    added.pointer(node, ANIM_JOINT.aobj, addTracks(added, clip, joint, options));
    return node;
  });
  const nodeOf = new Map(joints.map((at, joint) => [at, nodes[joint]!.at]));
  for (const [joint, at] of joints.entries()) {
    for (const link of ["child", "next"] as const) {
      added.pointer(nodes[joint]!, ANIM_JOINT[link], nodeOf.get(dat.pointer(at + JOBJ[link])) ?? 0);
    }
  }
  return nodes[0]?.at ?? 0;
}
