import { basename, join } from "node:path";
import { broadcast } from "../../main/events.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { GameId } from "../../settings/games.ts";
import type { Session } from "../battle/session.ts";
import { gameBuild, myOnlineVersions } from "../party/game-build.ts";
import { Recorder } from "./recorder.ts";
import type { Origin } from "./replay-file.ts";
import { importing, KEEP, list, type ReplayRow, readAhead, save } from "./replay-folder.ts";

/** The launcher's replays: every room's battle is kept, and others' can be added. */

export type ReplaysState = {
  folder: string;
  keep: number;
  replays: ReplayRow[];
  /** This game's, to tell a replay that another version saved. */
  build: string | null;
  crossBuild: string | null;
  game: GameId;
};

export type ImportedReplays = ReplaysState & { files: string[]; problems: string[] };

const MOST_IMPORTS = 50;

export const replaysFolder = (): string => join(dataFolder(), "replays");

export function replaysState(): ReplaysState {
  const folder = replaysFolder();
  const { build, crossBuild = null } = myOnlineVersions();
  return { folder, keep: KEEP, replays: list(folder), build, crossBuild, game: activeGame().id };
}

/** Saved at every end, so that a battle left partway is kept as far as it went. */
export function recordReplay(session: Session, role: Origin["role"], cross: boolean): void {
  const recorder = new Recorder({ ...gameBuild(cross), game: activeGame().id, cross, role });
  // Each save looks which are the oldest, while the battle goes on.
  void readAhead(replaysFolder());
  const keep = (): void => {
    try {
      if (save(replaysFolder(), recorder)) broadcast("replays");
    } catch (error) {
      log(`The battle's replay wasn't saved: ${asError(error).message}`);
    }
  };
  session.on("record-start", (message) => recorder.start(message));
  session.on("record-line", (game, side, line) => recorder.line(game, side, line));
  session.on("end", (result) => recorder.end(session.game, result));
  session.on("set", (set) => recorder.finishSet(set));
  for (const event of ["end", "set", "end-session"] as const) session.on(event, keep);
}

/** Fails only when none of the files would do. */
export function importReplays(paths: readonly string[]): ImportedReplays {
  const files: string[] = [];
  const problems: string[] = [];
  let added = 0;
  const importFile = importing(replaysFolder());
  for (const path of paths.slice(0, MOST_IMPORTS)) {
    try {
      const imported = importFile(path);
      files.push(imported.file);
      added += Number(imported.added);
    } catch (error) {
      problems.push(`${basename(path)}: ${asError(error).message}`);
    }
  }
  if (added) log(`Added ${added === 1 ? "a replay" : `${added} replays`} to the replays folder.`);
  if (problems.length && !files.length) throw new Error(problems.join(" "));
  return { ...replaysState(), files, problems };
}
