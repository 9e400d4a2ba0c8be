/*
 * Captures the launcher's update and Steam dialogs, an update made to join a rival's battle, and
 * the settings of a locked adapter. The three parts run one after another and share no state: the
 * first two start a launcher in their own subfolders, while the last opens a bare page with
 * prepared answers. inLauncher closes both the window and the world it is given, so a world it has
 * used can't serve again.
 */
import { once } from "node:events";
import type { Page } from "playwright-core";
import { type AppImageWorld, asAppImage } from "../../world/desktop/app-image.ts";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { stateRecord } from "../../world/page/page-state.ts";
import { pageWindows } from "../../world/page/page-window.ts";
import { take } from "../taking.ts";

/**
 * exact matters for plain strings, which must then equal the whole name. Playwright ignores it for
 * patterns, so /^v0\.0\.9/ matches by its start alone.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();

async function inLauncher(world: AppImageWorld, play: (page: Page) => Promise<void>): Promise<void> {
  const { page, close } = await openLauncher(world);
  // The finally block closes the launcher before its world even when play throws, and the error
  // still reaches the caller.
  try {
    await play(page);
  } finally {
    await close();
    await world.close();
  }
}

async function updateAndSteam(folder: string): Promise<void> {
  const world = await asAppImage(await livedInWorld(folder, { settings: { autoUpdate: false } }));
  const { publish, server } = world.services.codeHost;
  const body = Buffer.alloc(100_000);
  // The prepared answers are a 503, then a body that stalls at 40,000, short of its 100,000 bytes.
  // The first leads to "The update didn't finish"; the second keeps the progress steps on screen
  // long enough for their shot.
  server.serve(publish("0.2.0", body), [{ status: 503 }, { body, stallAfter: 40_000 }]);
  await inLauncher(world, async (page) => {
    await page.getByRole("heading", { name: "Launcher 0.2.0 and game 2.0" }).waitFor();
    await take(page, "update-card");
    await press(page, "Details");
    await take(page, "update-offer");
    await press(page, "Update now");
    await page.getByText("The update didn't finish").waitFor();
    await take(page, "update-stopped");
    await press(page, "Try again");
    await page.getByRole("button", { name: "Hide", exact: true }).waitFor();
    await take(page, "update-steps");
    await press(page, "Hide");

    // The full stop in the pattern tells this button from the dialog's own, which is named exactly
    // "Add to Steam".
    await press(page, /^Add to Steam\./);
    await page.locator("#steam-add").waitFor();
    await take(page, "steam-dialog");
    await press(page, "Add to Steam");
    await page.getByText("In your Steam library", { exact: true }).waitFor();
    await take(page, "steam-added");
    await press(page, "Dismiss message");

    await page.locator("#open-changelog").click();
    await page.getByText("The winter release").waitFor();
    await take(page, "whats-new");
    await press(page, /^v0\.0\.9/);
    await take(page, "whats-new-hotfix");
  });
}

/** The download is a launcher that starts nothing, so that the scene can open the new version itself. */
async function updateToBattle(folder: string): Promise<void> {
  const world = await asAppImage(await livedInWorld(folder, { settings: { autoUpdate: false } }));
  const { codeHost, rooms } = world.services;
  codeHost.publish("0.2.0", "#!/bin/sh\n");
  // The two rivals sit on either side of the player's game: Sable needs the player to update
  // first, while Old Tom's is too old to join. The shots below need both cases in one list.
  rooms.rivals?.seat({ name: "Sable", build: "cross-battle-4", version: "2.0" });
  rooms.rivals?.seat({ name: "Old Tom", build: "cross-battle-2", version: "0.9" });
  const { page, process, close } = await openLauncher(world);
  try {
    await press(page, "Later");
    await page.locator("#nav-online").click();
    await page.locator("#online-tab-battles").click();
    await page.locator(".party-slot img").first().waitFor();
    await page.setViewportSize({ width: 900, height: 600 });
    await page.getByText("Older game: they need to update").scrollIntoViewIfNeeded();
    await take(page, "online-other-versions");
    await press(page, /^Update to join/);
    await page.getByText("Update to battle Sable").waitFor();
    await take(page, "update-to-join");
    // once is called before press, since array items are evaluated in order. An exit that came
    // during the click would otherwise be missed, and the wait would never end.
    await Promise.all([once(process, "exit"), press(page, "Update now")]);
  } finally {
    // Only the launcher is closed here. The world stays open because the updated launcher below
    // runs in it, and inLauncher closes it at the end.
    await close();
  }
  world.shipGame("2.0", { "game/version.h": '#define PORT_VERSION "2"\n' });
  world.appImage.build("0.2.0");
  const program = `${folder}/app-0.2.0-program/quarn-launcher`;
  // The spread keeps the same world and replaces just the program, so the launcher that opens is
  // the newly built 0.2.0.
  await inLauncher({ ...world, program }, async (updated) => {
    await updated.getByText("You're up to date").waitFor({ timeout: 120_000 });
    await take(updated, "update-done");
  });
}

/** No world can plug in an adapter, so the page is told of one. */
async function adapter(): Promise<void> {
  const windows = await pageWindows();
  // The adapter is plugged in but can't be read, which is the state the controls tab has to
  // explain.
  const locked = { present: true, readable: false, fix: "udev" };
  const { page } = await windows.open({
    record: stateRecord(),
    answers: { "gc-adapter-status": () => locked },
  });
  await page.setViewportSize({ width: 900, height: 600 });
  await page.locator("#settings-cog").click();
  await page.locator('[data-tab="controls"]').click();
  await page.locator("#gc-adapter-check").scrollIntoViewIfNeeded();
  await take(page, "adapter");
  await windows.close();
}

export async function scene(folder: string): Promise<void> {
  await updateAndSteam(`${folder}/lived-in`);
  await updateToBattle(`${folder}/behind`);
  await adapter();
}
