/** What a full handheld save costs to open and judge, how long that holds the main process, and the page's drawing. */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { generationDataFolder, useGenerationData } from "../../src/generations/data-files.ts";
import { mapStored, readFile } from "../../src/pokemon/import/import-file.ts";
import { judge } from "../../src/pokemon/import/judge.ts";
import { takingAll } from "../../src/trades/pokemon.ts";
import { summary } from "../../src/trades/summary.ts";
import { threeDsSave } from "../../world/handheld/later-saves.ts";
import { handheldPlayer } from "../../world/handheld/player.ts";
import { putSave } from "../../world/saves/cards.ts";
import { fullSave } from "../../world/saves/played.ts";
import { median, type Row } from "../measuring.ts";

const RUNS = 15;
const RECEIVER = takingAll("colosseum");

/** Nearly every one needs another personality; some are shiny Unown, whose search may never end well. */
function saveOf(folder: string, perBox: number): string {
  // Slot 1 gives national 38 at level 2; slot 96 gives a shiny 201 of form 12 at level 97. As 37
  // and 807 share no factor, the numbers go through all 807 before one repeats. One in 96 is an
  // Unown in the small save as in the full one, which keeps their ratio fair.
  const pokemon = (n: number) =>
    n % 96 === 0
      ? { national: 201, form: n % 28, level: 1 + (n % 99), shiny: true }
      : { national: 1 + ((n * 37) % 807), level: 1 + (n % 100) };
  // 32 boxes of 3 make 96 Pokémon, and of 30 make 960. The count runs on from box to box.
  const boxes = Array.from({ length: 32 }, (_, box) =>
    Array.from({ length: perBox }, (_, slot) => pokemon(box * perBox + slot)),
  );
  // The size is part of the name, so that the small and the full save can lie in one folder.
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

/**
 * `turn` asks for its own next call with each pass of the event loop, so the gap between two calls
 * is the time that something held it. Calls at 100, 101 and 171 ms give 70.
 */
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
  // Counts the last gap too, up to the end of the work. As `isDone` is set by now, this call asks
  // for no other.
  turn();
  return longest;
}

async function importing(folder: string): Promise<Row[]> {
  const [few, full] = [saveOf(folder, 3), saveOf(folder, 30)];
  // As the first import of a run, which reads the data files too.
  useGenerationData(generationDataFolder());
  // Has to come before the timed runs: they would already have read the data files, and this would
  // no longer be a first import.
  const hold = await longestHold(() => openAndJudge(full));
  const times: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    // Side 0 is the full save and side 1 the small one, as the medians below expect. They take
    // turns within each run.
    for (const [side, file] of [full, few].entries()) times[side]!.push(await openAndJudge(file));
  }
  // Ten times the Pokémon would cost ten times as much if the cost were all theirs; the goal of 12
  // leaves a little room above that.
  return [
    {
      name: "Opening and judging a 3DS save of 960 Pokémon, against one of 96",
      value: median(times[0]) / median(times[1]),
      goal: 12,
    },
    { name: "The event loop's longest hold meanwhile, in ms", value: hold, goal: 50 },
  ];
}

/** Adds the time of every drawing of the page, until it is laid out, to `drawn`. Each begins by looking the page up. */
const TIME_DRAWINGS = `{
  globalThis.drawn = 0;
  const find = document.getElementById.bind(document);
  const root = find("page-pokemon");
  let start = 0;
  document.getElementById = (id) => {
    if (id === root.id && !start) {
      start = performance.now();
      queueMicrotask(() => ((drawn += (root.offsetHeight, performance.now() - start)), (start = 0)));
    }
    return find(id);
  };
}`;

async function inTheWindow(folder: string): Promise<Row[]> {
  const { world, page, pick, close } = await handheldPlayer(folder, {
    settings: { generation4Pokemon: true, generation6Pokemon: true, generation7Pokemon: true },
  });
  const full = fullSave("colosseum", true);
  const boxOf = (number: number) => full.boxes?.[number] ?? [];

  /** The first box becomes another, whose first Pokémon is named for the run. */
  async function drawingAfterPush(boxAt: (run: number) => ReturnType<typeof boxOf>): Promise<number> {
    const times: number[] = [];
    for (let run = 1; run <= RUNS; run++) {
      const nickname = `RUN ${run}`;
      // The box needs a Pokémon in its first slot, since the wait below looks for this nickname.
      // `boxOf(0)` changes nothing but the name from run to run, while `boxOf` itself puts box
      // number `run` in the first place.
      const first = boxAt(run).map((one, slot) => (one && slot === 0 ? { ...one, nickname } : one));
      putSave(world.cards.colosseum, "colosseum", { ...full, boxes: { ...full.boxes, 0: first } });
      // A bring of nobody changes nothing, and ends with the push that every change of a save sends.
      await page.evaluate('drawn = 0, teko.saveImport("import", []).then(() => {})');
      // The name differs from that of the run before, so seeing it means that this push has been
      // drawn. The exact match keeps "RUN 1" from being found in "RUN 10".
      await page.getByText(nickname, { exact: true }).first().waitFor();
      times.push(await page.evaluate<number>('teko.localTrade("view").then(() => drawn)'));
    }
    return median(times);
  }

  async function openSave(file: string): Promise<void> {
    // The two go together because the call in the page waits for the file that `pick` hands over;
    // awaiting it alone first would never end.
    await Promise.all([page.evaluate('teko.saveImport("open", "3ds").then(() => {})'), pick(file)]);
  }

  async function bringing(count: number): Promise<number> {
    // Empties the card's boxes, so that one Pokémon and 546 both start from the same card with all
    // its room.
    putSave(world.cards.colosseum, "colosseum", { ...full, boxes: {} });
    // Counts through boxes of 30, as `saveOf(folder, 30)` fills them: the last of 546 has n = 545,
    // which is box 18, slot 5.
    const places = Array.from({ length: count }, (_, n) => ({
      area: "box",
      box: Math.floor(n / 30),
      slot: n % 30,
    }));
    const start = performance.now();
    await page.evaluate(`teko.saveImport("import", ${JSON.stringify(places)}).then(() => {})`);
    return performance.now() - start;
  }

  try {
    putSave(world.cards.colosseum, "colosseum", full);
    await page.locator("#nav-pokemon").click();
    await page.getByRole("button", { name: "Boxes", exact: true }).click();
    await page.locator(".shelf-grid .sprite-tile:has(img)").first().click();
    await openSave("GBA/Emerald.sav");
    // Goes in before the first drawing is timed, since it creates `drawn`, which
    // `drawingAfterPush` resets and reads.
    await page.evaluate(TIME_DRAWINGS);
    const one = await drawingAfterPush(() => boxOf(0));
    const all = await drawingAfterPush(boxOf);
    await openSave(saveOf(folder, 30));
    const [few, many] = [await bringing(1), await bringing(546)];
    const drawing = "Drawing the page again after a push, with full boxes, in ms (median)";
    return [
      { name: `${drawing}: one Pokémon changed`, value: one, goal: 8 },
      { name: `${drawing}: the whole box changed`, value: all, goal: 8 },
      {
        name: `Bringing 546 onto a Colosseum card (${Math.round(many)} ms), against bringing one`,
        value: many / few,
        goal: 5,
      },
    ];
  } finally {
    await close();
  }
}

export async function pokemon(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-pokemon-"));
  // The parts run one after the other, so that no window is open while the event loop of this
  // process is watched.
  return [...(await importing(folder)), ...(await inTheWindow(folder))];
}
