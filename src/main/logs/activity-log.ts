/**
 * The list of lines the player reads, kept alike in the main process and on the page. Entries may
 * arrive twice and in any order: an entry's sequence, not its arrival, says which write is newer.
 */

export type OutputStream = "stdout" | "stderr";
export type ActivityStream = "launcher" | OutputStream;

export type ActivityEntry = {
  /** One for each line, from 1. */
  id: number;
  /** One for each write, from 1: a growing line is written again under its id. */
  sequence: number;
  stream: ActivityStream;
  text: string;
};

export const formatEntry = ({ stream, text }: Pick<ActivityEntry, "stream" | "text">): string =>
  `[${stream}] ${text}`;

/** One a line. */
export const formatEntries = (entries: readonly ActivityEntry[]): string =>
  entries.map((entry) => `${formatEntry(entry)}\n`).join("");

export function createActivityLog(limit = 700) {
  let nextId = 0;
  let sequence = 0;
  let resetAt = -1;
  /** In id order. */
  let entries: ActivityEntry[] = [];

  function merge(entry: ActivityEntry): void {
    if (entry.sequence <= resetAt) return;
    // New and growing lines are nearly always the last ones.
    let place = entries.length;
    while (place > 0 && entries[place - 1]!.id > entry.id) place--;
    const kept = entries[place - 1];
    if (kept?.id === entry.id) {
      if (entry.sequence > kept.sequence) entries[place - 1] = entry;
    } else {
      entries.splice(place, 0, entry);
    }
    nextId = Math.max(nextId, entry.id);
    sequence = Math.max(sequence, entry.sequence);
    while (entries.length > limit) entries.shift();
  }

  return {
    write(text: string, stream: ActivityStream = "launcher", previous?: ActivityEntry | null): ActivityEntry {
      const entry = { id: previous?.id ?? nextId + 1, sequence: sequence + 1, stream, text };
      merge(entry);
      return entry;
    },
    merge,
    reset(beforeSequence = sequence + 1): void {
      if (beforeSequence <= resetAt) return;
      entries = entries.filter((entry) => entry.sequence > beforeSequence);
      sequence = Math.max(sequence, beforeSequence);
      resetAt = beforeSequence;
    },
    resetSequence: (): number => resetAt,
    snapshot: (): ActivityEntry[] => [...entries],
  };
}
