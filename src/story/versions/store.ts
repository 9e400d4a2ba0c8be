/** Both games' versions, in one file of the data folder. */
import { join } from "node:path";
import { fileState } from "../../main/files/files.ts";
import { storedRecord } from "../../main/files/stored-record.ts";
import { dataFolder } from "../../main/folders.ts";
import { type AnyRecord, listOf, recordOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { MAX_VERSIONS, newId, type VersionHead } from "../edit-rules.ts";
import { type StoredVersion, storedVersion } from "./normalize.ts";

/** `active` is the id of the version that is played with. */
export type GameEntry<Kept> = { active: string | null; versions: Kept[] };

const file = (): string => join(dataFolder(), "story-edits.json");

const store = storedRecord({
  file,
  name: "Your story edits",
  unreadLine: (why) => `Story editor: couldn't read your edits (${why}).`,
  asideEnding: () => `damaged-${new Date().toISOString().slice(0, 19).replaceAll(":", "-")}`,
  editedElsewhere: true,
  compact: true,
});

/** No more versions than a game may have, each with an id of its own. */
export function normalizeEntry<Kept extends VersionHead>(
  input: unknown,
  normalize: (version: unknown) => Kept,
): GameEntry<Kept> {
  const entry = recordOf(input);
  const versions = listOf(entry.versions)
    .slice(0, MAX_VERSIONS)
    .map((version) => normalize(version));
  const taken = new Set<string>();
  for (const version of versions) {
    while (taken.has(version.id)) version.id = newId();
    taken.add(version.id);
  }
  return { active: versions.find(({ id }) => id === entry.active)?.id ?? null, versions };
}

export const { unreadFile } = store;

/** The file as it was last seen: each pause in editing writes both games' versions, and needs the other's for it. */
let seen: { state: string; saved: AnyRecord } | null = null;

function savedEntries(): AnyRecord | null {
  const state = fileState(file());
  if (seen?.state === state) return seen.saved;
  const saved = store.read();
  seen = saved && { state, saved };
  return saved;
}

export const readEntry = (game: GameId): GameEntry<StoredVersion> =>
  normalizeEntry(savedEntries()?.[game], storedVersion);

export function writeEntries(entries: Record<GameId, GameEntry<StoredVersion>>): void {
  seen = null;
  store.write(entries);
  seen = { state: fileState(file()), saved: entries };
}
