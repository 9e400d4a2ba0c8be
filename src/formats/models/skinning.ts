/** How a mesh's vertices follow the joints: each way of skinning stands once in the model's draw table. */
import { type Dat, damaged } from "./hsd-file.ts";
import { findSkeleton, type Joint, SKELETON_ROOT, type Skeleton } from "./joints.ts";
import type { DrawEntry, DrawNode, DrawPart } from "./model-data.ts";

const POBJ_TYPE = 0x3000;
const POBJ_ENVELOPE = 0x2000;

const MOST_DRAW_ENTRIES = 0x10000;
/** What one part of an envelope counts for, against the file's `spend`. */
const ENVELOPE_PART = 128;

type Weighted = Pick<DrawPart, "joint" | "weight">;

export type DrawTable = {
  draw: DrawEntry[];
  add(parts: readonly Weighted[], inverse: boolean, node: DrawNode | null): number;
};

export function makeDrawTable(): DrawTable {
  const draw: DrawEntry[] = [];
  const known = new Map<string, number>();
  return {
    draw,
    add(parts, inverse, node) {
      let key = `${node?.owner} ${inverse}`;
      for (const { joint, weight } of parts) key += ` ${joint} ${weight}`;
      let index = known.get(key);
      if (index === undefined) {
        index = draw.push({ parts: parts.map((part) => ({ ...part, inverse })), node }) - 1;
        if (index === MOST_DRAW_ENTRIES) damaged();
        known.set(key, index);
      }
      return index;
    },
  };
}

/** How an enveloped mesh on `owner` stands to its skeleton. */
function nodeOf(joints: Joint[], owner: number): DrawNode | null {
  const skeleton = joints[owner]!.flags & SKELETON_ROOT ? -1 : findSkeleton(joints, owner);
  if (skeleton < 0) return null;
  if (skeleton === owner) return { owner, skeleton, kind: "bind" };
  return { owner, skeleton, kind: joints[skeleton]!.flags & SKELETON_ROOT ? "root" : "skeleton" };
}

/** The envelopes of a mesh. A part on anything but a joint of this model is left out. */
function readEnvelopes(dat: Dat, at: number, byOffset: Map<number, number>): Weighted[][] {
  return dat.list(at).map((envelope) => {
    const parts: Weighted[] = [];
    for (let entry = envelope, target = dat.pointer(entry); target; target = dat.pointer(entry)) {
      dat.spend(ENVELOPE_PART);
      const joint = byOffset.get(target);
      if (joint !== undefined) parts.push({ joint, weight: dat.f32(entry + 4) });
      entry += 8;
    }
    return parts;
  });
}

/** Gives the draw table's index for a vertex's matrix index (0 where vertices have none). */
export function skinning(
  dat: Dat,
  { pobj, owner }: { pobj: number; owner: number },
  { joints, byOffset }: Skeleton,
  table: DrawTable,
): (matrix: number) => number {
  const enveloped = (dat.u16(pobj + 0x0c) & POBJ_TYPE) === POBJ_ENVELOPE;
  const envelopes = enveloped ? readEnvelopes(dat, dat.pointer(pobj + 0x14), byOffset) : [];
  const node = enveloped ? nodeOf(joints, owner) : null;
  const known = new Map<number, number>();

  const add = (parts: Weighted[] | undefined): number => {
    const first = parts?.[0];
    if (!parts || !first) return table.add([{ joint: owner, weight: 1 }], false, null);
    if (first.weight >= 1) return table.add([{ joint: first.joint, weight: 1 }], node !== null, node);
    return table.add(parts, true, node);
  };
  return (matrix) => {
    // The hardware's matrices are numbered by their rows, three each.
    const envelope = Math.floor(matrix / 3);
    let entry = known.get(envelope);
    if (entry === undefined) {
      entry = add(envelopes[envelope]);
      known.set(envelope, entry);
    }
    return entry;
  };
}
