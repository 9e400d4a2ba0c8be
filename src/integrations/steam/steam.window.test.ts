/*
 * Plays a player who adds and fixes shortcuts, with the launcher run as an AppImage beside a
 * made-up Steam, and compares the shortcut list on the drive byte for byte. Both tests work
 * through the helpers that `open` returns. Each waits for the launcher's message before it reads
 * the list, because the message tells that the work is over.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type AppImageWorld, asAppImage } from "../../../world/desktop/app-image.ts";
import { otherGame, shortcutsFile } from "../../../world/desktop/steam.ts";
import { livedInWorld } from "../../../world/index.ts";
import { openLauncher } from "../../../world/launcher.ts";
import { barriers } from "../../../world/page/page-checks.ts";

/**
 * `prepare` runs before the launcher opens, so that the launcher finds Steam as the test wants it
 * from the start.
 */
async function open(prepare: (world: AppImageWorld) => void = () => {}) {
  // The apostrophe and the spaces end up in the world's paths, so the launcher has to cope with
  // them.
  const folder = mkdtempSync(join(tmpdir(), "Steam's world "));
  const world = await asAppImage(await livedInWorld(folder));
  prepare(world);
  const launcher = await openLauncher(world);
  // The launcher goes first, then the world it runs in, and last the folder that holds both.
  onTestFinished(async () => {
    await launcher.close();
    await world.close();
    rmSync(folder, { recursive: true, force: true });
  });
  const { page } = launcher;
  await page.emulateMedia({ reducedMotion: "reduce" });
  return {
    world,
    page,
    // `exact` counts for strings only: a regular expression may match just the start of a button's
    // name.
    press: (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click(),
    read: (words: string | RegExp) => page.locator("#message").getByText(words).waitFor(),
    answer: async (button: string) => (await launcher.dialog()).press(button),
  };
}

test("both games go into the library, once Steam has closed, and the player's own stay", async () => {
  const { world, page, press, read, answer } = await open();
  const before = readFileSync(world.steam.list);
  // Steam has to be running here, or there would be nothing to close and no question to cancel.
  world.steam.start();
  await press(/^Add to Steam\. Play from/);
  await page.getByRole("dialog", { name: "Add to Steam Pokémon Colosseum" }).waitFor();
  expect(await barriers(page)).toEqual([]);
  await press("Add to Steam");
  await answer("Cancel");
  await read("Not added. Steam needs to close for a moment to add the launcher.");
  // A cancelled add leaves nothing beside the list, neither artwork nor a half-written file.
  expect(readdirSync(dirname(world.steam.list))).toEqual(["shortcuts.vdf"]);

  await press(/^Add to Steam\. Play from/);
  await page.getByLabel("Skip Launcher").check();
  await press("Add to Steam");
  await answer("Close Steam and add");
  await read(
    /^Added "Pokémon Colosseum" in your Steam library with its artwork\. Open Steam to find it\. It starts/,
  );
  expect(world.opened()).toEqual(["steam://exit"]);
  await page.getByRole("button", { name: /^In your Steam library/ }).waitFor();

  await page.locator("#choose-xd").click();
  await press(/^Add to Steam\. Play from/);
  // Steam is closed by now, so this time no dialog has to be answered.
  await press("Add to Steam");
  await read(/^Added "Pokémon XD: Gale of Darkness"/);
  const after = readFileSync(world.steam.list);
  // The list ends in two end bytes, one for the inner map and one for the root. Everything before
  // them must be unchanged, with the new shortcuts following from there.
  expect(after.subarray(0, before.length - 2)).toEqual(before.subarray(0, -2));
  // Text ends at a NUL in this format, so each match runs to the end of one shortcut's options.
  // Skip Launcher was ticked for the first game only, hence its `--play`.
  expect(after.toString().match(/--no-sandbox[^\0]*/g)).toEqual([
    "--no-sandbox --ozone-platform=x11 --play",
    "--no-sandbox --ozone-platform=x11 --game=xd",
  ]);
  expect(readdirSync(join(dirname(world.steam.list), "grid"))).toHaveLength(10);
});

test("a shortcut made by hand is offered its fix, which puts back the games that Steam loses", async () => {
  // The second shortcut starts the launcher under a name of the player's own, so it can't be found
  // by the game's name.
  const listWith = (exe: string) =>
    shortcutsFile([otherGame("Anki"), { AppName: "Mine", Exe: exe, LaunchOptions: "mangohud %command%" }]);
  const { world, press, read, answer } = await open(({ steam, appImage }) => {
    writeFileSync(steam.list, listWith(appImage.file));
    // This Steam knows of no shortcuts and writes that empty list as it closes, which loses both.
    steam.start(shortcutsFile([]));
  });
  await press("Fix shortcut");
  await answer("Close Steam and add");
  await read(/^Steam lost 2 of the 2 non-Steam games as it closed/);
  // What is put back is the list from before the fix, so the fix has to be asked for again.
  expect(readFileSync(world.steam.list)).toEqual(listWith(world.appImage.file));

  await press("Not now");
  await press(/^Fix for Game Mode/);
  await press("Fix shortcut");
  // The missing options go behind the player's own words, and the NUL in the check below shows
  // that nothing follows them.
  await read(/^Fixed "Pokémon Colosseum" in Steam with its artwork: it opens in Game Mode now\./);
  expect(
    readFileSync(world.steam.list).includes("mangohud %command% --no-sandbox --ozone-platform=x11\0"),
  ).toBe(true);
});
