import { closeSync, openSync, readSync, statSync } from "node:fs";
import { constants } from "node:os";
import { win32 } from "node:path";
import { failureReason } from "../tasks/progress.ts";
import type { TaskError } from "../tasks/task-error.ts";

/** How a program ended, or why it never started, in words for the player and for the log. */

type Platform = NodeJS.Platform;

const WINDOWS_STATUSES: Readonly<Record<number, string>> = {
  3221225477: "access violation",
  3221225495: "out of memory",
  3221225501: "illegal instruction",
  3221225620: "integer division by zero",
  3221225725: "stack overflow",
  3221225781: "DLL not found",
  3221225785: "DLL entry point not found",
  3221225794: "DLL initialization failed",
  3221226356: "heap corruption",
  3221226505: "fast-fail",
  3221227010: "fail-fast exception",
  // Windows' answer when the player chose to close a program that hung.
  3489660927: "stopped responding and was closed",
};

/** The numbers Linux and macOS share. */
const POSIX_SIGNALS: Readonly<Record<string, number>> = {
  SIGHUP: 1,
  SIGINT: 2,
  SIGQUIT: 3,
  SIGILL: 4,
  SIGTRAP: 5,
  SIGABRT: 6,
  SIGFPE: 8,
  SIGKILL: 9,
  SIGSEGV: 11,
  SIGPIPE: 13,
  SIGALRM: 14,
  SIGTERM: 15,
};

/** Windows reports a crash as an exit code with the highest bit set. */
function windowsStatus(code: number | null, platform: Platform): number | null {
  const status = (code ?? 0) >>> 0;
  return platform === "win32" && status >= 0x80000000 ? status : null;
}

export function exitDescription(
  label: string,
  code: number | null,
  signal: string | null,
  platform: Platform = process.platform,
): string {
  if (signal) return `${label} terminated by ${signal}`;
  const status = windowsStatus(code, platform);
  if (status === null) return `${label} exited with code ${code}`;
  const name = WINDOWS_STATUSES[status];
  const hex = status.toString(16).toUpperCase().padStart(8, "0");
  return `${label} exited with code ${code} (0x${hex}${name ? `: ${name}` : ""})`;
}

/** Why the game ended with a code it didn't choose itself. */
function gameExitCause(code: number, platform: Platform): string {
  if (platform === "win32") return code === 3 ? "abort: the game stopped itself after an error" : "";
  if (code < 129 || code > 159) return "";
  // A shell's way to report a signal.
  const signals = platform === process.platform ? constants.signals : POSIX_SIGNALS;
  const name = Object.entries(signals).find(([, number]) => number === code - 128)?.[0];
  return name ? `${name}: the game crashed` : "";
}

export const gameStopReason = (line: string): string => /^FATAL: (.*)/.exec(line)?.[1]?.trim() ?? "";

const DEVICE_LOST = /\bVulkan\b.*\bthe device was lost\b/i;

export const vulkanDeviceLost = (error: Pick<TaskError, "message" | "output">): boolean =>
  [...error.message.split("\n"), ...(error.output ?? [])].some((line) => DEVICE_LOST.test(line));

export function failureMessage(
  label: string,
  { code, signal }: { code: number | null; signal: string | null },
  recentLines: readonly string[],
  options: { game?: boolean; platform?: Platform; stopReason?: string } = {},
): string {
  const { game = false, platform = process.platform, stopReason = "" } = options;
  if (game && stopReason) return /[.!?]$/.test(stopReason) ? stopReason : `${stopReason}.`;
  const ended = exitDescription(label, code, signal, platform);
  const plainCode = signal || windowsStatus(code, platform) !== null ? null : code;
  const cause = game && plainCode !== null ? gameExitCause(plainCode, platform) : "";
  if (cause) {
    return `${ended} (${cause}). The activity log has its crash report: Copy log there to add it to a bug report.`;
  }
  // What a crashed game printed last seldom says why it stopped.
  const reason = !game && plainCode !== null ? failureReason(recentLines) : "";
  return `${ended}${reason ? `: ${reason}` : ""}. See the activity log.`;
}

/**
 * On Windows UNKNOWN is a refusal with no name of its own (antivirus, a policy, Smart App Control),
 * EPERM is access denied, EFTYPE a file that is no program for this computer.
 */
const SPAWN_CODES = new Set([
  "UNKNOWN",
  "EACCES",
  "EPERM",
  "ENOENT",
  "EFTYPE",
  "ENOEXEC",
  "EISDIR",
  "ENOTDIR",
]);

export const spawnFailed = (error: TaskError): boolean =>
  SPAWN_CODES.has(error.code ?? "") && /^spawn\b/.test(error.syscall ?? "");

type ProgramFacts = {
  exists: boolean;
  isFile?: boolean;
  size?: number;
  readable?: boolean;
  /** The first two bytes. */
  header?: string;
  error?: string;
};

const codeOf = (thrown: unknown): string => {
  const { code, message } = thrown as TaskError;
  return code ?? message;
};

export function inspectProgram(file: string): ProgramFacts {
  let size: number;
  try {
    const stat = statSync(file);
    if (!stat.isFile()) return { exists: true, isFile: false };
    size = stat.size;
  } catch (error) {
    return { exists: false, error: codeOf(error) };
  }
  try {
    const handle = openSync(file, "r");
    try {
      const start = Buffer.alloc(2);
      const read = readSync(handle, start, 0, 2, 0);
      const header = start.toString("latin1", 0, read);
      return { exists: true, isFile: true, size, readable: true, header };
    } finally {
      closeSync(handle);
    }
  } catch (error) {
    return { exists: true, isFile: true, size, readable: false, error: codeOf(error) };
  }
}

function describeFile(found: ProgramFacts): string {
  if (!found.exists) return `not there (${found.error})`;
  if (!found.isFile) return "not a file";
  if (!found.readable) return `${found.size} bytes, can't be opened (${found.error})`;
  return `${found.size} bytes${found.header === "MZ" ? ", starts as a Windows program" : ""}`;
}

type Start = {
  command?: string;
  cwd?: string | undefined;
  found?: ProgramFacts | null;
  folderFound?: boolean;
};

/** Everything known about a failed start, for the log. */
export function spawnDetails(error: TaskError, start: Start): string {
  const { command, cwd, found, folderFound = true } = start;
  const parts = [
    `code ${error.code}`,
    error.errno !== undefined && `errno ${error.errno}`,
    error.syscall && `syscall ${error.syscall}`,
    error.path && error.path !== command && `path ${error.path}`,
    command && `file ${command}${found ? ` (${describeFile(found)})` : ""}`,
    cwd && `folder ${cwd}${folderFound ? "" : " (not there)"}`,
  ];
  return `Couldn't start the program: ${parts.filter(Boolean).join(", ")}.`;
}

export function spawnFailureMessage(
  error: TaskError,
  start: Start & { command: string; label?: string; platform?: Platform },
): string {
  const { command, cwd, found, folderFound = true, label = "The game", platform = process.platform } = start;
  const said = `spawn ${error.code}`;
  const rebuild = "choose Rebuild game under Settings, Manage game to build it again";
  const windows = platform === "win32";

  if (cwd && !folderFound) {
    return `${label} couldn't start: its folder ${cwd} isn't there (${said}). Set the game up again from the main screen.`;
  }
  if (found ? !found.exists : error.code === "ENOENT") {
    const where = windows ? " (Windows Security, Virus & threat protection, Protection history)" : "";
    return `${label} couldn't start: ${command} isn't there (${said}). Antivirus may have removed it: restore it from your antivirus's quarantine${where} and allow the game's folder there, or ${rebuild}.`;
  }
  const damaged =
    error.code === "EFTYPE" ||
    error.code === "ENOEXEC" ||
    (found?.isFile && found.size === 0) ||
    (windows && found?.readable && found.header !== "MZ");
  if (damaged) {
    return `${label} couldn't start: ${command} is damaged, so it isn't a program this computer can run (${said}). Antivirus can leave a file like this after taking out what it flagged: allow the game's folder in your antivirus, then ${rebuild}.`;
  }
  if (windows) {
    return `Windows wouldn't start ${command} (${said}). Antivirus or Windows Security usually causes this, by blocking the game or putting it in quarantine. Open Windows Security, Virus & threat protection, Protection history: if it blocked or quarantined the game, allow or restore it, and add ${win32.dirname(command)} under Manage settings, Exclusions. Smart App Control (App & browser control) can also block a game built on your computer. Then play again; if the file is gone, ${rebuild}.`;
  }
  return `${label} couldn't start: the system wouldn't run ${command} (${said}). Security software may be blocking it, or the file isn't allowed to run, as on a drive mounted without permission to run programs: allow it, or ${rebuild}.`;
}

/**
 * Started from Steam, the launcher has Steam's overlay in LD_PRELOAD. Every program of a build would
 * load it and print an error for it, which would read as the build's failure. And in the player's own
 * language the launcher would not know a full drive or a missing connection from what they say.
 */
export function taskEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { LD_PRELOAD: _, ...rest } = env;
  return { ...rest, LANGUAGE: "en" };
}
