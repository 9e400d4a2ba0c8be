/** What the player chose on the Customize page. Set the imported characters first: a choice may name one. */
import { recordOf, textOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { hero, heroIn, IMPORTED_PREFIX } from "../catalogue/catalogue.ts";
import type { Hero, HeroColors } from "../catalogue/hero-record.ts";
import { HEROES } from "../catalogue/hero-table.ts";
import { isColour } from "../colours/lab.ts";

export type Looks = {
  /** For every hero of the discs, the regions that were given a colour. */
  colors: Record<string, HeroColors>;
  /** The hero that the page showed last. */
  shown: string;
  /** Who battles online; null is the hero of the player's save. */
  online: string | null;
  /** Who every story save is played as; null lets each keep its own. */
  story: string | null;
};

export function normalizeColors(heroId: unknown, colors: unknown): HeroColors {
  const kept: HeroColors = {};
  for (const { id } of hero(heroId)?.regions ?? []) {
    const colour = textOf(recordOf(colors)[id]);
    if (isColour(colour)) kept[id] = colour.toLowerCase();
  }
  return kept;
}

const playable = (found: Hero | null): Hero | null => (found?.playable === false ? null : found);

/** An imported character that can't be read now may be there again the next time. */
const isAway = (id: string): boolean => id.startsWith(IMPORTED_PREFIX) && !hero(id);

export function normalizeLooks(saved: unknown): Looks {
  const { colors, shown, online, story } = recordOf(saved);
  const battler = playable(hero(online));
  return {
    colors: Object.fromEntries(HEROES.map(({ id }) => [id, normalizeColors(id, recordOf(colors)[id])])),
    shown: hero(shown)?.id ?? "wes",
    online: battler && !battler.imported ? battler.id : null,
    story: isAway(textOf(story)) ? textOf(story) : (playable(hero(story))?.id ?? null),
  };
}

/** The hero that every save of the game is played as, or null where each keeps its own. */
export const storyHero = ({ story }: Looks, game: GameId): string | null =>
  playable(heroIn(story, game)) ? story : null;
