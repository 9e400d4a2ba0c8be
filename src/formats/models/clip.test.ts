/*
 * Checks the baking of model animations on small scenes built in memory, from the file's bytes
 * through parseClip to the finished arrays. One model of three joints serves throughout: the root
 * is joint 0, its children are 1 and 2, and the second child rests away from the origin so that
 * resting values can be told from zeros. The tests cover clip length, joint tracks, effects, and
 * the textures and alphas of materials.
 */
import { expect, test } from "vitest";
import { block, join } from "../../../world/bytes.ts";
import { bareModel } from "../../../world/models/model.ts";
import {
  type ClipSpec,
  type JointSpec,
  keyData,
  type MaterialSpec,
  sceneFile,
  type TrackSpec,
} from "../../../world/models/scene.ts";
import { parseClip } from "./hsd-model.ts";
import type { BakedClip } from "./model-data.ts";

const ROTATE_X = 1;
const SCALE_X = 8;
const EFFECT = 0x28;

const child: JointSpec = {};
const last: JointSpec = { translation: [7, 8, 9] };
const image = { format: 1, width: 8, height: 4, texels: new Uint8Array(32) };
const face: MaterialSpec = {
  layers: [
    { image: null, id: 4 },
    { image, id: 4, translate: [0.5, 0.25], scale: [2, 3] },
    { image, id: 5 },
  ],
};
const root: JointSpec = {
  drawn: [{ meshes: [] }, { material: face, meshes: [] }, { material: face, meshes: [] }],
  children: [child, last],
};

/**
 * Bakes the last of the clips given; the ones before it only shift its index.
 */
const bake = (...clips: ClipSpec[]) =>
  parseClip(bareModel(sceneFile({ joints: [root], clips })), clips.length - 1);
/**
 * Rises from 0 to 1 over four frames, so by 0.25 a frame.
 */
const ramp = keyData({ op: "linear", value: 0, wait: 4 }, { op: "linear", value: 1 });
const steady = (value: number) => keyData({ op: "constant", value, wait: 9 }, { op: "constant", value });

/** What one of a joint's nine values is on each frame. */
function channel({ frames, values }: BakedClip, joint: number, number: number): number[] {
  // Values lie frame by frame, then joint by joint, nine to a joint: joint 2's sixth channel on
  // frame 1 is at (3 + 2) * 9 + 6 = 51.
  return Array.from({ length: frames }, (_, frame) => values[(frame * 3 + joint) * 9 + number]!);
}
const moving = (joint: JointSpec, tracks: TrackSpec[], end = 5) =>
  bake({ end, tracks: new Map([[joint, tracks]]) });

test.each([
  [60, 60],
  [59.5, 60],
  [5000, 1200],
])("a clip that ends at %d has %i frames", (end, frames) => {
  // A part of a frame counts as a whole one, and the longest clip is cut at 1200 frames.
  expect(moving(child, [], end)).toMatchObject({ frames, fps: 30 });
});

test("a clip without animations is one frame of the model at rest", () => {
  const clip = bake({ end: 60 });
  expect(clip.frames).toBe(1);
  // The first 18 values belong to joints 0 and 1. Joint 2 shows its scale, rotation and
  // translation at rest.
  expect(Array.from(clip.values.subarray(18))).toEqual([1, 1, 1, 0, 0, 0, 7, 8, 9]);
});

test("every track type sets its own value of its own joint", () => {
  // Each track holds its own type number as its value, so the result shows where each type lands.
  // Types 4 and 77 belong to no channel and must leave no trace.
  const tracks = [1, 2, 3, 5, 6, 7, 8, 9, 10, 4, 77].map((type) => ({ type, keys: steady(type) }));
  const clip = moving(child, tracks, 1);
  expect(Array.from(clip.values)).toEqual([
    1, 1, 1, 0, 0, 0, 0, 0, 0, 8, 9, 10, 1, 2, 3, 5, 6, 7, 1, 1, 1, 0, 0, 0, 7, 8, 9,
  ]);
});

test("a scale never vanishes, a rotation may, and the later track of two decides", () => {
  const clip = moving(child, [
    { type: SCALE_X, keys: steady(0) },
    { type: SCALE_X + 1, keys: steady(-0.0005) },
    { type: SCALE_X + 2, keys: steady(-2) },
    { type: ROTATE_X, keys: steady(3) },
    { type: ROTATE_X, keys: steady(0) },
  ]);
  // Zero and -0.0005 both become +0.001, while -2 is far enough from zero to keep its sign. The
  // expected numbers are rounded to 32 bits as the array's are.
  expect(Array.from(clip.values.subarray(9, 13))).toEqual([0.001, 0.001, -2, 0].map(Math.fround));
});

test("a track that starts later leaves its joint at rest until then", () => {
  const clip = moving(last, [{ type: 5, keys: ramp, start: -3 }], 6);
  // Type 5 is the translation along x, which rests at 7 for this joint. The ramp begins on frame 3
  // and replaces that value rather than adding to it.
  expect(channel(clip, 2, 6)).toEqual([7, 7, 7, 0, 0.25, 0.5]);
});

test("effects start and stop on the frames of their keys", () => {
  // Effects are read from a float's bits and not from its value, so the keys are written as whole
  // numbers.
  const bits = (value: number) => Array.from(block(4).u32le(0, value).bytes);
  const keys = join([0x36], bits(0), [1], bits(0x40), [2], bits(0x80), [1], bits(0x3f), [0]);
  // The keys fall on frames 0, 1, 3 and 4. Bits 6 to 9 give 0, 1, 2 and 0, and a zero starts
  // nothing.
  expect(moving(last, [{ type: EFFECT, keys }]).particleKeys).toEqual([
    { frame: 1, joint: 2, what: 1 },
    { frame: 3, joint: 2, what: 2 },
  ]);
});

test("textures slide and materials fade", () => {
  const slide = (id: number, ...tracks: TrackSpec[]) => ({ id, tracks });
  const clip: ClipSpec = {
    end: 4,
    tracks: new Map([[child, []]]),
    materials: new Map([
      [
        root,
        [
          { textures: [slide(4, { type: 2, keys: ramp })] },
          {
            alpha: [{ type: 10, keys: ramp }],
            textures: [slide(4, { type: 2, keys: ramp }), slide(99, { type: 2, keys: ramp })],
          },
          { textures: [slide(4, { type: 5, keys: steady(9) }, { type: 1, keys: steady(1) })] },
          // More animations than the joint has meshes.
          { alpha: [{ type: 10, keys: steady(1) }] },
        ],
      ],
    ]),
  };
  const { materials, alphas } = bake(clip);
  // The two meshes with a material share one, so their tracks meet in the same rows: the ramp
  // comes from the second mesh and 9 from the third, while 0.25 and 2 are the layer's resting
  // values.
  const rows = [0, 0.25, 0.5, 0.75].flatMap((u) => [u, 0.25, 2, 9]);
  // Layer 0 is the first one with an image, and the animation for id 99 finds no layer.
  expect(materials).toEqual([{ material: 1, layer: 0, values: Float32Array.from(rows) }]);
  // The track tells how clear the material is, so alpha is 1 minus its value.
  expect(alphas).toEqual([{ material: 1, values: Float32Array.of(1, 0.75, 0.5, 0.25) }]);
  // The materials' list is shorter than the animations': the later clip plays without.
  expect(bake(clip, { end: 4 })).toMatchObject({ materials: [], alphas: [] });
});

test("an alpha stays between clear and solid", () => {
  const clip = (value: number) =>
    bake({ end: 1, materials: new Map([[root, [{}, { alpha: [{ type: 10, keys: steady(value) }] }]]]) });
  // One minus the value would be 2, 0.75 and -1; the ends are held to 1 and 0.
  expect([-1, 0.25, 2].map((value) => clip(value).alphas[0]!.values[0])).toEqual([1, 0.75, 0]);
});

test("an animation that isn't there is refused", () => {
  const model = bareModel(sceneFile({ joints: [root], clips: [{ end: 1 }] }));
  for (const index of [1, -1]) {
    expect(() => parseClip(model, index)).toThrow("That animation isn't in this Pokémon's model.");
  }
});
