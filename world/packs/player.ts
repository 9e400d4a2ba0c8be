/** A player at the launcher's window, on the way to later generations' models. */
import { join } from "node:path";
import { livedInPlayer } from "../home/player.ts";

export async function modelsPlayer(...living: Parameters<typeof livedInPlayer>) {
  const player = await livedInPlayer(...living);
  const { page, world } = player;
  await page.emulateMedia({ reducedMotion: "reduce" });
  return {
    ...player,
    read: (words: string | RegExp) => page.getByText(words).filter({ visible: true }).first().waitFor(),
    openGenerations: () => player.openSettings("generations"),
    /** Presses a button, and answers its file dialog with a file of the downloads folder. */
    async choose(button: string, name: string) {
      await page.locator("main, dialog").getByRole("button", { name: button }).last().click();
      await player.answer("Open", join(world.downloads, name));
    },
  };
}
