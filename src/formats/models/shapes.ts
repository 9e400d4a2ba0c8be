/** A model's meshes as triangles with distinct vertices. */
import type { Dat } from "./hsd-file.ts";
import { HIDDEN, type Joint, PARTICLE, type Skeleton, SPLINE } from "./joints.ts";
import { COORD_UV, readMaterial, type TextureList } from "./material.ts";
import type { Material, Shape } from "./model-data.ts";
import { type DrawTable, skinning } from "./skinning.ts";
import {
  type Column,
  readAttributes,
  readColors,
  readComponents,
  readTriangles,
  type Triangles,
  VA_CLR0,
  VA_NBT,
  VA_NRM,
  VA_PNMTXIDX,
  VA_POS,
  VA_TEX0,
} from "./vertices.ts";

/**
 * Bits of a mesh's flags. With neither set a shape is double-sided, with the first alone it shows
 * its far side, and with the second, or both, it is neither.
 */
const CULL_FRONT = 0x4000;
const CULL_BACK = 0x8000;

/** The bit of a material's colour and alpha source that takes in the vertices' colours. */
const FROM_VERTICES = 2;

const TEXTURE_SETS = 8;

/** What one layer of a mesh's material counts for, against the file's `spend`. */
const LAYER = 8;

/**
 * `dobj` and `material` are offsets in the file, while `owner` and `materialIndex` are places in
 * the lists of joints and materials.
 */
type Visit = { dobj: number; owner: number; material: number; materialIndex: number };

/** Every display object that is drawn, in order. Materials are numbered as they are first met. */
export function eachDisplayObject(dat: Dat, joints: Joint[], visit: (found: Visit) => void): void {
  // Keyed by the material's offset, so display objects that point at the same material share its
  // number, while equal materials at two offsets get two.
  const indices = new Map<number, number>();
  joints.forEach((joint, owner) => {
    // Leaving before the chain is read also keeps a skipped joint's materials from taking numbers,
    // so the numbers run without gaps.
    if (joint.flags & (SPLINE | PARTICLE | HIDDEN)) return;
    for (const dobj of dat.chain(dat.pointer(joint.offset + 0x10), 0x04)) {
      const material = dat.pointer(dobj + 0x08);
      const materialIndex = indices.get(material) ?? indices.size;
      indices.set(material, materialIndex);
      visit({ dobj, owner, material, materialIndex });
    }
  });
}

/**
 * Makes each distinct vertex once. `used` lists them by their place in the display list, `index` holds three a
 * triangle, turned round: the display list winds the other way from the page's front faces.
 */
function joinVertices(
  { vertices, corners }: Triangles,
  width: number,
): { used: number[]; index: Uint32Array } {
  const used: number[] = [];
  const index = new Uint32Array(corners.length);
  // An open hash table of places in `used`, -1 where free. Its size is a power of two, so a mask
  // can wrap the slot, and at least twice the corners, so a search always meets a free slot: 9
  // corners give 32. There must be at least one triangle, as no corners would give no slots.
  const slots = new Int32Array(2 ** Math.ceil(Math.log2(corners.length * 2))).fill(-1);
  const same = (a: number, b: number) => {
    for (let i = 0; i < width; i++) if (vertices[a * width + i] !== vertices[b * width + i]) return false;
    return true;
  };
  // Gives the vertex's place in `used`, adding it if it is new. Rows with equal hashes are still
  // compared in full, and a different one sends the search to the next slot.
  const numberOf = (vertex: number): number => {
    let hash = 0;
    for (let i = 0; i < width; i++) {
      hash = Math.imul(hash ^ vertices[vertex * width + i]!, 0x85ebca6b);
      hash ^= hash >>> 13;
    }
    for (let slot = hash; ; slot++) {
      const number = slots[slot & (slots.length - 1)]!;
      if (number < 0) {
        slots[slot & (slots.length - 1)] = used.length;
        return used.push(vertex) - 1;
      }
      if (same(used[number]!, vertex)) return number;
    }
  };
  // Taking the third corner before the second turns the triangle round and also sets the order in
  // which vertices are numbered.
  for (let i = 0; i < corners.length; i += 3) {
    index[i] = numberOf(corners[i]!);
    index[i + 1] = numberOf(corners[i + 2]!);
    index[i + 2] = numberOf(corners[i + 1]!);
  }
  return { used, index };
}

type Mesh = { pobj: number; owner: number; material: Material; materialIndex: number };

/** One mesh as a shape, or null where it has no triangles or no positions. */
function readShape(dat: Dat, mesh: Mesh, skeleton: Skeleton, table: DrawTable): Shape | null {
  const { pobj, material } = mesh;
  dat.spend(material.layers.length * LAYER);
  const flags = dat.u16(pobj + 0x0c);
  const attributes = readAttributes(dat, dat.pointer(pobj + 0x08));
  const triangles = readTriangles(dat, dat.pointer(pobj + 0x10), dat.u16(pobj + 0x0e) * 32, attributes);
  // Must come before `joinVertices`, whose table needs corners.
  if (!triangles.corners.length) return null;
  const { used, index } = joinVertices(triangles, attributes.length);

  // Picks one attribute out of the vertex rows, one place for each used vertex. With three
  // attributes, slot 1 of vertex 4 is at 4 * 3 + 1 = 13.
  const column = (name: number): Column | null => {
    const slot = attributes.findIndex((attribute) => attribute.name === name);
    if (slot < 0) return null;
    const places = Int32Array.from(used, (vertex) => triangles.vertices[vertex * attributes.length + slot]!);
    return { attribute: attributes[slot]!, places };
  };
  const position = column(VA_POS);
  if (!position) return null;
  // Plain normals win. `bumped` is then false, since it asks for the name VA_NBT, and the
  // binormals and tangents go unread.
  const normal = column(VA_NRM) ?? column(VA_NBT);
  const bumped =
    normal?.attribute.name === VA_NBT &&
    normal.attribute.components === 1 &&
    material.layers.some((layer) => layer.bump);
  const colour = (material.diffuseSource | material.alphaSource) & FROM_VERTICES ? column(VA_CLR0) : null;
  const matrices = column(VA_PNMTXIDX)?.places;
  // Adds nothing to the table yet: entries are made as `drawEntry` is called below, in vertex
  // order, so meshes given up above leave none.
  const drawEntry = skinning(dat, mesh, skeleton, table);

  // Layers with the same source share one set. A set the vertices lack is filled with zeros, so
  // such a layer still finds coordinates.
  const uv: Shape["uv"] = {};
  for (const { coord, source } of material.layers) {
    if (coord !== COORD_UV || uv[source]) continue;
    dat.spend(used.length * 8);
    const set = source < TEXTURE_SETS ? column(VA_TEX0 + source) : null;
    uv[source] = set ? readComponents(dat, set, 2) : new Float32Array(used.length * 2);
  }
  // A narrow index is used up to 65,535 vertices, so its highest number is 65,534. `drawIndex`
  // fits in halfwords because the draw table fails beyond 0x10000 entries.
  return {
    position: readComponents(dat, position, 3),
    normal: normal ? readComponents(dat, normal, 3) : upward(used.length),
    uv,
    binormal: bumped ? readComponents(dat, normal, 3, 3) : null,
    tangent: bumped ? readComponents(dat, normal, 3, 6) : null,
    color: colour && readColors(dat, colour),
    index: used.length > 0xffff ? index : Uint16Array.from(index),
    drawIndex: Uint16Array.from(used, (_, vertex) => drawEntry(matrices ? matrices[vertex]! : 0)),
    material: mesh.materialIndex,
    doubleSided: (flags & (CULL_FRONT | CULL_BACK)) === 0,
    farSide: (flags & (CULL_FRONT | CULL_BACK)) === CULL_FRONT,
  };
}

function upward(count: number): Float32Array {
  const normals = new Float32Array(count * 3);
  for (let i = 1; i < normals.length; i += 3) normals[i] = 1;
  return normals;
}

/** Every mesh that is drawn, with the materials they name. */
export function readShapes(
  dat: Dat,
  skeleton: Skeleton,
  table: DrawTable,
  textures: TextureList,
): { shapes: Shape[]; materials: Material[] } {
  const shapes: Shape[] = [];
  const materials: Material[] = [];
  eachDisplayObject(dat, skeleton.joints, ({ dobj, owner, material: at, materialIndex }) => {
    // Read at the first display object that names it, even if none of its meshes gives a shape, so
    // `materialIndex` fits this list without holes.
    materials[materialIndex] ??= readMaterial(dat, at, textures);
    const material = materials[materialIndex];
    for (const pobj of dat.chain(dat.pointer(dobj + 0x0c), 0x04)) {
      const shape = readShape(dat, { pobj, owner, material, materialIndex }, skeleton, table);
      if (shape) shapes.push(shape);
    }
  });
  return { shapes, materials };
}
