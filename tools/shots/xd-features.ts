/*
 * Walks a lived-in XD launcher through its Pokémon, trade, Pokédex, customize and story pages and
 * hands each finished view to `take`, which saves it under its own name. Every step works on the
 * one `page`, so the order counts: each press relies on the page or trade window that the steps
 * before it opened.
 */
import { livedInPlayer } from "../../world/home/player.ts";
import { RIVAL_TRADE_CODE } from "../../world/servers/rooms/trades.ts";
import { take } from "../taking.ts";

/** The feature pages in XD's accent, with what its disc and save hold. */
export async function scene(folder: string): Promise<void> {
  const { page, read, press: pressIn, close } = await livedInPlayer(folder, { game: "xd" });
  // Presses the names strictly in turn, because a later one may only appear after an earlier one:
  // `press("Boxes", "Next box", /Kadabra/)` reaches the Pokémon by way of the second box page.
  async function press(...names: (string | RegExp)[]): Promise<void> {
    for (const name of names) await pressIn(name);
  }

  await page.locator("#nav-pokemon").click();
  await page.locator("#pokemon-storage img").first().waitFor({ timeout: 60_000 });
  await press(/Magmar/);
  await take(page, "xd-pokemon");
  await page.getByLabel("Trade code").fill(RIVAL_TRADE_CODE);
  await press("Join");
  await page.locator("#trade-window").waitFor();
  await press("Boxes", "Next box", /Kadabra/);
  await read(/^Look both over/);
  await take(page, "xd-trade-offers");
  await press("Leave room", "Trade with your Colosseum save");
  await page.locator("#trade-window").waitFor();
  await press("Boxes", "Next box", /Machoke/);
  await read(/Now pick one/);
  await take(page, "xd-trade-between-games");
  await press("Close");

  await page.locator("#nav-pokedex").click();
  await page.getByRole("searchbox", { name: /Pokémon/ }).fill("lu");
  await page.locator("#pokedex-list button", { hasText: "Lugia" }).first().click();
  await page.locator("#pokedex-stage.ready").waitFor();
  await take(page, "xd-pokedex");

  await page.locator("#nav-customize").click();
  await page.getByRole("tab", { name: "Michael" }).click();
  await page.locator("#customize-stage.ready").waitFor();
  await take(page, "xd-customize");

  await page.locator("#nav-story").click();
  await page.locator("#page-story .se-tile").first().waitFor({ timeout: 60_000 });
  // The locator is looked up anew while it waits. When one portrait turns ready the next unready
  // one becomes the first, so this ends only when no unready portrait is left.
  await page.locator(".se-portrait:not(.ready)").first().waitFor({ state: "detached", timeout: 60_000 });
  await take(page, "xd-story");
  await press(/^Shadow Pokémon \d+/, /Teddiursa/);
  await take(page, "xd-story-shadow");
  await close();
}
