/** What a model's own clips are like: their timing, the channels they key, their frames. */
import { parseClip } from "../../formats/models/hsd-model.ts";
import type { Keyed, TimedClip, Timing } from "./clip-writer.ts";
import { type EditableDat, readDat, writeDat } from "./editable-dat.ts";
import { ANIM_JOINT, AOBJ, CHANNEL_TYPE, FOBJ } from "./layout.ts";
import { asPkx } from "./pkx.ts";
import { animNodes, clipRoots, preOrder } from "./scene.ts";

/** An entry of the animation list; null for one that moves nothing. */
export type ClipSlot = (Timing & { aobjs: number[] }) | null;

function slotAt(dat: EditableDat, root: number): ClipSlot {
  const aobjs = preOrder(dat, root, ANIM_JOINT)
    .map((node) => dat.pointer(node + ANIM_JOINT.aobj))
    .filter(Boolean);
  if (!aobjs.length) return null;
  const end = aobjs.reduce((most, aobj) => Math.max(most, dat.f32(aobj + AOBJ.end)), 0);
  return { end, flags: dat.u32(aobjs[0]! + AOBJ.flags), aobjs };
}

export function clipSlots(file: Uint8Array): ClipSlot[] {
  const dat = readDat(file);
  return clipRoots(dat).map((root) => slotAt(dat, root));
}

export function clipTiming(dat: EditableDat, index: number): Timing {
  const { end = 0, flags = 0 } = slotAt(dat, clipRoots(dat)[index] ?? 0) ?? {};
  return { end, flags };
}

/** A copy, wrapped for the model reader, whose clips bake with the frame that a loop returns to. */
function longerClips(file: Uint8Array, slots: ClipSlot[]): Uint8Array {
  const dat = readDat(file);
  for (const slot of slots) for (const aobj of slot?.aobjs ?? []) dat.setF32(aobj + AOBJ.end, slot!.end + 1);
  return asPkx(writeDat(dat));
}

/** How many frames a clip has from frame 0 to its end, both counted. */
export const framesTo = (end: number): number => Math.ceil(end) + 1;

/** Bakes a bare model's clips from frame 0 to their end; null for an empty slot. */
export function wholeClips(file: Uint8Array, slots = clipSlots(file)): (index: number) => TimedClip | null {
  let longer: Uint8Array | undefined;
  return (index) => {
    const slot = slots[index];
    if (!slot) return null;
    longer ??= longerClips(file, slots);
    const { frames, values } = parseClip(longer, index);
    return { frames, values, end: slot.end, flags: slot.flags };
  };
}

/** For each of the first `count` joints, the channels that any of the model's clips keys. */
export function keyedChannels(dat: EditableDat, count: number): Keyed {
  const keyed: Keyed = Array.from({ length: count }, () => new Set());
  for (const root of clipRoots(dat)) {
    for (const [joint, node] of animNodes(dat, root).slice(0, count).entries()) {
      const aobj = node && dat.pointer(node + ANIM_JOINT.aobj);
      for (const fobj of dat.chain(aobj && dat.pointer(aobj + AOBJ.tracks), FOBJ.next)) {
        const channel = CHANNEL_TYPE.indexOf(dat.u8(fobj + FOBJ.type));
        if (channel >= 0) keyed[joint]!.add(channel);
      }
    }
  }
  return keyed;
}
