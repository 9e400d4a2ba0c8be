/*
 * Plays both games one after the other in a launcher window and checks what the world's Discord
 * service received. Each pass chooses a game, waits until the launcher's state names it, starts
 * it, compares the newest activity and ends it. A pass ends at zero connections, so the second
 * game can't be checked against what the first left open.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../../world/index.ts";
import { openLauncher } from "../../../world/launcher.ts";

test("each game shows on Discord under its own application for as long as it runs", async () => {
  const folder = mkdtempSync(join(tmpdir(), "discord-world-"));
  const world = await livedInWorld(folder);
  // Past a real Discord on the computer that runs this.
  const { page, close } = await openLauncher({ ...world, env: { ...world.env, XDG_RUNTIME_DIR: folder } });
  onTestFinished(async () => {
    await close();
    await world.close();
    rmSync(folder, { recursive: true, force: true });
  });
  const { discord } = world.services;
  // Polled, because a run's first activity has no details; they come once the game has printed a
  // presence line.
  const shown = () => expect.poll(() => discord.activities().at(-1), { timeout: 30_000 });

  for (const [game, details, large_image] of [
    ["colosseum", "Outskirt Stand", "outskirt_stand"],
    ["xd", "Pokémon HQ Lab", "hq_lab"],
  ]) {
    await page.locator(`#choose-${game}`).click();
    await expect.poll(() => page.evaluate("teko.state()")).toMatchObject({ config: { game } });
    world.tell("fight RIDER WILLIE");
    await page.locator("#play-button").click();
    await shown().toMatchObject({ details, state: "Battling Rider Willie", assets: { large_image } });
    world.tell("exit 0");
    await expect.poll(discord.connections, { timeout: 30_000 }).toBe(0);
  }
  // Messages without a client_id drop out. Exactly two ids, in the order of the loop, mean that
  // each game connected once and under its own application.
  expect(discord.heard.flatMap(({ body }) => body.client_id ?? [])).toEqual(["1001", "1002"]);
  expect(JSON.stringify(await page.evaluate("teko.state()"))).not.toContain("[presence]");
});
