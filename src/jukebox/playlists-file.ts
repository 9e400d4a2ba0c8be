/** Both games' playlists in one file. Each has its own: a song's id means another song on the other disc. */
import { join } from "node:path";
import { storedRecord } from "../main/files/stored-record.ts";
import { dataFolder } from "../main/folders.ts";
import { activeGame, requireFeature } from "../main/preferences.ts";
import { listOf, recordOf } from "../rules/values.ts";
import { ids, isGameId } from "../settings/games.ts";
import { FAVORITES, find, normalize, normalizeAll, type Playlists } from "./playlists.ts";

const listsFile = (): string => join(dataFolder(), "jukebox-playlists.json");
const stored = storedRecord({
  file: listsFile,
  name: "The playlists",
});

/** The games whose page was told of a fresh start. The file may only have been locked at that moment. */
const toldFresh = new Set<string>();

/** Fails with where the lists are when they can't be read: the page begins without them. */
export function readJukeboxPlaylists(): Playlists {
  requireFeature("jukebox", "The Jukebox");
  const { id } = activeGame();
  const saved = stored.read();
  if (saved) toldFresh.delete(id);
  else toldFresh.add(id);
  if (!saved && stored.unreadFile() === listsFile())
    throw new Error(`Your playlists couldn't be read. They are kept in ${listsFile()}.`);
  return normalize(saved?.[id]);
}

/** A list that was begun without the saved one adds to it. */
function joined(saved: Playlists, fresh: Playlists): Playlists {
  const songs = [saved, fresh].flatMap((list) => find(list, FAVORITES)?.songs ?? []);
  return normalize([{ id: FAVORITES, songs }, ...saved, ...fresh]);
}

/** `game` is the one whose songs the page shows: it hears of a change of game a moment later. */
export function saveJukeboxPlaylists(given: unknown, game: unknown): Playlists {
  requireFeature("jukebox", "The Jukebox");
  // The page's list always has Favorites. Anything else would take every favourite away.
  if (!listOf(given).some((one) => recordOf(one).id === FAVORITES))
    throw new Error("That is not a list of playlists.");
  const id = isGameId(game) ? game : activeGame().id;
  const all = normalizeAll(stored.read(), ids());
  const list = toldFresh.has(id) ? joined(all[id]!, normalize(given)) : normalize(given);
  stored.write({ ...all, [id]: list });
  toldFresh.delete(id);
  return list;
}
