/** Whether the player's game has other teams than the disc, and which: the Story editor's Your run. */
import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { join } from "node:path";
import { attempt, readText } from "../../main/files/files.ts";
import { config, supports } from "../../main/preferences.ts";
import { withFairyType } from "../../packs/playable-settings.ts";
import { playFolder } from "../../play/run.ts";
import { normalize } from "../../rules/generations.ts";
import { currentSaveDirectory } from "../../saves/cards.ts";
import { saveRun } from "../../saves/stamps/run-stamp.ts";
import type { GameId } from "../../settings/games.ts";
import { type Run, runHas } from "../../settings/randomizer.ts";
import { difficultyValue, type Settings } from "../../settings/settings.ts";
import { gameTakes } from "../later/later.ts";
import { packsTimes } from "../later/packs-time.ts";
import type { DiscStory } from "../story-data.ts";
import { parseRunTeams, RUN_DECKS, type RunTeams, runTeams } from "./run-teams.ts";

/** "update": the game doesn't write its teams. "open": it hasn't yet, for this save and these settings. */
type Teams = { state: "disc" | "update" | "open" } | ({ state: "ok"; when: number } & RunTeams);
/**
 * The when and the teams are there only in the "ok" state, so readers must check state first.
 */
export type RunView = { randomized: boolean; difficulty: boolean; run: Run | null } & Teams;

/**
 * Stands in when Difficulty alone changes the teams, as writtenTeams compares each file with a run
 * even then.
 */
const NO_RUN: Run = { seed: "00000000", options: 0, generations: 0 };

export const storyTeamsFile = (game: GameId): string => join(playFolder(), `story-teams-${game}.txt`);

/** The game writes it back with its teams; it changes with all that they depend on beside the run. */
export function storyTeamsKey(settings: Settings = config.settings, root = config.repo): string {
  // The order counts, since the list is hashed as JSON: moving or adding an entry changes the key,
  // and files already written no longer fit.
  const made = [difficultyValue(settings), normalize(withFairyType(settings, root)), packsTimes()];
  return createHash("sha256").update(JSON.stringify(made)).digest("hex").slice(0, 16);
}

function writtenTeams(story: DiscStory, { seed, options, generations }: Run): Teams {
  const { game } = story;
  if (!gameTakes("storyTeams", config.repo, game)) return { state: "update" };
  const key = storyTeamsKey();
  // XD has a file for each deck in RUN_DECKS, Colosseum a single one.
  const paths =
    game === "xd" ? RUN_DECKS.map((deck) => `${storyTeamsFile(game)}-deck${deck}`) : [storyTeamsFile(game)];
  const files = paths.flatMap((path) => {
    const file = parseRunTeams(readText(path) ?? "");
    // A file that couldn't be parsed is null; its seed then compares as undefined, and the rest
    // isn't reached.
    const sameRun =
      file?.run.seed === seed && file.run.options === options && file.run.generations === generations;
    // A file from another run, game or key is out of date and left out. One that fits is enough
    // for "ok", so XD may show only some decks. A time that can't be read counts as 0.
    return sameRun && file.game === game && file.key === key
      ? { ...file, when: attempt(() => statSync(path).mtimeMs) ?? 0 }
      : [];
  });
  if (!files.length) return { state: "open" };
  // The time shown is that of the file written last.
  return { state: "ok", when: Math.max(...files.map(({ when }) => when)), ...runTeams(story, files) };
}

export function storyTeamsDiffer(story: DiscStory): RunView {
  const run = supports("randomizer")
    ? attempt(() => saveRun(currentSaveDirectory(story.game), story.game).run)
    : null;
  // Only these two options change teams. A run with neither, such as one for starters alone, still
  // shows the disc's teams unless Difficulty is on.
  const randomized = run !== null && (runHas(run, "randomizerShadow") || runHas(run, "randomizerTrainers"));
  const difficulty = supports("difficulty") && difficultyValue(config.settings) !== "";
  return {
    randomized,
    difficulty,
    run,
    ...(randomized || difficulty ? writtenTeams(story, run ?? NO_RUN) : { state: "disc" }),
  };
}
