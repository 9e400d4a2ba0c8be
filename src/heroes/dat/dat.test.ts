/*
 * Checks the path a clip takes into a scene file, from encoded keys to a compacted file, and the
 * conversion of motion slots between the two battle model layouts. One small scene and its
 * four-joint keying serve several tests, which edit copies and read the results back through the
 * model and clip readers. Most expected values come from the inputs or from a slower calculation,
 * and only the track bytes are spelled out.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { smallBody } from "../../../world/models/bodies.ts";
import { colosseumModel, xdModel } from "../../../world/models/model.ts";
import { sceneFile } from "../../../world/models/scene.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { clipSlots, keyedChannels, wholeClips } from "./clip-slots.ts";
import { type Keyed, type TimedClip, tolerancesFor } from "./clip-writer.ts";
import { compactDat, objectsOf } from "./compact.ts";
import { Added, readDat, writeDat } from "./editable-dat.ts";
import { fieldDat } from "./field-dat.ts";
import { encodeTrack, keyFrames } from "./key-data.ts";
import { asPkx, colosseumLayout, colosseumSlot, slotAsColosseum, xdLayout, xdOf, xdSlot } from "./pkx.ts";

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex");
const zigzag = (count: number) => Array.from({ length: count }, (_, i) => i % 2);

// The first byte holds the opcode and the number of keys after the first: 8 keys give 7, so 0x72,
// but 9 give 8, which spills into a second byte, 82 01. A gap of 200 frames takes two bytes, c8
// 01.
test.each([
  [[0, 1, 2, 3], "1200000000030000404000"],
  [[5], "120000a040010000a04000"],
  [zigzag(8), "7200000000010000803f01"],
  [zigzag(9), "82010000"],
  [Array(201).fill(0), "1200000000c8010000000000"],
])("the keys of track %# begin as the game reads them", (values, bytes) => {
  expect(hex(encodeTrack(values, 0)).slice(0, bytes.length)).toBe(bytes);
});

test("each line goes as far as it can before it first misses a frame", () => {
  // Integer values miss a line by fractions with denominators below 60, so no miss lies between 1
  // and 1.0001 and rounding can't tip a comparison.
  const tolerance = 1.0001;
  fc.assert(
    fc.property(
      fc.array(fc.integer({ min: -4, max: 4 }), { minLength: 2, maxLength: 60, size: "max" }),
      (values) => {
        const fits = (a: number, b: number) =>
          values
            .slice(a, b)
            .every(
              (value, i) =>
                Math.abs(values[a]! + ((values[b]! - values[a]!) * i) / (b - a) - value) <= tolerance,
            );
        const keys = [0];
        // A line to the very next frame passes none, hence the start at 2. When the line to b
        // fails, b - 1 was the last end that fitted.
        for (let b = 2; b < values.length; b++) if (!fits(keys.at(-1)!, b)) keys.push(b - 1);
        expect(keyFrames(values, tolerance)).toEqual([...keys, values.length - 1]);
      },
    ),
    { seed: 1 },
  );
});

const scene = sceneFile(smallBody());
const model = parseModel(asPkx(scene));
/**
 * Joint 2's channels 3 and 7 are its X rotation and Y translation, at 2 * 9 + 3 = 21 and 2 * 9 + 7
 * = 25 in a frame's values.
 */
const keying = {
  keyed: [[], [], [3, 7], []].map((keys) => new Set(keys)) satisfies Keyed,
  tolerances: tolerancesFor(1),
};

function swing(): TimedClip {
  const rest = restValues(model);
  const values = Array.from({ length: 11 }, (_, frame) => [
    ...rest.with(21, Math.sin(frame)).with(25, frame),
  ]);
  return { frames: 11, values: Float32Array.from(values.flat()), end: 9.5, flags: 0x20000000 };
}

test("new clips replace the old, which leave the file; the model is drawn as before", () => {
  const made = fieldDat(scene, [null, swing(), null], keying);
  // Empty slots still point to a bare node, since a 0 would end the list of clips early.
  expect(clipSlots(made)).toMatchObject([null, { end: 9.5, flags: 0x20000000 }, null]);
  const baked = wholeClips(made)(1)!;
  expect([...baked.values]).toEqual([...swing().values].map((value) => expect.closeTo(value, 3)));
  expect(keyedChannels(readDat(made), 4)).toEqual(keying.keyed);
  expect(parseClip(asPkx(made), 1).alphas).toEqual([]);

  const after = parseModel(asPkx(made));
  expect(after).toMatchObject({ joints: model.joints, shapes: model.shapes, materials: model.materials });
  expect(after.textures.map(({ rgba, disc }) => [rgba, disc.pixels % 32])).toEqual(
    model.textures.map(({ rgba }) => [rgba, 0]),
  );
  const clipless = sceneFile({ ...smallBody(), clips: [] });
  // Any remnant of the old clips would make the first file longer.
  expect(made).toHaveLength(fieldDat(clipless, [null, swing(), null], keying).length);
});

test("a clip of another skeleton is refused", () => {
  expect(() => fieldDat(scene, [swing()], { ...keying, keyed: [] })).toThrow(
    "A field motion doesn't fit the hero's skeleton.",
  );
});

test("compacting keeps what isn't removable and all that it points to, and moves nothing to offset 0", () => {
  const dat = readDat(scene);
  const added = new Added(dat.data.length);
  const [held, loose] = [added.put(new Uint8Array(64).fill(0xaa)), added.put(new Uint8Array(64).fill(0xbb))];
  const holder = added.alloc(4);
  added.pointer(holder, 0, held);
  // Nothing points to the holder or the loose block, so their starts must be passed as cuts. The
  // holder isn't removable and thus keeps the held block, which is.
  const compacted = compactDat(writeDat(dat, added), [loose, holder.at], [0, held, loose]);
  expect([0xaa, 0xbb].map((fill) => Buffer.from(compacted).includes(Buffer.alloc(64, fill)))).toEqual([
    true,
    false,
  ]);
  expect(parseModel(asPkx(compacted)).joints).toEqual(model.joints);
  expect(objectsOf(readDat(compacted)).starts[1]).toBe(32);
});

test("slots come through XD's layout as they were", () => {
  const spec = {
    scene,
    slots: [{ motions: [{ animation: 2 }, { animation: 1, inUse: false }], timings: [0.35, 1.5, 0, 2] }],
    particles: Uint8Array.of(1, 2, 3),
  };
  const pkx = colosseumModel(spec);
  const xd = xdOf(pkx);
  expect(xdLayout(xd)).toEqual(xdLayout(xdModel(spec)));
  expect(xdSlot(xd, 0).subarray(0, 0x9c)).toEqual(xdSlot(xdModel(spec), 0).subarray(0, 0x9c));
  // Timings return through rounding, 0.35 s being 21 sixtieths, and the in-use marks flip twice.
  expect(slotAsColosseum(xdSlot(xd, 0))).toEqual(colosseumSlot(pkx, 0));
  expect(() => colosseumLayout(asPkx(scene))).toThrow("A battle model file is damaged.");
});

test("a damaged file is refused in a sentence", async () => {
  // Damaged joint links can change the number of joints found, so the skeleton sentence is an
  // accepted answer too.
  const read = (bytes: Uint8Array) => [
    clipSlots(bytes),
    keyedChannels(readDat(bytes), 4),
    fieldDat(bytes, [swing()], keying),
  ];
  await standsDamage(
    { bytes: scene, read },
    /^(A model file (ended early|is damaged|has no scene)|A field motion doesn't fit the hero's skeleton|This file of the game disc is damaged)\.$/,
  );
});
