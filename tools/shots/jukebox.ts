/*
 * Plays a track in the jukebox and captures the player as a page, a list, a bar on another page
 * and a window of its own. The track keeps playing from step to step, and the finally block closes
 * the player even when a step fails.
 */
import { join } from "node:path";
import { livedInPlayer } from "../../world/home/player.ts";
import { SHOTS, take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { page, close } = await livedInPlayer(folder);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  try {
    await page.locator("#nav-jukebox").click();
    await page.getByTitle("Phenac City").click();
    await page.locator("#jukebox-bar").getByText("Playing").waitFor();
    // Waiting for this line to leave keeps the loading notice out of the first shot.
    await page.getByText("Calling in the Ludicolo…").waitFor({ state: "detached" });
    await take(page, "jukebox");
    await press("List");
    await take(page, "jukebox-list");
    await page.getByRole("checkbox", { name: "Visualizer" }).uncheck();
    await page.getByRole("tab", { name: "Sound effects" }).click();
    await press("Compact list");
    await take(page, "jukebox-effects");
    await page.getByRole("tab", { name: "Favorites" }).click();
    await page.locator("#jukebox-panel").getByRole("button", { name: "Play", exact: true }).click();
    await take(page, "jukebox-favorites");
    await page.locator("#nav-play").click();
    await take(page, "jukebox-bar");
    await page.locator("#nav-jukebox").click();
    await page.getByRole("checkbox", { name: "Visualizer" }).check();
    // The wait for the new page starts before the press, because a window that opened first would
    // go unnoticed.
    const opened = page.context().waitForEvent("page");
    await press("Pop out");
    const own = await opened;
    await own.locator("#jukebox-bar").getByText("Playing").waitFor();
    await take(page, "jukebox-popped");
    await take(own, "jukebox-window");
    await own.setViewportSize({ width: 640, height: 480 });
    // This shot is written directly to the folder, at the 640 by 480 set above.
    await own.screenshot({ path: join(SHOTS, "jukebox-window-640.png") });
  } finally {
    await close();
  }
}
