/*
 * Makes sure the chosen language can be played before a game starts, and tells whether a
 * checkout's game can read language packs at all. `ensureLanguage` compares the installed pack
 * with the catalog, downloads it if they differ, and reports through the log and the running task.
 * A failed download stops the play only when no usable pack is in place.
 */
import { join } from "node:path";
import { readText } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame } from "../../main/preferences.ts";
import { mayPass, refused } from "../../main/tasks/task-error.ts";
import { slots, taskProgress } from "../../main/tasks/task-slots.ts";
import { get } from "../../settings/games.ts";
import { install } from "./language-install.ts";
import { catalogFor, chosenFolder, folder, needsInstall } from "./language-packs.ts";

export const languageFolder = (game: unknown = activeGame().id): string => folder(dataFolder(), game);

/** Whether the game of a checkout reads language packs; XD's texts need a newer reader. */
export function gameReadsLanguages(checkout: string, game: unknown = activeGame().id): boolean {
  const reader = readText(join(checkout, "host", "language.c"));
  return reader !== null && (get(game).id !== "xd" || reader.includes("teko_language_open"));
}

/** Downloads the chosen language's pack before a play, when it isn't there yet. */
export async function ensureLanguage(settings: { language?: unknown }): Promise<void> {
  const languages = languageFolder();
  // Null for a language outside the catalog, such as a player's own pack, and for a pack whose
  // marker has the catalog's `sha256`.
  const pack = needsInstall(settings, languages, catalogFor(activeGame().id));
  if (!pack) return;
  log(`Downloading the ${pack.name} language pack (${(pack.size / 1048576).toFixed(1)} MB).`);
  // Starts undefined, not null, so that a first report without a percentage is still shown.
  let shown: number | null | undefined;
  const onProgress = (have: number, size: number) => {
    // The last chunk may overshoot the expected size and is reported before the download breaks
    // off: 1050 of 1000 bytes would be 105, hence the cap.
    const percent = size ? Math.min(100, Math.round((have / size) * 100)) : null;
    if (!slots.operation || percent === shown) return;
    shown = percent;
    taskProgress(`Downloading ${pack.name}…`, percent);
  };
  try {
    const { aside } = await install(languages, pack, onProgress);
    if (aside) log(`Your own ${pack.name} language folder is kept as ${aside}.`);
  } catch (error) {
    // The message goes inside parentheses in a longer sentence, so its full stop is cut.
    const message = (error as Error).message.replace(/\.$/, "");
    // `install` swaps folders only after the download is checked, so an older pack is still there
    // after a failed one.
    if (chosenFolder(settings, languages)) {
      log(
        `Couldn't download the new ${pack.name} language pack (${message}): the game plays with the one it has.`,
      );
      return;
    }
    throw mayPass(
      refused(
        `Couldn't download the ${pack.name} language pack (${message}). Check your connection, or choose English under Settings → Gameplay.`,
      ),
    );
  }
  log(`The ${pack.name} language pack is ready.`);
}
