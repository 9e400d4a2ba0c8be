/*
 * Captures the banners, offer and settings for model packs, from a missing choice to replacing the
 * game's own models. The player is closed even when a step fails.
 */
import { modelsPlayer } from "../../world/packs/player.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const settings = { generation4Pokemon: true, generation7Pokemon: true };
  const { page, read, press, choose, close } = await modelsPlayer(folder, { settings });
  try {
    await read("isn't chosen");
    await take(page, "model-banners");
    await press("Open Settings");
    await page.locator("#gen4Models").selectOption("pbr");
    await page.locator("#model-offer").waitFor();
    // The same file is used twice with opposite results: it can't be used as the disc asked for
    // here, but it is accepted further down as the ROM.
    await choose("Choose disc", "Ultra Sun.3ds");
    await read("can't be used");
    await take(page, "model-offer");
    await press("Not now");
    await choose("Choose ROM", "Ultra Sun.3ds");
    await read("Your ROM is ready");
    await page.setViewportSize({ width: 900, height: 600 });
    await page.locator('[data-pane="generations"] details.fold > summary').click();
    await page.locator("#usum-row").evaluate((row) => row.scrollIntoView());
    await take(page, "model-sources");
    await page.locator("#ownModels").selectOption("3ds");
    await read("Replace the game's own models?");
    await take(page, "replace-models");
  } finally {
    await close();
  }
}
