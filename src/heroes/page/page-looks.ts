/** The page's copy of the looks. From the first showing on it is the newest, and is sent whole after each change. */
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { saver } from "../../page/saving.ts";
import { hero, setImported } from "../catalogue/catalogue.ts";
import type { Hero, HeroColors } from "../catalogue/hero-record.ts";
import type { HeroLooks } from "../customize/answers.ts";
import { type Looks, normalizeColors } from "../looks/looks-record.ts";

const SAVE_DELAY = 300;

export let looks: HeroLooks | null = null;
/** Why the newest change isn't saved, or the earlier ones aren't there. */
export let saveFailure = "";

/** Draws the page. */
export let draw = (): void => {};
export function drawWith(drawPage: () => void): void {
  draw = drawPage;
}

function tellSaving(failure: string): void {
  saveFailure = failure;
  draw();
}

export const saving = saver({
  delay: SAVE_DELAY,
  send: async () => looks && teko.saveHeroLooks(looks),
  saved: () => tellSaving(""),
  failed: (error) => tellSaving(errorText(error)),
});

/**
 * Follows the chosen game, its save and the imported characters; the player's choices stay the page's. The save's hero
 * comes first, which isn't a change to save.
 */
export async function refreshLooks(): Promise<HeroLooks> {
  const answer = await teko.heroLooks();
  const { game, heroes, saveHero, imported, unreadFile } = answer;
  setImported(imported);
  if (!looks && unreadFile)
    saveFailure = `Your heroes' colours couldn't be read. They are kept in ${unreadFile}.`;
  const shown = looks?.game === game ? looks.shown : saveHero;
  looks = { ...(looks ?? answer), game, heroes, saveHero, imported, shown };
  return looks;
}

export function changeLooks(changes: Partial<Looks>): void {
  if (!looks) return;
  looks = { ...looks, ...changes };
  saving.changed();
  draw();
}

export const colorsOf = (id: string): HeroColors => looks?.colors[id] ?? {};

export const setColors = (id: string, colors: HeroColors): void =>
  changeLooks({ colors: { ...looks?.colors, [id]: normalizeColors(id, colors) } });

/** The hero chosen in the list, whether or not their model could be shown. */
export const chosenHero = (): Hero | null => (looks?.heroes.includes(looks.shown) ? hero(looks.shown) : null);
