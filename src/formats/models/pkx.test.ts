/*
 * Checks what a battle model file gives for its motions, shiny filter and effects, and how XD's
 * layout is turned into Colosseum's. Files are built in memory from a spec, in places damaged at
 * fixed offsets, then passed to `parseModel` or `colosseumPkx`. The specs share one scene, so an
 * animation number means the same from test to test.
 */
import { expect, test } from "vitest";
import { block, join } from "../../../world/bytes.ts";
import { smallBody, smallModel } from "../../../world/models/bodies.ts";
import { type EffectTexture, effectSection } from "../../../world/models/effects.ts";
import {
  bareModel,
  colosseumModel,
  type ModelSpec,
  type SlotSpec,
  xdModel,
} from "../../../world/models/model.ts";
import { sceneFile } from "../../../world/models/scene.ts";
import { parseModel } from "./hsd-model.ts";
import { colosseumPkx } from "./xd-model.ts";

const body = smallBody();
const still = { end: 1 };
/**
 * Twelve clips make 0 to 11 the valid animation numbers, and 12 the first one out of range.
 */
const scene = sceneFile({ joints: body.joints, clips: Array(12).fill(still) });
const model = (spec: Partial<ModelSpec>) => colosseumModel({ scene, ...spec });
/**
 * An array's position is its slot number, which decides the kind of motion; an empty array keeps a
 * slot's place.
 */
const slots = (...animations: number[][]): SlotSpec[] =>
  animations.map((each) => ({ motions: each.map((animation) => ({ animation })) }));

// Animation 11 is missing from the result because the blink claims it before any slot is read, and
// 12 because it is out of range. Slot 3 repeats 1, so it adds nothing. Slot 10 is read before slot
// 9 and takes 6 as fainting, which leaves only 5 for slot 9, since 4 went to slot 8.
test("each animation is listed once, under the first battle motion that plays it", () => {
  const { motions } = parseModel(
    model({ blink: 11, slots: slots([0], [1, 11, 12], [2], [1], [], [], [3], [], [4], [5, 6, 4], [6], [7]) }),
  );
  expect(motions).toEqual([
    { index: 0, kind: "idle" },
    { index: 1, kind: "special" },
    { index: 2, kind: "physical" },
    { index: 3, kind: "special" },
    { index: 4, kind: "hit" },
    // The slot for being hit and fainting comes after the one for fainting alone.
    { index: 6, kind: "faint" },
    { index: 5, kind: "extra" },
    { index: 7, kind: "extra" },
  ]);
});

test("motions that aren't in use are left out", () => {
  const motions = [0, 1, 2, 3, 4, 5, 6, 7].map((animation) => ({ animation, inUse: animation !== 3 }));
  const listed = parseModel(model({ slots: [{ motions }] })).motions.map(({ index }) => index);
  expect(listed).toEqual([0, 1, 2, 4, 5, 6, 7]);
});

test("a header that doesn't fit gives what it holds and never fails", () => {
  const bytes = model({ slots: slots([0]), sleep: 12, wake: 1, blink: 2 });
  // Works on a fresh copy, so one damaged field never carries over into the next case.
  const changed = (at: number, value: number) => {
    const copy = bytes.slice();
    new DataView(copy.buffer).setUint32(at, value);
    return parseModel(copy);
  };
  const none = { motions: [], sleep: -1, wake: -1, blink: -1, shiny: null, particles: null };
  expect(parseModel(bytes)).toMatchObject({ motions: [{ index: 0 }], sleep: -1, wake: 1, blink: 2 });
  expect(changed(0x10, 4)).toMatchObject(none);
  // A slot has room for eight motions, whatever it counts.
  expect(changed(bytes.length - 0x14 - 0xe0 + 4, 0xffffffff)).toMatchObject({ motions: [{ index: 0 }] });
  // One slot over the limit of 32 loses the motions, but the eye animations stay, as they are read
  // before the slots are checked.
  expect(changed(0x08, 33)).toMatchObject({ motions: [], wake: 1, blink: 2 });
  // The slot's 0xd0 bytes are padded to 0xe0 and followed by 0x14 for the filter. Cutting 0x40
  // leaves 0xb4, too few for the slot.
  expect(parseModel(bytes.subarray(0, -0x40))).toMatchObject({ motions: [], wake: 1, blink: 2 });
  expect(parseModel(bareModel(scene))).toMatchObject(none);
});

test("the shiny filter", () => {
  const shinyOf = (shiny: ModelSpec["shiny"]) => parseModel(model({ shiny })).shiny;
  const route = [0, 1, 2, 3];
  expect(shinyOf(undefined)).toBeNull();
  // Channels in their own places at brightness 0x7f change nothing, so this counts as no filter.
  expect(shinyOf({ route, red: 0x7f, green: 0x7f, blue: 0x7f })).toBeNull();
  expect(shinyOf({ route, red: 0x80, green: 0x80, blue: 0x80 })).toEqual({
    route,
    scale: [256 / 255, 256 / 255, 256 / 255],
  });
  // Only a route's low two bits count, so 5 becomes 1. Brightness is scaled to the range 0 to 2:
  // 0x33 is 51, and 51 / 255 × 2 = 0.4.
  expect(shinyOf({ route: [2, 5, 0, 3], red: 0xff, green: 0, blue: 0x33 })).toEqual({
    route: [2, 1, 0, 3],
    scale: [2, 0, 0.4],
  });
});

test("a converted model's effects: damaged ones are left out alone, a shared texture is decoded once", () => {
  const spark = { code: 0x44, width: 4, height: 4, texels: new Uint8Array(32).fill(0xff) };
  const unknown = { ...spark, code: 0x00 };
  // Claims 64 by 64 pixels but brings only the 32 bytes of the small texture, so its data would
  // run past the section.
  const cut = { ...spark, width: 64, height: 64 };
  const showing = (joint: number, ...textures: EffectTexture[]) => ({
    joint,
    root: { rate: 1, children: textures.map((texture) => ({ size: [1, 1] as [number, number], texture })) },
  });
  const section = effectSection([showing(3, spark, unknown), showing(1), showing(2, spark, cut)]);
  const fields = new DataView(section.buffer);
  // The word at 0x10 + file × 12 is the offset of an effect file; zeroing that file's first word
  // breaks its magic number, and its joint is dropped.
  const damage = (file: number) => fields.setUint32(fields.getUint32(0x10 + file * 12), 0);
  damage(1);
  const { particles } = parseModel(model({ particles: section }));
  expect(particles!.section).toEqual(section);
  expect(particles!.nodes.map(({ joint }) => joint)).toEqual([3, 2]);
  expect(particles!.textures).toEqual([
    { at: expect.any(Number), width: 4, height: 4, rgba: new Uint8Array(64).fill(255) },
  ]);
  // With file 1 already broken, this leaves no usable node, and the whole result becomes null.
  damage(0);
  damage(2);
  expect(parseModel(model({ particles: section })).particles).toBeNull();
  // The disc's own particle data stands in the same place.
  expect(parseModel(model({ particles: block(64).bytes })).particles).toBeNull();
});

test("effects that claim endless resources cost the model nothing", () => {
  const root = { rate: 1, children: [] };
  const section = effectSection(Array.from({ length: 40 }, (_, joint) => ({ joint, root })));
  const fields = new DataView(section.buffer);
  // Each file claims 65,535 resources. At 32 bytes a look, forty files would count for 83,884,800
  // against an allowance of 4,194,304 plus 16 for each byte of the section.
  for (let file = 0; file < 40; file++) fields.setUint16(fields.getUint32(0x10 + file * 12) + 0x0a, 0xffff);
  expect(parseModel(model({ particles: section })).shapes).not.toEqual([]);
});

test("XD's layout becomes Colosseum's, byte for byte", () => {
  const xd = smallModel("xd");
  // Kept to show that the conversion doesn't write into its input.
  const before = xd.slice();
  expect(Buffer.compare(colosseumPkx(xd), smallModel())).toBe(0);
  expect(Buffer.compare(xd, before)).toBe(0);
  const spec: ModelSpec = {
    scene,
    particles: Uint8Array.from({ length: 45 }, (_, i) => i),
    slots: [
      { timings: [0.5, 1, 0.125, -1], motions: [{ animation: 4 }, { animation: 5, inUse: false }] },
      { motions: [] },
    ],
    sleep: 0,
    wake: 3,
    shiny: { route: [3, 2, 1, 0], red: 0x30, green: 0x20, blue: 0x10 },
  };
  expect(Buffer.compare(colosseumPkx(xdModel(spec)), colosseumModel(spec))).toBe(0);
});

test("XD files without a whole model are refused", () => {
  const message = "A Pokémon's model file is damaged.";
  const empty = block(0xa0).u8(0x2e, 9).u8(0x80, 0x10, 0x20, 0x30, 0x40);
  const pkx = colosseumPkx(empty.bytes);
  expect(pkx).toHaveLength(0x54);
  // The four bytes at 0x80 come out rotated, last one first. The filter is read with red at its
  // final byte, so red is 0x30, green 0x20 and blue 0x10.
  expect(Array.from(pkx.subarray(0x50))).toEqual([0x40, 0x10, 0x20, 0x30]);
  // Its eye animation has a number but isn't set.
  expect(Array.from(pkx.subarray(0x18, 0x1c))).toEqual([255, 255, 255, 255]);
  expect(() => colosseumPkx(empty.bytes.subarray(0, 0x84))).toThrow(message);
  expect(() => colosseumPkx(empty.bytes.subarray(0, 0x83))).toThrow(message);
  expect(() => colosseumPkx(smallModel("xd").subarray(0, -32))).toThrow(message);
  // The 0x8000 bytes added would hold 33 slots of 0xd0, 6,864 bytes in all, so lack of room for
  // them isn't what this case tests.
  expect(() => colosseumPkx(join(block(0x84).u32(0x10, 33).bytes, new Uint8Array(0x8000)))).toThrow(message);
});
