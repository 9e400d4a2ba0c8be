/** A story played as an imported character. */
import { rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { writeWhole } from "../../../main/files/atomic-file.ts";
import { attempt, readText } from "../../../main/files/files.ts";
import { dataFolder } from "../../../main/folders.ts";
import { log } from "../../../main/logs/log.ts";
import { asError } from "../../../main/tasks/task-error.ts";
import { taskProgress } from "../../../main/tasks/task-slots.ts";
import { playFolder } from "../../../play/run.ts";
import { presenceOf } from "../../../saves/presence.ts";
import { type GameId, ids } from "../../../settings/games.ts";
import type { ImportedHero } from "../../catalogue/hero-record.ts";
import { knownFolder } from "../../play/known-folders.ts";
import { characters, importer } from "../importer.ts";

/** A file, since a game can outlive the launcher that started it. */
const playedNote = (): string => join(playFolder(), "story-character");

/** Notes whom the story that starts plays as, where that is an imported character. */
export function notePlayedCharacter(id: string | null): void {
  attempt(() => (id ? writeWhole(playedNote(), id) : rmSync(playedNote(), { force: true })));
}

/** The game reads the character's files for as long as it runs. */
export const isBeingPlayed = (id: string): boolean =>
  readText(playedNote()) === id && ids().some((game) => presenceOf(game) !== "closed");

function filesOf(id: string) {
  const paths = characters().paths(id);
  // Made anew when the character is turned round.
  const { size, mtimeMs } = statSync(paths.model);
  return { ...paths, stamp: `${size}:${mtimeMs}` };
}

/** The folder of the character's files for a game; null, with the reason logged, where there is none to be had. */
export async function makeImportedHero(
  rom: string,
  { id, roles, label }: Pick<ImportedHero, "id" | "roles" | "label">,
  game: GameId,
): Promise<string | null> {
  let files: ReturnType<typeof filesOf>;
  try {
    files = filesOf(id);
  } catch (error) {
    log(`The imported character couldn't be read for the story (${asError(error).message}).`);
    return null;
  }
  const job = { rom, game, roles, root: join(files.game, game), data: dataFolder(), id };
  const besides = JSON.stringify([id, roles, files.stamp]);
  try {
    return await knownFolder({ ...job, besides, name: `character-${game}` }, () => {
      taskProgress(`Preparing ${label}…`);
      return importer.ask("storyFolder", job);
    });
  } catch (error) {
    log(
      `The imported character couldn't be made for the story (${asError(error).message}); it plays as the save's own hero.`,
    );
    return null;
  }
}
