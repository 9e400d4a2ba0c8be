/** Which song follows which. */
import { find, order, type Playlists } from "./playlists.ts";
import type { Queue } from "./snapshot.ts";
import { type ListTab, tabOf } from "./song-list.ts";
import type { Track } from "./tracks.ts";

export type Standing = {
  tracks: readonly Track[] | null;
  tab: ListTab | "favorites";
  selected: string | null;
  queue: Queue | null;
  playlists: Playlists;
  loop: boolean;
};

/** A song, and how the playlist stands once it plays. */
export type Choice = { id: string; queue: Queue | null };

export const trackOf = ({ tracks }: Pick<Standing, "tracks">, id: string | null): Track | undefined =>
  tracks?.find((track) => track.id === id);

/** The tracks of the selected song's kind in the disc's order, whatever the list shows. */
export function poolOf(standing: Standing): Track[] {
  const selected = trackOf(standing, standing.selected);
  const kind = selected ? tabOf(selected) : standing.tab === "sfx" ? "sfx" : "music";
  return standing.tracks?.filter((track) => tabOf(track) === kind) ?? [];
}

const inQueue = (queue: Queue, at: number): Choice => ({ id: queue.order[at]!, queue: { ...queue, at } });

export function startOf(standing: Standing, id: string, shuffled: boolean, from?: string): Choice | null {
  const playlist = find(standing.playlists, id);
  const songs = playlist ? order(playlist, (song) => trackOf(standing, song) !== undefined, shuffled) : [];
  if (!playlist || !songs.length) return null;
  return inQueue(
    { id, name: playlist.name, order: songs, at: 0, shuffled },
    Math.max(0, songs.indexOf(from ?? "")),
  );
}

/** Previous and Next, which go round the ends. */
export function stepped(standing: Standing, step: -1 | 1): Choice | null {
  const { queue, selected } = standing;
  if (queue) return inQueue(queue, (queue.at + step + queue.order.length) % queue.order.length);
  const pool = poolOf(standing);
  const at = pool.findIndex(({ id }) => id === selected);
  const track = pool.at(at < 0 ? Math.min(0, step) : (at + step) % pool.length);
  return track ? { id: track.id, queue: null } : null;
}

/** A playlist's next round, drawn once: the song that was made ahead must be the one that comes. */
const rounds = new WeakMap<Queue, { playlists: Playlists; choice: Choice | null }>();

function nextRound(standing: Standing, queue: Queue): Choice | null {
  const { playlists } = standing;
  if (!find(playlists, queue.id)) return inQueue(queue, 0);
  if (rounds.get(queue)?.playlists !== playlists)
    rounds.set(queue, { playlists, choice: startOf(standing, queue.id, queue.shuffled) });
  return rounds.get(queue)!.choice;
}

/** What comes when the selected song has played through. */
export function following(standing: Standing): Choice | null {
  const { queue, selected, loop } = standing;
  if (queue)
    return queue.at + 1 < queue.order.length
      ? inQueue(queue, queue.at + 1)
      : loop
        ? nextRound(standing, queue)
        : null;
  if (selected === null) return null;
  if (loop) return { id: selected, queue: null };
  const pool = poolOf(standing);
  const at = pool.findIndex(({ id }) => id === selected);
  const next = at < 0 ? undefined : pool[at + 1];
  return next && tabOf(next) === "music" ? { id: next.id, queue: null } : null;
}
