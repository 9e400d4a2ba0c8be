/** Writes one material's triangles as the game's meshes, each with at most ten envelopes. */
import { dataView } from "../../../formats/bytes.ts";
import { align32 } from "../../../formats/models/pkx-header.ts";
import { apply, applyVector, type Matrix } from "../../../turntable/matrices.ts";
import { tripleAt, unit } from "../../../turntable/vectors.ts";
import type { Added, Block } from "../../dat/editable-dat.ts";
import type { Envelope } from "./envelopes.ts";
import type { Mesh } from "./mesh.ts";

/**
 * `displayList` numbers a matrix by three times its envelope's place in the piece, so a full mesh
 * uses 0 to 27.
 */
const ENVELOPES_PER_MESH = 10;
/** A display list counts its vertices in sixteen bits. */
const TRIANGLES_PER_MESH = 20_000;
/** The hardware's front faces turn the other way round. */
const WINDING = [0, 2, 1];
const DRAW_TRIANGLES = 0x90;
/**
 * One byte of command and two for the number of vertices.
 */
const LIST_HEAD = 3;
/**
 * One byte of matrix index, then sixteen bits each for the position, the normal and the texture
 * coordinates. It has to agree with ATTRIBUTES, in order and in size.
 */
const LIST_ENTRY = 7;

const POBJ = {
  size: 0x18,
  next: 0x04,
  attributes: 0x08,
  flags: 0x0c,
  blocks: 0x0e,
  list: 0x10,
  envelopes: 0x14,
};
const POBJ_FLAGS = 0x2002;
const POBJ_CULL_BACK = 0x8000;

const ATTRIBUTE = { size: 0x18, name: 0x00, held: 0x04, count: 0x08, type: 0x0c, stride: 0x12, data: 0x14 };
const DIRECTLY = 1;
const BY_INDEX = 3;
const FLOATS = 4;
const LAST_ATTRIBUTE = 0xff;
/** The matrix index, the position, the normal and the texture coordinates. */
const ATTRIBUTES = [
  { name: 0, held: DIRECTLY, count: 0, stride: 0 },
  { name: 9, held: BY_INDEX, count: 1, stride: 12 },
  { name: 10, held: BY_INDEX, count: 0, stride: 12 },
  { name: 13, held: BY_INDEX, count: 1, stride: 8 },
];

export type Skin = {
  mesh: Mesh;
  /** Where a joint's object lies; -1 is the meshes' owner. */
  objectOf(joint: number): number;
  /**
   * By joint. There is none for -1, and `addVertices` counts on that lookup giving undefined.
   */
  inverseBinds: readonly Matrix[];
};

/** Its vertices in the order they are drawn, and their envelopes. */
type Piece = { corners: number[]; envelopes: number[] };

/** Each envelope's place in an order that keeps those of one joint, and like ones, together. */
function ranksOf(envelopes: readonly Envelope[]): Uint32Array {
  const keys = envelopes.map((parts) => {
    // Of equal weights the first part counts as the main one. An envelope without parts would
    // throw here, as `reduce` has no value to start from.
    const main = parts.reduce((heaviest, part) => (part.weight > heaviest.weight ? part : heaviest));
    return [
      main.joint,
      parts.length,
      ...parts.map(({ joint }) => joint),
      ...parts.map(({ weight }) => weight),
    ];
  });
  // The first difference decides. Keys of unequal length already differ in the joint or the number
  // of parts, so the comparison never rests on a value past the end of `b`.
  const compare = (a: number[], b: number[]) => a.reduce((found, value, i) => found || value - b[i]!, 0);
  const ranks = new Uint32Array(keys.length);
  // The sort gives envelopes by rank; the loop turns that round into ranks by envelope.
  for (const [rank, envelope] of [...keys.keys()].sort((a, b) => compare(keys[a]!, keys[b]!)).entries())
    ranks[envelope] = rank;
  return ranks;
}

/**
 * Sorts the triangles by the rank of their first corner's envelope and fills one piece after
 * another. Neighbours then mostly share envelopes, which keeps the pieces few. Without triangles
 * it still answers one piece, an empty one.
 */
function cutMeshes({ envelopeOf }: Mesh, ranks: Uint32Array, corners: readonly number[]): Piece[] {
  const count = corners.length / 3;
  // Rank and triangle are packed into one number, which a typed array sorts by value: of 100
  // triangles, number 7 with rank 3 gets 307, and 307 % 100 gives back 7. Triangles of equal rank
  // keep their order. The products can pass 32 bits, hence the doubles.
  const order = new Float64Array(count)
    .map((_, i) => ranks[envelopeOf[corners[i * 3]!]!]! * count + i)
    .sort();
  const pieces: Piece[] = [{ corners: [], envelopes: [] }];
  for (const key of order) {
    const first = (key % count) * 3;
    const own = [0, 1, 2].map((corner) => envelopeOf[corners[first + corner]!]!);
    // The envelopes that a triangle would add to a piece, each once even if several corners share
    // it.
    const lacking = ({ envelopes }: Piece) =>
      own.filter((one, i) => own.indexOf(one) === i && !envelopes.includes(one));
    let piece = pieces.at(-1)!;
    // A piece with nine envelopes can't take a triangle that brings two more. A new piece always
    // has room, since a triangle brings three at most.
    if (
      piece.envelopes.length + lacking(piece).length > ENVELOPES_PER_MESH ||
      piece.corners.length === TRIANGLES_PER_MESH * 3
    ) {
      piece = { corners: [], envelopes: [] };
      pieces.push(piece);
    }
    // Asked again, because `piece` may now be the new one, which lacks them all.
    piece.envelopes.push(...lacking(piece));
    for (const corner of WINDING) piece.corners.push(corners[first + corner]!);
  }
  return pieces;
}

/**
 * Without a flag for little-endian, DataView writes the high byte first, as the console reads it.
 */
export function setFloats({ view }: Block, at: number, values: readonly number[]): void {
  for (let i = 0; i < values.length; i++) view.setFloat32(at + i * 4, values[i]!);
}

/** Answers where each attribute's data lies. The game wants a vertex of one joint in that joint's frame. */
function addVertices(out: Added, { mesh, inverseBinds }: Skin, vertices: readonly number[]): number[] {
  const room = (stride: number) => out.alloc(vertices.length * stride, 32);
  const [positions, normals, uvs] = [room(12), room(12), room(8)];
  for (const [i, vertex] of vertices.entries()) {
    const parts = mesh.envelopes[mesh.envelopeOf[vertex]!]!;
    // Vertices of several joints stay in the rest pose, and so do those of joint -1, which has no
    // inverse bind. For an unturned joint at height 10, a vertex at height 12 is written at height
    // 2.
    const into = parts.length === 1 && inverseBinds[parts[0]!.joint];
    const [position, normal] = [tripleAt(mesh.positions, vertex * 3), tripleAt(mesh.normals, vertex * 3)];
    setFloats(positions, i * 12, into ? apply(into, position) : position);
    setFloats(normals, i * 12, into ? unit(applyVector(into, normal)) : normal);
    setFloats(uvs, i * 8, [mesh.uvs[vertex * 2]!, mesh.uvs[vertex * 2 + 1]!]);
  }
  // In the order of ATTRIBUTES. The 0 is for the matrix index, which stands in the display list
  // itself and has no array.
  return [0, positions.at, normals.at, uvs.at];
}

/** With the vertices that it numbers. */
function displayList(
  { envelopeOf }: Mesh,
  { corners, envelopes }: Piece,
): { list: Uint8Array; vertices: number[] } {
  // Filled up with zeros, which the hardware skips, to whole blocks of 32 bytes: one triangle
  // takes 3 + 3 * 7 = 24 bytes and gets 32, two take 45 and get 64.
  const list = new Uint8Array(align32(LIST_HEAD + corners.length * LIST_ENTRY));
  const view = dataView(list);
  list[0] = DRAW_TRIANGLES;
  // At most 20,000 * 3 = 60,000, which fits in sixteen bits.
  view.setUint16(1, corners.length);
  const numbers = new Map<number, number>();
  let at = LIST_HEAD;
  for (const vertex of corners) {
    // A vertex met before keeps its number and a new one takes the next. The map keeps the order
    // of insertion, so its keys end up listed by number, as `addVertices` must write them.
    const number = numbers.get(vertex) ?? numbers.size;
    numbers.set(vertex, number);
    // The hardware's matrices are numbered by their rows.
    list[at] = envelopes.indexOf(envelopeOf[vertex]!) * 3;
    // The same number goes in at offsets 1, 3 and 5, because the three arrays are written vertex
    // by vertex alike.
    for (let index = 1; index < LIST_ENTRY; index += 2) view.setUint16(at + index, number);
    at += LIST_ENTRY;
  }
  return { list, vertices: [...numbers.keys()] };
}

function addAttributes(out: Added, data: readonly number[]): number {
  const block = out.alloc((ATTRIBUTES.length + 1) * ATTRIBUTE.size);
  for (const [i, { name, held, count, stride }] of ATTRIBUTES.entries()) {
    const at = i * ATTRIBUTE.size;
    block.view.setUint32(at + ATTRIBUTE.name, name);
    block.view.setUint32(at + ATTRIBUTE.held, held);
    block.view.setUint32(at + ATTRIBUTE.count, count);
    block.view.setUint32(at + ATTRIBUTE.type, FLOATS);
    block.view.setUint16(at + ATTRIBUTE.stride, stride);
    out.pointer(block, at + ATTRIBUTE.data, data[i]!);
  }
  block.view.setUint32(ATTRIBUTES.length * ATTRIBUTE.size, LAST_ATTRIBUTE);
  return block.at;
}

function addEnvelope(out: Added, { mesh, objectOf }: Skin, envelope: number): number {
  const parts = mesh.envelopes[envelope]!;
  // One pair more than there are parts, left unwritten, for the end of the list.
  const block = out.alloc((parts.length + 1) * 8);
  for (const [i, { joint, weight }] of parts.entries()) {
    out.pointer(block, i * 8, objectOf(joint));
    block.view.setFloat32(i * 8 + 4, weight);
  }
  return block.at;
}

function addMesh(out: Added, skin: Skin, piece: Piece, doubleSided: boolean): Block {
  // Comes first, since it decides which vertices `addVertices` writes and in what order.
  const { list, vertices } = displayList(skin.mesh, piece);
  const data = addVertices(out, skin, vertices);
  const listAt = out.put(list, 32);
  const attributes = addAttributes(out, data);
  // Must keep the order of `piece.envelopes`, as the matrix indices in the display list are places
  // in it.
  const envelopes = out.list(piece.envelopes.map((envelope) => addEnvelope(out, skin, envelope)));
  const pobj = out.alloc(POBJ.size);
  out.pointer(pobj, POBJ.attributes, attributes);
  pobj.view.setUint16(POBJ.flags, doubleSided ? POBJ_FLAGS : POBJ_FLAGS | POBJ_CULL_BACK);
  pobj.view.setUint16(POBJ.blocks, list.length / 32);
  out.pointer(pobj, POBJ.list, listAt);
  out.pointer(pobj, POBJ.envelopes, envelopes);
  return pobj;
}

/** Gives what writes a material's triangles and answers where their meshes lie, each leading to the next. */
export function meshWriter(
  out: Added,
  skin: Skin,
): (corners: readonly number[], doubleSided: boolean) => number[] {
  // Ranked once, for all the materials that the returned function will write.
  const ranks = ranksOf(skin.mesh.envelopes);
  return (corners, doubleSided) => {
    const meshes = cutMeshes(skin.mesh, ranks, corners).map((piece) =>
      addMesh(out, skin, piece, doubleSided),
    );
    // Linked only now that each mesh has its place; the last one gets 0, which ends the chain.
    for (const [i, pobj] of meshes.entries()) out.pointer(pobj, POBJ.next, meshes[i + 1]?.at ?? 0);
    return meshes.map(({ at }) => at);
  };
}
