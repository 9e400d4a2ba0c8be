/** Adds a ball's joint and clips to a battle model's scene, leaving every number that it had as it is. */
import { addClip, type Keyed, type TimedClip, type Tolerances } from "../dat/clip-writer.ts";
import { Added, type EditableDat, readDat, writeDat } from "../dat/editable-dat.ts";
import { CHANNELS, JOBJ, JOBJ_IK_MASK, SET } from "../dat/layout.ts";
import { firstJoint, jointOffsets, lastChildField, sceneSet } from "../dat/scene.ts";
import { unexpected } from "./snag-clips.ts";

/** As the root's last child it is numbered after all others. It is of the kind of the joint `like`, if there is one. */
export function withBall(file: Uint8Array, like: number): EditableDat {
  const dat = readDat(file);
  const root = firstJoint(dat);
  if (!dat.pointer(root + JOBJ.child) || dat.pointer(root + JOBJ.next)) unexpected();
  const added = new Added(dat.data.length);
  const ball = added.alloc(JOBJ.size);
  const model = jointOffsets(dat)[like];
  ball.view.setUint32(JOBJ.flags, model ? dat.u32(model + JOBJ.flags) & ~JOBJ_IK_MASK : 0);
  for (let axis = 0; axis < 3; axis++) ball.view.setFloat32(JOBJ.scale + axis * 4, 1);
  dat.setPointer(lastChildField(dat, root, JOBJ), ball.at);
  return readDat(writeDat(dat, added));
}

/** `keyed` is without the ball, which keys everything; `face` is the clip whose materials' animation it shows. */
export type NewClip = { clip: TimedClip; keyed: Keyed; face: number };

export function withClips(dat: EditableDat, clips: NewClip[], tolerances: Tolerances): Uint8Array {
  const set = sceneSet(dat);
  const added = new Added(dat.data.length);
  const ball = new Set(Array(CHANNELS).keys());
  const trees = clips.map(({ clip, keyed }) =>
    addClip(added, dat, clip, { keyed: [...keyed, ball], tolerances }),
  );

  const extend = (field: number, more: number[]): void => {
    const old = dat.pointer(set + field);
    const list = added.list([...dat.list(old), ...more]);
    for (const at of dat.pointers) if (old && dat.u32(at) === old) dat.setU32(at, list);
    dat.setPointer(set + field, list);
  };
  const faces = dat.list(dat.pointer(set + SET.materialClips));
  if (faces.length && faces.length === dat.list(dat.pointer(set + SET.clips)).length) {
    extend(
      SET.materialClips,
      clips.map(({ face }) => faces[face] ?? faces[0]!),
    );
  }
  extend(SET.clips, trees);
  return writeDat(dat, added);
}
