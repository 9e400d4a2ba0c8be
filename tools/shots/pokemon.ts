/*
 * Follows the Pokémon page through a Shadowtrade prompt, an online trade with a rival, a trade
 * between two saves and a failed code. The trades run in that order on one player, so the storage
 * each one starts from is what the last one left.
 */
import { livedInPlayer } from "../../world/home/player.ts";
import { RIVAL_TRADE_CODE } from "../../world/servers/rooms/trades.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { world, page, close } = await livedInPlayer(folder);
  const press = (name: string | RegExp) =>
    page.locator("#page-pokemon").getByRole("button", { name, exact: true }).first().click();
  // Opens the boxes afresh and steps forward once, so the name is looked up in the second box
  // whatever was shown before.
  async function pickFromSecondBox(name: RegExp): Promise<void> {
    await press("Boxes");
    await press("Next box");
    await press(name);
  }

  await page.locator("#nav-pokemon").click();
  await page.locator("#pokemon-storage img").first().waitFor({ timeout: 60_000 });
  await take(page, "pokemon");
  await press(/Entei/);
  await take(page, "pokemon-party");
  await press("Send to Shadowtrade");
  await take(page, "shadowtrade-confirm");
  // Escape leaves the prompt unconfirmed, so the scene goes on without sending Entei.
  await page.keyboard.press("Escape");
  await pickFromSecondBox(/Gyarados/);
  await take(page, "pokemon-box");

  await page.getByLabel("Trade code").fill(RIVAL_TRADE_CODE);
  await press("Join");
  await page.locator("#trade-window").waitFor();
  await take(page, "trade-room");
  await pickFromSecondBox(/Sparky/);
  await page.getByText("You · ").waitFor();
  await take(page, "trade-offers");
  await press("Compare every stat");
  await take(page, "trade-every-stat");
  await page.keyboard.press("Escape");
  await press(/^Ready/);
  await page.getByText("Trade complete!").waitFor();
  await take(page, "trade-complete");
  await press("Leave room");

  // void discards the launch's promise, so evaluate returns at once and the next line waits for
  // the page to show the live game instead.
  await page.evaluate("void teko.launchGame()");
  await page.getByText("Live from the game").waitFor();
  world.tell("menu");
  await page.locator("#pokemon-notice").waitFor();
  await press("Trade with your XD save");
  await pickFromSecondBox(/Machoke/);
  await page.getByText("Now pick one").waitFor();
  await press(/Bolt/);
  await take(page, "trade-between-games");
  await press(/^Trade Machoke/);
  await take(page, "trade-running");
  // The running trade is captured before the game is told "field", because the wait for the
  // arrived trade comes after that.
  world.tell("field");
  await page.locator(".trade-columns").waitFor();
  await take(page, "trade-arrived");
  await press("Close");
  await page.getByLabel("Trade code").fill("nonsense");
  await press("Join");
  // A code that can't be joined shows a problem next to the form, and this shot includes it.
  await page.locator("#trade-start .problem").waitFor();
  await take(page, "pokemon-traded");
  await press("Make a trade code");
  await page.getByText("Waiting for someone to join").first().waitFor();
  await take(page, "trade-code");
  world.tell("exit 0");
  await close();
}
