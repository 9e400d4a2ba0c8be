/** Walks an editable scene: its model, its joints, its clips' trees. */
import { damaged } from "../../formats/models/hsd-file.ts";
import type { EditableDat } from "./editable-dat.ts";
import { ANIM_JOINT, JOBJ, SET } from "./layout.ts";

/** Where the scene's first model set lies. */
export function sceneSet(dat: EditableDat): number {
  for (const root of dat.roots("scene_data")) {
    const [set] = dat.list(dat.pointer(root));
    if (set) return set;
  }
  throw new Error("A model file has no scene.");
}

/** A node, its children's trees, then its next sibling: the order in which joints are numbered. */
export function preOrder(
  dat: EditableDat,
  first: number,
  { child, next }: { child: number; next: number },
): number[] {
  const found: number[] = [];
  const open = [first];
  for (let at = open.pop(); at !== undefined; at = open.pop()) {
    if (!at) continue;
    if (found.push(at) > dat.pointers.size + 1) damaged();
    open.push(dat.pointer(at + next), dat.pointer(at + child));
  }
  return found;
}

export const firstJoint = (dat: EditableDat): number => dat.pointer(sceneSet(dat) + SET.joint);

export const jointOffsets = (dat: EditableDat): number[] => preOrder(dat, firstJoint(dat), JOBJ);

/** The tree of each of the model's clips. */
export const clipRoots = (dat: EditableDat): number[] => dat.list(dat.pointer(sceneSet(dat) + SET.clips));

/** Each joint's node in a clip's tree, paired as the game pairs them; 0 for a joint past the tree's end. */
export function animNodes(dat: EditableDat, root: number): number[] {
  const joints = jointOffsets(dat);
  const nodes = new Map([[joints[0], root]]);
  return joints.map((joint) => {
    const node = nodes.get(joint) ?? 0;
    nodes.set(dat.pointer(joint + JOBJ.child), node && dat.pointer(node + ANIM_JOINT.child));
    nodes.set(dat.pointer(joint + JOBJ.next), node && dat.pointer(node + ANIM_JOINT.next));
    return node;
  });
}

/** The field that takes a new last child of a joint or a clip's node. */
export function lastChildField(
  dat: EditableDat,
  at: number,
  { child, next }: { child: number; next: number },
): number {
  const last = dat.chain(dat.pointer(at + child), next).at(-1);
  return last ? last + next : at + child;
}
