/** What the heroes cost a play, and a dragged colour picker. */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { NodeIO } from "@gltf-transform/core";
import { parseModel } from "../../src/formats/models/hsd-model.ts";
import { hero } from "../../src/heroes/catalogue/catalogue.ts";
import { hex } from "../../src/heroes/colours/lab.ts";
import { prepare } from "../../src/heroes/colours/prepare.ts";
import { paintsFor, recolor } from "../../src/heroes/colours/recolor.ts";
import { importer } from "../../src/heroes/import/importer.ts";
import { saveLooks } from "../../src/heroes/looks/looks-file.ts";
import { heroModels } from "../../src/heroes/play/hero-models.ts";
import { storyColors } from "../../src/heroes/play/story-colors.ts";
import { useFolders } from "../../src/main/folders.ts";
import { GAMES, type GameId } from "../../src/settings/games.ts";
import { heroBattle } from "../../world/heroes/hero-files.ts";
import { characterGlb } from "../../world/heroes/own/character.ts";
import { MOTIONS } from "../../world/heroes/people/motions.ts";
import { fullDisc } from "../../world/index.ts";
import { useWorkers } from "../../world/workers.ts";
import { median, type Row, took } from "../measuring.ts";

async function filesAlreadyMade(game: GameId): Promise<Row> {
  const disc = await fullDisc(game);
  // Each play starts with empty variables and an empty list, so the check below sees what this
  // very play filled in, not what an earlier one left behind.
  const play = async () => {
    const start = performance.now();
    const variables = {};
    const texturesFirst: string[] = [];
    await heroModels({ game: GAMES[game], disc, variables });
    await storyColors({ game: GAMES[game], disc, root: "", settings: { textures: false }, texturesFirst });
    // A play that did nothing would be very quick and would pass for a good result, so it has to
    // prove its work: two variables and at least one entry in the list.
    if (Object.keys(variables).length !== 2 || !texturesFirst.length)
      throw new Error("The heroes' files were not made.");
    return performance.now() - start;
  };
  const first: number[] = [];
  const again: number[] = [];
  // Every round has a new folder, so its first play must make the files and the next two can find
  // them. Three rounds give three times for making and six for finding.
  for (let round = 0; round < 3; round++) {
    const data = mkdtempSync(join(tmpdir(), "bench-heroes-"));
    // The folder is set before the look is saved and before the plays, so that all of them work on
    // this round's data.
    useFolders({ data });
    saveLooks({ colors: { wes: { coat: "#8c1c24" } } });
    first.push(await play());
    again.push(await play(), await play());
  }
  const [made, found] = [median(first), median(again)];
  // If making takes 400 ms and finding 20 ms, the value is 0.05, just the goal.
  return {
    name: `${game}: the heroes' files already made (${found.toFixed(1)} ms), against making them (${made.toFixed(0)} ms)`,
    value: found / made,
    goal: 0.05,
  };
}

/** Every region painted, on Wes's body texture drawn at an HD image's size. */
function repainting(): Row {
  const side = 1024;
  const wes = hero("wes")!;
  const small = parseModel(heroBattle("wes", "colosseum")).textures[1]!;
  // Enlarges by taking the nearest texel. `at` counts bytes: byte 4103 belongs to texel 1025,
  // which is column 1 of row 1, and its last two bits choose channel 3. With a source 128 wide,
  // columns 0 to 7 would all take source column 0.
  const rgba = new Uint8Array(side * side * 4).map((_, at) => {
    const scaled = (place: number, size: number) => Math.floor((place * size) / side);
    const [x, y] = [scaled((at >> 2) % side, small.width), scaled(Math.floor(at / 4 / side), small.height)];
    return small.rgba[(y * small.width + x) * 4 + (at & 3)]!;
  });
  // Prepared once, outside the clock, because the loop times what a change of colour costs
  // afterwards.
  const { refs, textures } = prepare(wes, [{ width: side, height: side, rgba }]);
  const out = new Uint8Array(rgba.length);
  const painted: number[] = [];
  const copied: number[] = [];
  for (let step = 0; step < 60; step++) {
    // Red moves by 4 a step, from 0 to 236, so no two steps ask for the same colours and no result
    // can serve twice. Green tells the regions apart.
    const colors = Object.fromEntries(wes.regions.map(({ id }, at) => [id, hex([step * 4, at * 30, 90])]));
    painted.push(took(() => recolor(rgba, textures[0]!, paintsFor(wes, refs, colors), out)));
    // The copy goes into the buffer that was just painted, so both ways write the same memory and
    // the same number of bytes.
    copied.push(took(() => out.set(rgba)));
  }
  return {
    name: `Repainting 1024 × 1024 texels (${median(painted).toFixed(1)} ms), against copying them`,
    value: median(painted) / median(copied),
    goal: 25,
  };
}

const TRIANGLES = 150_000;

/**
 * The runs follow one another, and the median of three leaves out a single slow one, such as a
 * first run that has to start something.
 */
async function timed(run: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 3; round++) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  return median(times);
}

async function importing(): Promise<Row[]> {
  const data = mkdtempSync(join(tmpdir(), "bench-import-"));
  const animations = Object.entries(MOTIONS)
    .slice(0, 10)
    .map(([name, motion]) => ({ name, motion }));
  // The count of triangles is in the file's name, so the large and the small character don't
  // overwrite each other.
  async function character(triangles: number): Promise<string> {
    const file = join(data, `${triangles}.glb`);
    writeFileSync(file, await characterGlb({ triangles, joints: 60, animations }));
    return file;
  }
  // The small one has 15,000 triangles, with the same joints and the same ten animations.
  const [large, small] = [await character(TRIANGLES), await character(TRIANGLES / 10)];
  const read = await timed(() => new NodeIO().read(large));
  const tenth = await timed(() => importer.ask("importCharacter", small, data));
  // Looks at the event loop about every millisecond, and is switched on for the large import
  // alone, so the holds of making and reading the files don't count. Its figures are nanoseconds,
  // hence the division by 1e6 below.
  const holds = monitorEventLoopDelay({ resolution: 1 });
  holds.enable();
  const whole = await timed(() => importer.ask("importCharacter", large, data));
  holds.disable();
  const againstReading = `${whole.toFixed(0)} ms, ${(whole / read).toFixed(0)} times glTF Transform's reading`;
  // Ten times the triangles would cost ten times as long if the time grew evenly, so a goal of 12
  // leaves a fifth for what grows faster.
  return [
    {
      name: `Importing 150,000 triangles (${againstReading}), against a tenth of them`,
      value: whole / tenth,
      goal: 12,
    },
    { name: "The event loop's longest hold meanwhile, in ms", value: holds.max / 1e6, goal: 50 },
  ];
}

export async function heroes(): Promise<Row[]> {
  const end = await useWorkers(
    ...["play/hero-files", "play/hero-story", "import/model-import"].map((name) =>
      join(import.meta.dirname, `../../src/heroes/${name}.worker.ts`),
    ),
  );
  // The entries are worked out in the order they stand, each awaited before the next, so no
  // measurement disturbs another. The workers are ended after the last.
  const rows = [
    repainting(),
    await filesAlreadyMade("colosseum"),
    await filesAlreadyMade("xd"),
    ...(await importing()),
  ];
  end();
  return rows;
}
