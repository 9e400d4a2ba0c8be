/** What a full handheld save costs to open and judge, how long that holds the main process, and the page's drawing. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openLauncher } from "../../shell/drive.ts";
import { generationDataFolder, useGenerationData } from "../../src/generations/data-files.ts";
import { mapStored, readFile } from "../../src/pokemon/import/import-file.ts";
import { type ImportReceiver, judge } from "../../src/pokemon/import/judge.ts";
import { summary } from "../../src/trades/summary.ts";
import { threeDsSave } from "../../world/handheld/later-saves.ts";
import { livedInWorld } from "../../world/index.ts";
import { putSave } from "../../world/saves/cards.ts";
import { fullSave } from "../../world/saves/played.ts";
import { median, type Row } from "../measuring.ts";

const RUNS = 15;
const RECEIVER: ImportReceiver = {
  game: "colosseum",
  hiddenAbilities: true,
  laterPokemon: true,
  laterMoves: true,
  laterItems: true,
  gen6Pokemon: true,
  gen6Moves: true,
  gen6Items: true,
  gen7Pokemon: true,
  gen7Moves: true,
  gen7Items: true,
};

/** Nearly every one needs another personality; some are shiny Unown, whose search may never end well. */
function saveOf(folder: string, perBox: number): string {
  const pokemon = (n: number) =>
    n % 96 === 0
      ? { national: 201, form: n % 28, level: 1 + (n % 99), shiny: true }
      : { national: 1 + ((n * 37) % 807), level: 1 + (n % 100) };
  const boxes = Array.from({ length: 32 }, (_, box) =>
    Array.from({ length: perBox }, (_, slot) => pokemon(box * perBox + slot)),
  );
  const file = join(folder, `main-${perBox}`);
  writeFileSync(file, threeDsSave("usum", { party: [], boxes: { ...boxes } }));
  return file;
}

async function openAndJudge(file: string): Promise<number> {
  const start = performance.now();
  await mapStored(await readFile(file), (entry) => {
    const { bytes } = judge(entry, RECEIVER);
    return bytes && summary(RECEIVER.game, bytes);
  });
  return performance.now() - start;
}

async function longestHold(work: () => Promise<unknown>): Promise<number> {
  let [longest, last, isDone] = [0, performance.now(), false];
  function turn(): void {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (!isDone) setImmediate(turn);
  }
  turn();
  await work();
  isDone = true;
  turn();
  return longest;
}

async function importing(folder: string): Promise<Row[]> {
  const [few, full] = [saveOf(folder, 3), saveOf(folder, 30)];
  // As the first import of a run, which reads the data files too.
  useGenerationData(generationDataFolder());
  const hold = await longestHold(() => openAndJudge(full));
  const times: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    for (const [side, file] of [full, few].entries()) times[side]!.push(await openAndJudge(file));
  }
  return [
    {
      name: "Opening and judging a 3DS save of 960 Pokémon, against one of 96",
      value: median(times[0]) / median(times[1]),
      goal: 12,
    },
    { name: "The event loop's longest hold meanwhile, in ms", value: hold, goal: 50 },
  ];
}

/** From the start of the drawing of a save read anew until it is laid out; the box shown has new Pokémon each time. */
async function drawing(folder: string): Promise<Row> {
  const world = await livedInWorld(folder);
  const content = fullSave("colosseum", true);
  putSave(world.cards.colosseum, "colosseum", content);
  const { page, close } = await openLauncher(world);
  try {
    await page.locator("#nav-pokemon").click();
    await page.getByRole("button", { name: "Boxes", exact: true }).click();
    await page.locator(".shelf-grid .sprite-tile").first().click();
    // Every drawing begins by looking the page up.
    await page.evaluate(`{
      globalThis.drawTimes = [];
      const root = document.getElementById("page-pokemon");
      let start = 0;
      const find = document.getElementById.bind(document);
      document.getElementById = (id) => (id === root.id && (start = performance.now()), find(id));
      new MutationObserver(() => drawTimes.push((root.offsetHeight, performance.now() - start)))
        .observe(root, { subtree: true, characterData: true });
    }`);
    for (let run = 1; run <= RUNS; run++) {
      putSave(world.cards.colosseum, "colosseum", {
        ...content,
        boxes: { ...content.boxes, 0: content.boxes?.[run] ?? [] },
      });
      await page.getByRole("button", { name: "Refresh" }).click();
      while ((await page.evaluate<number>("drawTimes.length")) < run) await page.waitForTimeout(20);
    }
    const value = median(await page.evaluate<number[]>("drawTimes"));
    return { name: "Drawing the page again with full boxes, in ms (median)", value, goal: 8 };
  } finally {
    await close();
    await world.close();
  }
}

export async function pokemon(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-pokemon-"));
  try {
    return [...(await importing(folder)), await drawing(folder)];
  } finally {
    rmSync(folder, { recursive: true });
  }
}
