/*
 * Captures three Pokédex entries with the later generations switched on. One page serves all
 * three, so shown puts the search and pointer back in a neutral state each time.
 */
import { livedInPlayer } from "../../world/home/player.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const { page, close } = await livedInPlayer(folder, {
    settings: {
      battleRules: 7,
      generation4Pokemon: true,
      generation6Pokemon: true,
      generation7Pokemon: true,
    },
  });
  async function shown(pokemon: string, name: string): Promise<void> {
    const search = page.getByRole("searchbox", { name: /Pokémon/ });
    const row = page.locator("#pokedex-list button", { hasText: pokemon });
    await search.fill(pokemon);
    await row.click();
    // The search was needed just to find the row. Clearing it restores the full list, and dropping
    // the focus and moving the mouse away keep highlights out of the shot.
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
}
