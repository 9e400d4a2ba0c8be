import type { TaskError } from "../tasks/task-error.ts";

/** What a failed step said, read for causes that trying again can't mend. */

type Failure = Partial<TaskError> | string[] | null | undefined;

/** How the system, Windows, MSYS2's package manager, git, tar and the compilers say that a drive is full. */
export const DISK_FULL =
  /\bENOSPC\b|No space left on device|There is not enough space on the disk|not enough free disk space|too full: \d+ blocks needed|\bdisk (?:is )?full\b|Out of diskspace|ERROR_DISK_FULL/i;

/** MSYS2's own way of starting programs fails while Windows' Mandatory ASLR moves their DLLs about. */
export const FORK_FAILED =
  /child_copy: .*copy failed|\bWin32 error 299\b|cannot fork\(\)|\bfork: (?:retry: )?Resource temporarily unavailable|died waiting for dll loading|address space needed by .+ is already occupied/i;

/**
 * Windows' 0xC0000142: one of a program's DLLs refused to start in it, which comes and goes. Older versions
 * of the game tell it only as a demangler that printed nothing.
 */
export const DLL_INIT_FAILED =
  /\b(?:3221225794|0xC0000142)\b|-1073741502(?!\w)|STATUS_DLL_INIT_FAILED|application was unable to start correctly|did not demangle \S+ \(it printed ''\)/i;

/** How git and our own downloads say that a server is there, and can't serve anyone now. */
export const SERVER_DOWN =
  /(?:(?:unable to access '(?<address>[^']+)'.*)?The requested URL returned error:|download returned HTTP) (?<status>5\d\d|429|408)/;
/** How it says that it reached nobody, or that nobody answered: in as many words as there are kinds of network. */
export const GIT_OFFLINE =
  /unable to access '(?<address>[^']+)': (?<why>(?!.*certificate|The requested URL|Protocol|URL ).+)/;
/** How both say that the connection broke before all had come. */
export const CUT_OFF =
  /\bRPC failed\b|\bearly EOF\b|\bunexpected disconnect\b|remote end hung up|^ssh: connect to host|download (?:stopped at \d+ of|timed out)/;
/** How it says that it didn't take the one it reached for the host. */
export const GIT_DISTRUSTS = /unable to access '(?<address>[^']+)': (?<why>(?:SSL|server) certificate .+)/;
/** The launcher's own scripts say it to the player. */
export const SCRIPT_OFFLINE = /(?:Check your internet connection|Try again later):.+/;

/** The message, then the last lines the program printed. */
export function errorLines(error: Failure): string[] {
  if (!error) return [];
  if (Array.isArray(error)) return error;
  return [error.message ?? "", ...(error.output ?? [])].filter(Boolean);
}

export const says = (error: Failure, pattern: RegExp): boolean =>
  errorLines(error).some((line) => pattern.test(line));

/** The last line that matches, short enough to be quoted in a sentence. */
export function saidLine(error: Failure, pattern: RegExp): string | null {
  const line = errorLines(error).findLast((line) => pattern.test(line));
  if (line === undefined) return null;
  return line
    .trim()
    .replace(/\s+/g, " ")
    .slice(0, 200)
    .replace(/[.\s]+$/, "");
}

export const outOfSpace = (error: Failure): boolean =>
  (!Array.isArray(error) && error?.code === "ENOSPC") || says(error, DISK_FULL);

export const forkFailed = (error: Failure, platform: string = process.platform): boolean =>
  platform === "win32" && says(error, FORK_FAILED);

export const dllInitFailed = (error: Failure, platform: string = process.platform): boolean =>
  platform === "win32" && says(error, DLL_INIT_FAILED);

/** Whether a server couldn't be reached, or the connection to it broke. */
export const offline = (error: Failure): boolean =>
  !outOfSpace(error) &&
  [SERVER_DOWN, GIT_OFFLINE, GIT_DISTRUSTS, CUT_OFF, SCRIPT_OFFLINE].some((pattern) => says(error, pattern));
