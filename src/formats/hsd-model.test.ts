import { expect, test } from "vitest";
import { block, join } from "../../world/bytes.ts";
import { bareModel } from "../../world/model.ts";
import { floats, halfword, smallModel } from "../../world/model-bodies.ts";
import {
  type AttributeSpec,
  type ConstraintSpec,
  type ImageSpec,
  type JointSpec,
  type LayerSpec,
  type MaterialSpec,
  type MeshSpec,
  PRIMITIVE,
  primitive,
  type SceneSpec,
  sceneFile,
} from "../../world/model-scene.ts";
import { parseModel } from "./hsd-model.ts";
import type { Shape } from "./model-data.ts";

const POSITION = 9;
const NORMAL = 10;
const COLOUR = 11;
const COORDINATES = 13;
const BUMP_NORMAL = 25;

/** Positions (n, 0, 0), by a byte's index. */
const numbered: AttributeSpec = {
  name: POSITION,
  kind: 2,
  stride: 12,
  array: floats(...Array.from({ length: 8 }, (_, i) => [i, 0, 0]).flat()),
};
const triangle: MeshSpec = { attributes: [numbered], list: primitive(PRIMITIVE.triangles, [[0], [1], [2]]) };

const read = (scene: SceneSpec, options = {}) => parseModel(bareModel(sceneFile(scene)), options);
const readMeshes = (meshes: MeshSpec[], material?: MaterialSpec) =>
  read({ joints: [{ drawn: [{ material, meshes }] }] });
const across = (shape: Shape) => Array.from(shape.position).filter((_, i) => i % 3 === 0);

test("joints are numbered in the pre-order of their tree", () => {
  const grandchild: JointSpec = { rotation: [1, 2, 3], scale: [2, 2, 2], flags: 8 | 0x2000 | (3 << 9) };
  const root: JointSpec = {
    drawn: [{ meshes: [triangle] }],
    children: [{ children: [grandchild] }, { inverseBind: [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12] }],
  };
  const model = read({ joints: [root, { translation: [0, 5, 0] }] });
  expect(model.joints.map(({ parent }) => parent)).toEqual([-1, 0, 1, 0, -1]);
  expect(model.joints[2]).toEqual({
    parent: 1,
    classicalScale: true,
    scale: [2, 2, 2],
    rotation: [1, 2, 3],
    translation: [0, 0, 0],
    billboard: 3,
    perspective: true,
  });
  expect(model.joints[4]!.translation).toEqual([0, 5, 0]);
  expect(model.inverseBind).toEqual([
    null,
    null,
    null,
    [1, 5, 9, 0, 2, 6, 10, 0, 3, 7, 11, 0, 4, 8, 12, 1],
    null,
  ]);
});

test("constraints name the model's own joints, and only the first hint counts", () => {
  const active = 0x80000000;
  const toJoint = active + 0x10000000;
  const hint = active + 0x40000000;
  const target: JointSpec = {};
  const constraintOf = (flags: number, ...constraints: ConstraintSpec[]) =>
    read({ joints: [{ flags, constraints, drawn: [{ meshes: [triangle] }], children: [target] }] }).joints[0]!
      .constraint;
  expect(constraintOf(0)).toBeUndefined();
  expect(constraintOf(0x400000)).toEqual({ limb: 2, refs: [], hint: null });
  expect(constraintOf(0, { flags: 0x10000001, joint: target })).toBeUndefined();
  expect(constraintOf(0, { flags: toJoint + 1, joint: {} })).toBeUndefined();
  expect(
    constraintOf(
      0x600000,
      { flags: toJoint + 3, joint: target },
      { flags: hint + 4, hint: [2.5, 0.5] },
      { flags: hint, hint: [9, 9] },
      { flags: toJoint + 1, joint: target },
    ),
  ).toEqual({
    limb: 3,
    refs: [
      { type: 3, joint: 1 },
      { type: 1, joint: 1 },
    ],
    hint: { length: 2.5, turn: 0.5, flip: true },
  });
  expect(constraintOf(0, { flags: hint })?.hint).toEqual({ length: 0, turn: 0, flip: false });
});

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
    const shape = readMeshes([{ attributes: [numbered], list }]).shapes[0]!;
    expect(across(shape)).toEqual(used);
    expect(shape.index).toEqual(Uint16Array.from(index));
  },
);

test("vertices that are the same are made once; lines, points and empty lists draw nothing", () => {
  const lines = primitive(PRIMITIVE.lines, [[0], [1], [2]]);
  const points = primitive(PRIMITIVE.points, [[0], [1], [2]]);
  const twice = primitive(PRIMITIVE.triangles, [[0], [1], [2], [2], [1], [3]]);
  const { shapes } = readMeshes([
    { attributes: [numbered], list: join(lines, points) },
    { attributes: [numbered], list: join([0], triangle.list) },
    { attributes: [{ name: COORDINATES, kind: 2, array: floats(0, 0, 0) }], list: triangle.list },
    { attributes: [numbered], list: join(lines, twice), flags: 0x4000 },
  ]);
  expect(shapes).toHaveLength(1);
  expect(across(shapes[0]!)).toEqual([0, 2, 1, 3]);
  expect(shapes[0]).toMatchObject({ doubleSided: false, farSide: true });
  expect(() => readMeshes([{ attributes: [numbered], list: lines }])).toThrow(
    "A Pokémon's model has nothing to draw.",
  );
});

test("vertices hold their attributes in the hardware's order, each in its own kind of number", () => {
  const attributes: AttributeSpec[] = [
    { name: COORDINATES, kind: 1, type: 2, fraction: 4 },
    { name: COLOUR, kind: 1, type: 0 },
    { name: POSITION, kind: 1, components: 0, type: 1, fraction: 1 },
    { name: COORDINATES + 1, kind: 3, components: 0, type: 0, stride: 1, array: Uint8Array.of(0, 9) },
  ];
  const vertex = (x: number) => [x, 0xff, ...halfword(0xf800), ...halfword(8), ...halfword(0x18), 0, 1];
  const list = primitive(PRIMITIVE.triangles, [vertex(1), vertex(2), vertex(3)]);
  const layers = [{ image: picture() }, { image: picture(), source: 5 }, { image: picture(), source: 2 }];
  const [shape] = readMeshes([{ attributes, list }], { mode: 1 | (2 << 13), layers }).shapes;
  expect(shape!.position).toEqual(Float32Array.of(0.5, -0.5, 0, 1.5, -0.5, 0, 1, -0.5, 0));
  expect(shape!.color).toEqual(Float32Array.of(1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1));
  expect(shape!.uv).toEqual({
    0: Float32Array.of(0.5, 1.5, 0.5, 1.5, 0.5, 1.5),
    1: Float32Array.of(9, 0, 9, 0, 9, 0),
  });
  expect(shape!.normal).toEqual(Float32Array.of(0, 1, 0, 0, 1, 0, 0, 1, 0));
  // The material's colours alone: the vertices' are left out.
  expect(readMeshes([{ attributes, list }], { mode: 1 }).shapes[0]!.color).toBeNull();
});

test.each([
  [0, halfword(0x07e0), [0, 1, 0, 1]],
  [1, [255, 0, 51], [1, 0, 0.2, 1]],
  [2, [255, 0, 51, 9], [1, 0, 0.2, 1]],
  [3, halfword(0xf03c), [1, 0, 0.2, 0.8]],
  [4, [0xfc, 0x00, 0x3f], [1, 0, 0, 1]],
  [5, [255, 0, 51, 102], [1, 0, 0.2, 0.4]],
])("vertex colours of type %i", (type, bytes, colour) => {
  const attributes = [numbered, { name: COLOUR, kind: 1, type }];
  const list = primitive(
    PRIMITIVE.triangles,
    [0, 1, 2].map((i) => [i, ...bytes]),
  );
  const shape = readMeshes([{ attributes, list }], { mode: 2 }).shapes[0]!;
  expect(Array.from(shape.color!.subarray(4, 8))).toEqual(colour.map((value) => expect.closeTo(value, 5)));
});

test("normals with binormals and tangents serve a bump map, unless there are plain ones", () => {
  const bumps: AttributeSpec = {
    name: BUMP_NORMAL,
    kind: 2,
    stride: 36,
    array: floats(1, 2, 3, 4, 5, 6, 7, 8, 9),
  };
  const plain: AttributeSpec = { name: NORMAL, kind: 2, components: 0, stride: 12, array: floats(0, 0, 1) };
  const mesh = (...normals: AttributeSpec[]): MeshSpec => ({
    attributes: [...normals, numbered],
    list: primitive(
      PRIMITIVE.triangles,
      [0, 1, 2].map((i) => [i, ...normals.map(() => 0)]),
    ),
  });
  const layers: LayerSpec[] = [{ image: picture(), flags: 1 << 24 }];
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
  const attributes: AttributeSpec[] = [{ name: POSITION, kind: 1, type: 0 }];
  const part = Array.from({ length: 35_001 }, (_, i) => [i & 255, i >> 8, 0]);
  const list = join(primitive(PRIMITIVE.triangles, part), primitive(PRIMITIVE.triangles, part));
  const { index, position } = readMeshes([{ attributes, list }]).shapes[0]!;
  expect(index).toBeInstanceOf(Uint32Array);
  expect(position.length / 3).toBe(70_002);
  expect(index.at(-1)).toBe(70_001);
});

test("each way of skinning stands once in the draw table, however many meshes share it", () => {
  const bone: JointSpec = { flags: 1 };
  const stranger: JointSpec = {};
  const skin: MeshSpec = {
    attributes: [{ name: 0, kind: 1 }, numbered],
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
  const owner: JointSpec = { drawn: [{ meshes: [skin, triangle] }] };
  const root: JointSpec = { flags: 2, drawn: [{ meshes: [skin, skin] }], children: [bone, owner] };
  bone.drawn = [{ meshes: [skin] }];
  const { draw, shapes } = read({ joints: [root] });
  const whole = (joint: number, inverse: boolean) => [{ joint, weight: 1, inverse }];
  const part = [{ joint: 1, weight: 0.25, inverse: true }];
  const onBone = { owner: 1, skeleton: 1, kind: "bind" };
  const onOwner = { owner: 2, skeleton: 0, kind: "root" };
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
  const drawn = (material?: MaterialSpec) => ({ material, meshes: [triangle] });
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

function picture(format = 1): ImageSpec {
  return { format, width: 8, height: 4, texels: new Uint8Array(32).fill(0x80) };
}
const materialOf = (material: MaterialSpec) => readMeshes([triangle], material);

test.each([
  [0, 1, 1],
  [2, 2, 2],
  [2 | (1 << 13), 2, 1],
  [3 << 13, 1, 3],
])("render mode %i takes colour and alpha from their sources", (mode, diffuseSource, alphaSource) => {
  expect(materialOf({ mode }).materials[0]).toMatchObject({ diffuseSource, alphaSource });
});

test("a material's colours and settings", () => {
  const colours = {
    ambient: [51, 0, 0],
    diffuse: [0, 102, 0],
    specular: [0, 0, 153],
    alpha: 1.5,
    shininess: 0,
  };
  const engine = [1, 2, 3, 99, 4, 5, 6, 99, 7, 8, 9, 10];
  expect(materialOf({ mode: 0x68000000, colours, engine }).materials[0]).toMatchObject({
    xlu: true,
    zUpdate: false,
    zAlways: true,
    ambient: [0.2, 0, 0],
    diffuse: [0, 0.4, 0],
    specularColor: [0, 0, 0.6],
    alpha: 1,
    shininess: 0,
    pe: {
      flags: 1,
      ref0: 2,
      ref1: 3,
      blendType: 4,
      srcFactor: 5,
      dstFactor: 6,
      zCompare: 7,
      alphaCompare0: 8,
      alphaOp: 9,
      alphaCompare1: 10,
    },
  });
});

test("a layer's own settings, and which texture objects count as layers", () => {
  const stage = Uint8Array.from({ length: 32 }, (_, i) => i);
  const flags = 1 | 0x1a0 | (5 << 16) | (3 << 20);
  const layer: LayerSpec = {
    image: { ...picture(), mipmap: true },
    id: 7,
    source: 6,
    flags,
    wrap: [0, 2],
    repeat: [0, 3],
    scale: [2, 3],
    translate: [0.5, 0.25],
    blending: 5,
    stage,
  };
  const shadow: LayerSpec = { image: picture(), flags: 3 };
  const { materials, textures } = materialOf({
    layers: [shadow, { image: null }, layer, { ...layer, blending: -0.5 }],
  });
  expect(materials[0]!.layers).toHaveLength(2);
  expect(materials[0]!.layers[1]!.blending).toBe(0);
  expect(materials[0]!.layers[0]).toEqual({
    texture: 0,
    id: 7,
    source: 2,
    coord: 1,
    lightmap: 0x1a0,
    colorOp: 5,
    alphaOp: 3,
    bump: false,
    blending: 1,
    translate: [0.5, 0.25],
    scale: [2, 3],
    repeat: [1, 3],
    mirrorT: true,
    tev: {
      colorOp: 0,
      alphaOp: 1,
      colorBias: 2,
      alphaBias: 3,
      colorScale: 4,
      alphaScale: 5,
      colorClamp: 6,
      alphaClamp: 7,
      colorIn: [8, 9, 10, 11],
      alphaIn: [12, 13, 14, 15],
      konst: [16 / 255, 17 / 255, 18 / 255, 19 / 255],
      tev0: [20 / 255, 21 / 255, 22 / 255, 23 / 255],
      tev1: [24 / 255, 25 / 255, 26 / 255, 27 / 255],
      active: 0x1c1d1e1f,
    },
  });
  expect(textures).toHaveLength(1);
  expect(textures[0]).toMatchObject({ wrapS: 0, wrapT: 2, mipmap: true });
});

test("layers share a texture when image, palette and wrapping are the same", () => {
  const image = picture();
  const indexed: ImageSpec = { ...picture(9), palette: { format: 1, colours: Array(129).fill(0xf800) } };
  const cut: ImageSpec = { format: 6, width: 1024, height: 1024, texels: new Uint8Array(64) };
  const { materials, textures } = materialOf({
    layers: [
      { image },
      { image: picture(77) },
      { image },
      { image, wrap: [1, 0] },
      { image: indexed },
      { image: cut },
    ],
  });
  expect(materials[0]!.layers.map(({ texture }) => texture)).toEqual([0, -1, 0, 1, 2, -1]);
  expect(textures[1]!.rgba).toEqual(textures[0]!.rgba);
  expect(textures[0]!.disc).toMatchObject({
    data: image.texels,
    format: 1,
    width: 8,
    height: 4,
    palette: null,
  });
  expect(textures[2]!.rgba.subarray(0, 4)).toEqual(Uint8Array.of(255, 0, 0, 255));
  expect(textures[2]!.disc.palette).toHaveLength(258);
});

test("images that only animations show are read when asked for", () => {
  const face = picture();
  const sameTexels = { ...face };
  const other = { ...picture(), texels: new Uint8Array(32) };
  const root: JointSpec = { drawn: [{ material: { layers: [{ image: face }] }, meshes: [triangle] }] };
  const textures = [
    { id: 0, images: [face, sameTexels, other, other] },
    { id: 1, images: [picture()], swapsPalettes: true },
  ];
  const scene = { joints: [root], clips: [{ end: 1, materials: new Map([[root, [{ textures }]]]) }] };
  expect(read(scene).textures).toHaveLength(1);
  const found = read(scene, { animated: true }).textures;
  expect(found).toHaveLength(2);
  expect(found[0]!.disc.also).toHaveLength(1);
  expect(found[1]).toMatchObject({ animated: true, wrapS: 0, wrapT: 0, disc: { data: other.texels } });
});

test("a word that the file doesn't list as a pointer is null", () => {
  const scene = sceneFile({ joints: [{ drawn: [{ meshes: [triangle] }], children: [{}] }] });
  const view = new DataView(scene.buffer);
  const relocations = 0x20 + view.getUint32(4);
  const count = view.getUint32(8);
  const child = Array.from({ length: count }, (_, i) => relocations + i * 4).find(
    (at) => view.getUint32(at) === 0x28,
  );
  expect(parseModel(bareModel(scene)).joints).toHaveLength(2);
  view.setUint32(child!, view.getUint32(relocations));
  expect(parseModel(bareModel(scene)).joints).toHaveLength(1);
});

test("files that hold no model say why", () => {
  const scene = sceneFile({ joints: [{ drawn: [{ meshes: [triangle] }] }] });
  const changed = (at: number, value: number) => {
    const bytes = scene.slice();
    new DataView(bytes.buffer).setUint32(at, value);
    return bareModel(bytes);
  };
  const cases: [Uint8Array, string][] = [
    [block(0x5f).bytes, "A Pokémon's model file is damaged."],
    [bareModel(scene).subarray(0, -1), "A Pokémon's model file is damaged."],
    [block(0x60).u32(0, 0x1f).bytes, "A model file ended early."],
    [changed(0, scene.length + 1), "A model file is damaged."],
    [changed(0x10, 1000), "A model file is damaged."],
    [changed(scene.length - 4, 0), "A Pokémon's model file has no scene."],
    [changed(8, 0), "A Pokémon's model file has no scene."],
  ];
  for (const [bytes, message] of cases) expect(() => parseModel(bytes)).toThrow(message);
});

test("of two roots with one name the later holds", () => {
  const scene = sceneFile({ joints: [{ drawn: [{ meshes: [triangle] }] }] });
  const view = new DataView(scene.buffer);
  const roots = 0x20 + view.getUint32(4) + view.getUint32(8) * 4;
  // A second root at an empty stretch of the data, before and after the true one.
  const withRoot = (at: number) => {
    const bytes = join(scene.subarray(0, at), new Uint8Array(8), scene.subarray(at));
    new DataView(bytes.buffer).setUint32(0x0c, 2);
    return bareModel(bytes);
  };
  expect(parseModel(withRoot(roots)).shapes).toHaveLength(1);
  expect(() => parseModel(withRoot(roots + 8))).toThrow("A Pokémon's model file has no model.");
});

test("a model passes whole to a worker, its arrays without copying", () => {
  const model = parseModel(smallModel());
  const plain = { ...model, textures: model.textures.map(({ disc: _, ...texture }) => texture) };
  const buffers = [
    ...plain.textures.map(({ rgba }) => rgba.buffer),
    ...plain.shapes.flatMap((shape) =>
      [shape.position, shape.index, shape.drawIndex].map(({ buffer }) => buffer),
    ),
  ] as ArrayBuffer[];
  const copy = structuredClone(plain);
  expect(structuredClone(plain, { transfer: buffers })).toEqual(copy);
  expect(buffers.every(({ byteLength }) => byteLength === 0)).toBe(true);
});
