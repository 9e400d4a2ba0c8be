/** Surfaces as the games' meshes. */
import { Matrix4 } from "three";
import { block } from "../bytes.ts";
import {
  type AttributeSpec,
  type ImageSpec,
  type JointSpec,
  type MaterialSpec,
  type MeshSpec,
  PRIMITIVE,
  primitive,
} from "../models/scene.ts";
import type { Surface, Vertex, Weights } from "./surfaces.ts";

/** The hardware holds ten matrices at a time. */
const MOST_ENVELOPES = 10;
const LIT = 4;
const ON_COORDINATES = 0x40010;
const AS_REFLECTION = 0x40011;

/**
 * The flag is the one thing that `reflects` changes: the picture is laid on by reflection instead
 * of by the vertices' coordinates.
 */
export function materialOf(image: ImageSpec, { reflects = false } = {}): MaterialSpec {
  const white = [255, 255, 255];
  return {
    mode: LIT,
    layers: [{ image, wrap: [0, 0], flags: reflects ? AS_REFLECTION : ON_COORDINATES }],
    colours: { ambient: [200, 200, 200], diffuse: white, specular: white, alpha: 1, shininess: 30 },
  };
}

/** Each joint by name, with its matrix in the pose that the surfaces are drawn in. */
export type Bones = ReadonlyMap<string, { spec: JointSpec; bound: Matrix4 }>;

type Envelope = [name: string, weight: number][];

/**
 * Keeps the two heaviest joints and rounds their shares to quarters, which keeps the number of
 * different envelopes low. Weights of 0.6, 0.3 and 0.1 give 0.3 / 0.9, rounded to 0.25, so the
 * parts are 0.75 and 0.25. A second share that rounds to 0 is dropped, and no weights give an
 * empty envelope.
 */
function envelopeOf(weights: Weights): Envelope {
  const [first, second] = Object.entries(weights).sort((a, b) => b[1] - a[1]);
  if (!first) return [];
  const share = second ? Math.round((second[1] / (first[1] + second[1])) * 4) / 4 : 0;
  const parts: Envelope = [[first[0], 1 - share]];
  if (second && share) parts.push([second[0], share]);
  // Sorted by name because the joined parts serve as a key: two joints at one half each must give
  // the same key whichever was slightly heavier.
  return parts.sort(([a], [b]) => (a < b ? -1 : 1));
}

type Corner = { index: number; envelope: string };
type Batch = { envelopes: string[]; corners: Corner[] };

const lacking = (held: string[], needed: string[]) => needed.filter((envelope) => !held.includes(envelope));

/**
 * Puts each triangle in the newest batch that still has room for its envelopes. A batch holding
 * nine cannot take a triangle that brings two more. Three corners need at most three envelopes, so
 * a fresh batch has room for any triangle.
 */
function batchesOf(triangles: Corner[][]): Batch[] {
  const batches: Batch[] = [];
  for (const corners of triangles) {
    const needed = [...new Set(corners.map(({ envelope }) => envelope))];
    let batch = batches.findLast(
      ({ envelopes }) => envelopes.length + lacking(envelopes, needed).length <= MOST_ENVELOPES,
    );
    if (!batch) {
      batch = { envelopes: [], corners: [] };
      batches.push(batch);
    }
    // Append only: an envelope's position here becomes the matrix index of its corners.
    batch.envelopes.push(...lacking(batch.envelopes, needed));
    batch.corners.push(...corners);
  }
  return batches;
}

const whole = (values: readonly number[], by: number) => values.map((value) => Math.round(value * by));

/** `unit` is the length that 1 of the surfaces stands for. Without bones they are fixed to the joint that owns them. */
export function meshesOf(surfaces: readonly Surface[], unit: number, bones?: Bones): MeshSpec[] {
  const vertices: Vertex[] = surfaces.flatMap((surface) => surface.vertices);
  // Bytes for each vertex: three 16-bit numbers, three single bytes and two 16-bit numbers. They
  // match the strides below.
  const [places, normals, uvs] = [
    block(vertices.length * 6),
    block(vertices.length * 3),
    block(vertices.length * 4),
  ];
  const envelopes = new Map<string, Envelope>();
  const intoJoint = new Map([...(bones ?? [])].map(([name, { bound }]) => [name, bound.clone().invert()]));
  const unmoved = new Matrix4();
  // A vertex that follows a single joint needs that joint in `bones`, or there is no matrix to
  // move it by.
  const corners = vertices.map((vertex, index): Corner => {
    const envelope = envelopeOf(vertex.weights);
    // A vertex that follows one joint is kept in that joint's space.
    const into = envelope.length === 1 ? intoJoint.get(envelope[0]![0])! : unmoved;
    places.u16(
      index * 6,
      ...whole(vertex.place.clone().multiplyScalar(unit).applyMatrix4(into).toArray(), 1024),
    );
    // transformDirection also normalises, so the scaled values stay between -64 and 64.
    normals.u8(index * 3, ...whole(vertex.normal.clone().transformDirection(into).toArray(), 64));
    uvs.u16(index * 4, ...whole(vertex.uv, 4096));
    const key = envelope.join();
    envelopes.set(key, envelope);
    return { index, envelope: key };
  });
  // Triangles count from their own surface's first vertex. After a surface of 4 vertices, corner 0
  // of the next one is vertex 4.
  let first = 0;
  const triangles = surfaces.flatMap((surface) => {
    const from = first;
    first += surface.vertices.length;
    // The hardware's front faces turn clockwise.
    return surface.triangles.map(([a, b, c]) => [a, c, b].map((corner) => corners[from + corner]!));
  });
  // The fractions must agree with the factors used above: 1024 is 2 to the 10th, 64 to the 6th and
  // 4096 to the 12th.
  const attributes: AttributeSpec[] = [
    { name: "position", kind: 3, type: 3, fraction: 10, stride: 6, array: places.bytes },
    { name: "normal", kind: 3, components: 0, type: 1, fraction: 6, stride: 3, array: normals.bytes },
    { name: "coordinates", kind: 3, type: 3, fraction: 12, stride: 4, array: uvs.bytes },
  ];
  return batchesOf(triangles).map((batch) => ({
    attributes: bones ? [{ name: "matrix", kind: 1 }, ...attributes] : attributes,
    list: primitive(
      PRIMITIVE.triangles,
      batch.corners.map(({ index, envelope }) => {
        // Indices are written as two bytes, so 300 becomes 1 and 44, and a mesh can hold 65,536
        // vertices at most.
        const [high, low] = [index >> 8, index & 255];
        const indices = [high, low, high, low, high, low];
        // A matrix fills three rows of the hardware's memory, hence the 3; the tenth envelope gets
        // 27. This leading byte must be present exactly when the "matrix" attribute is listed.
        return bones ? [batch.envelopes.indexOf(envelope) * 3, ...indices] : indices;
      }),
    ),
    envelopes:
      bones &&
      batch.envelopes.map((key) =>
        envelopes.get(key)!.map(([name, weight]) => ({ joint: bones.get(name)!.spec, weight })),
      ),
  }));
}
