import "./pokedex.css";
import "./trainer-portraits.css";
import { teko } from "../../page/bridge.ts";
import { onDraw, refresh } from "../../page/draw.ts";
import { errorText } from "../../page/errors.ts";
import { lazyPage } from "../../page/lazy-page.ts";
import type { Services } from "../../page/services.ts";

const page = lazyPage(() => import("./pokedex-page.ts"));
export const pokedexServices = {
  tekoPokedex: { ...page, reset: () => page.loaded()?.reset() },
} satisfies Partial<Services>;

async function makeDollPictures(): Promise<void> {
  const { renderDollIcons } = await import("./doll-icons.ts");
  refresh(await teko.saveDollIcons(await renderDollIcons(await teko.dollModel())));
  await page.loaded()?.renewSprites();
}

const dollsTried = new Set<string>();

onDraw("doll-pictures", ({ dollIconsDue, config }) => {
  const key = `${config.game}\0${config.rom}`;
  if (!dollIconsDue || dollsTried.has(key)) return;
  dollsTried.add(key);
  makeDollPictures().catch((error) => console.warn(`Substitute doll pictures: ${errorText(error)}`));
});
