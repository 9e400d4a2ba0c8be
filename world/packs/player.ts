/** A player at the launcher's window, on the way to later generations' models. */
import { join } from "node:path";
import { livedInWorld } from "../index.ts";
import { openLauncher } from "../launcher.ts";
import { playerAt } from "../page/player.ts";

export async function modelsPlayer(...living: Parameters<typeof livedInWorld>) {
  const world = await livedInWorld(...living);
  const launcher = await openLauncher(world);
  const player = playerAt(launcher);
  const { page } = player;
  await page.emulateMedia({ reducedMotion: "reduce" });
  return {
    world,
    ...player,
    read: (words: string | RegExp) => page.getByText(words).filter({ visible: true }).first().waitFor(),
    openGenerations: () => player.openSettings("generations"),
    /** Presses a button, and answers its file dialog with a file of the downloads folder. */
    async choose(button: string, name: string) {
      await page.locator("main, dialog").getByRole("button", { name: button }).last().click();
      await player.answer("Open", join(world.downloads, name));
    },
    async close() {
      await launcher.close();
      await world.close();
    },
  };
}
