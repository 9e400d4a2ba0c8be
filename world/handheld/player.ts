import { join } from "node:path";
import { livedInPlayer } from "../home/player.ts";
import type { World } from "../index.ts";
import type { Player } from "../page/player.ts";

/** The presses that lead to the player's handheld games. */
export function handheldPresses({ page, press, answer, openSettings }: Player, { home }: World) {
  /** Answers the file dialog with a file of the player's Games folder, or one named in full. */
  const pick = (file: string) => answer("Open", file.startsWith("/") ? file : join(home, "Games", file));

  async function chooseImport(item: string): Promise<void> {
    await press("Import");
    await page.getByRole("menuitem", { name: item }).click();
  }

  return {
    pick,
    chooseImport,
    showGbaTab: () => openSettings("gba"),
    async openImport(item: string, file: string): Promise<void> {
      await chooseImport(item);
      await pick(file);
      await page.locator("#import-window[open]").waitFor();
    },
  };
}

/** The same in a launcher and a lived-in world of their own. */
export async function handheldPlayer(...living: Parameters<typeof livedInPlayer>) {
  const player = await livedInPlayer(...living);
  return { ...player, ...handheldPresses(player, player.world) };
}
