import type { GameId } from "../../settings/games.ts";
import type { TaskError } from "./task-error.ts";

/** What the gate, the runner, the reports and the card's lock ask of the floors above them, set at start-up. */
export type TaskHooks = {
  /** A clearer error for a failure whose cause the build tools know, or nothing. */
  hintedError(
    error: TaskError,
    folders: { dataFolder: string; gameFolder: string },
  ): TaskError | null | Promise<TaskError | null>;
  /** The place "file:line:column" of a line in which the compiler says that it broke down itself. */
  compilerCrashSite(line: string): string | null | undefined;
  /** Holds the launcher's own tool sets. */
  buildToolsFolder(): string;
  /** What the game in a checkout was built from, for a report. */
  installed(repo: string): { gameVersion: string; commit: string } | null;
  /** Has the background removal of old game versions end after the file it is on; waits until it has. */
  endOldVersionRemoval(): Promise<void>;
  /** Pushes the Online page's state: a task can install the game that rooms depend on. */
  broadcastOnline(): void;
  /** A battle or a replay goes on, also while none of its games runs. */
  inBattle(): boolean;
  /**
   * Makes a change by which another of a game's saves is played, or with `replaced` written over this one, while no
   * trade moves. Fails while one has still to find out from this save how its last change went.
   */
  settleTrades<T>(game: GameId, replaced: boolean, change: () => Promise<T>): Promise<T>;
  /** Takes the game's complete presence lines, which are for Discord and not for the log. */
  onPresence(line: string): void;
};

export let hooks: TaskHooks;

export function useTaskHooks(given: TaskHooks): void {
  hooks = given;
}
