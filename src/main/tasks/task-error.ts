/** What the main process notes on an error on its way to the player. Of all that only a `PageMark` crosses the bridge. */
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

/** The name of an error that the page does more with than show it. */
export type PageMark = "BusyError" | "PassingError";
const marked = (error: TaskError, name: PageMark): TaskError => Object.assign(error, { name });

/** A refusal for what runs right now: its message goes once nothing runs. */
export const refusedForNow = (message: string): TaskError => marked(refused(message), "BusyError");

/** Marks a failure that the same press may get past, such as a broken connection: the page offers it beside the message. */
export const mayPass = (error: TaskError): TaskError => marked(error, "PassingError");

export const asError = (thrown: unknown): TaskError =>
  thrown instanceof Error ? thrown : new Error(String(thrown));
