/** A model's joints in the pre-order of their tree, with what binds them to each other. */
import { type Dat, damaged } from "./hsd-file.ts";
import type { Constraint, Triple } from "./model-data.ts";

const SKELETON = 0x1;
export const SKELETON_ROOT = 0x2;
export const CLASSICAL_SCALE = 0x8;
export const HIDDEN = 0x10;
export const PARTICLE = 0x20;
export const PERSPECTIVE_BILLBOARD = 0x2000;
export const SPLINE = 0x4000;
export const BILLBOARD_SHIFT = 9;
export const BILLBOARD_MASK = 7;
const LIMB_MASK = 0x600000;
const LIMB_SHIFT = 21;

const ROBJ_ACTIVE = 0x80000000;
const ROBJ_KIND = 0x70000000;
const REF_JOBJ = 0x10000000;
const REF_HINT = 0x40000000;
const HINT_FLIP = 4;

/** Far above any model of the games. A damaged file with more would take gigabytes for a baked clip. */
const MOST_JOINTS = 4096;

export type Joint = {
  offset: number;
  parent: number;
  flags: number;
  scale: Triple;
  rotation: Triple;
  translation: Triple;
  inverseBind: number[] | null;
  constraint?: Constraint;
};

/** The joints, and each one's index by its offset in the file. */
export type Skeleton = { joints: Joint[]; byOffset: Map<number, number> };

function triple(dat: Dat, at: number): Triple {
  return [dat.f32(at), dat.f32(at + 4), dat.f32(at + 8)];
}

/** A matrix of the file, three rows of four, as sixteen numbers column by column. */
function matrixAt(dat: Dat, at: number): number[] {
  const matrix: number[] = [];
  for (let column = 0; column < 4; column++) {
    for (let row = 0; row < 3; row++) matrix.push(dat.f32(at + (row * 4 + column) * 4));
    matrix.push(column === 3 ? 1 : 0);
  }
  return matrix;
}

export function readJoints(dat: Dat, first: number): Skeleton {
  const joints: Joint[] = [];
  const byOffset = new Map<number, number>();
  const open = [{ at: first, parent: -1 }];
  for (let next = open.pop(); next; next = open.pop()) {
    const { at, parent } = next;
    if (!at) continue;
    if (joints.length === MOST_JOINTS) damaged();
    const index = joints.length;
    const bind = dat.pointer(at + 0x38);
    byOffset.set(at, index);
    joints.push({
      offset: at,
      parent,
      flags: dat.u32(at + 0x04),
      rotation: triple(dat, at + 0x14),
      scale: triple(dat, at + 0x20),
      translation: triple(dat, at + 0x2c),
      inverseBind: bind ? matrixAt(dat, bind) : null,
    });
    open.push({ at: dat.pointer(at + 0x0c), parent }, { at: dat.pointer(at + 0x08), parent: index });
  }
  readConstraints(dat, { joints, byOffset });
  return { joints, byOffset };
}

function readConstraints(dat: Dat, { joints, byOffset }: Skeleton): void {
  for (const joint of joints) {
    const limb = (joint.flags & LIMB_MASK) >> LIMB_SHIFT;
    const refs: Constraint["refs"] = [];
    let hint: Constraint["hint"] = null;
    for (const robj of dat.chain(dat.pointer(joint.offset + 0x3c), 0x00)) {
      const flags = dat.u32(robj + 0x04);
      const target = dat.pointer(robj + 0x08);
      if (!(flags & ROBJ_ACTIVE)) continue;
      if ((flags & ROBJ_KIND) === REF_JOBJ) {
        const other = byOffset.get(target);
        if (other !== undefined) refs.push({ type: flags & 0x0fffffff, joint: other });
      } else if ((flags & ROBJ_KIND) === REF_HINT) {
        hint ??= {
          length: target && dat.f32(target),
          turn: target && dat.f32(target + 4),
          flip: (flags & HINT_FLIP) !== 0,
        };
      }
    }
    if (limb || refs.length || hint) joint.constraint = { limb, refs, hint };
  }
}

/** The nearest joint at or above `index` that belongs to a skeleton, or -1. */
export function findSkeleton(joints: Joint[], index: number): number {
  let at = index;
  while (at >= 0 && !(joints[at]!.flags & (SKELETON | SKELETON_ROOT))) at = joints[at]!.parent;
  return at;
}

/**
 * Walks a tree of animation nodes beside the tree of joints that it has the shape of. A pair is made only while both
 * sides have a node, so a tree that ends early leaves the rest of that chain alone.
 */
export function pairWithJoints(dat: Dat, joints: Joint[], root: number): { node: number; joint: number }[] {
  const byOffset = new Map(joints.map(({ offset }, index) => [offset, index]));
  const pairs: { node: number; joint: number }[] = [];
  const open = [{ node: root, at: joints[0]?.offset }];
  for (let next = open.pop(); next; next = open.pop()) {
    const { node, at } = next;
    if (!node || !at) continue;
    pairs.push({ node, joint: byOffset.get(at)! });
    open.push(
      { node: dat.pointer(node + 4), at: dat.pointer(at + 0x0c) },
      { node: dat.pointer(node), at: dat.pointer(at + 0x08) },
    );
  }
  return pairs;
}
