/** Writes a character as a scene file, which the game loads like a trainer of its own. */
import { dataView } from "../../../formats/bytes.ts";
import { invertAffine, type Matrix } from "../../../turntable/matrices.ts";
import { addTracks, type Clip, type Keyed, type Tolerances } from "../../dat/clip-writer.ts";
import { Added, type Block, EditableDat, joined, writeDat } from "../../dat/editable-dat.ts";
import { ANIM_JOINT, CHANNELS, JOBJ, ROTATION, SET } from "../../dat/layout.ts";
import { FIRST_JOINT, OWNER_JOINT } from "../character.ts";
import type { Animation } from "./animations.ts";
import { addMaterials } from "./material-writer.ts";
import type { GameMaterial } from "./materials.ts";
import type { Mesh } from "./mesh.ts";
import { meshWriter, setFloats } from "./mesh-writer.ts";
import type { Joint, JointPlace } from "./skeleton.ts";

const JOBJ_SKELETON = 0x1;
const JOBJ_ROOT = 0x10000000;
const JOBJ_ROOT_XLU = 0x20000000;
/** The skeleton's root, with lit, textured and enveloped meshes in the opaque pass. */
const JOBJ_OWNER = 0x40186;
const JOBJ_OWNER_XLU = 0x80000;
const INVERSE_BIND = 0x38;
const DOBJ = { size: 0x10, next: 0x04, material: 0x08, meshes: 0x0c };
const SET_SIZE = 0x10;
const SCENE_SIZE = 0x10;
const FILE_HEADER = 0x20;
const ROOT_COUNT = 0x0c;
/** An object at offset 0 couldn't be pointed to. */
const UNUSED_START = 0x20;
/** In radians, and in the game's units. */
const TOLERANCE = 0.002;
const TOLERANCES: Tolerances = [TOLERANCE, TOLERANCE, TOLERANCE];

/**
 * `joints`, `rest` and the joint numbers in the mesh's envelopes all count the same joints in the
 * same order.
 */
export type Converted = {
  joints: readonly Joint[];
  rest: readonly JointPlace[];
  mesh: Mesh;
  /** In the order of the mesh's triangles. */
  materials: readonly GameMaterial[];
  animations: readonly Animation[];
};

/** Links the objects of the root, the owner and the joints into their tree. */
function link(
  out: Added,
  objects: readonly Block[],
  joints: readonly Joint[],
  links: Record<"child" | "next", number>,
): void {
  // Entry i is the parent of object i + 1, since the root has none. The owner hangs from the root,
  // and a joint whose parent is -1 from the owner, at FIRST_JOINT - 1.
  const parents = [0, ...joints.map(({ parent }) => parent + FIRST_JOINT)];
  const lastChild: Block[] = [];
  for (const [i, parent] of parents.entries()) {
    // The first child goes into its parent's `child`, each later one into the `next` of the
    // sibling before it. With joints 0 and 1 both at -1, the owner leads to joint 0 and joint 0 to
    // joint 1.
    const [object, before] = [objects[i + 1]!, lastChild[parent]];
    out.pointer(before ?? objects[parent]!, before ? links.next : links.child, object.at);
    lastChild[parent] = object;
  }
}

/**
 * Answers the root, the owner and then the joints, the order that `link` and `writeCharacter`
 * index by.
 */
function addJoints(
  out: Added,
  { joints, rest, materials }: Converted,
  inverseBinds: readonly Matrix[],
): Block[] {
  // One MASK or BLEND material is enough to set the flags of the translucent pass, beside those of
  // the opaque one.
  const translucent = materials.some(({ alphaMode }) => alphaMode !== "OPAQUE");
  const flags = [
    translucent ? JOBJ_ROOT | JOBJ_ROOT_XLU : JOBJ_ROOT,
    translucent ? JOBJ_OWNER | JOBJ_OWNER_XLU : JOBJ_OWNER,
    ...joints.map(() => JOBJ_SKELETON),
  ];
  const objects = flags.map((own) => {
    const jobj = out.alloc(JOBJ.size);
    jobj.view.setUint32(JOBJ.flags, own);
    // A scale left at zero would shrink everything below the object to a point.
    setFloats(jobj, JOBJ.scale, [1, 1, 1]);
    return jobj;
  });
  for (const [joint, { rotation, translation }] of rest.entries()) {
    const jobj = objects[FIRST_JOINT + joint]!;
    setFloats(jobj, JOBJ.rotation, rotation);
    setFloats(jobj, JOBJ.translation, translation);
    // The matrices are held column by column, and the file wants three rows of four: row 0 takes
    // the places 0, 4, 8 and 12. The last row of an affine matrix is always the same and is left
    // out.
    const rows = [0, 1, 2].flatMap((row) =>
      [0, 4, 8, 12].map((column) => inverseBinds[joint]![column + row]!),
    );
    const bind = out.alloc(rows.length * 4);
    setFloats(bind, 0, rows);
    out.pointer(jobj, INVERSE_BIND, bind.at);
  }
  link(out, objects, joints, JOBJ);
  return objects;
}

/** The channels that leave their rest in this clip. */
function keyedIn({ values }: Clip, rest: readonly JointPlace[]): Keyed {
  return rest.map(({ rotation, translation }, joint) => {
    const keyed = new Set<number>();
    for (const [i, resting] of [...rotation, ...translation].entries()) {
      // The values lie frame by frame, each frame with CHANNELS values for every joint. This is
      // the channel's place in the first frame, with the translation's channels straight after the
      // rotation's.
      let at = joint * CHANNELS + ROTATION + i;
      // Steps a frame at a time to the first value that is off its rest. Past the end the value is
      // undefined, the difference NaN and the comparison false, so the loop stops there too, and
      // the next line leaves that channel out.
      while (Math.abs(values[at]! - resting) <= TOLERANCE) at += rest.length * CHANNELS;
      if (at < values.length) keyed.add(ROTATION + i);
    }
    return keyed;
  });
}

function addAnimation(out: Added, { joints, rest }: Converted, clip: Clip): number {
  // The last frame's number, as frames count from 0; a clip of a single frame still gets a length
  // of 1.
  const timed = { ...clip, end: Math.max(1, clip.frames - 1), flags: 0 };
  const keying = { keyed: keyedIn(clip, rest), tolerances: TOLERANCES };
  // The root and the owner get nodes without tracks, only to give this tree the shape of the
  // objects' tree.
  const nodes = Array.from({ length: FIRST_JOINT + joints.length }, (_, i) => {
    const node = out.alloc(ANIM_JOINT.size);
    if (i >= FIRST_JOINT) out.pointer(node, ANIM_JOINT.aobj, addTracks(out, timed, i - FIRST_JOINT, keying));
    return node;
  });
  // Linked by the same parents as the objects, so that each node falls to its own joint.
  link(out, nodes, joints, ANIM_JOINT);
  return nodes[0]!.at;
}

function sceneFile(out: Added, root: number, clips: readonly number[]): Uint8Array {
  const set = out.alloc(SET_SIZE);
  out.pointer(set, SET.joint, root);
  // Without clips the pointer stays unset, rather than leading to an empty list.
  if (clips.length) out.pointer(set, SET.clips, out.list(clips));
  const sets = out.list([set.at]);
  const scene = out.alloc(SCENE_SIZE);
  out.pointer(scene, 0, sets);

  const header = new Uint8Array(FILE_HEADER);
  dataView(header).setUint32(ROOT_COUNT, 1);
  // One root: the offset of its data, then the offset of its name among the names, which stays 0
  // as there is only this one.
  const roots = joined(new Uint8Array(8), new TextEncoder().encode("scene_data\0"));
  dataView(roots).setUint32(0, scene.at);
  // The empty start has to be as long as the offset that `out` was begun with, or every pointer
  // would be off.
  return writeDat(new EditableDat(header, new Uint8Array(UNUSED_START), new Set(), roots), out);
}

export function writeCharacter(character: Converted): { dat: Uint8Array; meshes: number } {
  const { rest, mesh, materials, animations } = character;
  const out = new Added(UNUSED_START);
  const inverseBinds = rest.map(({ world }) => invertAffine(world));
  // The objects come before the meshes, whose envelopes point to them.
  const objects = addJoints(out, character, inverseBinds);
  const materialsAt = addMaterials(out, materials);

  const addMeshes = meshWriter(out, {
    mesh,
    inverseBinds,
    // Joint -1 lands on the object just before the first joint, which is the owner.
    objectOf: (joint) => objects[FIRST_JOINT + joint]!.at,
  });
  let meshes = 0;
  let before: Block | undefined;
  // A map gives its values in the order of insertion, so material i belongs to the i-th list of
  // triangles only while `materials` is made in that same order.
  for (const [i, corners] of [...mesh.triangles.values()].entries()) {
    const written = addMeshes(corners, materials[i]!.doubleSided);
    const dobj = out.alloc(DOBJ.size);
    out.pointer(dobj, DOBJ.material, materialsAt[i]!);
    // Only the first mesh is needed, as each leads to the next; there is always one, since
    // `cutMeshes` never answers an empty list.
    out.pointer(dobj, DOBJ.meshes, written[0]!);
    out.pointer(before ?? objects[OWNER_JOINT]!, before ? DOBJ.next : JOBJ.meshes, dobj.at);
    before = dobj;
    meshes += written.length;
  }
  // Each clip is baked just before it is written, so the baked values needn't all be held at once.
  const clips = animations.map(({ bake }) => addAnimation(out, character, bake()));
  return { dat: sceneFile(out, objects[0]!.at, clips), meshes };
}
