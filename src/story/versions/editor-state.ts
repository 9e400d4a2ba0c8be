/** The versions as the Story editor's page gets them and hands them back. */
import { attempt } from "../../main/files/files.ts";
import { recordOf } from "../../rules/values.ts";
import { isRunning } from "../../saves/presence.ts";
import { type GameId, ids } from "../../settings/games.ts";
import { type Summary, summarize, type Version } from "../edit-rules.ts";
import { teamChanges } from "../edits/compile.ts";
import { keptLists, playedAs, playedLists } from "../edits/played-shadows.ts";
import type { RunView } from "../runs/run-view.ts";
import type { StoryView } from "../story-data.ts";
import { normalizeVersion, type StoredVersion, storedVersion } from "./normalize.ts";
import { type GameEntry, normalizeEntry, readEntry, unreadFile, writeEntries } from "./store.ts";

/**
 * One that was made on the page has neither until it is saved. `moved`: how many of its added Shadow Pokémon would
 * take another's number.
 */
export type ShownVersion = Version & { summary?: Summary; moved?: number };
export type GameVersions = GameEntry<ShownVersion> & {
  game: GameId;
  /** Where the versions are kept that couldn't be read. */
  unreadFile: string | null;
  /** The game that runs has the edits as they were at its start. */
  gameRuns: boolean;
};
/** All of a game's versions in their order; those that haven't changed since the last answer by their ids alone. */
export type SentVersions = GameEntry<ShownVersion | string> & { game: GameId };
export type EditorState = GameVersions & { takesEdits: boolean; teams: RunView };

function summarized(data: StoryView, { active, versions }: GameEntry<Version>): GameVersions {
  const played = attempt(() => playedLists(data));
  return {
    game: data.game,
    active,
    unreadFile: unreadFile(),
    gameRuns: isRunning(data.game),
    versions: versions.map((version) => ({
      ...version,
      summary: summarize(data, version),
      moved: teamChanges({ data, version }, playedAs(played, version.id)).moved,
    })),
  };
}

/** The versions as the page has them too. */
const held = new Map<GameId, GameEntry<StoredVersion>>();

/** Should the file be lost or damaged while the launcher runs, the page's versions still count. */
export function currentEntry(game: GameId): GameEntry<StoredVersion> {
  const saved = readEntry(game);
  return saved.versions.length ? saved : normalizeEntry(held.get(game), storedVersion);
}

/** The other game's versions stay as they are. */
export function writeEntry(game: GameId, entry: GameEntry<StoredVersion>): void {
  const entryOf = (id: GameId) => (id === game ? entry : currentEntry(id));
  writeEntries({ colosseum: entryOf("colosseum"), xd: entryOf("xd") });
}

export function shownVersions(data: StoryView): GameVersions {
  const stored = currentEntry(data.game);
  held.set(data.game, stored);
  const entry = normalizeEntry(stored, (version) => normalizeVersion(version, data));
  attempt(() => keptLists(data, entry.versions));
  return summarized(data, entry);
}

/**
 * Files the versions under the game that the page shows, which needn't be the chosen one any more. `shown` is the
 * story it was given last; for another game only their shape is checked, and the answer is null. Else it has the
 * versions that were sent whole.
 */
export function saveVersions(input: unknown, shown: StoryView | null): GameVersions | null {
  const given = recordOf(input);
  const game = ids().find((id) => id === given.game);
  if (!game || !Array.isArray(given.versions)) throw new Error("These are no story edits.");
  const data = shown?.game === game ? shown : null;
  const before = held.get(game)?.versions;
  const sent: Version[] = [];
  const entry = normalizeEntry(given, (version): StoredVersion => {
    if (typeof version === "string") {
      const same = before?.find(({ id }) => id === version);
      if (!same) throw new Error("These are no story edits.");
      return { ...same };
    }
    if (!data) return storedVersion(version);
    sent.push(normalizeVersion(version, data));
    return sent.at(-1)!;
  });
  writeEntry(game, entry);
  held.set(game, entry);
  return data && summarized(data, { active: entry.active, versions: sent });
}
