/** A player's hero and colours in an online battle. */
import { recordOf } from "../../rules/values.ts";
import type { HeroColors } from "../catalogue/hero-record.ts";
import { type Looks, normalizeColors } from "../looks/looks-record.ts";

/** Who can battle, in the order of the game's numbers for them. */
const HERO_NUMBERS = ["wes", "brendan", "may", "red", "leaf", "michael"] as const;

export type Look = { hero: (typeof HERO_NUMBERS)[number]; colors: HeroColors };
/** The repainted battle model, and the folder of its repainted HD images. */
export type MadeLook = { file: string; hd: string | null };

/** Of a look that comes from another launcher. */
export function normalizeLook(look: unknown): Look | null {
  const given = recordOf(look);
  const hero = HERO_NUMBERS.find((id) => id === given.hero);
  return hero ? { hero, colors: normalizeColors(hero, given.colors) } : null;
}

export const painted = (look: Look | null): look is Look => Object.keys(look?.colors ?? {}).length > 0;

/** The hero chosen for battles, else the save's, else Wes: the first of them that is `available`. */
export function onlineLook({ online, colors }: Looks, saveHero: string, available: readonly string[]): Look {
  const usable = (id: string | null) => HERO_NUMBERS.find((one) => one === id && available.includes(one));
  const hero = usable(online) ?? usable(saveHero) ?? "wes";
  return { hero, colors: normalizeColors(hero, colors[hero]) };
}

export const lookLines = (looks: (Look | null)[], made: (MadeLook | null)[]): string[] =>
  looks.flatMap((look, side) =>
    look
      ? ["look", side, HERO_NUMBERS.indexOf(look.hero), ...(made[side] ? [made[side].file] : [])].join(" ")
      : [],
  );
