/**
 * Colours painted on vertices. The game takes a surface's colours from its texture alone, so a plain material gets one
 * with a patch for each colour, and each of its triangles the patch that is nearest to its own three colours.
 */
import type { Picture } from "../../../formats/textures/gx-texture.ts";
import { encoded } from "../../colours/lab.ts";
import type { Mesh } from "./mesh.ts";

/** The steps of a channel that a compressed texture keeps exactly. */
const STEPS = 32;
/** A compressed texture keeps one colour in a square of this many texels a side. */
const PATCH = 4;
const ACROSS = 256;
const DOWN = STEPS ** 3 / ACROSS;
const NEARLY_WHITE = 0.99;

/** Every colour there is, each at the place of its number. */
export function everyColour(): Picture {
  const [width, height] = [ACROSS * PATCH, DOWN * PATCH];
  const rgba = new Uint8Array(width * height * 4);
  for (let texel = 0; texel < width * height; texel++) {
    const patch = Math.floor(texel / width / PATCH) * ACROSS + Math.floor((texel % width) / PATCH);
    for (const [channel, step] of [patch >> 10, patch >> 5, patch].entries())
      rgba[texel * 4 + channel] = Math.round(((step % STEPS) * 255) / (STEPS - 1));
    rgba[texel * 4 + 3] = 255;
  }
  return { width, height, rgba };
}

const middleOf = (patch: number): [number, number] => [
  ((patch % ACROSS) + 0.5) / ACROSS,
  (Math.floor(patch / ACROSS) + 0.5) / DOWN,
];

export type Painted = {
  mesh: Mesh;
  /** The materials whose triangles show patches of `everyColour`. */
  materials: ReadonlySet<number>;
};

/** `isPlain` tells the materials without a texture; `leaveOut` hears of painted ones that have one. */
export function painted(mesh: Mesh, isPlain: (material: number) => boolean, leaveOut: () => void): Painted {
  const { colours } = mesh;
  const materials = new Set<number>();
  if (!colours) return { mesh, materials };
  const isPainted = (vertex: number) => [0, 1, 2].some((k) => colours[vertex * 3 + k]! < NEARLY_WHITE);
  const patchOf = (corners: readonly number[]) =>
    [0, 1, 2].reduce((patch, k) => {
      const light = corners.reduce((sum, vertex) => sum + colours[vertex * 3 + k]!, 0) / corners.length;
      return patch * STEPS + Math.round((encoded(light) * (STEPS - 1)) / 255);
    }, 0);

  // Triangles of other colours can't share a vertex any more.
  const first = mesh.envelopeOf.length;
  const copied: number[] = [];
  const uvs: number[] = [];
  const triangles = new Map(mesh.triangles);
  for (const [material, corners] of mesh.triangles) {
    if (!corners.some(isPainted)) continue;
    if (!isPlain(material)) {
      leaveOut();
      continue;
    }
    materials.add(material);
    const copies = new Map<number, number>();
    let patch = 0;
    const own = corners.map((vertex, at) => {
      if (at % 3 === 0) patch = patchOf(corners.slice(at, at + 3));
      const key = vertex * STEPS ** 3 + patch;
      const known = copies.get(key);
      if (known !== undefined) return known;
      const copy = first + copied.push(vertex) - 1;
      uvs.push(...middleOf(patch));
      copies.set(key, copy);
      return copy;
    });
    triangles.set(material, own);
  }

  function extended<Values extends Float64Array | Float32Array | Uint32Array>(values: Values, size: number) {
    const longer = new (values.constructor as new (length: number) => Values)((first + copied.length) * size);
    longer.set(values);
    for (const [i, vertex] of copied.entries())
      longer.set(values.subarray(vertex * size, (vertex + 1) * size), (first + i) * size);
    return longer;
  }
  const places = extended(mesh.uvs, 2);
  places.set(uvs, first * 2);
  return {
    mesh: {
      ...mesh,
      triangles,
      positions: extended(mesh.positions, 3),
      normals: extended(mesh.normals, 3),
      envelopeOf: extended(mesh.envelopeOf, 1),
      uvs: places,
    },
    materials,
  };
}
