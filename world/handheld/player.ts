import { join } from "node:path";
import { closeBy, openLauncher } from "../../shell/drive.ts";
import { livedInWorld } from "../index.ts";

/** A launcher in a lived-in world, and the presses that lead to the player's handheld games. */
export async function handheldPlayer(folder: string, choices: Parameters<typeof livedInWorld>[1] = {}) {
  const world = await livedInWorld(folder, choices);
  const launcher = await openLauncher(world);
  const { page } = launcher;
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();

  async function answer(button: string, file?: string): Promise<void> {
    const dialog = await launcher.dialog();
    if (file) await dialog.getByLabel("File", { exact: true }).fill(file);
    await closeBy(dialog, () => dialog.getByRole("button", { name: button }).click());
  }

  /** Answers the file dialog with a file of the player's Games folder, or one named in full. */
  const pick = (file: string) =>
    answer("Open", file.startsWith("/") ? file : join(world.home, "Games", file));

  async function chooseImport(item: string): Promise<void> {
    await press("Import");
    await page.getByRole("menuitem", { name: item }).click();
  }

  return {
    world,
    page,
    press,
    answer,
    pick,
    chooseImport,
    async showGbaTab(): Promise<void> {
      await page.locator("#settings-cog").click();
      await press("Game Boy Advance");
    },
    async openImport(item: string, file: string): Promise<void> {
      await chooseImport(item);
      await pick(file);
      await page.locator("#import-window[open]").waitFor();
    },
    async close(): Promise<void> {
      await launcher.close();
      await world.close();
    },
  };
}
