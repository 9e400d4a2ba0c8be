/** What the main process notes on an error on its way to the player. Nothing of it crosses the bridge. */
export type TaskError = Error & {
  /** The activity log has told it already. */
  activityLogged?: boolean;
  exitCode?: number | null;
  /** The last lines the failed program printed. */
  output?: string[];
  /** Where the compiler itself broke down: "file:line:column". */
  crashSites?: string[];
  spawnFailed?: boolean;
  gameCrash?: boolean;
  crashReport?: string;
  /** The player fixes this one without the developers' help. */
  noReport?: boolean;
  /** The message already says what to do about a known cause. */
  buildHint?: string;
  /** The program of the build that Windows would not run. */
  blockedTool?: string;
  code?: string;
  errno?: number;
  syscall?: string;
  path?: string;
};

/** A failure that says itself what the player can do: a report of the log would help nobody. */
export const refused = (message: string): TaskError => Object.assign(new Error(message), { noReport: true });

/** A refusal for what runs right now. Its name crosses the bridge, so that the message goes once nothing runs. */
export const refusedForNow = (message: string): TaskError =>
  Object.assign(refused(message), { name: "BusyError" });

export const asError = (thrown: unknown): TaskError =>
  thrown instanceof Error ? thrown : new Error(String(thrown));
