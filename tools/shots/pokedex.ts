import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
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
  async function shown(pokemon: string, name: string): Promise<void> {
    const search = page.getByRole("searchbox", { name: /Pokémon/ });
    const row = page.locator("#pokedex-list button", { hasText: pokemon });
    await search.fill(pokemon);
    await row.click();
    await search.clear();
    await search.blur();
    await row.scrollIntoViewIfNeeded();
    await page.mouse.move(0, 0);
    await page.locator("#pokedex-stage.ready").waitFor();
    await take(page, name);
  }
  await page.locator("#nav-pokedex").click();
  await shown("Charizard", "pokedex");
  await shown("Eevee", "pokedex-family");
  await shown("Lucario", "pokedex-later");
  await close();
  await world.close();
}
