/*
 * Plays through the launcher's window in a world that already has games, saves and backups, with a
 * new folder for each run. The tests with a window build the world first, hand it to
 * `openLauncher`, press what a player would, and read the outcome from the page or from
 * `teko.state()`, while `world.tell` ends the running game. The last test opens no window and
 * builds two worlds in one folder.
 */
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../index.ts";
import { openLauncher } from "../launcher.ts";

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "A lived-in world's "));
  // Vitest runs these hooks in reverse order, so the launcher closes first, then the world, and
  // the folder goes last.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

test.each(["colosseum", "xd"] as const)("%s plays at once, and has a save with backups", async (game) => {
  const world = await livedInWorld(newFolder(), {
    game,
    settings: { keyBindings: { A: ["B"] }, language: "fr" },
  });
  onTestFinished(world.close);
  const { page, close } = await openLauncher(world);
  onTestFinished(close);
  await page.getByText("Ready to play", { exact: true }).filter({ visible: true }).first().waitFor();
  expect(await page.evaluate("teko.state()")).toMatchObject({ binaryReady: true, romReady: true });
  await page.locator("main").getByRole("button", { name: "Play", exact: true }).click();
  await page.getByText("Game running", { exact: true }).filter({ visible: true }).first().waitFor();
  // Polled, because an entry may come after the game is shown as running. Prompts pass with any
  // count taken, even 0, but textures need a single digit from 1 to 9: "12 taken" would fail.
  for (const read of [
    /bindings: [1-9]\d* controls/,
    /language: 7 bytes/,
    /button prompts: \d+ taken and 0/,
    /textures: [1-9] taken and 0/,
  ])
    await expect.poll(() => page.evaluate("teko.state().then(JSON.stringify)")).toMatch(read);
  world.tell("exit 0");
  await page.getByText("Ready to play", { exact: true }).filter({ visible: true }).first().waitFor();
  await page.getByRole("navigation", { name: "Pages" }).getByRole("button", { name: "Saves" }).click();
  await page
    .getByText(game === "xd" ? "MICHAEL" : "WES", { exact: true })
    .filter({ visible: true })
    .first()
    .waitFor();
  // After today's come those of two earlier days.
  await page.getByLabel("Day", { exact: true }).selectOption({ index: 2 });
  await expect.poll(() => page.getByLabel("Restore a backup").inputValue()).toMatch(/^2025-/);
});

test("somebody hosts a story that can be joined", async () => {
  const world = await livedInWorld(newFolder());
  onTestFinished(world.close);
  const { page, close } = await openLauncher(world);
  onTestFinished(close);
  await page.locator("#nav-online").click();
  await page.locator("#coop-rooms").getByRole("button", { name: "Join" }).click();
  await expect
    .poll(() => page.evaluate("teko.state().then(JSON.stringify)"))
    .toContain("co-op: welcome Juniper");
  world.tell("exit 0");
});

test("opened again, it is as the player left it", async () => {
  const folder = newFolder();
  const first = await livedInWorld(folder);
  await first.close();
  // Removed once the first world is closed, so the second meets a used folder without this card
  // and must not put it back.
  rmSync(first.cards.xd, { recursive: true });
  const again = await livedInWorld(folder);
  await again.close();
  expect([again.cards.colosseum, again.cards.xd, again.discs.xd].map(existsSync)).toEqual([
    true,
    false,
    true,
  ]);
});
