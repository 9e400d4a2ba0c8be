/** Both games' playlists in one file. Each has its own: a song's id means another song on the other disc. */
import { join } from "node:path";
import { dataFolder } from "../main/folders.ts";
import { activeGame, requireFeature } from "../main/preferences.ts";
import { storedRecord } from "../main/stored-record.ts";
import { ids } from "../settings/games.ts";
import { normalize, normalizeAll, type Playlists } from "./playlists.ts";

const stored = storedRecord({
  file: () => join(dataFolder(), "jukebox-playlists.json"),
  name: "The playlists",
});

export function readJukeboxPlaylists(): Playlists {
  requireFeature("jukebox", "The Jukebox");
  return normalize(stored.read()?.[activeGame().id]);
}

export function saveJukeboxPlaylists(given: unknown): Playlists {
  requireFeature("jukebox", "The Jukebox");
  // What is no list at all would take every favourite away.
  if (!Array.isArray(given)) throw new Error("That is not a list of playlists.");
  const list = normalize(given);
  stored.write({ ...normalizeAll(stored.read(), ids()), [activeGame().id]: list });
  return list;
}
