/*
 * Deletes each memory card of the world after the player has opened, then captures what the
 * Pokémon page says without a save.
 */
import { rmSync } from "node:fs";
import { handheldPlayer } from "../../world/handheld/player.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { world, page, read, close } = await handheldPlayer(folder);
  for (const card of Object.values(world.cards)) rmSync(card, { recursive: true });
  await page.locator("#nav-pokemon").click();
  await read(/^No Colosseum save yet/);
  await take(page, "pokemon-no-save");
  await close();
}
