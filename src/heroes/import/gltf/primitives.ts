/** The pieces of a mesh, as triangles. */
import { type AnyRecord, recordOf } from "../../../rules/values.ts";
import { cross, sub, tripleAt } from "../../../turntable/vectors.ts";
import { accessor, countOf, type Kind } from "./accessors.ts";
import { damaged, entry, type Glb } from "./glb.ts";

const TRIANGLES = 4;
const STRIP = 5;
const FAN = 6;

export type Primitive = {
  positions: Float64Array;
  /** Of any length. */
  normals: Float64Array;
  uvs: Float64Array | null;
  /** As shares of light, three or four a vertex. */
  colours: Float64Array | null;
  /** Each gives a vertex four joints of the skin, and their weights. */
  influences: { joints: Float64Array; weights: Float64Array }[];
  /** Three vertices a triangle. */
  corners: Uint32Array;
  /** Its index, or -1. */
  material: number;
};

/**
 * A primitive without a mode gives false here and is read as a list of triangles, the default in
 * glTF; modes 0 to 3 are its points and lines.
 */
export const isPointsOrLines = ({ mode }: AnyRecord): boolean => typeof mode === "number" && mode < TRIANGLES;

/** What a primitive would come to, from its accessors' counts alone. */
export function sizeOf(file: Glb, { extensions, attributes, indices, mode }: AnyRecord) {
  if (recordOf(extensions).KHR_draco_mesh_compression)
    throw new Error("That model's meshes are compressed (Draco). Export it again without compression.");
  const vertices = countOf(file, recordOf(attributes).POSITION);
  const listed = indices === undefined ? vertices : countOf(file, indices);
  // A strip or fan makes a triangle of every entry after the second, so 8 entries give 6
  // triangles; as a list they give 2 and the last two entries are dropped. The floor of 0 keeps an
  // almost empty strip from giving a negative size.
  const triangles = mode === STRIP || mode === FAN ? Math.max(0, listed - 2) : Math.floor(listed / 3);
  return { vertices, triangles };
}

/**
 * Turns lists, strips and fans alike into plain triples, so that nothing after this needs to know
 * the mode.
 */
function cornersOf(file: Glb, primitive: AnyRecord): Uint32Array {
  const { indices, mode } = primitive;
  const { vertices, triangles } = sizeOf(file, primitive);
  const list = indices === undefined ? null : accessor(file, indices, "SCALAR");
  return new Uint32Array(triangles * 3).map((_, at) => {
    const triangle = Math.floor(at / 3);
    const corner = at % 3;
    let place = at;
    // Corner 0 is the fan's hub at place 0: triangle 2 takes places 0, 3 and 4.
    if (mode === FAN) place = corner && triangle + corner;
    // Odd triangles swap their first two corners, or they would face the other way: triangle 0
    // takes places 0, 1, 2 and triangle 1 takes 2, 1, 3.
    if (mode === STRIP) place = triangle + (triangle % 2 && corner < 2 ? 1 - corner : corner);
    const vertex = list ? list[place]! : place;
    // An entry beyond the end of the list is undefined and fails this comparison too, so every
    // corner that is returned has a position.
    return vertex >= 0 && vertex < vertices ? vertex : damaged("a triangle's vertex is missing");
  });
}

/** Larger faces count for more. */
function faceNormals(positions: Float64Array, corners: Uint32Array): Float64Array {
  const normals = new Float64Array(positions.length);
  const place = (at: number) => tripleAt(positions, corners[at]! * 3);
  for (let at = 0; at < corners.length; at += 3) {
    // The cross product is twice as long as the triangle's area and is added as it is, which gives
    // the weighting. A vertex that no triangle uses keeps a normal of zero.
    const face = cross(sub(place(at + 1), place(at)), sub(place(at + 2), place(at)));
    for (let corner = at; corner < at + 3; corner++) {
      for (let axis = 0; axis < 3; axis++) normals[corners[corner]! * 3 + axis]! += face[axis]!;
    }
  }
  return normals;
}

export function readPrimitive(file: Glb, primitive: AnyRecord): Primitive {
  const attributes = recordOf(primitive.attributes);
  const has = (name: string) => attributes[name] !== undefined;
  // An attribute may have more entries than there are positions, but not fewer, so a corner that
  // has a position has its other values as well.
  const read = (name: string, kind: Kind) =>
    countOf(file, attributes[name]) < countOf(file, attributes.POSITION)
      ? damaged("its data ends early")
      : accessor(file, attributes[name], kind);
  const isOpaque = () => entry(file.json.accessors, attributes.COLOR_0, "an accessor").type === "VEC3";
  const positions = read("POSITION", "VEC3");
  const corners = cornersOf(file, primitive);
  const influences: Primitive["influences"] = [];
  // Stops at the first number that lacks either half: with sets 0 and 2 but no 1, only set 0 is
  // read.
  for (let n = 0; has(`JOINTS_${n}`) && has(`WEIGHTS_${n}`); n++)
    influences.push({ joints: read(`JOINTS_${n}`, "VEC4"), weights: read(`WEIGHTS_${n}`, "VEC4") });
  return {
    positions,
    normals: has("NORMAL") ? read("NORMAL", "VEC3") : faceNormals(positions, corners),
    uvs: has("TEXCOORD_0") ? read("TEXCOORD_0", "VEC2") : null,
    colours: has("COLOR_0") ? read("COLOR_0", isOpaque() ? "VEC3" : "VEC4") : null,
    influences,
    corners,
    material: typeof primitive.material === "number" ? primitive.material : -1,
  };
}
