/** Where there is no display: the launcher is taken along a player's way unseen, and leaves pictures of its pages. */
import { mkdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { makeWorld, putFullDiscs, type World } from "../world/index.ts";
import { atRest, type Launcher, openLauncher } from "../world/launcher.ts";
import { SHOTS } from "./taking.ts";

const PICTURES = join(SHOTS, "start");
const SIZE = { width: 1440, height: 900 };
const PATIENCE_MS = 120_000;
/**
 * The words of a page must be the same at two looks this far apart before it counts as full.
 */
const STILL_MS = 1000;
/**
 * Matches only what is visible, so a spinner in a hidden part of the page holds nothing up.
 */
const WAITING =
  ':is([aria-busy="true"], .spinner, .waiting-disc.turning, [data-portrait]:not(.ready)):visible';

/**
 * Hidden elements with the same words are filtered out before the first is taken, or the wait
 * could hang on one that is never shown.
 */
const read = (page: Page, words: string | RegExp) =>
  page.getByText(words, { exact: true }).filter({ visible: true }).first().waitFor();
/**
 * Looks only in the page's main part and in dialogs, so a navigation button of the same name can't
 * be meant.
 */
const press = (page: Page, name: string) =>
  page.locator("main, dialog").getByRole("button", { name, exact: true }).click();
const pageButtons = (page: Page) => page.getByRole("navigation", { name: "Pages" }).getByRole("button");

/**
 * The line is printed only after `work` has succeeded; a failure passes through to the caller
 * without a tick.
 */
async function step(done: string, work: () => Promise<unknown>): Promise<void> {
  const begun = Date.now();
  await work();
  console.log(`  ✓ ${done} (${((Date.now() - begun) / 1000).toFixed(1)} s)`);
}

/**
 * Closes the launcher even when the visit fails. The long default timeout covers the waits in
 * `visit` that name none of their own, such as the one for the game to be built.
 */
async function inLauncher(world: World, visit: (launcher: Launcher) => Promise<void>): Promise<void> {
  const launcher = await openLauncher({ ...world, size: SIZE });
  try {
    launcher.page.setDefaultTimeout(PATIENCE_MS);
    await launcher.page.emulateMedia({ reducedMotion: "reduce" });
    await visit(launcher);
  } finally {
    await launcher.close();
  }
}

/**
 * The four steps build on each other: the game needs the chosen disc, the save needs the running
 * game, and the backup named "After playing" is looked for once the game has ended.
 */
async function firstPlay({ page, dialog }: Launcher, world: World, save: string): Promise<void> {
  await step("Downloaded the setup files and chose the disc", async () => {
    await press(page, "Download setup files");
    await press(page, "Choose disc image");
    await (await dialog()).press("Open", world.discs.colosseum);
  });
  await step("Built the game, and started it", async () => {
    await press(page, "Begin setup");
    await press(page, "Skip");
    await press(page, "Play");
    await read(page, "Game running");
  });
  await step("Saved in the game, and left it", async () => {
    world.tell(`save ${save}`, "exit 0");
    await read(page, "Ready to play");
  });
  await step("Backed up the save", async () => {
    await pageButtons(page).filter({ hasText: "Saves" }).click();
    const backups = page.getByLabel("Restore a backup").locator("option");
    // Options of a closed select don't count as visible, so the wait is for them to be in the page
    // at all.
    await backups.filter({ hasText: "After playing" }).waitFor({ state: "attached" });
    const before = await backups.count();
    await press(page, "Back up saves");
    // `nth` counts from 0, so with 3 backups before, `nth(3)` is the fourth, which exists only
    // once the new one has been added.
    await backups.nth(before).waitFor({ state: "attached" });
  });
}

/** A page is full once nothing on it is busy and its words have stayed for a moment. Counters and clocks run on. */
async function filled(page: Page): Promise<void> {
  const shown = page.locator("main");
  const until = Date.now() + PATIENCE_MS;
  // The first look has only an empty text to compare with, so a page with words needs at least two
  // looks, about two seconds.
  for (let before = ""; Date.now() < until; ) {
    await page.waitForTimeout(STILL_MS);
    // Each run of digits becomes a single 0: "12:59" and "13:00" both read "0:0", so a running
    // clock doesn't pass for a change.
    const now = (await shown.innerText()).replace(/\d+/g, "0");
    if (now === before && !(await shown.locator(WAITING).count())) {
      await atRest(page);
      return;
    }
    before = now;
  }
  throw new Error(`The page was still loading after ${PATIENCE_MS / 1000} seconds.`);
}

async function picture(page: Page, button: Locator, what: string): Promise<void> {
  // Turns the button's id into a file name: "nav-pokemon" gives "pokemon" and "online-tab-battles"
  // gives "online-battles".
  const name = (await button.getAttribute("id"))?.replace(/^nav-|-tab|-cog$/g, "");
  // Only the first line is the title; a badge or count on a line below it is left out.
  const [title] = (await button.innerText()).trim().split("\n");
  await step(`Pictured ${what} ${title}`, async () => {
    await button.click();
    await filled(page);
    // On this page one Pokémon is opened too, so that the picture shows its details beside the
    // storage.
    if (name === "pokemon") {
      await page
        .locator("main")
        .getByRole("button", { name: /Lv\. ?\d+/ })
        .first()
        .click();
      await filled(page);
    }
    await page.screenshot({ path: join(PICTURES, `${name}.png`) });
  });
}

async function pictureEveryPage({ page }: Launcher): Promise<void> {
  const otherTabs = page.locator('[id^="online-tab-"]:not([aria-selected="true"]):visible');
  for (const button of await pageButtons(page).all()) {
    await picture(page, button, "the page");
    // The ids are collected before the first click, because clicking a tab changes which ones are
    // unselected. The tab already open is in the page's own picture, and a page without such tabs
    // gives an empty list.
    for (const id of await otherTabs.evaluateAll((tabs) => tabs.map((tab) => tab.id)))
      await picture(page, page.locator(`#${id}`), "its tab");
  }
}

export async function tour(livedIn: World): Promise<void> {
  console.log("There is no display here, so it goes a player's way by itself. First as a newcomer:");
  const fresh = await makeWorld(join(tmpdir(), "fresh"));
  try {
    await putFullDiscs(fresh);
    // The newcomer's game is given the save of the lived-in world, so there is something real to
    // back up.
    const save = join(livedIn.cards.colosseum, "pokemon_colosseum.dat");
    await inLauncher(fresh, (launcher) => firstPlay(launcher, fresh, save));
  } finally {
    await fresh.close();
  }
  console.log("Then as someone who has played for long:");
  // Clears the folder first, so no picture of a page that has since gone stays among the new ones.
  rmSync(PICTURES, { recursive: true, force: true });
  mkdirSync(PICTURES, { recursive: true });
  // `livedIn` is only borrowed: unlike `fresh`, it is left for the caller to close.
  await inLauncher(livedIn, pictureEveryPage);
  console.log(`The pictures are in ${PICTURES}.`);
}
