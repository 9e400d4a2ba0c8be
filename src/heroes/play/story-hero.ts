/** The hero that the player chose on the Customize page for every story save. */
import { attempt } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import type { Run } from "../../play/run.ts";
import type { GameId } from "../../settings/games.ts";
import { hero } from "../catalogue/catalogue.ts";
import type { Hero } from "../catalogue/hero-record.ts";
import { importedCharacters } from "../import/importer.ts";
import { makeImportedHero, notePlayedCharacter } from "../import/story/story-character.ts";
import { readLooks } from "../looks/looks-file.ts";
import { storyHero } from "../looks/looks-record.ts";

/** Null where each save keeps its own hero. */
const chosenStoryHero = (game: GameId): Hero | null =>
  attempt(() => {
    importedCharacters();
    return hero(storyHero(readLooks(), game));
  });

export async function playAsStoryHero({
  game,
  disc,
  variables,
}: Pick<Run, "game" | "disc" | "variables">): Promise<void> {
  const chosen = game.features.has("playAs") ? chosenStoryHero(game.id) : null;
  notePlayedCharacter(chosen?.imported ? chosen.id : null);
  if (!chosen) return;
  if (chosen.imported) {
    const folder = await makeImportedHero(disc, chosen, game.id);
    if (!folder) return notePlayedCharacter(null);
    variables.TEKO_HERO_MODEL = folder;
  }
  // Either game reads a character's files in place of Wes's.
  variables.TEKO_PLAYER = chosen.imported ? "wes" : chosen.id;
  log(`The story plays as ${chosen.label} (Customize).`);
}
