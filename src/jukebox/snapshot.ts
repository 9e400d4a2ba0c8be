/** The music as it goes from one window to the other. */
import { listOf, recordOf, textOf, wholeWithin } from "../rules/values.ts";
import { isSongId, MOST_SONGS } from "./playlists.ts";

/** The playlist that the songs play from. */
export type Queue = { id: string; name: string; order: string[]; at: number; shuffled: boolean };

export type Snapshot = {
  id: string;
  /** Seconds into the song. */
  position: number;
  paused: boolean;
  volume: number | null;
  loop: boolean;
  queue: Queue | null;
};

const finite = (value: unknown): number | null =>
  typeof value === "number" && Number.isFinite(value) ? value : null;

function queueOf(value: unknown): Queue | null {
  const { id, name, order: songs, at, shuffled } = recordOf(value);
  const order = listOf(songs).filter(isSongId).slice(0, MOST_SONGS);
  if (!order.length) return null;
  return {
    id: textOf(id),
    name: textOf(name),
    order,
    at: wholeWithin(at, 0, order.length - 1, 0),
    shuffled: shuffled === true,
  };
}

/** Null for what names no song. */
export function snapshotOf(value: unknown): Snapshot | null {
  const { id, position, paused, volume, loop, queue } = recordOf(value);
  if (!isSongId(id)) return null;
  return {
    id,
    position: finite(position) ?? 0,
    paused: paused === true,
    volume: finite(volume),
    loop: loop === true,
    queue: queueOf(queue),
  };
}

export type DatedSnapshot = { snapshot: Snapshot | null; at: number };

/** Where the music would be by now. */
export function aged(dated: DatedSnapshot | null, now: number): Snapshot | null {
  if (!dated?.snapshot) return null;
  const { snapshot, at } = dated;
  return { ...snapshot, position: snapshot.position + (snapshot.paused ? 0 : (now - at) / 1000) };
}
