/*
 * Checks posing from joints down to written vertices, and two of its helpers by themselves. Most
 * rig tests build a small model, pose it at rest through `createRig` with bare arrays for meshes,
 * and read back one corner. The billboard table and the texture test call `billboardMatrix` and
 * `placeTexture` directly, with numbers that can be worked out by hand.
 */
import { expect, test } from "vitest";
import { atEachCorner, joint, layer, plainModel, square } from "../../world/models/read-models.ts";
import type { DrawEntry, Triple } from "../formats/models/model-data.ts";
import { billboardMatrix } from "./billboards.ts";
import { axisOf, identity, jointMatrix, type Matrix, placeOf } from "./matrices.ts";
import { createRig, placeTexture } from "./model-rig.ts";
import type { ShownModel } from "./shown-model.ts";

const near = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 4));
const moved = (...by: Triple) => jointMatrix([1, 1, 1], [0, 0, 0], by);
const turned = (...by: Triple) => jointMatrix([1, 1, 1], by, [0, 0, 0]);
const QUARTER = Math.PI / 2;

/** The corner at 1, 1, 0 of a posed square. */
function corner(own: Partial<ShownModel>, view?: Matrix) {
  // Room for four corners of three numbers each. There is no `hsdBinormal` buffer, and the rig
  // passes over buffers that a mesh lacks.
  const buffer = () => ({ array: new Float32Array(12), needsUpdate: false });
  const attributes = { position: buffer(), normal: buffer(), hsdTangent: buffer() };
  createRig(plainModel(own), (shape) => ({ shape, geometry: { attributes } })).pose(null, view);
  expect(attributes.position.needsUpdate && attributes.normal.needsUpdate).toBe(true);
  // Elements 6 to 8 are the third vertex, the corner at 1, 1, 0.
  return (name: keyof typeof attributes) => [...attributes[name].array.subarray(6, 9)];
}

const part = (joint: number, weight = 1, inverse = false) => ({ joint, weight, inverse });
const node = (kind: "bind" | "root" | "skeleton") => ({ owner: 1, skeleton: 0, kind });

test.for<[string, DrawEntry, Triple]>([
  ["one joint", { parts: [part(1)], node: null }, [11, 21, 0]],
  ["one joint, from where it was bound", { parts: [part(1, 1, true)], node: null }, [11, 21, -5]],
  ["two joints", { parts: [part(0, 0.75), part(1, 0.25, true)], node: null }, [11, 6, -1.25]],
  ["weights short of 1", { parts: [part(0, 0.5)], node: null }, [5.5, 0.5, 0]],
  ["its skeleton's bind pose", { parts: [part(0)], node: node("bind") }, [11, 1, 3]],
  ["its owner under the root", { parts: [part(0)], node: node("root") }, [11, 21, 0]],
  ["its owner in the skeleton", { parts: [part(0)], node: node("skeleton") }, [11, 21, 3]],
])("a vertex is moved by %s", ([, entry, place]) => {
  const joints = [joint(-1, { translation: [10, 0, 0] }), joint(0, { translation: [0, 20, 0] })];
  const posed = corner({ joints, inverseBind: [moved(0, 0, -3), moved(0, 0, -5)], draw: [entry] });
  expect(posed("position")).toEqual(near(place));
});

// The quarter turn about Y takes the normal from Z to X, and its length of 3 is brought back to 1.
// The bump vector lies along the turning axis, so only the scale changes it, from 2 to 6. The
// translation must show in neither.
test("normals are turned and keep a length of 1; bump vectors grow with the joint", () => {
  const posed = corner({
    joints: [joint(-1, { scale: [3, 3, 3], rotation: [0, QUARTER, 0], translation: [7, 7, 7] })],
    shapes: [square({ tangent: atEachCorner(0, 2, 0) })],
  });
  expect([...posed("normal"), ...posed("hsdTangent")]).toEqual(near([1, 0, 0, 0, 6, 0]));
});

// The mesh faces Z in the camera's space. Taking that back through the inverse of a quarter turn
// about Y gives -X in the model's space.
test("a billboard's mesh faces the view, and stays as posed without one", () => {
  const joints = [joint(-1, { billboard: 1 })];
  expect(corner({ joints }, turned(0, QUARTER, 0))("normal")).toEqual(near([-1, 0, 0]));
  expect(corner({ joints })("normal")).toEqual([0, 0, 1]);
});

const [COS, SIN] = [Math.cos(0.5), Math.sin(0.5)];

// Each row of `axes` lists the X, Y and Z axes in turn, without their scale. For the eye itself,
// the place -3, 0, -4 is 5 away, so the Z axis toward the eye is 0.6, 0, 0.8.
test.for<[string, kind: number, perspective: boolean, rotation: Triple, axes: number[]]>([
  ["facing", 1, false, [0.5, 0, 0], [1, 0, 0, 0, 1, 0, 0, 0, 1]],
  ["facing the eye itself", 1, true, [0, 0, 0], [0.8, 0, -0.6, 0, 1, 0, 0.6, 0, 0.8]],
  ["facing, its top toward the eye", 1, false, [QUARTER, 0, 0], [1, 0, 0, 0, 1, 0, 0, 0, 1]],
  ["upright", 2, false, [0, 1, 0.5], [COS, SIN, 0, -SIN, COS, 0, 0, 0, 1]],
  ["upright along the view", 2, false, [QUARTER, 0, 0], [1, 0, 0, 0, 0, 1, 0, -1, 0]],
  ["level", 3, false, [1, 0.5, 0], [COS, 0, -SIN, 0, 1, 0, SIN, 0, COS]],
  ["turning in the view", 4, false, [1, 2, 3], [COS, SIN, 0, -SIN, COS, 0, 0, 0, 1]],
  ["of another kind", 5, false, [0, 0.5, 0], [COS, 0, -SIN, 0, 1, 0, SIN, 0, COS]],
])("a billboard, %s, keeps its place and size", ([, kind, perspective, rotation, axes]) => {
  const out = billboardMatrix(
    kind,
    perspective,
    0.5,
    jointMatrix([2, 3, 4], rotation, [-3, 0, -4]),
    identity(),
  );
  // The scales are 2, 3 and 4, so dividing axis `i` by `i + 2` leaves unit axes if the size was
  // kept.
  expect([0, 1, 2].flatMap((i) => axisOf(out, i).map((value) => value / (i + 2)))).toEqual(near(axes));
  expect(placeOf(out)).toEqual([-3, 0, -4]);
});

test("a layer is placed by its repeats, a mirrored one a whole repeat further, and one of no size nowhere", () => {
  // The factors are 2 / 4 = 0.5 and 3 / 2 = 1.5; the offsets are -0.5 * 0.5 = -0.25 and -0.25 *
  // 1.5 = -0.375.
  expect(placeTexture([], layer({ repeat: [2, 3] }), 0.5, 0.25, 4, 2)).toEqual([0.5, 1.5, -0.25, -0.375]);
  expect(placeTexture([], layer({ mirrorT: true }), 1, 0.25, 1, 1)).toEqual([1, 1, -1, -1.25]);
  // The offsets come out as -0, which `toEqual` tells apart from 0, so the comparison goes through
  // `near`.
  expect(placeTexture([], layer({ mirrorT: true }), 1, 1, 0, 0)).toEqual(near([0, 0, 0, 0]));
});
