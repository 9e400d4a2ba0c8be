/*
 * Checks how a model's display lists become shapes: which vertices are made and in what order, how
 * their attributes are decoded, and how they are tied to joints and materials. Each test describes
 * a small scene as plain objects, `sceneFile` and `bareModel` turn it into bytes, and `parseModel`
 * reads those back, so the whole reader runs. Expected vertices stand in order of first use after
 * each triangle's second and third corners change places, so a first triangle 0, 1, 2 is listed as
 * 0, 2, 1.
 */
import { expect, test } from "vitest";
import { join } from "../../../world/bytes.ts";
import {
  floats,
  halfword,
  numberedPositions,
  oneTriangle,
  smallPicture,
} from "../../../world/models/bodies.ts";
import { bareModel } from "../../../world/models/model.ts";
import {
  type AttributeSpec,
  type JointSpec,
  type LayerSpec,
  type MaterialSpec,
  type MeshSpec,
  PRIMITIVE,
  primitive,
  type SceneSpec,
  sceneFile,
} from "../../../world/models/scene.ts";
import { parseModel } from "./hsd-model.ts";
import type { Shape } from "./model-data.ts";

const read = (scene: SceneSpec, options = {}) => parseModel(bareModel(sceneFile(scene)), options);
/**
 * One display object on one joint, so the meshes share a material and their shapes come out in the
 * order given.
 */
const readMeshes = (meshes: MeshSpec[], material?: MaterialSpec) =>
  read({ joints: [{ drawn: [{ material, meshes }] }] });
/**
 * The x of each vertex. With `numberedPositions` it equals the vertex's own number, which makes
 * the order of first use readable.
 */
const across = (shape: Shape) => Array.from(shape.position).filter((_, i) => i % 3 === 0);

// The strip's triangles are 0 1 2, 2 1 3 and 2 3 4. Turned round they read 0 2 1, 2 3 1 and 2 4 3,
// so vertex 2 becomes number 1 and vertex 1 number 2, and the index begins 0 1 2, 1 3 2. Two of
// the six quad vertices and one of the seven triangle vertices are left over and make nothing.
test.each([
  ["strip", 5, [0, 2, 1, 3, 4], [0, 1, 2, 1, 3, 2, 1, 4, 3]],
  ["fan", 4, [0, 2, 1, 3], [0, 1, 2, 0, 3, 1]],
  ["quads", 6, [0, 2, 1, 3], [0, 1, 2, 0, 3, 1]],
  ["triangles", 7, [0, 2, 1, 3, 5, 4], [0, 1, 2, 3, 4, 5]],
] as const)(
  "a %s's triangles are turned round, their vertices numbered by first use",
  (kind, count, used, index) => {
    const list = primitive(
      PRIMITIVE[kind],
      Array.from({ length: count }, (_, i) => [i]),
    );
    const shape = readMeshes([{ attributes: [numberedPositions], list }]).shapes[0]!;
    expect(across(shape)).toEqual(used);
    expect(shape.index).toEqual(Uint16Array.from(index));
  },
);

test("vertices that are the same are made once; lines, points and empty lists draw nothing", () => {
  const lines = primitive(PRIMITIVE.lines, [[0], [1], [2]]);
  const points = primitive(PRIMITIVE.points, [[0], [1], [2]]);
  // Six corners but four vertices, since 1 and 2 belong to both triangles. They are met as 0, 2, 1
  // and then 2, 3, 1.
  const twice = primitive(PRIMITIVE.triangles, [[0], [1], [2], [2], [1], [3]]);
  // Only the last mesh gives a shape. The first has no triangles, the second's list begins with a
  // 0 byte that keeps the triangle behind it from being drawn, and the third has no positions.
  const { shapes } = readMeshes([
    { attributes: [numberedPositions], list: join(lines, points) },
    { attributes: [numberedPositions], list: join([0], oneTriangle.list) },
    { attributes: [{ name: "coordinates", kind: 2, array: floats(0, 0, 0) }], list: oneTriangle.list },
    { attributes: [numberedPositions], list: join(lines, twice), flags: 0x4000 },
  ]);
  expect(shapes).toHaveLength(1);
  expect(across(shapes[0]!)).toEqual([0, 2, 1, 3]);
  expect(shapes[0]).toMatchObject({ doubleSided: false, farSide: true });
  // A mesh without triangles is passed over while another is drawn, but a model left with no shape
  // at all fails.
  expect(() => readMeshes([{ attributes: [numberedPositions], list: lines }])).toThrow(
    "A Pokémon's model has nothing to draw.",
  );
});

test("vertices hold their attributes in the hardware's order, each in its own kind of number", () => {
  const attributes: AttributeSpec[] = [
    { name: "coordinates", kind: 1, type: 2, fraction: 4 },
    { name: "colour", kind: 1, type: 0 },
    { name: "position", kind: 1, components: 0, type: 1, fraction: 1 },
    { name: "moreCoordinates", kind: 3, components: 0, type: 0, stride: 1, array: Uint8Array.of(0, 9) },
  ];
  // The bytes go position, colour, then the two sets of coordinates, though `attributes` lists
  // them otherwise. For x = 1 the signed bytes 1 and 0xff with one fraction bit are 0.5 and -0.5,
  // the halfwords 8 and 0x18 with four are 0.5 and 1.5, and the last halfword, 1, picks the 9 out
  // of `moreCoordinates`.
  const vertex = (x: number) => [x, 0xff, ...halfword(0xf800), ...halfword(8), ...halfword(0x18), 0, 1];
  const list = primitive(PRIMITIVE.triangles, [vertex(1), vertex(2), vertex(3)]);
  const layers = [
    { image: smallPicture() },
    { image: smallPicture(), source: 5 },
    { image: smallPicture(), source: 2 },
  ];
  const [shape] = readMeshes([{ attributes, list }], { mode: 1 | (2 << 13), layers }).shapes;
  expect(shape!.position).toEqual(Float32Array.of(0.5, -0.5, 0, 1.5, -0.5, 0, 1, -0.5, 0));
  expect(shape!.color).toEqual(Float32Array.of(1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1));
  // The layer with source 5 reads set 1, and the one with source 2 adds no set.
  expect(shape!.uv).toEqual({
    0: Float32Array.of(0.5, 1.5, 0.5, 1.5, 0.5, 1.5),
    1: Float32Array.of(9, 0, 9, 0, 9, 0),
  });
  expect(shape!.normal).toEqual(Float32Array.of(0, 1, 0, 0, 1, 0, 0, 1, 0));
  // The material's colours alone: the vertices' are left out.
  expect(readMeshes([{ attributes, list }], { mode: 1 }).shapes[0]!.color).toBeNull();
});

// Each channel is divided by the most its bits can hold: the four-bit parts of 0xf03c are 15, 0, 3
// and 12, which over 15 give 1, 0, 0.2 and 0.8. Types without alpha give 1, so the fourth byte of
// type 2 doesn't count.
test.each([
  [0, halfword(0x07e0), [0, 1, 0, 1]],
  [1, [255, 0, 51], [1, 0, 0.2, 1]],
  [2, [255, 0, 51, 9], [1, 0, 0.2, 1]],
  [3, halfword(0xf03c), [1, 0, 0.2, 0.8]],
  [4, [0xfc, 0x00, 0x3f], [1, 0, 0, 1]],
  [5, [255, 0, 51, 102], [1, 0, 0.2, 0.4]],
])("vertex colours of type %i", (type, bytes, colour) => {
  const attributes: AttributeSpec[] = [numberedPositions, { name: "colour", kind: 1, type }];
  const list = primitive(
    PRIMITIVE.triangles,
    [0, 1, 2].map((i) => [i, ...bytes]),
  );
  const shape = readMeshes([{ attributes, list }], { mode: 2 }).shapes[0]!;
  // Numbers 4 to 7 are the second vertex's colour, so a wrong step from one vertex to the next
  // would show.
  expect(Array.from(shape.color!.subarray(4, 8))).toEqual(colour.map((value) => expect.closeTo(value, 5)));
});

test("normals with binormals and tangents serve a bump map, unless there are plain ones", () => {
  const bumps: AttributeSpec = {
    name: "bumpNormal",
    kind: 2,
    stride: 36,
    array: floats(1, 2, 3, 4, 5, 6, 7, 8, 9),
  };
  const plain: AttributeSpec = { name: "normal", kind: 2, components: 0, stride: 12, array: floats(0, 0, 1) };
  const mesh = (...normals: AttributeSpec[]): MeshSpec => ({
    attributes: [...normals, numberedPositions],
    list: primitive(
      PRIMITIVE.triangles,
      [0, 1, 2].map((i) => [i, ...normals.map(() => 0)]),
    ),
  });
  const layers: LayerSpec[] = [{ image: smallPicture(), flags: 1 << 24 }];
  const [bumped, both] = readMeshes([mesh(bumps), mesh(plain, bumps)], { layers }).shapes;
  expect(bumped!.normal.subarray(0, 3)).toEqual(Float32Array.of(1, 2, 3));
  expect(bumped!.binormal!.subarray(0, 3)).toEqual(Float32Array.of(4, 5, 6));
  expect(bumped!.tangent!.subarray(0, 3)).toEqual(Float32Array.of(7, 8, 9));
  expect(both).toMatchObject({
    normal: Float32Array.of(0, 0, 1, 0, 0, 1, 0, 0, 1),
    binormal: null,
    tangent: null,
  });
  expect(readMeshes([mesh(bumps)]).shapes[0]!.binormal).toBeNull();
});

test("more vertices than a halfword counts get a wide index", () => {
  const attributes: AttributeSpec[] = [{ name: "position", kind: 1, type: 0 }];
  // 35,001 is a multiple of three, so no vertex is left over. Both primitives carry the same
  // bytes, yet 70,002 vertices are expected: positions written straight into the list are not
  // joined when equal.
  const part = Array.from({ length: 35_001 }, (_, i) => [i & 255, i >> 8, 0]);
  const list = join(primitive(PRIMITIVE.triangles, part), primitive(PRIMITIVE.triangles, part));
  const { index, position } = readMeshes([{ attributes, list }]).shapes[0]!;
  expect(index).toBeInstanceOf(Uint32Array);
  expect(position.length / 3).toBe(70_002);
  expect(index.at(-1)).toBe(70_001);
});

test("each way of skinning stands once in the draw table, however many meshes share it", () => {
  const bone: JointSpec = { flags: 1 };
  // Not in the tree, so parts that hang on it are dropped: the second envelope keeps only its
  // quarter on `bone`, and the third is left empty and falls back to the joint that owns the mesh.
  const stranger: JointSpec = {};
  const skin: MeshSpec = {
    attributes: [{ name: "matrix", kind: 1 }, numberedPositions],
    list: primitive(
      PRIMITIVE.triangles,
      [0, 3, 6, 6, 9, 30].map((matrix, i) => [matrix, i]),
    ),
    envelopes: [
      [{ joint: bone, weight: 1.5 }],
      [
        { joint: bone, weight: 0.25 },
        { joint: stranger, weight: 0.75 },
      ],
      [{ joint: stranger, weight: 1 }],
      [{ joint: bone, weight: 1 }],
    ],
  };
  const owner: JointSpec = { drawn: [{ meshes: [skin, oneTriangle] }] };
  const root: JointSpec = { flags: 2, drawn: [{ meshes: [skin, skin] }], children: [bone, owner] };
  bone.drawn = [{ meshes: [skin] }];
  const { draw, shapes } = read({ joints: [root] });
  const whole = (joint: number, inverse: boolean) => [{ joint, weight: 1, inverse }];
  const part = [{ joint: 1, weight: 0.25, inverse: true }];
  const onBone = { owner: 1, skeleton: 1, kind: "bind" };
  const onOwner = { owner: 2, skeleton: 0, kind: "root" };
  // Joints count root 0, bone 1, owner 2. The root's two skins share the first three entries. The
  // bone adds two, because its fallback, itself at full weight without a node, is already entry 0.
  // The owner adds three, and `oneTriangle` uses its fallback, entry 6, again.
  expect(draw).toEqual([
    { parts: whole(1, false), node: null },
    { parts: whole(0, false), node: null },
    { parts: part, node: null },
    { parts: whole(1, true), node: onBone },
    { parts: part, node: onBone },
    { parts: whole(1, true), node: onOwner },
    { parts: whole(2, false), node: null },
    { parts: part, node: onOwner },
  ]);
  // The envelopes in the order of the vertices: 0, 6, 3, then 6, 30 (none), 9.
  expect(shapes.map(({ drawIndex }) => Array.from(drawIndex))).toEqual([
    [0, 1, 2, 1, 1, 0],
    [0, 1, 2, 1, 1, 0],
    [3, 0, 4, 0, 0, 3],
    [5, 6, 7, 6, 6, 5],
    [6, 6, 6],
  ]);
});

test("meshes of hidden joints are absent, and materials are numbered as they are first drawn", () => {
  const [first, second, unseen]: MaterialSpec[] = [{ mode: 4 }, { mode: 8 }, { mode: 0x40000000 }];
  const drawn = (material?: MaterialSpec) => ({ material, meshes: [oneTriangle] });
  // Each of the three flags hides its joint. `unseen` must not take a number either, which is why
  // `first` gets 2 and the list has three materials.
  const model = read({
    joints: [
      {
        drawn: [drawn(second), drawn(), drawn(second)],
        children: [
          ...[0x10, 0x20, 0x4000].map((flags) => ({ flags, drawn: [drawn(unseen)] })),
          { drawn: [drawn(first)] },
        ],
      },
    ],
  });
  expect(model.shapes.map(({ material }) => material)).toEqual([0, 1, 0, 2]);
  expect(model.materials.map(({ lit, specular }) => [lit, specular])).toEqual([
    [false, true],
    [false, false],
    [true, false],
  ]);
  expect(model.materials[1]).toEqual({
    lit: false,
    specular: false,
    xlu: false,
    zAlways: false,
    zUpdate: true,
    diffuseSource: 1,
    alphaSource: 1,
    ambient: [0.5, 0.5, 0.5],
    diffuse: [1, 1, 1],
    specularColor: [1, 1, 1],
    alpha: 1,
    shininess: 50,
    pe: null,
    layers: [],
  });
});
