/** One version as a file to share. */
import { attempt } from "../../main/files/files.ts";
import { numberOf, recordOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { uniqueName, type Version } from "../edit-rules.ts";
import type { StoryView } from "../story-data.ts";
import { normalizeVersion, versionName } from "./normalize.ts";

const FORMAT = "quarn-story-edits";
const FORMAT_VERSION = 1;

/**
 * The id stays behind, so an imported copy gets one of its own. importVersion reads back the
 * fields written here, apart from the export time.
 */
export function exportVersion({ name, trainers, shadows, shops, prices }: Version, game: GameId): string {
  const exported = new Date().toISOString();
  return JSON.stringify(
    { format: FORMAT, formatVersion: FORMAT_VERSION, game, name, exported, trainers, shadows, shops, prices },
    null,
    1,
  );
}

/**
 * "Hard mode!" for XD becomes "Hard-mode.xd-edits.json". A name such as "../?" loses all its
 * characters and falls back to "story-edits".
 */
export const sharedFileName = (name: string, game: GameId): string =>
  `${
    name
      .replace(/[^\w -]/g, "")
      .trim()
      .replace(/ +/g, "-") || "story-edits"
  }.${game}-edits.json`;

/** A new version, named as none of `taken` is. */
export function importVersion(text: string, data: StoryView, taken: readonly string[]): Version {
  // Text that doesn't parse ends in the same sentence as JSON of another kind, through the format
  // check below.
  const { format, formatVersion, game, name, trainers, shadows, shops, prices } = recordOf(
    // Some editors begin a file with a byte-order mark.
    attempt(() => JSON.parse(text.replace(/^\uFEFF/, ""))),
  );
  if (format !== FORMAT) throw new Error("That file isn't a set of story edits.");
  // A version written as the string "2" is refused too, while a file without the field passes.
  if (numberOf(formatVersion) > FORMAT_VERSION) {
    throw new Error("That file was made by a newer launcher. Update the launcher to open it.");
  }
  if (game !== data.game) {
    throw new Error(
      `That file's edits are for Pokémon ${game === "xd" ? "XD" : "Colosseum"}. Switch to that game to import them.`,
    );
  }
  // The name is cleaned before it is compared with `taken`, since cleaning could make two names
  // alike.
  return normalizeVersion(
    { name: uniqueName(versionName(name, "Imported edits"), taken), trainers, shadows, shops, prices },
    data,
  );
}
