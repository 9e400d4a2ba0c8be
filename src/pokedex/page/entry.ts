/*
 * Offers the Pokédex page as a service that imports its code on demand, and has the Substitute
 * doll's pictures made when a draw reports them due. Such a draw notes the game and ROM as tried,
 * then the pictures are rendered and saved, and a page that is already loaded renews its sprites.
 */
import "./pokedex.css";
import "./trainer-portraits.css";
import { teko } from "../../page/bridge.ts";
import { onDraw, refresh } from "../../page/draw.ts";
import { errorText } from "../../page/errors.ts";
import { lazyPage } from "../../page/lazy-page.ts";
import { chosenGame, current } from "../../page/record.ts";
import type { Services } from "../../page/services.ts";

const page = lazyPage(() => import("./pokedex-page.ts"));
export const pokedexServices = {
  tekoPokedex: { ...page, reset: () => page.loaded()?.reset() },
} satisfies Partial<Services>;

/**
 * A key stays after a failure, so later draws don't try again and again; only a change of game
 * midway takes it out.
 */
const dollsTried = new Set<string>();

async function makeDollPictures(key: string): Promise<void> {
  const game = chosenGame(current()).id;
  const { renderDollIcons } = await import("./doll-icons.ts");
  const icons = await renderDollIcons(await teko.dollModel());
  // They would be kept as the other game's.
  if (game !== chosenGame(current()).id) return void dollsTried.delete(key);
  refresh(await teko.saveDollIcons(icons));
  await page.loaded()?.renewSprites();
}

onDraw("doll-pictures", ({ dollIconsDue, config }) => {
  const key = `${config.game}\0${config.rom}`;
  if (!dollIconsDue || dollsTried.has(key)) return;
  dollsTried.add(key);
  makeDollPictures(key).catch((error) => console.warn(`Substitute doll pictures: ${errorText(error)}`));
});
