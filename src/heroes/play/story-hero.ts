/** The hero that the player chose on the Customize page for every story save. */
import { attempt } from "../../main/files.ts";
import { log } from "../../main/log.ts";
import type { Run } from "../../play/run.ts";
import type { GameId } from "../../settings/games.ts";
import { hero } from "../catalogue/catalogue.ts";
import type { Hero } from "../catalogue/hero-record.ts";
import { readLooks } from "../looks/looks-file.ts";
import { storyHero } from "../looks/looks-record.ts";

/** Null where each save keeps its own hero. */
export const chosenStoryHero = (game: GameId): Hero | null =>
  attempt(() => hero(storyHero(readLooks(), game)));

export function playAsStoryHero({ game, variables }: Pick<Run, "game" | "variables">): void {
  const chosen = game.features.has("playAs") ? chosenStoryHero(game.id) : null;
  if (!chosen || chosen.imported) return;
  variables.TEKO_PLAYER = chosen.id;
  log(`The story plays as ${chosen.label} (Customize).`);
}
