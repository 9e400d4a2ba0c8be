/**
 * The rules of a game's playlists, for the page and the main process. Every operation gives a new list, or the
 * very list it was given when it changes nothing.
 */
import { listOf, recordOf } from "../rules/values.ts";

export type Playlist = { readonly id: string; readonly name: string; readonly songs: readonly string[] };
export type Playlists = readonly Playlist[];

export const FAVORITES = "favorites";
const MOST_PLAYLISTS = 200;
export const MOST_SONGS = 2000;
const LONGEST_NAME = 60;
const PLAYLIST_ID = /^[\w-]{1,40}$/;

export const isSongId = (id: unknown): id is string => typeof id === "string" && /^\d{1,6}$/.test(id);

/**
 * Objects, arrays and null give an empty name, while a number becomes its text. The second trim
 * removes a space that the cut may leave at the end.
 */
function cleanName(name: unknown): string {
  const text = typeof name === "object" ? "" : String(name ?? "");
  return text
    .replace(/[\s\u0085]+/g, " ")
    .trim()
    .slice(0, LONGEST_NAME)
    .trim();
}

/**
 * Repeats go before the cut, so they take up no room.
 */
const cleanSongs = (songs: unknown): string[] =>
  [...new Set(listOf(songs).filter(isSongId))].slice(0, MOST_SONGS);

/** A list as it was saved or sent, made safe to use: Favorites first. */
export function normalize(saved: unknown): Playlists {
  const entries = listOf(saved).map(recordOf);
  // Looked up ahead of the loop, so Favorites is kept wherever it was saved, even past the limit.
  const favorites = entries.find(({ id }) => id === FAVORITES);
  const list: Playlist[] = [{ id: FAVORITES, name: "Favorites", songs: cleanSongs(favorites?.songs) }];
  for (const { id, name: savedName, songs } of entries) {
    if (list.length >= MOST_PLAYLISTS) break;
    const name = cleanName(savedName);
    // The first of a repeated id wins. This also passes over the saved Favorites, which is in the
    // list already.
    if (!name || typeof id !== "string" || !PLAYLIST_ID.test(id) || find(list, id)) continue;
    list.push({ id, name, songs: cleanSongs(songs) });
  }
  return list;
}

export const normalizeAll = (saved: unknown, games: readonly string[]): Record<string, Playlists> =>
  Object.fromEntries(games.map((game) => [game, normalize(recordOf(saved)[game])]));

export const find = (list: Playlists, id: string): Playlist | undefined =>
  list.find((playlist) => playlist.id === id);

/**
 * Null from `changed`, or an unknown id, gives back the same list. Otherwise only the matching
 * playlist is replaced.
 */
function change(
  list: Playlists,
  id: string,
  changed: (playlist: Playlist) => Partial<Playlist> | null,
): Playlists {
  const playlist = find(list, id);
  const fields = playlist && changed(playlist);
  return fields ? list.map((one) => (one === playlist ? { ...one, ...fields } : one)) : list;
}

export function create(list: Playlists, wanted: unknown): { list: Playlists; id: string | null } {
  if (list.length >= MOST_PLAYLISTS) return { list, id: null };
  const base = cleanName(wanted) || "New playlist";
  // Names are compared without case: "battles" beside "Battles" becomes "battles 2". The base is
  // shortened to fit the number, so 60 letters keep 58 before " 2".
  const taken = new Set(list.map(({ name }) => name.toLowerCase()));
  let name = base;
  for (let n = 2; taken.has(name.toLowerCase()); n++)
    name = `${base.slice(0, LONGEST_NAME - String(n).length - 1).trim()} ${n}`;
  let id: string;
  // The id must match `PLAYLIST_ID`, or `normalize` would drop the playlist when it is next read.
  do id = `p${Date.now().toString(36)}${Math.floor(Math.random() * 36 ** 2).toString(36)}`;
  while (find(list, id));
  return { list: [...list, { id, name, songs: [] }], id };
}

export function rename(list: Playlists, id: string, wanted: unknown): Playlists {
  const name = cleanName(wanted);
  return change(list, id, () => (name && id !== FAVORITES ? { name } : null));
}

export const remove = (list: Playlists, id: string): Playlists =>
  id !== FAVORITES && find(list, id) ? list.filter((playlist) => playlist.id !== id) : list;

export const add = (list: Playlists, id: string, song: string): Playlists =>
  change(list, id, ({ songs }) =>
    songs.includes(song) || songs.length >= MOST_SONGS ? null : { songs: [...songs, song] },
  );

export const drop = (list: Playlists, id: string, song: string): Playlists =>
  change(list, id, ({ songs }) =>
    songs.includes(song) ? { songs: songs.filter((one) => one !== song) } : null,
  );

export const move = (list: Playlists, id: string, from: number, to: number): Playlists =>
  change(list, id, ({ songs }) => {
    const song = songs[from];
    // An index that is negative, past the end or NaN finds undefined, so nothing moves.
    if (from === to || song === undefined || songs[to] === undefined) return null;
    // `to` counts after the removal: moving 0 to 2 in 1 2 3 leaves 2 3, then gives 2 3 1.
    return { songs: songs.toSpliced(from, 1).toSpliced(to, 0, song) };
  });

export const isFavorite = (list: Playlists, song: string): boolean =>
  find(list, FAVORITES)?.songs.includes(song) ?? false;

/**
 * Adding to a full Favorites gives the same list.
 */
export const toggleFavorite = (list: Playlists, song: string): Playlists =>
  (isFavorite(list, song) ? drop : add)(list, FAVORITES, song);

/** The songs to play: those that the disc has. */
export function order(
  playlist: Playlist,
  has: (song: string) => boolean,
  shuffled: boolean,
  random = Math.random,
): string[] {
  // The filter makes a new array, so the swaps below don't touch the playlist's own songs.
  const songs = playlist.songs.filter(has);
  // Swaps each place, from the last down, with a random one at or before it. Unshuffled, `i`
  // starts at 0 and the loop never runs.
  for (let i = shuffled ? songs.length - 1 : 0; i > 0; i--) {
    const j = Math.floor(random() * (i + 1));
    [songs[i], songs[j]] = [songs[j]!, songs[i]!];
  }
  return songs;
}
