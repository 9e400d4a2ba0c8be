/** How the Story editor keeps up, with every trainer edited. */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { withDisc } from "../../src/formats/disc/disc.ts";
import { entries } from "../../src/formats/disc/fsys.ts";
import { writeWhole } from "../../src/main/files/atomic-file.ts";
import { useFolders } from "../../src/main/folders.ts";
import { readStoryData } from "../../src/story/disc/read-story.ts";
import { saveVersions } from "../../src/story/versions/editor-state.ts";
import { fullDisc, livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { everythingEdited, worldStory } from "../../world/story/test-story.ts";
import { median, type Row, took } from "../measuring.ts";

/**
 * Both games are read from these three archives; `reading` adds `deck_archive.fsys` for xd.
 */
const ARCHIVES = ["common.fsys", "poke_body.fsys", "pocket_menu.fsys"];

/** In turns, so that a busy machine weighs on both alike. */
const against = (ours: () => void, plain: () => void): number =>
  median(Array.from({ length: 9 }, () => took(ours) / took(plain)));

/**
 * The yardstick is the least such a reading could do: open the same disc and take the data of each
 * entry in the named archives, without keeping any. The value is the median of nine ratios, so 3
 * means that making the story took twice as long again as the unpacking.
 */
async function reading(game: "colosseum" | "xd"): Promise<Row> {
  const rom = await fullDisc(game);
  const archives = game === "xd" ? [...ARCHIVES, "deck_archive.fsys"] : ARCHIVES;
  const unpack = () =>
    withDisc(rom, (disc) => archives.map((name) => entries(disc.file(name)).map((entry) => entry.data())));
  const value = against(() => readStoryData(rom), unpack);
  return {
    name: `Reading the whole story (${game}), against reading and unpacking its archives`,
    value,
    goal: 3,
  };
}

/** Runs in the page: how long each event takes, up to the new layout. */
function keyTimes([selector, type, texts]: readonly [string, string, readonly string[]]): number[] {
  const times: number[] = [];
  for (const text of texts) {
    // Looked up again for each text, since handling the event before may have put another element
    // in its place.
    const field = document.querySelector<HTMLInputElement>(selector)!;
    const start = performance.now();
    field.value = text;
    // `bubbles` lets listeners further up the page hear the event, as they would a real one.
    field.dispatchEvent(new Event(type, { bubbles: true }));
    // Asking for a box makes the browser bring styles and layout up to date at once. Without it
    // that work would wait until after the clock is read and go uncounted.
    document.body.getBoundingClientRect();
    times.push(performance.now() - start);
  }
  return times;
}

export async function story(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "story-bench-"));
  const world = await livedInWorld(folder);
  // `saveVersions` is handed no folder, so the data folder is set before anything is saved. It is
  // that of the world in which the launcher opens below.
  useFolders({ data: world.data });
  const data = (await worldStory("colosseum"))();
  const versions = Array.from({ length: 50 }, (_, i) => ({
    id: `v${i}`,
    ...everythingEdited(data, { level: 99 }),
  }));
  const read = [await reading("colosseum"), await reading("xd")];
  const saving = against(
    () => saveVersions({ game: "colosseum", versions }, data),
    () => writeWhole(join(folder, "plain.json"), JSON.stringify(versions)),
  );
  // The timing is over: a single edited version is saved before the launcher opens.
  saveVersions({ game: "colosseum", versions: versions.slice(0, 1) }, data);

  const { page, close } = await openLauncher(world);
  await page.locator("#nav-story").click();
  await page
    .getByRole("button", { name: /Mt\. Battle/ })
    .first()
    .click();
  await page.getByRole("button", { name: /100 trainers/ }).click();
  await page.locator("button.se-tile").first().click();
  const levels = Array.from({ length: 40 }, (_, i) => String(i + 1));
  // Playwright sends `keyTimes` to the page as source text, so it may use only its argument and
  // what the page itself has, nothing from this module.
  const member = await page.evaluate(keyTimes, [
    '.se-member [aria-label="Level"]',
    "change",
    levels,
  ] as const);
  // Each word is typed letter by letter: "marine" gives "m", "ma", "mar" and so on to the whole
  // word. The four words make 35 searches.
  const typed = ["cipher peon", "pikachu", "marine", "pyrite cave"].flatMap((word) =>
    [...word].map((_, i) => word.slice(0, i + 1)),
  );
  const search = await page.evaluate(keyTimes, ["#story-search", "input", typed] as const);
  await close();
  await world.close();
  return [
    ...read,
    { name: "A key typed into the search, in ms", value: median(search), goal: 8 },
    { name: "A member's field changed in a room of 100 trainers, in ms", value: median(member), goal: 8 },
    { name: "Saving 50 such versions, against JSON.stringify and writing the file", value: saving, goal: 5 },
  ];
}
