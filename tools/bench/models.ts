/** How fast the games' battle models are read and animated, on one of the size of their largest. */
import { setTimeout } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { parseClip, parseModel } from "../../src/formats/models/hsd-model.ts";
import { largeModel } from "../../world/models/bodies.ts";
import { median, type Row, took } from "../measuring.ts";

const CLIPS = 30;
/** What the page has for one frame, in milliseconds. */
const PAGE_FRAME = 1000 / 60;

function bakeAll(pkx: Uint8Array, clips: number) {
  return Array.from({ length: clips }, (_, clip) => parseClip(pkx, clip));
}

/** The memory that what `make` answers takes, in bytes, and the answer. */
async function held<Made>(make: () => Made): Promise<{ bytes: number; made: Made }> {
  setFlagsFromString("--expose-gc");
  const collect: () => void = runInNewContext("gc");
  const used = async () => {
    // Arrays are given back a little after they are collected; counted too early, old ones hide new ones.
    for (let i = 0; i < 5; i++) {
      collect();
      await setTimeout(20);
    }
    const { heapUsed, arrayBuffers } = process.memoryUsage();
    return heapUsed + arrayBuffers;
  };
  const before = await used();
  const made = make();
  return { bytes: (await used()) - before, made };
}

export async function models(): Promise<Row[]> {
  const pkx = largeModel({ clips: CLIPS });
  const few = largeModel({ clips: CLIPS / 3 });
  for (let i = 0; i < 5; i++) {
    parseModel(pkx);
    bakeAll(pkx, CLIPS);
  }
  const parses = Array.from({ length: 15 }, () => {
    const fresh = pkx.slice();
    return [took(() => parseModel(fresh)), took(() => parseModel(fresh))] as const;
  });
  const first = median(parses.map(([time]) => time));
  const second = median(parses.map(([, time]) => time));
  const clip = median(Array.from({ length: 9 }, () => took(() => bakeAll(pkx, CLIPS)))) / CLIPS;
  const clipOfFew =
    median(Array.from({ length: 9 }, () => took(() => bakeAll(few, CLIPS / 3)))) / (CLIPS / 3);

  const { bytes, made } = await held(() => ({ model: parseModel(pkx), clips: bakeAll(pkx, CLIPS) }));
  const arrays =
    made.clips.reduce((sum, { values }) => sum + values.byteLength, 0) +
    made.model.textures.reduce((sum, { rgba }) => sum + rgba.byteLength, 0) +
    made.model.shapes.reduce((sum, { position }) => sum + position.byteLength * 3, 0);
  const megabytes = (bytes / 1e6).toFixed(1);
  return [
    {
      name: `Reading a large model (${first.toFixed(1)} ms), in frames of the page`,
      value: first / PAGE_FRAME,
      goal: 3,
    },
    { name: "Reading the same model again, against the first time", value: second / first, goal: 1.2 },
    {
      name: `Baking one of its clips (${clip.toFixed(2)} ms), in frames of the page`,
      value: clip / PAGE_FRAME,
      goal: 0.5,
    },
    { name: `A clip among ${CLIPS}, against one among ${CLIPS / 3}`, value: clip / clipOfFew, goal: 1.5 },
    {
      name: `Memory of the model and its clips (${megabytes} MB), against their arrays`,
      value: bytes / arrays,
      goal: 1.5,
    },
  ];
}
