import { openLauncher } from "../../shell/drive.ts";
import { livedInWorld } from "../../world/index.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const world = await livedInWorld(folder);
  const { page, close } = await openLauncher(world);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  async function choose(name: string): Promise<void> {
    await page.getByRole("tab", { name }).click();
    await page.locator("#customize-stage.ready").waitFor();
  }
  await page.locator("#nav-customize").click();
  await choose("Wes");
  await take(page, "customize");
  await choose("May");
  await press("Sunset");
  await press("Shirt and bandana");
  await page.getByLabel("Motion", { exact: true }).selectOption("snag");
  await page.locator("#customize-motion-note").waitFor();
  await take(page, "customize-mixing");
  await choose("Motorcycle");
  await press("Shadow");
  await take(page, "customize-motorcycle");
  await close();
  await world.close();
}
