/*
 * Takes the online page through co-op, battles and replays, including a battle whose connection is
 * cut. One player and one page serve the whole scene, so each game has to be stopped before the
 * next begins.
 */
import { writeFileSync } from "node:fs";
import { livedInPlayer } from "../../world/home/player.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { world, page, close } = await livedInPlayer(folder);
  // The search covers the online page unless within narrows it, for instance to one host's room,
  // and the first match is clicked.
  const press = (name: string, within = "#page-online") =>
    page.locator(within).getByRole("button", { name, exact: true }).first().click();
  async function stopGame(button: string): Promise<void> {
    await press(button);
    // The banner stands for a running game, so waiting for it to go stops the next step from
    // starting too early.
    await page.locator("#online-banner").waitFor({ state: "detached" });
  }
  const rivalsRoom = (host: string) => `#online-rooms li:has-text("${host}")`;

  await page.locator("#nav-online").click();
  await page.locator("#online-tab-battles .badge").waitFor();
  await take(page, "online-coop");
  await page.locator("#online-tab-battles").click();
  await page.locator(".party-slot img").first().waitFor();
  await take(page, "online-battles");

  await page.getByRole("radio", { name: "Desert runners" }).click();
  await page.getByLabel("Format", { exact: true }).selectOption("quarn");
  await press("Customise");
  await page.getByLabel("Soul Dew allowed").check();
  await page.setViewportSize({ width: 900, height: 600 });
  // scrollIntoView brings the part to the top of the view even if it is already partly visible,
  // which scrollIntoViewIfNeeded might not do.
  await page.locator("#online-format").evaluate((part) => part.scrollIntoView());
  await take(page, "online-format");
  await press("Done");

  await press("Create room");
  await page.locator("#online-banner").waitFor();
  await take(page, "online-waiting");
  await stopGame("Leave");

  await page.getByRole("radio", { name: "Story party" }).click();
  await press("Join Marlowe's room", rivalsRoom("Marlowe"));
  // Two picks are made for the shot, the third entry and then the first. The second entry follows
  // below, before the battle starts.
  for (const slot of [2, 0]) await page.locator("#online-pick .pick").nth(slot).click();
  await take(page, "online-pick");

  // The hold file has to be in place before Battle is pressed, so that the game finds it from the
  // start.
  writeFileSync(`${world.env.WORLD_GAME_COMMANDS}.hold`, "3");
  await page.locator("#online-pick .pick").nth(1).click();
  await press("Battle", "#online-pick");
  await page.locator("#console-toggle").click();
  await page.locator("#console-output").getByText("turn 2:").waitFor();
  await take(page, "log-battle");
  await page.locator("#console-close").click();
  await take(page, "online-battling");
  // Cutting the matching connections in mid-battle brings up the lost banner that the next line
  // waits for.
  world.services.rooms.cut(/rooms\/new/);
  await page.locator("#online-banner.lost").waitFor();
  await take(page, "online-lost");
  await page.locator("#console-toggle").click();
  await page.locator("#console-expand").click();
  await take(page, "log-expanded");
  await page.locator("#console-close").click();
  await stopGame("Leave");

  await page.locator("#online-tab-replays").click();
  await page.locator("#online-replays li").first().waitFor();
  await take(page, "online-replays");
  await page.locator(".replay-file button").nth(1).click();
  await take(page, "online-replay-delete");
  await page.keyboard.press("Escape");
  await press("Watch", '#online-replays li:has-text("Marlowe vs Juniper")');
  await page.getByText("Turn 3 of").waitFor();
  await take(page, "online-replay");
  await stopGame("Stop replay");

  await page.locator("#online-tab-coop").click();
  await press("Host game");
  await page.locator(".coop-code").waitFor();
  await take(page, "online-hosting");
  // The hosted game is told to exit before the player closes.
  world.tell("exit 0");
  await close();
}
