/*
 * Walks once through the Customize page of a lived-in player and takes a picture at each stop. The
 * steps build on one another in one window: built-in characters first, then the motorcycle, then
 * two imported models.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { smallGlb } from "../../world/heroes/own/small-glb.ts";
import { livedInPlayer } from "../../world/home/player.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { world, page, dialog, close } = await livedInPlayer(folder);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  async function choose(name: string): Promise<void> {
    await page.getByRole("tab", { name }).click();
    // The stage gets its `ready` class once the model can be shown; a picture before that could
    // miss it.
    await page.locator("#customize-stage.ready").waitFor();
  }
  async function bringIn(name: string): Promise<void> {
    await press("Import model…");
    // The press opens a file dialog, which is answered with a path in the world's downloads. The
    // file must already lie there, and its name without `.glb` is the tab chosen next.
    await (await dialog()).press("Open", join(world.downloads, `${name}.glb`));
    await choose(name);
  }
  await page.locator("#nav-customize").click();
  await choose("Wes");
  await take(page, "customize");
  await choose("May");
  await press("Sunset");
  await press("Shirt and bandana");
  await page.getByLabel("Motion", { exact: true }).selectOption("snag");
  // The note appears for this motion and belongs in the picture.
  await page.locator("#customize-motion-note").waitFor();
  await take(page, "customize-mixing");
  await choose("Motorcycle");
  await press("Shadow");
  await take(page, "customize-motorcycle");
  await bringIn("Juniper");
  await take(page, "customize-own-character");
  writeFileSync(join(world.downloads, "Statue.glb"), smallGlb());
  await bringIn("Statue");
  await take(page, "customize-no-skeleton");
  await close();
}
