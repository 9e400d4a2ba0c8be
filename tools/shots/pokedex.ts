import { openLauncher } from "../../shell/drive.ts";
import { livedInWorld } from "../../world/index.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const world = await livedInWorld(folder, {
    settings: {
      battleRules: 7,
      generation4Pokemon: true,
      generation6Pokemon: true,
      generation7Pokemon: true,
    },
  });
  const { page, close } = await openLauncher(world);
  async function shown(key: string, name: string): Promise<void> {
    await page.locator(`#pokedex-list [data-key="${key}"]`).click();
    await page.locator("#pokedex-stage.ready").waitFor();
    await take(page, name);
  }
  await page.locator("#nav-pokedex").click();
  await shown("6", "pokedex");
  await shown("133", "pokedex-family");
  await shown("pack:generation:448", "pokedex-later");
  await close();
  await world.close();
}
