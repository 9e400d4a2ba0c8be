/*
 * Captures the team builder's dialogs, from the picker through pasted text to a single Pokémon's
 * editor.
 */
import { livedInPlayer } from "../../world/home/player.ts";
import { importTeam, lendDialogs, openBuilder, TEAM_TEXT } from "../../world/page/team-dialogs.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { page, close } = await livedInPlayer(folder);
  // This has to come first, as the text evaluated further down expects the page to know dialogs.
  await lendDialogs(page);
  await openBuilder(page, null, { name: "Desert runners" });
  await take(page, "team-picker");
  await importTeam(page, `${TEAM_TEXT}\n\nGarchomp`);
  await take(page, "team-text");
  await page.keyboard.press("Escape");
  await take(page, "team-set");
  await page.getByLabel("Move 2", { exact: true }).fill("fire");
  await take(page, "team-moves");
  // force skips Playwright's checks, so the click doesn't wait for whatever may cover the button.
  await page.getByRole("button", { name: "Done" }).click({ force: true });
  await page.evaluate("dialogs.openPokemonEditor({ area: 'party', box: 0, slot: 4 })");
  await take(page, "pokemon-editor");
  await close();
}
