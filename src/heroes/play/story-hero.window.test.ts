/*
 * Presses Play in the real launcher window with a hero chosen beforehand, then reads from the
 * launcher's state which of the hero's files the game says it loaded.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../../world/index.ts";
import { openLauncher } from "../../../world/launcher.ts";

test.each([
  [
    "colosseum",
    "leaf",
    "Leaf",
    ["hero: battle model with snag motions, camera scale 0.884", "hero: 5 rides"],
  ],
  [
    "xd",
    "wes",
    "Wes",
    [
      "hero: field model with 34 joints and 155 clips",
      "hero: battle model with snag motions, camera scale 1.380",
      "hero: 9 rides",
    ],
  ],
] as const)("%s plays as %s, and the game takes the hero's files", async (game, story, label, loaded) => {
  const folder = mkdtempSync(join(tmpdir(), "A hero's world "));
  // Such hooks run last first: the launcher closes, then the world, and only then is the folder
  // removed.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, { game, firstPlay: true });
  onTestFinished(world.close);
  writeFileSync(join(world.data, "hero-looks.json"), JSON.stringify({ story }));
  const { page, close } = await openLauncher(world);
  onTestFinished(close);
  await page.locator("main").getByRole("button", { name: "Play", exact: true }).click();

  // Gives null until a first line appears, hence the polling; the lines must then match in number
  // and order.
  const said = async () =>
    JSON.stringify(await page.evaluate("teko.state()")).match(/(hero: |The story plays|The heroes')[^"\\]*/g);
  await expect
    .poll(said, { timeout: 60_000 })
    .toEqual([`The story plays as ${label} (Customize).`, `hero: plays as ${story}`, ...loaded]);
  // Ends the game with code 0, after which the launcher must be ready to play again.
  world.tell("exit 0");
  await page.getByText("Ready to play", { exact: true }).filter({ visible: true }).first().waitFor();
});
