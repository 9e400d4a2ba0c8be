/** A player at the launcher's window, on the way to later generations' models. */
import { join } from "node:path";
import { closeBy, openLauncher } from "../../shell/drive.ts";
import { livedInWorld } from "../index.ts";

export async function modelsPlayer(...living: Parameters<typeof livedInWorld>) {
  const world = await livedInWorld(...living);
  const launcher = await openLauncher(world);
  const { page } = launcher;
  await page.emulateMedia({ reducedMotion: "reduce" });
  const press = (name: string | RegExp) =>
    page.locator("main, dialog").getByRole("button", { name, exact: true }).first().click();
  const go = (name: string) =>
    page.getByRole("navigation", { name: "Pages" }).getByRole("button", { name }).click();
  return {
    world,
    page,
    press,
    go,
    read: (words: string | RegExp) => page.getByText(words).filter({ visible: true }).first().waitFor(),
    async openGenerations() {
      await page.getByRole("button", { name: "Settings", exact: true }).click();
      await page.locator('[data-tab="generations"]').first().click();
    },
    /** Presses a button, and answers its file dialog with a file of the downloads folder. */
    async choose(button: string, name: string) {
      await page.locator("main, dialog").getByRole("button", { name: button }).last().click();
      const dialog = await launcher.dialog();
      await dialog.getByLabel("File", { exact: true }).fill(join(world.downloads, name));
      await closeBy(dialog, () => dialog.getByRole("button", { name: "Open" }).click());
    },
    async close() {
      await launcher.close();
      await world.close();
    },
  };
}
