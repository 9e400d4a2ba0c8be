/*
 * Checks what `parseModel` makes of a scene's joints, constraints, pointers and roots, and how it
 * refuses files without a model. Most tests describe a scene as plain objects, let `sceneFile`
 * turn it into bytes and wrap those with `bareModel`. Where a test needs a file that the
 * description can't express, it patches header words or table entries in the bytes before wrapping
 * them. The last test checks that the result can be handed to another thread.
 */
import { expect, test } from "vitest";
import { block, join } from "../../../world/bytes.ts";
import { oneTriangle, smallModel } from "../../../world/models/bodies.ts";
import { bareModel } from "../../../world/models/model.ts";
import {
  type ConstraintSpec,
  type JointSpec,
  type SceneSpec,
  sceneFile,
} from "../../../world/models/scene.ts";
import { parseModel } from "./hsd-model.ts";

const read = (scene: SceneSpec, options = {}) => parseModel(bareModel(sceneFile(scene)), options);

test("joints are numbered in the pre-order of their tree", () => {
  const grandchild: JointSpec = { rotation: [1, 2, 3], scale: [2, 2, 2], flags: 8 | 0x2000 | (3 << 9) };
  const root: JointSpec = {
    drawn: [{ meshes: [oneTriangle] }],
    children: [{ children: [grandchild] }, { inverseBind: [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12] }],
  };
  const model = read({ joints: [root, { translation: [0, 5, 0] }] });
  // The second child is 3 because the grandchild, 2, comes before it. The second top joint is a
  // sibling of the first, so it shares the parent -1.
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
  // The file keeps three rows of four, 1 to 4 first. They come out column by column, each column
  // closed with 0 and the last with 1.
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
  // Sums stay positive here, where `|` would turn bit 31 into a negative number.
  const toJoint = active + 0x10000000;
  const hint = active + 0x40000000;
  const target: JointSpec = {};
  const constraintOf = (flags: number, ...constraints: ConstraintSpec[]) =>
    read({ joints: [{ flags, constraints, drawn: [{ meshes: [oneTriangle] }], children: [target] }] })
      .joints[0]!.constraint;
  expect(constraintOf(0)).toBeUndefined();
  expect(constraintOf(0x400000)).toEqual({ limb: 2, refs: [], hint: null });
  expect(constraintOf(0, { flags: 0x10000001, joint: target })).toBeUndefined();
  // This target stands outside the tree, so no joint index belongs to its offset and the reference
  // is dropped.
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
  // A hint without data still counts: its null pointer gives 0 for both numbers.
  expect(constraintOf(0, { flags: hint })?.hint).toEqual({ length: 0, turn: 0, flip: false });
});

test("a word that the file doesn't list as a pointer is null", () => {
  const scene = sceneFile({ joints: [{ drawn: [{ meshes: [oneTriangle] }], children: [{}] }] });
  const view = new DataView(scene.buffer);
  const relocations = 0x20 + view.getUint32(4);
  const count = view.getUint32(8);
  // The root joint's child pointer stands at data offset 0x28, which is +0x08 in a joint at 0x20.
  // Writing another entry over this one keeps the table's length, and the word at 0x28 keeps its
  // value but is no longer listed.
  const child = Array.from({ length: count }, (_, i) => relocations + i * 4).find(
    (at) => view.getUint32(at) === 0x28,
  );
  expect(parseModel(bareModel(scene)).joints).toHaveLength(2);
  view.setUint32(child!, view.getUint32(relocations));
  expect(parseModel(bareModel(scene)).joints).toHaveLength(1);
});

test("files that hold no model say why", () => {
  const scene = sceneFile({ joints: [{ drawn: [{ meshes: [oneTriangle] }] }] });
  const changed = (at: number, value: number) => {
    const bytes = scene.slice();
    new DataView(bytes.buffer).setUint32(at, value);
    return bareModel(bytes);
  };
  // The cases follow the order of the checks. 0x5f bytes are one too few for both headers, while
  // 0x60 pass and then fail on a scene size of 0x1f. Zeroing the last word spoils the root's name,
  // and a relocation count of 0 makes the root table be looked for too early.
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
  const scene = sceneFile({ joints: [{ drawn: [{ meshes: [oneTriangle] }] }] });
  const view = new DataView(scene.buffer);
  const roots = 0x20 + view.getUint32(4) + view.getUint32(8) * 4;
  // A second root at an empty stretch of the data, before and after the true one.
  const withRoot = (at: number) => {
    const bytes = join(scene.subarray(0, at), new Uint8Array(8), scene.subarray(at));
    new DataView(bytes.buffer).setUint32(0x0c, 2);
    return bareModel(bytes);
  };
  expect(parseModel(withRoot(roots)).shapes).toHaveLength(1);
  // The eight zero bytes name the string at offset 0, the same "scene_data", and point at data
  // offset 0. That root is found, so the error is about the model and not the scene.
  expect(() => parseModel(withRoot(roots + 8))).toThrow("A Pokémon's model file has no model.");
});

test("a model passes whole to a worker, its arrays without copying", () => {
  const model = parseModel(smallModel());
  // The `disc` records are views of the file's bytes, not the model's own, so they stay behind.
  const plain = { ...model, textures: model.textures.map(({ disc: _, ...texture }) => texture) };
  const buffers = [
    ...plain.textures.map(({ rgba }) => rgba.buffer),
    ...plain.shapes.flatMap((shape) =>
      [shape.position, shape.index, shape.drawIndex].map(({ buffer }) => buffer),
    ),
  ] as ArrayBuffer[];
  // The copy has to come first, since a transfer leaves the original arrays empty. A buffer shared
  // by two arrays would be listed twice and make the transfer throw.
  const copy = structuredClone(plain);
  expect(structuredClone(plain, { transfer: buffers })).toEqual(copy);
  expect(buffers.every(({ byteLength }) => byteLength === 0)).toBe(true);
});
