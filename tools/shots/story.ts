/*
 * Edits a trainer's team, a shop and the randomizer, taking shots of the story editor along the
 * way. The last part returns to the editor after the randomizer was applied, to capture the note
 * about teams that appears then.
 */
import { livedInPlayer } from "../../world/home/player.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { page, close } = await livedInPlayer(folder, {
    settings: { randomizer: true, randomizerSeed: "00A3F29C" },
  });
  const editor = page.locator("#page-story");
  // Without exact, a plain string matches any part of a button's name, so the first match in page
  // order decides.
  const press = (name: string | RegExp) => editor.getByRole("button", { name }).first().click();
  async function shown(name: string): Promise<void> {
    // The locator is looked up again until no portrait without the ready class remains, so the
    // shot has no half-loaded pictures. It passes at once when there are none.
    await editor.locator(".se-portrait:not(.ready)").first().waitFor({ state: "detached", timeout: 60_000 });
    await take(page, name);
  }
  await page.locator("#nav-story").click();
  await press(/Phenac City/);
  await editor.locator("button.se-tile").first().click();
  await editor.getByLabel("Pokémon", { exact: true }).fill("Arcanine");
  await page.keyboard.press("Enter");
  await press("Use competitive moves");
  await editor.getByText("Ability, nature and stats").click();
  await shown("story-member");
  await press("Done");
  // The pattern includes the edit marker, so the click also waits until the change above shows in
  // the list.
  await press(/^Phenac City Edited 10/);
  await shown("story");
  await page.locator("#story-search").fill("cipher");
  await shown("story-search");
  await press(/^Shadow Pokémon \d+/);
  await press(/Flaaffy/);
  await take(page, "story-shadow");
  await press(/^Shops/);
  await press(/The Under Poké Mart/);
  await editor.getByLabel("Revive price").fill("0");
  await editor.getByPlaceholder("Choose an item").fill("Repel");
  await page.keyboard.press("Enter");
  await press("Add to the shop");
  await take(page, "story-shop");
  await press("Delete");
  await take(page, "story-delete");
  // Escape closes the question after its shot, and the deletion is not confirmed.
  await page.keyboard.press("Escape");

  await page.locator("#settings-cog").click();
  await page.locator('[data-tab="randomizer"]').click();
  await take(page, "randomizer");
  await page.locator("#randomizer-apply").click();
  await take(page, "randomizer-apply");
  await page.locator("#randomizer-confirm").click();
  // The last button in the message is the one pressed, so the order of its buttons matters here.
  await page.locator("#message").getByRole("button").last().click();
  await page.setViewportSize({ width: 900, height: 600 });
  await page.locator("#randomizer-spoilers").scrollIntoViewIfNeeded();
  await take(page, "randomizer-your-save");
  await page.locator("#nav-story").click();
  await press(/^Places/);
  await page.locator("#story-teams-note").waitFor();
  await shown("story-run-note");
  await close();
}
