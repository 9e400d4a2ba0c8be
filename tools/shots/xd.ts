/*
 * Photographs XD's online tabs, the team builder and the Jukebox in one lived-in launcher, going
 * from page to page by their navigation buttons. Before a picture it mostly waits for something
 * that shows the content has come, such as a badge, a list entry or a sprite.
 */
import { livedInPlayer } from "../../world/home/player.ts";
import { importTeam, TEAM_TEXT } from "../../world/page/team-dialogs.ts";
import { take } from "../taking.ts";

/** Online, the team builder and the Jukebox with XD's accent and data. */

export async function scene(folder: string): Promise<void> {
  const { page, close } = await livedInPlayer(folder, { game: "xd" });
  // Names match exactly here, so "List" can't also hit a button whose longer name contains that
  // word.
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  try {
    await page.locator("#nav-online").click();
    await page.locator("#online-tab-battles .badge").waitFor();
    await take(page, "xd-online-coop");
    await page.locator("#online-tab-replays").click();
    await page.locator("#online-replays li").first().waitFor();
    await take(page, "xd-online-replays");
    await page.locator("#online-tab-battles").click();
    await page.locator(".party-slot img").first().waitFor();
    await take(page, "xd-online-battles");

    await press("New party");
    await page.locator("#team-builder img").first().waitFor();
    await take(page, "xd-team-picker");
    await importTeam(page, TEAM_TEXT);
    await take(page, "xd-team-set");
    await press("Done");

    await page.locator("#nav-jukebox").click();
    await page.locator(".song-button").nth(2).click();
    await page.locator("#jukebox-bar").getByText("Playing").waitFor();
    // Waiting for the message to be detached also passes at once if it isn't there, so this holds
    // whether or not the song has to load something first.
    await page.getByText("Calling in the Ludicolo…").waitFor({ state: "detached", timeout: 120_000 });
    await take(page, "xd-jukebox");
    await page.getByRole("checkbox", { name: "Visualizer" }).uncheck();
    await press("List");
    await take(page, "xd-jukebox-list");
  } finally {
    await close();
  }
}
