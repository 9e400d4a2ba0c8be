/** The expansion file against a plain copy of its models, and the PNG reader against pngjs. */
import { closeSync, openSync, readFileSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout } from "node:timers/promises";
import { PNG } from "pngjs";
import { decodePng } from "../../src/formats/textures/png-reader.ts";
import { formFile, numbersIn } from "../../src/generations/lookups.ts";
import { config } from "../../src/main/preferences.ts";
import { drawForPlays, preparePlayPacks } from "../../src/packs/expansion/play-packs.ts";
import { ROWS } from "../../src/rules/form-rows.ts";
import { creatureFiles } from "../../world/creatures/creature-files.ts";
import { writeFiles } from "../../world/files.ts";
import { fullDisc } from "../../world/index.ts";
import { creatureFolder } from "../../world/packs/packs.ts";
import { installedGames } from "../../world/port/installed-game.ts";
import { useWorkers } from "../../world/workers.ts";
import { median, type Row, took } from "../measuring.ts";

/** The world's models are small; the game's limit of 512 MB leaves each of 475 about this much. */
const MODEL_BYTES = 900 * 1024;

/**
 * Both readers get the same bytes nine times each, and the row's value is the ratio of the two
 * medians. At 1 they are equally fast; below 1, decodePng is the faster.
 */
function pngs(): Row {
  const file = creatureFiles(448, { bodySize: 1024 }).body;
  const time = (read: (bytes: Buffer) => unknown) =>
    median(Array.from({ length: 9 }, () => took(() => read(file))));
  return {
    name: "decodePng of 1024 × 1024, against pngjs",
    value: time(decodePng) / time(PNG.sync.read),
    goal: 1,
  };
}

/**
 * Gives each number and each form a folder of its own with the same files in it, and returns the
 * paths of their model.pkx, which `copying` reads. The row's name states the 475 as plain text, so
 * a change to the numbers or to ROWS must be carried over there by hand.
 */
function putModels(models: string): string[] {
  const { "model-shiny.pkx": _, ...files } = creatureFolder(448);
  // The second argument is the total length: a shorter model is filled up with zeros to 921,600
  // bytes, and a longer one would be cut off there.
  files["model.pkx"] = Buffer.concat([Buffer.from(files["model.pkx"]!)], MODEL_BYTES);
  const forms = ROWS.map(
    ({ national, file }) => `${national}/forms/${formFile(file)?.species[file]?.folder}`,
  );
  return [...numbersIn([387, 807]).map(String), ...forms].map((folder) => {
    writeFiles(join(models, folder), files);
    return join(models, folder, "model.pkx");
  });
}

/**
 * The old copy is removed before the clock starts, so that each run writes a new file. The models
 * pass through memory one at a time.
 */
function copying(models: readonly string[], target: string): number {
  rmSync(target, { force: true });
  return took(() => {
    const handle = openSync(target, "w");
    for (const model of models) writeSync(handle, readFileSync(model));
    closeSync(handle);
  });
}

export async function packs(): Promise<Row[]> {
  const rom = await fullDisc("colosseum");
  const place = installedGames();
  // Started before the runs and ended in the `finally`, so that the workers also stop when a run
  // throws.
  const endWorkers = await useWorkers(
    join(import.meta.dirname, "../../src/packs/expansion/sprites.worker.ts"),
  );
  try {
    Object.assign(process.env, place.env);
    const generations = { generation4Pokemon: true, generation6Pokemon: true, generation7Pokemon: true };
    place.open("colosseum", { rom, settings: { ...generations, battleRules: 7, gen4Models: "3ds" } });
    const models = putModels(join(place.data, "usum-models", "models"));
    // As it ends the making of models.
    const folder = join(place.data, "game-cache");
    // Awaited before the loop, so this work counts in no run.
    await drawForPlays(folder);
    const runs: { ratio: number; hold: number }[] = [];
    // Each run makes its own copy first and is divided by that copy's time, so that a slow moment
    // of the disk weighs on both sides.
    for (let run = 0; run < 6; run++) {
      const copied = copying(models, join(place.home, "copy.bin"));
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      // Gives the monitor's timer a turn before the work begins; the clock starts after it, so
      // these 5 ms are not counted.
      await setTimeout(5);
      const start = performance.now();
      const { file } = await preparePlayPacks({
        disc: rom,
        folder,
        settings: config.settings,
      });
      // The monitor counts in nanoseconds: a longest delay of 50,000,000 becomes 50 ms.
      runs.push({ ratio: (performance.now() - start) / copied, hold: delay.max / 1e6 });
      delay.disable();
      // Without this the next run would find the finished file of this one.
      rmSync(file!);
    }
    // The first run has rows of its own. The five later ones give the median ratio and, for the
    // hold, their worst value.
    const [first, ...later] = runs;
    return [
      {
        name: "The expansion file with 475 models, against copying them",
        value: median(later.map(({ ratio }) => ratio)),
        goal: 2,
      },
      {
        name: "  the event loop's longest hold, in ms",
        value: Math.max(...later.map(({ hold }) => hold)),
        goal: 50,
      },
      {
        name: "  the first time since the models were made",
        value: first!.ratio,
        goal: 2,
      },
      { name: "  the event loop's longest hold then, in ms", value: first!.hold, goal: 50 },
      pngs(),
    ];
  } finally {
    endWorkers();
  }
}
