/** Puts a hero's scene into a vehicle's. The rider's joints stay, bare, so that every joint keeps its number. */
import { tripleAt } from "../../turntable/vectors.ts";
import { addClip, type Keying, type TimedClip } from "../dat/clip-writer.ts";
import { compactDat, objectsOf, startsReached } from "../dat/compact.ts";
import { Added, type EditableDat, readDat, writeDat } from "../dat/editable-dat.ts";
import { editRig, rigEdits } from "../dat/field-dat.ts";
import { ANIM_JOINT, CHANNELS, JOBJ, ROTATION, TRANSLATION } from "../dat/layout.ts";
import { bareDat } from "../dat/pkx.ts";
import { animNodes, clipRoots, firstJoint, jointOffsets, lastChildField } from "../dat/scene.ts";
import { unexpectedVehicle, type Vehicle } from "./vehicles.ts";

const MISFIT = "A ride doesn't fit the hero's skeleton.";

/** Seated even when no clip plays, with legs that no longer reach for the battle's foot targets. */
export function seatedDat(heroPkx: Uint8Array, moved: readonly boolean[], rest: Float32Array): EditableDat {
  const dat = readDat(bareDat(heroPkx));
  editRig(dat, rigEdits(dat, moved));
  for (const [joint, at] of jointOffsets(dat).entries()) {
    if (!joint) continue;
    dat.setF32(at + JOBJ.rotation, ...tripleAt(rest, joint * CHANNELS + ROTATION));
    dat.setF32(at + JOBJ.translation, ...tripleAt(rest, joint * CHANNELS + TRANSLATION));
  }
  return dat;
}

type Ride = Keying & {
  spec: Vehicle;
  /** The vehicle's joint that the rider hangs from, and the rider's own. */
  seat: number;
  rider: readonly number[];
  hero: EditableDat;
  /** The hero's part in each of the vehicle's clips. */
  clips: readonly (TimedClip | null)[];
};

export function rideDat(file: Uint8Array, { spec, seat, rider, hero, clips, ...keying }: Ride): Uint8Array {
  const dat = readDat(file);
  const joints = jointOffsets(dat);
  const meshes = rider.map((joint) => dat.cut(joints[joint]! + JOBJ.meshes)).filter(Boolean);

  const added = new Added(dat.data.length);
  const block = added.alloc(hero.data.length, 32);
  block.bytes.set(hero.data);
  for (const at of hero.pointers) added.pointer(block, at, block.at + hero.u32(at));

  // Linked only at the end: until then the vehicle's trees are walked, and they can't reach into what is added.
  const links = new Map([[lastChildField(dat, joints[seat]!, JOBJ), block.at + firstJoint(hero)]]);
  for (const [index, root] of clipRoots(dat).entries()) {
    const clip = clips[index];
    const node = clip && animNodes(dat, root)[seat];
    if (!clip || !node) continue;
    const field = lastChildField(dat, node, ANIM_JOINT);
    if (links.has(field)) unexpectedVehicle(spec);
    links.set(field, addClip(added, hero, clip, { ...keying, misfit: MISFIT }));
  }
  for (const [field, target] of links) dat.setPointer(field, target);

  const written = writeDat(dat, added);
  const objects = objectsOf(readDat(written), [...meshes, block.at]);
  const heroes = objects.starts.filter((at) => at >= block.at && at < block.at + hero.data.length);
  return compactDat(written, objects.starts, [...startsReached(objects, meshes), ...heroes]);
}
