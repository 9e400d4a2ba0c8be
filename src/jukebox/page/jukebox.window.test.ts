import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { atRest, closeBy, openLauncher } from "../../../shell/drive.ts";
import { livedInWorld } from "../../../world/index.ts";
import { plugInController } from "../../../world/page/controller.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import type { GameId } from "../../settings/games.ts";

const PATIENCE = { timeout: 20_000 };

async function openJukebox(game: GameId) {
  const folder = mkdtempSync(join(tmpdir(), "jukebox-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, { game });
  onTestFinished(world.close);
  const launcher = await openLauncher(world);
  onTestFinished(launcher.close);
  // The chamber has tests of its own, and is drawn by the processor here.
  await launcher.page.evaluate("localStorage.setItem('teko.jukebox.chamber', 'off')");
  await launcher.page.locator("#nav-jukebox").click();
  return { ...launcher, world };
}

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).last().click();
const reads = (page: Page, id: string, text: RegExp) =>
  expect.poll(() => page.locator(`#jukebox-${id}`).textContent(), PATIENCE).toMatch(text);
const names = (page: Page) =>
  page.locator(".song .song-button").evaluateAll((all) => all.map((one) => one.getAttribute("title")));

async function popOut(page: Page): Promise<Page> {
  const opened = page.context().waitForEvent("page");
  await press(page, "Pop out");
  await page.getByText("The Jukebox is open in its own window").waitFor();
  return opened;
}

test.each([
  ["colosseum", "pokecen", 4],
  ["xd", "pokecen", 3],
] as const)(
  "%s's music is found, played, starred and replaced, and stops for the game",
  async (game, file, favorites) => {
    const { page, world, dialog } = await openJukebox(game);
    await page.getByRole("searchbox", { name: "Search" }).fill("pokemon cen");
    await expect.poll(() => names(page)).toEqual(["Pokémon Center"]);
    await page.getByTitle("Pokémon Center").click();
    await reads(page, "status", /^Playing$/);
    await reads(page, "place", /0:0[1-9]/);
    await press(page, "Favorite");
    await page.getByRole("searchbox", { name: "Search" }).fill("");

    await press(page, "Play your own music in the game for this song");
    const chooser = await dialog();
    await chooser
      .getByRole("textbox")
      .last()
      .fill(join(world.home, "Music", "Humming.wav"));
    await closeBy(chooser, () => chooser.keyboard.press("Enter"));
    await page.getByTitle(`In the game, your ${file}.wav plays in place of this song`).waitFor();
    await reads(page, "status", /^Playing · Yours in the game$/);
    for (const view of ["Grid", "List"]) {
      await press(page, view);
      await atRest(page);
      expect(await barriers(page)).toEqual([]);
    }

    await page.getByRole("tab", { name: "Favorites" }).click();
    await page.locator(".song").last().dragTo(page.locator(".song").first());
    await press(page, "Move down: Pokémon Center");
    expect((await names(page))[1]).toBe("Pokémon Center");
    await page.getByTitle("Pokémon Center").click();
    await reads(page, "status", new RegExp(`^Playing · Favorites, 2 of ${favorites}`));
    await atRest(page);
    expect(await barriers(page)).toEqual([]);

    await page.locator("#nav-play").click();
    expect(await page.locator("#jukebox-bar").isVisible()).toBe(true);
    await page.locator("main").getByRole("button", { name: "Play", exact: true }).click();
    await page.locator("#jukebox-bar").waitFor({ state: "hidden" });
    await expect
      .poll(() => page.evaluate("teko.state().then(({ logs }) => JSON.stringify(logs))"), PATIENCE)
      .toContain(`soundtrack: ${file}.wav`);
    world.tell("exit 0");
    await page.getByText("Ready to play", { exact: true }).first().waitFor();
  },
);

test("the music goes to a window of its own, which may ask for little, and comes back with its place", async () => {
  const { page } = await openJukebox("colosseum");
  await page.getByTitle("Phenac City").click();
  await press(page, "Pause");
  // Only the whole song can be sought in, and its first seconds may have come alone.
  await expect
    .poll(async () => {
      await page.locator("#jukebox-seek").fill("500");
      return page.locator("#jukebox-place").textContent();
    }, PATIENCE)
    .toBe("0:37");

  const own = await popOut(page);
  await reads(own, "status", /^Paused$/);
  await reads(own, "place", /0:37/);
  expect(
    await Promise.all(
      [
        own.locator("#message"),
        own.locator("#navigation"),
        own.locator("dialog[open]"),
        page.locator("#jukebox-bar"),
      ].map((one) => one.isVisible()),
    ),
  ).toEqual([false, false, false, false]);
  await expect(own.evaluate("teko.play()")).rejects.toThrow("Only the launcher's main window can ask this.");
  await press(own, "Favorite");
  await press(own, "Resume");
  await reads(own, "place", /0:(39|4\d)/);
  await page.evaluate("teko.jukeboxWindowReport({ id: '1' })");

  await closeBy(own, () => press(page, "Bring it back here"));
  await reads(page, "status", /^Playing$/);
  await reads(page, "name", /Phenac City/);
  await reads(page, "place", /0:[345]\d/);
  expect(await page.locator("#jukebox-star").getAttribute("aria-pressed")).toBe("true");
});

test("its window closes when another game is chosen, and with the launcher's", async () => {
  const { page, process } = await openJukebox("colosseum");
  await page.getByTitle("Phenac City").click();
  await reads(page, "status", /^Playing$/);
  const own = await popOut(page);
  await reads(own, "place", /0:0[2-9]|0:[1-5]\d/);
  await page.locator("#nav-play").click();
  await closeBy(own, () => page.locator("#choose-xd").click());
  await page.locator("#nav-jukebox").click();
  await page.getByTitle("Gateon Port").waitFor();
  expect(await page.locator("#jukebox-bar").isVisible()).toBe(false);

  await (await popOut(page)).getByTitle("Gateon Port").waitFor();
  await closeBy(page, () => press(page, "Close window"));
  await expect.poll(() => process.exitCode, PATIENCE).toBe(0);
});

test("a game's start stops the music in its window too, and none comes back from it", async () => {
  const { page, world } = await openJukebox("colosseum");
  await page.getByTitle("Phenac City").click();
  await reads(page, "status", /^Playing$/);
  const own = await popOut(page);
  await reads(own, "place", /0:0[2-9]|0:[1-5]\d/);
  await page.locator("#nav-play").click();
  await page.locator("main").getByRole("button", { name: "Play", exact: true }).click();
  await own.locator("#jukebox-bar").waitFor({ state: "hidden" });
  world.tell("exit 0");
  await page.getByText("Ready to play", { exact: true }).first().waitFor();
  await page.locator("#nav-jukebox").click();
  await closeBy(own, () => press(page, "Bring it back here"));
  await page.getByTitle("Phenac City").waitFor();
  expect(await page.locator("#jukebox-bar").isVisible()).toBe(false);
});

test("a controller plays, pauses and seeks a song, and goes in and out of the chamber", async () => {
  const { page } = await openJukebox("colosseum");
  await press(page, "List");
  const pad = await plugInController(page);
  const focused = (selector: string) => page.locator(`${selector}:focus`).count();
  async function goTo(selector: string, direction: "up" | "down" | "left" | "right") {
    const way: unknown[] = [];
    while (way.length < 20 && !(await focused(selector))) {
      await pad(direction);
      way.push(await page.evaluate("document.activeElement.id || document.activeElement.title"));
    }
    expect(await focused(selector), way.join()).toBe(1);
  }
  await goTo(".song .song-button", "down");
  await pad("confirm");
  await reads(page, "status", /^Playing$/);
  await goTo("#jukebox-bar *", "down");
  await goTo("#jukebox-stop", "left");
  await goTo("#jukebox-play", "right");
  await pad("confirm");
  await reads(page, "status", /^Paused$/);
  await goTo("#jukebox-seek", "down");
  await expect
    .poll(() => pad("right").then(() => page.locator("#jukebox-place").textContent()), PATIENCE)
    .toMatch(/0:[3-5]\d/);

  await goTo(".jukebox-tools *", "up");
  await goTo(".jukebox-tools .segments *", "right");
  await goTo("#jukebox-head-tools *", "up");
  await goTo("#jukebox-chamber-switch", "left");
  await pad("confirm", "right", "confirm");
  expect(await focused("#jukebox-show-overlay")).toBe(1);
  await pad("back");
  expect(await focused("#jukebox-hide-overlay")).toBe(1);
  await pad("back");
  expect(await page.locator("#page-jukebox").isVisible()).toBe(false);
});
