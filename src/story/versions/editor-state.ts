/** The versions as the Story editor's page gets them and hands them back. */
import { recordOf } from "../../rules/values.ts";
import { type GameId, ids } from "../../settings/games.ts";
import { type Summary, summarize, type Version } from "../edit-rules.ts";
import type { RunView } from "../runs/run-view.ts";
import type { StoryView } from "../story-data.ts";
import { normalizeVersion, storedVersion } from "./normalize.ts";
import { type GameEntry, normalizeEntry, readEntry, writeEntry } from "./store.ts";

/** One that was made on the page has no summary until it is saved. */
export type ShownVersion = Version & { summary?: Summary };
export type GameVersions = GameEntry<ShownVersion> & { game: GameId };
export type EditorState = GameVersions & { takesEdits: boolean; teams: RunView };

const summarized = (data: StoryView, { active, versions }: GameEntry<Version>): GameVersions => ({
  game: data.game,
  active,
  versions: versions.map((version) => ({ ...version, summary: summarize(data, version) })),
});

const validated = (data: StoryView, entry: unknown) =>
  normalizeEntry(entry, (version) => normalizeVersion(version, data));

export const shownVersions = (data: StoryView): GameVersions =>
  summarized(data, validated(data, readEntry(data.game)));

/**
 * Files the versions under the game that the page shows, which needn't be the chosen one any more. `shown` is the
 * story it was given last; for another game only their shape is checked, and the answer is null.
 */
export function saveVersions(input: unknown, shown: StoryView | null): GameVersions | null {
  const given = recordOf(input);
  const game = ids().find((id) => id === given.game);
  if (!game || !Array.isArray(given.versions)) throw new Error("These are no story edits.");
  if (shown?.game !== game) {
    writeEntry(game, normalizeEntry(given, storedVersion));
    return null;
  }
  const entry = validated(shown, given);
  writeEntry(game, entry);
  return summarized(shown, entry);
}
