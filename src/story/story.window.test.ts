/*
 * Opens the launcher on a temporary world and works the Story editor as a player would, with
 * clicks, typing, dialogs and dropped files. `openEditor` sets up the world, waits for the Story
 * page and hands back the helpers that the tests share. The first test follows a version from its
 * edits through export and import into a played game, the second follows a randomized run in a
 * save, and the third covers paired battles, failing saves, changed settings and closing the
 * window. Within a test each stage builds on what the earlier ones left behind.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { barriers } from "../../world/page/page-checks.ts";
import type { Teko } from "../page/bridge.ts";

declare const teko: Teko;

const GAMES = ["colosseum", "xd"] as const;

async function openEditor(options: Parameters<typeof livedInWorld>[1]) {
  // The space and the apostrophe put such characters into every path below this folder.
  const folder = mkdtempSync(join(tmpdir(), "A story's "));
  // Vitest runs these callbacks in reverse order, so the launcher closes first, then the world,
  // and the folder goes last, when neither needs it any more.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, options);
  onTestFinished(world.close);
  const launcher = await openLauncher(world);
  onTestFinished(launcher.close);
  const { page } = launcher;
  // Drawn without a graphics card, what moves takes the time of everything else.
  await page.emulateMedia({ reducedMotion: "reduce" });
  const editor = page.locator("#page-story");
  const button = (name: string | RegExp) => editor.getByRole("button", { name, exact: true }).first();
  const field = (label: string) => editor.getByLabel(label, { exact: true });
  const says = (text: string) => page.locator("#story-status").getByText(text).waitFor();
  // The logs come as one JSON string, so a quote or line break inside a line is escaped with a
  // backslash.
  const logged = () => page.evaluate(async () => JSON.stringify((await teko.state()).logs));
  async function type(label: string, text: string): Promise<void> {
    await field(label).fill(text);
    await field(label).press("Enter");
  }
  // The launch is awaited only after the game was told to exit. Until then the log is polled for
  // `until`, which shows that the game got far enough.
  async function play(until: string, ...told: string[]): Promise<void> {
    world.tell(...told);
    const playing = page.evaluate(() => teko.launchGame());
    await expect.poll(logged, { timeout: 60_000 }).toContain(until);
    world.tell("exit 0");
    await playing;
  }
  await page.locator("#nav-story").click();
  await editor.locator(".se-card").first().waitFor();
  return { world, launcher, page, editor, button, field, says, logged, type, play };
}

test.each(GAMES)("%s: edits are made, shared and played", async (game) => {
  const { world, launcher, page, editor, button, field, says, logged, type, play } = await openEditor({
    game,
  });
  await page.locator("#story-search").fill("osan");
  await button(/^Osan/).click();
  const card = editor.getByRole("article", { name: "Osan" });
  await card.locator(".se-portrait img").waitFor({ timeout: 60_000 });
  // An image element can be there before its picture is; `naturalWidth` stays 0 until the picture
  // has loaded, and also if it is broken.
  await expect
    .poll(() =>
      card
        .locator(".sprite img")
        .first()
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBeGreaterThan(0);
  await card.locator(".se-tile").first().click();
  await type("Pokémon", "pikachu");
  await type("Level", "150");
  // The page itself lowers 150 to 100. `normalizeMember` would put the default level 5 in place of
  // a number out of range.
  expect(await field("Level").inputValue()).toBe("100");
  await button("Use level-up moves").click();
  await editor.getByRole("checkbox", { name: /^Shadow Pokémon/ }).check();
  await editor.getByText("Ability, nature and stats").click();
  // The added Shadow Pokémon is part of the trainer's team, so it counts as a changed trainer and
  // not among the disc's own Shadow Pokémon.
  await says("1 trainer, 0 Shadow Pokémon, 0 shops changed. You play with this version");
  expect(await barriers(page, "#page-story")).toEqual([]);

  await button(/^Shops \d/).click();
  await button(/^Pyrite Town Poké Mart/).click();
  await type("Item to add to Pyrite Town Poké Mart", "master");
  await button("Add to the shop").click();
  // The word that it is saved would take the place of the refusal.
  await says("1 shop changed");
  await button("Add to the shop").click();
  await says("The shop already sells that.");
  await type("Master Ball price", "999");
  expect(await barriers(page, "#page-story")).toEqual([]);

  await button("Export").click();
  const shared = join(world.downloads, "Mine.json");
  await (await launcher.dialog()).press("Save", shared);
  await says('Exported "My edits" as Mine.json.');
  await button("Delete").click();
  await page.locator("#story-delete-dialog").getByRole("button", { name: "Delete" }).click();
  const junk = join(world.downloads, "Junk.json");
  writeFileSync(junk, "{}");
  // The good file comes first, so its version is already in the list when the second one throws;
  // the import must still fail as a whole.
  await launcher.drop("#page-story", [shared, junk]);
  await says("Couldn't import: That file isn't a set of story edits.");
  // One character over the 8 MiB limit. Padding with spaces keeps the JSON valid, so the size
  // alone is the reason for the refusal.
  writeFileSync(junk, readFileSync(shared, "utf8").padEnd(8 * 2 ** 20 + 1));
  await launcher.drop("#page-story", [junk]);
  await says("Junk.json is too big to be a set of story edits.");
  // The name has to show up letter for letter in the message below, which it wouldn't if the page
  // took it for markup.
  writeFileSync(shared, readFileSync(shared, "utf8").replace("My edits", "<img src=x onerror=alert(1)>"));
  await launcher.drop("#page-story", [shared]);
  await says('Imported "<img src=x onerror=alert(1)>".');
  // Importing doesn't touch which version is active, so the imported one is switched on here
  // before the game starts.
  await page.locator("#story-play").check();
  await page.locator("#nav-play").click();

  await play(" applied");
  const edits = [...(await logged()).matchAll(/story edit: ([^"\\]+)/g)].map(([, line]) => line);
  // In both row lines hex 19 is 25, Pikachu's number, and hex 64 is the level 100. The shop's list
  // ends in a single 1, the Master Ball, although it was added twice, and the last line gives that
  // item the price 999.
  expect(edits).toEqual([
    expect.stringMatching(game === "xd" ? /^row 1 6 001964/ : /^row 0 24 .{8}64.{10}0019/),
    game === "xd" ? "addshadow 1 3 0 100 356 0 0 0" : "addshadow 0 13 0 100 0 0 0 0",
    game === "xd" ? "shop 3 4 13 22 14 15 16 17 18 23 1" : "shop 5 22 21 23 24 1",
    "price 1 999 0",
  ]);
});

test.each(GAMES)("%s: a run is started, looked into, changed and removed", async (game) => {
  const settings = { randomizer: true, randomizerSeed: "00A3F29C", randomizerTrainers: true };
  const { world, page, editor, button, play } = await openEditor({ game, settings });
  const saveSays = (text: string) => page.locator("#randomizer-save-note").getByText(text).waitFor();
  async function openTab(): Promise<void> {
    await page.locator("#settings-cog").click();
    await page.locator('[data-tab="randomizer"]').click();
  }
  async function apply(label: string, done: string): Promise<void> {
    await page.locator("#randomizer-save").getByRole("button", { name: label }).click();
    // Checked before confirming, while the dialog still asks.
    expect(await barriers(page, "#randomizer-dialog")).toEqual([]);
    await page.locator("#randomizer-confirm").click();
    await page.locator("#message").getByText(done).waitFor();
  }
  await openTab();
  // The randomizer is already on in the settings, but this note tells of the save, which has no
  // run until the new game below is saved.
  await saveSays("The normal game.");
  await play("story teams: written", "new-game", "save");
  await saveSays("A randomized run, seed 00A3F29C.");
  expect(await page.locator("#randomizer-apply").isVisible()).toBe(false);
  await page.locator("#randomizer-spoilers").click();
  const spoilers = join(world.data, "Randomizer spoilers.txt");
  await expect.poll(() => existsSync(spoilers), { timeout: 30_000 }).toBe(true);
  // Takes the first line under the heading, "A is now B". Without a match the empty list leaves
  // `was` undefined, so the next line fails with a clear difference.
  const [, was, now] = /Shadow Pokémon\n {2}(.+) is now (.+)/.exec(readFileSync(spoilers, "utf8")) ?? [];
  expect(was).toBe(game === "xd" ? "Teddiursa" : "Makuhita");

  await page.locator("#nav-story").click();
  await button("Your run").click();
  // `now` comes from the spoilers file, so this also checks that the file and the page agree about
  // the run.
  await editor.getByRole("article", { name: "Halett" }).getByText(`Shadow ${now}`).first().waitFor();
  await editor.getByText(`was ${was} Lv`).waitFor();
  // A run can only be looked at: its tiles aren't buttons.
  expect(await editor.locator("button.se-tile").count()).toBe(0);

  await openTab();
  await page.locator("#randomizer-new-seed").click();
  await apply("Update current save", "Applied randomizer settings to your save. A backup was saved first.");
  // The new seed can't be known beforehand, so it is read from its field.
  await saveSays(`seed ${await page.locator("#randomizerSeed").inputValue()}.`);
  // The update leaves the run's new teams unknown until the game has opened the save, so both the
  // spoilers and the Story page ask for that first.
  await page.locator("#randomizer-spoilers").click();
  await page.locator("#message").getByText("Open your save in the game once first").waitFor();
  await page.locator("#nav-story").click();
  await editor.getByText("Open your save in the game once, then come back").waitFor();
  await openTab();
  await page.locator("#randomizer").uncheck();
  await apply("Remove from save", "Removed randomizer settings from your save.");
  await saveSays("The normal game.");
});

test("a pair changes together, no edit is dropped while saving fails, and the lists follow the settings", async () => {
  const { world, page, editor, button, field, says, type } = await openEditor({ game: "colosseum" });
  const card = editor.getByRole("article", { name: "Halett" });
  const first = card.locator(".se-tile").first();
  const store = join(world.data, "story-edits.json");
  // A folder that isn't empty, in the place of the store's temporary file, makes each save fail
  // until it is removed below.
  mkdirSync(join(`${store}.tmp`, "in the way"), { recursive: true });
  await first.click();
  await type("Level", "77");
  await says("Couldn't save:");
  await page.locator("#nav-play").click();
  await page.locator("#nav-story").click();
  // Export reads the stored version, so the unsaved edit has to be saved first, and that failure
  // is what shows.
  await button("Export").click();
  await says("Couldn't save:");
  await card.getByRole("button", { name: "Already snagged" }).click();
  // The level was typed for the first battle; the battle after the snag shows it too, as the pair
  // changes together.
  await first.getByText("Lv. 77").waitFor();
  rmSync(`${store}.tmp`, { recursive: true });

  await button("Edit them separately").click();
  await first.click();
  // Now that the two are edited apart, this takes back one side only, so one trainer still counts
  // as changed.
  await button("Undo").click();
  await says("1 trainer,");
  await button("Done").click();
  // Closing the form gives the keyboard focus back to the tile that opened it.
  expect(await first.evaluate((tile) => tile === document.activeElement)).toBe(true);

  // Lucario is from the fourth generation, so it can be picked only with this setting on. Leaving
  // the page and coming back below loads the lists anew.
  await page.evaluate(async () =>
    teko.saveSettings({
      ...(await teko.state()).config.settings,
      generationPokemon: [4],
      generation4Pokemon: true,
    }),
  );
  await page.locator("#nav-play").click();
  await page.locator("#nav-story").click();
  await first.click();
  await type("Pokémon", "Lucario");

  // An update chooses the other game by itself while this page stays.
  await page.evaluate(() => teko.selectGame("xd"));
  await type("Level", "12");
  // Saves are filed under the game the page names, not the chosen one. `toMatchObject` still
  // compares the length of arrays, so there must be exactly one Colosseum version and none for XD.
  await expect
    .poll(() => JSON.parse(readFileSync(store, "utf8")))
    .toMatchObject({
      colosseum: { versions: [{ trainers: { t12: { 0: { species: 474, level: 12 } } } }] },
      xd: { versions: [] },
    });

  // One version is there already, so 49 clicks succeed and the fiftieth is refused. A dispatched
  // event skips the waiting that a real click does.
  for (let count = 1; count <= 50; count++) await button("New").dispatchEvent("click");
  await says("You can keep up to 50 versions.");

  await field("Version name").fill("Just before closing");
  await first.click();
  // Typed without Enter, so the level is still being entered when the window closes.
  await field("Level").press("ControlOrMeta+A");
  await page.keyboard.type("33");
  // The timer lets `evaluate` return before the window, and the page with it, goes away.
  await page.evaluate(() => void setTimeout(() => teko.closeWindow()));
  await expect
    .poll(() => readFileSync(store, "utf8"), { timeout: 20_000 })
    .toMatch(/"Just before closing".*"level":33/);
});
