/*
 * Takes pictures of the launcher's main pages in two worlds, a new one and one that is lived in.
 * The second walk keeps one window throughout, and its order matters: `takeSettings` opens the
 * settings, and `takeOpened` and `takeGuide` go on from there without opening them again. Long
 * columns are pictured twice, as the window shows them and at full height.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { livedInWorld, makeWorld } from "../../world/index.ts";
import { atRest, openLauncher } from "../../world/launcher.ts";
import { SHOTS, take } from "../taking.ts";

/** The first start, then Play, Saves, every settings tab and the guide in a launcher that is lived in. */

declare const teko: Record<string, (...args: unknown[]) => Promise<unknown>>;

/** A column from its top to its end, in a window as high as that takes. */
async function takeWhole(page: Page, column: string, name: string): Promise<void> {
  await page.setViewportSize({ width: 900, height: 600 });
  // What doesn't fit at a height of 600. A column with 1500 pixels of content and 520 in view has
  // 980 below, so the window becomes 1580 high; one that fits gives 0 and stays at 600.
  const below = await page.locator(column).evaluate((one) => one.scrollHeight - one.clientHeight);
  await page.setViewportSize({ width: 900, height: 600 + below });
  await atRest(page);
  await page.screenshot({ path: join(SHOTS, `${name}-whole.png`) });
}

async function takeSettings(page: Page): Promise<void> {
  await page.click("#settings-cog");
  const tabs = page.locator("#settings-tabs [data-tab]:visible");
  // The names are read once, before the first click, and only from visible tabs; a hidden one
  // couldn't be clicked.
  for (const tab of await tabs.evaluateAll((found) => found.map((button) => button.dataset.tab!))) {
    await page.click(`#settings-tabs [data-tab="${tab}"]`);
    await take(page, `settings-${tab}`);
    await takeWhole(page, "#settings-panes", `settings-${tab}`);
  }
}

/** What the tabs show only after a press: the controller's buttons, and the folds. */
async function takeOpened(page: Page): Promise<void> {
  const openers = {
    controls: '#binding-mode [data-mode="controller"]',
    gba: "#gba-advanced summary",
    manage: "#game-source summary",
  };
  // The button or fold is pressed once per tab and stays open for both pictures.
  for (const [tab, opener] of Object.entries(openers)) {
    await page.click(`#settings-tabs [data-tab="${tab}"]`);
    await page.click(opener);
    await takeWhole(page, "#settings-panes", `settings-${tab}-opened`);
    // `takeWhole` leaves the window as high as the column, so the ordinary size is set again for
    // the next picture.
    await page.setViewportSize({ width: 900, height: 600 });
    // At this size an opened fold can lie below the edge. The controller's buttons come from a
    // switch of mode and need no scrolling.
    if (tab !== "controls") await page.locator(opener).evaluate((one) => one.scrollIntoView());
    await take(page, `settings-${tab}-opened`);
  }
}

async function takeGuide(page: Page): Promise<void> {
  await page.click('#settings-tabs [data-tab="gameplay"]');
  await page.click("#open-guide");
  // The number of steps isn't fixed here. The loop ends at the step without a Skip button, and
  // since that is checked after the picture, the last step is pictured too.
  for (let step = 1; ; step++) {
    await take(page, `guide-${step}`);
    if (await page.isHidden("#guide-skip")) break;
    await page.click("#guide-next");
  }
  await page.keyboard.press("Escape");
}

async function firstStart(folder: string): Promise<void> {
  const world = await makeWorld(folder);
  const { page, close } = await openLauncher(world);
  try {
    await take(page, "first-start");
    await page.click("#nav-saves");
    await take(page, "saves-empty");
  } finally {
    await close();
    await world.close();
  }
}

async function livedIn(folder: string): Promise<void> {
  const world = await livedInWorld(folder, { settings: { randomizer: true } });
  const { page, close } = await openLauncher(world);
  try {
    // The logo may come later than the page, and the picture of Play should have it.
    await page.locator("#xd-logo").waitFor();
    await take(page, "play");
    await page.click("#nav-saves");
    await take(page, "saves");
    await takeWhole(page, "#page-saves", "saves");
    await takeSettings(page);
    await takeOpened(page);
    await takeGuide(page);
    await page.click("#nav-play");
    await page.click("#choose-xd");
    await page.locator('[data-stage="xd"]').waitFor();
    await take(page, "play-xd");
  } finally {
    await close();
    await world.close();
  }
}

/**
 * Each start has a folder of its own, so nothing of the first world is found in the second.
 */
export async function scene(folder: string): Promise<void> {
  await firstStart(join(folder, "new"));
  await livedIn(join(folder, "lived-in"));
}
