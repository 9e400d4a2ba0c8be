/** The runs of numbers in a model's binary chunk. */
import { dataView } from "../../../formats/bytes.ts";
import { damaged, entry, type Glb, whole } from "./glb.ts";

/**
 * `divisor` is the greatest value of the integer type, which stands for 1 when an accessor is
 * normalized.
 */
type Component = { bytes: number; divisor?: number; read(view: DataView, at: number): number };

/**
 * Keyed by glTF's component types. The `true` is for little-endian order, which glTF prescribes.
 */
const COMPONENT = new Map<unknown, Component>([
  [5120, { bytes: 1, divisor: 127, read: (view, at) => view.getInt8(at) }],
  [5121, { bytes: 1, divisor: 255, read: (view, at) => view.getUint8(at) }],
  [5122, { bytes: 2, divisor: 32767, read: (view, at) => view.getInt16(at, true) }],
  [5123, { bytes: 2, divisor: 65535, read: (view, at) => view.getUint16(at, true) }],
  [5125, { bytes: 4, read: (view, at) => view.getUint32(at, true) }],
  [5126, { bytes: 4, read: (view, at) => view.getFloat32(at, true) }],
]);
const COUNT = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT4: 16 } as const;
/** An accessor without data costs the file nothing, however long it says it is. */
const MOST_ZEROS = 450_000;

export type Kind = keyof typeof COUNT;

/** How many elements an accessor has, without reading them. */
export const countOf = ({ json }: Glb, index: unknown): number =>
  whole(entry(json.accessors, index, "an accessor").count, "an accessor's count");

/**
 * The allowance is shared by all reads of a file and is charged before memory is taken, so reading
 * one accessor twice counts twice.
 */
function room(file: Glb, length: number): Float64Array {
  file.allowance -= length;
  return file.allowance < 0 ? damaged("it names the same data too often") : new Float64Array(length);
}

/** Element after element, each as many numbers as its kind has. */
export function accessor(file: Glb, index: unknown, kind: Kind): Float64Array {
  const { json, bin } = file;
  const found = entry(json.accessors, index, "an accessor");
  if (found.sparse) throw new Error("That model uses sparse accessors, which this can't read.");
  const component = COMPONENT.get(found.componentType);
  if (!component || found.type !== kind) damaged("an accessor's type");
  const count = countOf(file, index);
  const size = COUNT[kind];
  // Without a buffer view all values are zero, as a new array already is.
  if (found.bufferView === undefined)
    return count > MOST_ZEROS ? damaged("an accessor's count") : room(file, count * size);

  const { byteOffset = 0, byteStride = 0 } = entry(json.bufferViews, found.bufferView, "a buffer view");
  const first =
    whole(byteOffset, "a buffer view's place") + whole(found.byteOffset ?? 0, "an accessor's place");
  const { bytes, read } = component;
  // No stride, or 0, means that elements lie close together: 12 bytes apart for a VEC3 of floats.
  // A greater stride leaves room for other data between them.
  const stride = whole(byteStride, "a buffer view's stride") || size * bytes;
  if (stride < size * bytes) damaged("a buffer view's stride");
  // The last element needs only its own bytes, not a full stride: two such VEC3 at a stride of 32
  // end after 44 bytes. An empty accessor reads nothing, so its place doesn't matter.
  if (count && first + (count - 1) * stride + size * bytes > bin.length) damaged("its data ends early");

  const values = room(file, count * size);
  const view = dataView(bin);
  // Floats and 32-bit integers have no divisor, so they stay as they are even when marked as
  // normalized.
  const divisor = found.normalized ? component.divisor : undefined;
  for (let element = 0; element < count; element++) {
    for (let k = 0; k < size; k++) {
      // What isn't finite is skipped and stays 0. Signed integers reach one further below zero
      // than above, so -128 / 127 is held at -1.
      const value = read(view, first + element * stride + k * bytes);
      // Exporters leave these in normals and texture coordinates that nothing shows.
      if (Number.isFinite(value))
        values[element * size + k] = divisor ? Math.max(value / divisor, -1) : value;
    }
  }
  return values;
}
