/** What a mesh's vertices hold (its attributes) and the display list that joins them into triangles. */
import { type Dat, damaged } from "./hsd-file.ts";

export const VA_PNMTXIDX = 0;
const VA_TEX7MTXIDX = 8;
export const VA_POS = 9;
export const VA_NRM = 10;
export const VA_CLR0 = 11;
const VA_CLR1 = 12;
export const VA_TEX0 = 13;
export const VA_NBT = 25;
const VA_NULL = 0xff;

const DIRECT = 1;
const INDEX8 = 2;
const INDEX16 = 3;

const QUADS = 0x80;
const TRIANGLES = 0x90;
const STRIP = 0x98;
const FAN = 0xa0;

const COMPONENT_SIZE = [1, 1, 2, 2, 4];
const COLOUR_SIZE = [2, 3, 4, 2, 3, 4];

/** What making one vertex counts for, against the file's `spend`. */
const VERTEX = 256;

type Attribute = {
  name: number;
  kind: number;
  components: number;
  type: number;
  /** What an integer component is multiplied by. */
  unit: number;
  stride: number;
  array: number;
};

/** The attributes that vertices have, in the order the hardware takes them, whatever the order they are listed in. */
export function readAttributes(dat: Dat, at: number): Attribute[] {
  const found: Attribute[] = [];
  for (let entry = at; entry && dat.u32(entry) !== VA_NULL; entry += 0x18) {
    dat.spend(VERTEX);
    const kind = dat.u32(entry + 4);
    if (kind < DIRECT || kind > INDEX16) continue;
    found.push({
      name: dat.u32(entry),
      kind,
      components: dat.u32(entry + 8),
      type: dat.u32(entry + 0x0c),
      unit: 2 ** -dat.u8(entry + 0x10),
      stride: dat.u16(entry + 0x12),
      array: dat.pointer(entry + 0x14),
    });
  }
  const place = ({ name }: Attribute) => (name === VA_NBT ? VA_NRM : name);
  return found.sort((a, b) => place(a) - place(b));
}

function componentCount({ name, components }: Attribute): number {
  if (name === VA_POS) return components === 0 ? 2 : 3;
  if (name === VA_NRM || name === VA_NBT) return components === 0 ? 3 : 9;
  return components === 0 ? 1 : 2;
}

function directSize(attribute: Attribute): number {
  const { name, type } = attribute;
  if (name <= VA_TEX7MTXIDX) return 1;
  if (name === VA_CLR0 || name === VA_CLR1) return COLOUR_SIZE[type] ?? 4;
  return componentCount(attribute) * (COMPONENT_SIZE[type] ?? damaged());
}

export type Triangles = {
  /** For each vertex of the display list one value an attribute: a matrix index, or where its value lies. */
  vertices: Int32Array;
  /** Three vertices a triangle. */
  corners: number[];
};

function addTriangles(corners: number[], primitive: number, first: number, count: number): void {
  const add = (a: number, b: number, c: number) => corners.push(first + a, first + b, first + c);
  if (primitive === TRIANGLES) {
    for (let i = 0; i + 2 < count; i += 3) add(i, i + 1, i + 2);
  } else if (primitive === STRIP) {
    for (let i = 0; i + 2 < count; i++) add(i + (i & 1), i + 1 - (i & 1), i + 2);
  } else if (primitive === FAN) {
    for (let i = 1; i + 1 < count; i++) add(0, i, i + 1);
  } else if (primitive === QUADS) {
    for (let i = 0; i + 3 < count; i += 4) {
      add(i, i + 1, i + 2);
      add(i, i + 2, i + 3);
    }
  }
}

export function readTriangles(dat: Dat, list: number, size: number, attributes: Attribute[]): Triangles {
  const sizes = attributes.map((attribute) =>
    attribute.kind === DIRECT ? directSize(attribute) : attribute.kind === INDEX8 ? 1 : 2,
  );
  const vertexSize = sizes.reduce((sum, bytes) => sum + bytes, 0);
  const corners: number[] = [];
  if (!list || !vertexSize) return { vertices: new Int32Array(0), corners };

  const end = list + size;
  if (end > dat.data.length) damaged();
  dat.spend(size);
  const vertices = new Int32Array(Math.floor(size / vertexSize) * attributes.length);
  let filled = 0;
  for (let at = list; at + 3 <= end; ) {
    const primitive = dat.u8(at) & 0xf8;
    if (!primitive) break;
    const count = dat.u16(at + 1);
    at += 3;
    if (at + count * vertexSize > end) damaged();
    dat.spend(count * VERTEX);
    addTriangles(corners, primitive, filled / attributes.length, count);
    for (let vertex = 0; vertex < count; vertex++) {
      for (let i = 0; i < attributes.length; i++) {
        const { name, kind, array, stride } = attributes[i]!;
        let value = at;
        if (kind !== DIRECT) value = array + (kind === INDEX8 ? dat.u8(at) : dat.u16(at)) * stride;
        else if (name <= VA_TEX7MTXIDX) value = dat.u8(at);
        // A place past the end stays past the end, and fails where it is read.
        vertices[filled++] = Math.min(value, dat.data.length);
        at += sizes[i]!;
      }
    }
  }
  return { vertices, corners };
}

/** One attribute with the place of its value for each vertex of a mesh. */
export type Column = { attribute: Attribute; places: Int32Array };

/** Components `first` to `first + width` of every vertex; those that the attribute lacks are 0. */
export function readComponents(
  dat: Dat,
  { attribute, places }: Column,
  width: number,
  first = 0,
): Float32Array<ArrayBuffer> {
  const { type, unit } = attribute;
  const size = COMPONENT_SIZE[type] ?? damaged();
  const held = Math.min(width, componentCount(attribute) - first);
  const out = new Float32Array(places.length * width);
  for (let vertex = 0; vertex < places.length; vertex++) {
    for (let i = 0; i < held; i++) {
      const at = places[vertex]! + (first + i) * size;
      const to = vertex * width + i;
      if (type === 4) out[to] = dat.f32(at);
      else if (type === 3) out[to] = dat.s16(at) * unit;
      else if (type === 2) out[to] = dat.u16(at) * unit;
      else if (type === 1) out[to] = dat.s8(at) * unit;
      else out[to] = dat.u8(at) * unit;
    }
  }
  return out;
}

/** A vertex colour as four numbers from 0 to 1. */
function readColor(dat: Dat, at: number, type: number): [number, number, number, number] {
  if (type === 0) {
    const v = dat.u16(at);
    return [(v >> 11) / 31, ((v >> 5) & 63) / 63, (v & 31) / 31, 1];
  }
  if (type === 3) {
    const v = dat.u16(at);
    return [(v >> 12) / 15, ((v >> 8) & 15) / 15, ((v >> 4) & 15) / 15, (v & 15) / 15];
  }
  if (type === 4) {
    const v = (dat.u16(at) << 8) | dat.u8(at + 2);
    return [(v >> 18) / 63, ((v >> 12) & 63) / 63, ((v >> 6) & 63) / 63, (v & 63) / 63];
  }
  const alpha = type === 1 || type === 2 ? 1 : dat.u8(at + 3) / 255;
  return [dat.u8(at) / 255, dat.u8(at + 1) / 255, dat.u8(at + 2) / 255, alpha];
}

export function readColors(dat: Dat, { attribute, places }: Column): Float32Array<ArrayBuffer> {
  const out = new Float32Array(places.length * 4);
  places.forEach((at, vertex) => {
    out.set(readColor(dat, at, attribute.type), vertex * 4);
  });
  return out;
}
