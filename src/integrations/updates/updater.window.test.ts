/*
 * Plays whole launcher updates through a real window. Each test makes its own world in a temporary
 * folder, publishes releases on that world's code host, then presses and reads what a player
 * would. Several tests finish by comparing the AppImage's contents with the old and the published
 * ones, which shows whether an install really took place. Worlds and launchers register their own
 * closing, so a test that fails halfway still cleans up.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { asAppImage } from "../../../world/desktop/app-image.ts";
import { nextRelease, restarted } from "../../../world/desktop/updating.ts";
import { livedInWorld } from "../../../world/index.ts";
import { type Opening, openLauncher } from "../../../world/launcher.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import { atPage } from "../../../world/page/player.ts";

/** The real updater against the world's code host, in a launcher that runs from its AppImage. */

async function makeWorld(settings: Record<string, unknown>) {
  // The apostrophe and spaces end up in the world's paths, so a step that quotes a path badly
  // would fail here.
  const folder = mkdtempSync(join(tmpdir(), "An update's world "));
  const world = await asAppImage(await livedInWorld(folder, { settings }), { unseen: true });
  // The world closes before its folder is deleted, so nothing in it is still running on the files.
  onTestFinished(async () => {
    await world.close();
    rmSync(folder, { recursive: true, force: true });
  });
  // `installed` reads the file anew at each call, so a test can compare it before and after an
  // update.
  return { world, host: world.services.codeHost, installed: () => readFileSync(world.appImage.file, "utf8") };
}

function within(page: Page) {
  const { read, press, openSettings } = atPage(page);
  return {
    page,
    read,
    press: (name: string) => press(name, "body"),
    async choose(channel: string) {
      await openSettings("launcher");
      await page.getByLabel("Launcher updates", { exact: true }).selectOption(channel);
    },
  };
}

async function open(world: Opening) {
  const launcher = await openLauncher(world);
  onTestFinished(launcher.close);
  // The exit is listened for from the start; a launcher that quits before the test awaits `ended`
  // would otherwise be missed.
  return { ...within(launcher.page), close: launcher.close, ended: once(launcher.process, "exit") };
}

test("one press downloads the launcher, restarts into it and updates both games", async () => {
  // Automatic updates are off, so a download can start only from the press below.
  const { world, host, installed } = await makeWorld({ autoUpdate: false });
  const next = nextRelease(world);
  const download = host.publish("0.2.0", next);

  const first = await open({
    ...world,
    args: [...world.args, "--no-sandbox", "--ozone-platform=headless", "--game=colosseum"],
  });
  await first.read("Launcher 0.2.0 and game 2.0");
  // The release has been found and named by now, yet its file hasn't been requested.
  expect(host.server.count(download)).toBe(0);
  await first.press("Details");
  await first.page.getByLabel("Also update Pokémon XD").check();
  expect(await barriers(first.page)).toEqual([]);
  await first.press("Update now");
  // The process ends by itself as part of the update, and the file must already be the new one by
  // then.
  await first.ended;
  expect(installed()).toBe(next);

  // The restart makes a new process with its own page, so the first launcher's helpers no longer
  // apply.
  const second = within(await restarted(world));
  // The restarted launcher must have kept the arguments of the first, the chosen game among them.
  // Reading /proc ties this test to Linux.
  const command = readFileSync(`/proc/${world.appImage.pid()}/cmdline`, "utf8");
  expect(command).toContain("--no-sandbox --ozone-platform=headless --game=colosseum");
  // Both games are updated after the restart, which can take longer than Playwright's default of
  // 30 seconds.
  second.page.setDefaultTimeout(120_000);
  await second.read("You're up to date");
  for (const words of [
    "Launcher v0.2.0 and game 2.0.",
    "Now on v0.2.0",
    "Updated the game to 2.0",
    "Updated Pokémon XD",
  ]) {
    await second.read(words);
  }
  expect(await second.page.evaluate("teko.state()")).toMatchObject({
    config: { game: "colosseum" },
    otherGame: { id: "xd", needsUpdate: false },
  });
});

test("a window that is closed and opened again while the launcher downloads goes on with the update", async () => {
  const { world, host } = await makeWorld({ autoUpdate: false });
  const next = nextRelease(world);
  const download = host.publish("0.2.0", next);
  // The reply stalls, which keeps the update in its download while the page is reloaded.
  host.server.serve(download, { body: next, stallAfter: 100 });
  const { page, read, press } = await open(world);
  await press("Update ready");
  await press("Update now");
  await read(/^Downloading launcher 0.2.0/);

  // Reloading throws away what the page itself knew, so the steps read below must come from the
  // launcher's main process.
  await page.reload();
  await page.locator("#update-chip").click();
  await read("Updating the launcher and game");
  await read("Restart the launcher");
});

test("an older version, a changed byte and an endless feed are refused, and the launcher stays", async () => {
  const { world, host, installed } = await makeWorld({ autoUpdate: false });
  const old = installed();
  host.publish("0.0.9", "older");
  const { read, press, choose, close } = await open(world);
  await read("Launcher is up to date.");

  // The served body has the published length but ends in a space where the newline was, so
  // comparing sizes alone wouldn't catch it.
  host.server.serve(host.publish("0.2.0", "#!/bin/sh\n"), { body: "#!/bin/sh " });
  await press("Check for launcher and game updates");
  await press("Update now");
  await read("The update didn't finish");
  await read(/^The launcher's update couldn't be downloaded\. Check your internet/);
  await press("Close");
  // A refused download doesn't use up the offer: the same update can be tried again.
  await read("Update ready");

  host.publish("0.3.0-beta.1", "", "beta");
  // Five mebibytes of "#" stand in for a feed without an end; the check must give up on its size.
  host.server.serve(host.feedOf("beta"), { body: Buffer.alloc(5 * 2 ** 20, "#") });
  await choose("beta");
  await read("Launcher update check failed: The update feed is too large.");
  // A missing beta feed gets its own advice, unlike the oversized one before it.
  host.server.serve(host.feedOf("beta"), { status: 404 });
  await press("Check for launcher and game updates");
  await read("Beta is no longer available. Choose another update channel in Settings.");
  // The launcher quits before the comparison, so an install at quit would show up too.
  await close();
  expect(installed()).toBe(old);
});

test("a download installs at quit, without opening a launcher, unless its channel was left", async () => {
  const { world, host, installed } = await makeWorld({ autoUpdate: true, updateChannel: "beta" });
  const old = installed();
  const beta = world.appImage.build("0.2.0-beta.1");
  host.publish("0.2.0-beta.1", beta, "beta");
  const downloaded = "Launcher 0.2.0-beta.1 downloaded; it will install when you quit.";

  const first = await open(world);
  // The beta has to be downloaded before the channel is left, or there would be nothing to hold
  // back at quit.
  await first.read(downloaded);
  await first.choose("stable");
  await first.read("Launcher is up to date.");
  await first.close();
  expect(installed()).toBe(old);

  const second = await open(world);
  await second.page.locator("#settings-cog").click();
  await second.page.locator('[data-tab="launcher"]').click();
  // With automatic updates off, choosing beta only announces the release. Switching them on again
  // below leaves the channel alone, so it is the catching up that starts the download.
  await second.page.getByLabel("Update automatically", { exact: true }).uncheck();
  await second.choose("beta");
  await second.read(/^Launcher 0.2.0-beta.1 is out\./);
  await second.page.getByLabel("Update automatically", { exact: true }).check();
  await second.read(downloaded);
  await second.close();
  expect([installed(), world.appImage.output()]).toEqual([beta, ""]);
});

test("a feed named by the environment needs no feed file, and an install that fails says so", async () => {
  const { world, host, installed } = await makeWorld({ autoUpdate: true });
  const old = installed();
  // Without the feed file, only the environment's address lets this launcher update itself.
  rmSync(join(world.app, "app-update.yml"));
  const feed = host.server.url(dirname(host.publish("0.2.0", "new", "pr-7")));
  const { read, press, close } = await open({
    ...world,
    env: { ...world.env, TEKO_LAUNCHER_UPDATE_URL: feed },
  });
  await read("Install now");

  // As when its SD card has been taken out.
  const card = dirname(world.appImage.file);
  // Moving the folder away makes the AppImage's path invalid, hence the ENOENT below.
  renameSync(card, `${card} away`);
  await press("Update ready");
  await press("Update now");
  await read("The update didn't finish");
  await read(/^The launcher's update couldn't be installed: ENOENT/);
  // With the folder back, the download that couldn't be installed is still at hand: the file stays
  // old until the launcher quits and is "new" afterwards.
  renameSync(`${card} away`, card);
  expect(installed()).toBe(old);
  await close();
  expect(installed()).toBe("new");
});
