import { join } from "node:path";
import type { Page } from "playwright-core";
import { closeBy, type Launcher, openLauncher } from "../../shell/drive.ts";
import { makeWorld, type World } from "../../world/index.ts";
import { take } from "../taking.ts";

/** The first start, then every page, settings tab and dialog as it opens. */

declare const teko: Record<string, (...args: unknown[]) => Promise<unknown>>;

async function takePages(page: Page): Promise<void> {
  const buttons = page.locator("#navigation [id^=nav-]:visible");
  for (const id of await buttons.evaluateAll((found) => found.map((button) => button.id))) {
    await page.click(`#${id}`);
    await take(page, id.replace("nav-", ""));
  }
  await page.click("#settings-cog");
  const tabs = page.locator("#settings-tabs [data-tab]:visible");
  for (const tab of await tabs.evaluateAll((found) => found.map((button) => button.dataset.tab!))) {
    await page.click(`#settings-tabs [data-tab="${tab}"]`);
    await take(page, `settings-${tab}`);
  }
}

async function takeGuide(page: Page): Promise<void> {
  await page.click("#settings-cog");
  await page.click('#settings-tabs [data-tab="gameplay"]');
  await page.click("#open-guide");
  for (let step = 1; ; step++) {
    await take(page, `guide-${step}`);
    if (await page.isHidden("#guide-skip")) break;
    await page.click("#guide-next");
  }
  await page.keyboard.press("Escape");
}

async function takeDialogs(page: Page): Promise<void> {
  await page.click("#nav-play");
  const dialogs = await page
    .locator("dialog:not(#setup-guide)")
    .evaluateAll((found) => found.map(({ id }) => id));
  for (const id of dialogs) {
    const show = (open: boolean) =>
      page.evaluate(
        ([name, now]) => {
          const dialog = document.getElementById(name) as HTMLDialogElement;
          if (now) dialog.showModal();
          else dialog.close();
        },
        [id, open] as const,
      );
    await show(true);
    await take(page, `dialog-${id}`);
    await show(false);
  }
}

/** Goes the player's way from the first start to a game that can be played. */
async function setUp({ page, dialog }: Launcher, world: World): Promise<void> {
  await page.evaluate(() => void teko.chooseRom!());
  const choosing = await dialog();
  await take(choosing, "dialog-choose-disc");
  await choosing.getByLabel("File", { exact: true }).fill(join(world.home, "Discs", "Pokémon Colosseum.iso"));
  await closeBy(choosing, () => choosing.getByRole("button", { name: "Open" }).click());
  await page.evaluate(async () => {
    await teko.installPort!();
    await teko.setupGame!();
  });
}

export async function scene(folder: string): Promise<void> {
  const world = await makeWorld(folder);
  const launcher = await openLauncher(world);
  const { page } = launcher;
  await take(page, "first-start");
  await setUp(launcher, world);
  await page.reload();
  await takePages(page);
  await takeGuide(page);
  await takeDialogs(page);
  await launcher.close();
  await world.close();
}
