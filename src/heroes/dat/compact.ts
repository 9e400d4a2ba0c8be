/** Leaves out of a scene file what nothing reaches any more. Files don't say where objects end, only where they start. */
import { copy, dataView, u32 } from "../../formats/bytes.ts";
import { damaged } from "../../formats/models/hsd-file.ts";
import { lastUpTo } from "../../formats/sorted.ts";
import { EditableDat, readDat, writeDat } from "./editable-dat.ts";

export type Objects = {
  /** Where each object starts; it runs to the next. */
  starts: number[];
  /** What the roots and references name. */
  rootOffsets: number[];
  /** The number of the object that holds an offset. */
  of(offset: number): number;
  end(object: number): number;
  /** The objects that hold the offsets and all they lead to, with those of `from`, which aren't followed again. */
  reach(offsets: Iterable<number>, from?: ReadonlySet<number>): Set<number>;
};

export function objectsOf(dat: EditableDat, cuts: Iterable<number> = []): Objects {
  const rootOffsets = dat.entries().map((entry) => u32(dat.tables, entry));
  const targets = Array.from(dat.pointers, (at) => dat.u32(at));
  const starts = [...new Set([0, ...targets, ...rootOffsets, ...cuts])]
    .filter((at) => at < dat.data.length)
    .sort((a, b) => a - b);
  const end = (object: number) => starts[object + 1] ?? dat.data.length;
  const of = (offset: number): number => lastUpTo(starts, offset);
  const pointedAt = starts.map((): number[] => []);
  for (const at of dat.pointers) pointedAt[of(at)]?.push(of(dat.u32(at)));
  const reach: Objects["reach"] = (offsets, from) => {
    const reached = new Set(from);
    const open = Array.from(offsets, of);
    for (let object = open.pop(); object !== undefined; object = open.pop()) {
      if (reached.has(object)) continue;
      reached.add(object);
      for (const target of pointedAt[object] ?? []) open.push(target);
    }
    return reached;
  };
  return { starts, rootOffsets, of, end, reach };
}

/** Where the objects start that these offsets lead to. */
export const startsReached = ({ starts, reach }: Objects, offsets: number[]): number[] =>
  Array.from(reach(offsets.filter(Boolean)), (object) => starts[object]!);

/**
 * Drops the `removable` objects that nothing kept points to. `cuts` are the objects' starts from before the file
 * was edited: one that lost its last pointer would otherwise count as the tail of the one before it.
 */
export function compactDat(
  file: Uint8Array,
  cuts: Iterable<number>,
  removable: Iterable<number>,
): Uint8Array<ArrayBuffer> {
  const dat = readDat(file);
  const { starts, rootOffsets, of, end, reach } = objectsOf(dat, cuts);
  const mayGo = new Set(removable);
  const kept = reach([...rootOffsets, ...starts.filter((start) => !mayGo.has(start))]);

  const places = new Map<number, number>();
  // Nothing moves to offset 0, where a pointer to it would read as none.
  let size = kept.has(0) ? 0 : 1;
  for (const [object, start] of starts.entries()) {
    if (!kept.has(object)) continue;
    // Textures and display lists must stay on their multiples of 32.
    size += (start - size) & 31;
    places.set(object, size);
    size += end(object) - start;
  }
  const moved = (offset: number): number => {
    const object = of(offset);
    return (places.get(object) ?? damaged()) + offset - starts[object]!;
  };

  const out = new EditableDat(dat.header, new Uint8Array(size), new Set(), copy(dat.tables));
  for (const [object, place] of places) out.data.set(dat.data.subarray(starts[object], end(object)), place);
  for (const at of dat.pointers) {
    if (!kept.has(of(at))) continue;
    out.setU32(moved(at), moved(dat.u32(at)));
    out.pointers.add(moved(at));
  }
  for (const entry of dat.entries()) dataView(out.tables).setUint32(entry, moved(u32(dat.tables, entry)));
  return writeDat(out);
}
