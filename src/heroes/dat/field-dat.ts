/** Gives a model a whole new list of clips, as the games' people models have them. */
import { addClip, type Keying, type TimedClip } from "./clip-writer.ts";
import { compactDat, objectsOf, startsReached } from "./compact.ts";
import { Added, type EditableDat, readDat, writeDat } from "./editable-dat.ts";
import { ANIM_JOINT, JOBJ, JOBJ_IK_MASK, SET } from "./layout.ts";
import { jointOffsets, sceneSet } from "./scene.ts";

/** Joints that the game shall no longer bend, and joints it shall no longer pin. */
export type RigEdits = { plain: number[]; unpinned: number[] };

/** What must come off a rig whose joints clips will move directly. Pins on other joints, such as held things, stay. */
export function rigEdits(dat: EditableDat, moved: readonly boolean[]): RigEdits {
  const edits: RigEdits = { plain: [], unpinned: [] };
  for (const [joint, at] of jointOffsets(dat).entries()) {
    if (dat.u32(at + JOBJ.flags) & JOBJ_IK_MASK) edits.plain.push(joint);
    else if (dat.pointer(at + JOBJ.constraints) && moved[joint]) edits.unpinned.push(joint);
  }
  return edits;
}

/** Answers the constraint lists that were taken off. */
export function editRig(dat: EditableDat, { plain, unpinned }: RigEdits): number[] {
  const joints = jointOffsets(dat);
  for (const joint of plain) {
    const flags = joints[joint]! + JOBJ.flags;
    dat.setU32(flags, dat.u32(flags) & ~JOBJ_IK_MASK);
  }
  return [...plain, ...unpinned].map((joint) => dat.cut(joints[joint]! + JOBJ.constraints));
}

type Options = Keying & { edits?: RigEdits };

/** The model with these clips in place of its own, and without its materials' animations. */
export function fieldDat(
  file: Uint8Array,
  slots: readonly (TimedClip | null)[],
  { edits = { plain: [], unpinned: [] }, ...keying }: Options,
): Uint8Array<ArrayBuffer> {
  const dat = readDat(file);
  const set = sceneSet(dat);
  const objects = objectsOf(dat);
  const lists = [dat.pointer(set + SET.clips), dat.pointer(set + SET.materialClips)];
  const removable = startsReached(objects, [...lists, ...editRig(dat, edits)]);
  dat.setPointer(set + SET.materialClips, 0);

  const added = new Added(dat.data.length);
  const empty = added.alloc(ANIM_JOINT.size).at;
  const trees = slots.map((clip) => (clip ? addClip(added, dat, clip, keying) : empty));
  dat.setPointer(set + SET.clips, added.list(trees));
  return compactDat(writeDat(dat, added), objects.starts, removable);
}
