import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { accessSync, constants, existsSync } from "node:fs";
import type { ActivityEntry, OutputStream } from "../logs/activity-log.ts";
import { completeOutput, log, logOutput } from "../logs/log.ts";
import { withoutLogin } from "../logs/redact.ts";
import { createActivityReader } from "../tasks/progress.ts";
import { asError, mayPass, refused, refusedForNow, type TaskError } from "../tasks/task-error.ts";
import { hooks } from "../tasks/task-hooks.ts";
import type { TaskKind } from "../tasks/task-kinds.ts";
import { isQuitting, pushActivity, slots, watchStop } from "../tasks/task-slots.ts";
import {
  exitDescription,
  failureMessage,
  gameStopReason,
  inspectProgram,
  spawnDetails,
  spawnFailed,
  spawnFailureMessage,
  taskEnvironment,
} from "./exit-explanations.ts";
import { offline } from "./failure-lines.ts";
import { observeProcess } from "./process-output.ts";

/** Every program the launcher starts for the player runs here: logged, explained, and one at a time. */

export type LaunchResult = { ok: true; softReset?: true };
export type LaunchOptions = { cwd?: string; env?: NodeJS.ProcessEnv };

/** The game's exit code for the console's reset, B+X+START. */
export const SOFT_RESET_EXIT = 75;

/** How a Linux program, a script and a Mac's programs begin. A power cut can leave a file of zeros. */
const PROGRAM_STARTS = new Set(["\x7fE", "#!", "\xcf\xfa", "\xca\xfe"]);

const PRESENCE = "[presence] ";
const RECENT_LINES = 80;
const MOST_CRASH_SITES = 500;

function refuseWhenQuitting(): void {
  if (isQuitting()) throw new Error("The launcher is closing.");
}

/**
 * Logs a failure, once for all its ways up. What the player stopped hasn't failed, and without the internet the
 * log, which the page opens on a cross, would tell no more than the message.
 */
function logged(thrown: unknown, stopped: boolean): TaskError {
  const error = asError(thrown);
  log(`${stopped || error.noReport || offline(error) ? "" : "✕ "}${error.message}`);
  error.activityLogged = true;
  return error;
}

/** The error to show when the game did not start at all. */
export function explainSpawnFailure(error: TaskError, command: string, cwd?: string): TaskError {
  const start = { command, cwd, found: inspectProgram(command), folderFound: !cwd || existsSync(cwd) };
  log(spawnDetails(error, start));
  const { code, errno, syscall, path = command } = error;
  return Object.assign(new Error(spawnFailureMessage(error, start)), {
    code,
    errno,
    syscall,
    path,
    spawnFailed: true,
  });
}

function startGame(command: string, args: readonly string[], options: SpawnOptions): ChildProcess {
  if (process.platform === "win32") return spawn(command, args, options);
  const found = inspectProgram(command);
  if (found.readable && !PROGRAM_STARTS.has(found.header ?? "")) {
    // The system would run it as a script: an emptied file does nothing then, and counts as a success.
    const syscall = `spawn ${command}`;
    throw Object.assign(new Error(`${syscall} ENOEXEC`), { code: "ENOEXEC", syscall, path: command });
  }
  try {
    accessSync(command, constants.X_OK);
    if (options.cwd) accessSync(options.cwd, constants.X_OK);
    if (!found.isFile) throw new Error("not a file");
  } catch {
    // Started directly, it fails with the system's own reason.
    return spawn(command, args, options);
  }
  // The game plays on when the launcher quits. Its output pipes then break, and the next line it
  // prints would kill it with SIGPIPE, with hours of play unsaved. `exec` keeps the process id.
  return spawn("/bin/sh", ["-c", 'trap "" PIPE; exec "$0" "$@"', command, ...args], options);
}

function start(
  command: string,
  args: readonly string[],
  { cwd, env = process.env }: LaunchOptions,
  isGame: boolean,
): ChildProcess {
  const options: SpawnOptions = {
    cwd,
    // On Windows Python tools would otherwise write in the system's code page.
    env: {
      ...(isGame ? env : taskEnvironment(env)),
      PYTHONUNBUFFERED: "1",
      PYTHONUTF8: "1",
      PYTHONIOENCODING: "utf-8",
    },
    stdio: ["ignore", "pipe", "pipe"],
  };
  // On Windows this also keeps the game, a console program, from opening a console.
  if (isGame) return startGame(command, args, { ...options, detached: true });
  return spawn(command, args, { ...options, detached: process.platform !== "win32", windowsHide: true });
}

/** What is gathered from a child's complete lines while it runs. */
function createOutputRecord(isGame: boolean) {
  const recent: string[] = [];
  const crashSites = new Set<string>();
  let stopReason = "";
  return {
    recent,
    crashSites,
    stopReason: () => stopReason,
    add(text: string): void {
      recent.push(text);
      if (recent.length > RECENT_LINES) recent.shift();
      if (isGame) {
        stopReason ||= gameStopReason(text);
      } else if (crashSites.size < MOST_CRASH_SITES) {
        const site = hooks.compilerCrashSite(text);
        if (site) crashSites.add(site);
      }
    },
  };
}

/** Where the folder has gone with its drive, the system says that the program isn't there. */
function withoutFolder(error: TaskError, folder?: string): TaskError | null {
  if (!folder || error.code !== "ENOENT" || existsSync(folder)) return null;
  const gone = refused(`${folder} isn't there any more. Connect its drive, then try again.`);
  return mayPass(Object.assign(gone, { code: error.code }));
}

/** Runs a program as the one child the player sees and can stop. */
export async function launch(
  command: string,
  args: readonly string[],
  options: LaunchOptions,
  kind: TaskKind,
  label: string,
): Promise<LaunchResult> {
  const isGame = kind === "play";
  if (slots.active) throw refusedForNow(`Wait for ${slots.active.label} to finish, or stop it first.`);
  refuseWhenQuitting();
  const wasStopped = watchStop();
  log(`▶ ${label}`);
  try {
    const child = start(command, args, options, isGame);
    const detail = kind === "tools" ? "Downloading and preparing tools…" : "Starting…";
    slots.active = { kind, label, child, detail, percent: null, startedAt: Date.now() };
    pushActivity();

    const record = createOutputRecord(isGame);
    const readActivity = createActivityReader();
    const fromGame = (stream: OutputStream) => isGame && stream === "stdout";

    const { code, signal, error } = await observeProcess(child, {
      output(text, stream, entry) {
        // It may become a presence line, which is not for the player.
        const held = fromGame(stream) && !entry && (text.startsWith(PRESENCE) || PRESENCE.startsWith(text));
        return held ? undefined : logOutput(text, stream, entry);
      },
      line(text, stream, entry) {
        if (fromGame(stream) && text.startsWith(PRESENCE)) {
          hooks.onPresence(text);
          return;
        }
        completeOutput(text, stream, entry ?? logOutput(text, stream));
        if (!text) return;
        record.add(withoutLogin(text));
        if (isGame) return;
        const progress = readActivity(text);
        const shown = slots.active;
        if (!progress || shown?.child !== child) return;
        if (progress.detail === shown.detail && progress.percent === shown.percent) return;
        Object.assign(shown, progress);
        pushActivity();
      },
    });

    await slots.active?.ending?.catch((failure: Error) =>
      log(`Stopping didn't end everything: ${failure.message}`),
    );
    slots.active = null;
    pushActivity();
    if (error) throw error;
    if (isGame && code === SOFT_RESET_EXIT && !signal) {
      log("Soft reset (B+X+START): starting the game again.");
      return { ok: true, softReset: true };
    }
    if (isGame && wasStopped()) {
      log("Stopped the game.");
      return { ok: true };
    }
    if (code !== 0 || signal) {
      const ended = { game: isGame, stopReason: record.stopReason() };
      const failure = new Error(failureMessage(label, { code, signal }, record.recent, ended));
      const sites = record.crashSites.size ? { crashSites: [...record.crashSites] } : {};
      throw Object.assign(failure, { exitCode: code, output: [...record.recent], ...sites });
    }
    if (wasStopped()) throw new Error(`${label} was stopped.`);
    log(`✓ ${label} finished`);
    return { ok: true };
  } catch (thrown) {
    const error = asError(thrown);
    const explained =
      isGame && spawnFailed(error)
        ? explainSpawnFailure(error, command, options.cwd)
        : withoutFolder(error, options.cwd);
    throw logged(explained ?? error, wasStopped());
  }
}

/** `launch`, or what stands in for it. */
export type Launch = (...program: Parameters<typeof launch>) => Promise<unknown>;

/** Runs a short side command beside the child and answers what it printed. */
export async function capture(
  command: string,
  args: readonly string[],
  cwd?: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<string> {
  refuseWhenQuitting();
  const wasStopped = watchStop();
  log(`▶ ${[command, ...args].join(" ")}`);
  try {
    const child = spawn(command, args, {
      cwd,
      env: taskEnvironment(env),
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
    });
    const { code, signal, error, stdout, stderr } = await observeProcess(child, {
      output: (text: string, stream: OutputStream, entry?: ActivityEntry) => logOutput(text, stream, entry),
      line: completeOutput,
      capture: true,
    });
    if (error) throw error;
    if (code !== 0 || signal) {
      const ended = exitDescription(command, code, signal);
      const said = withoutLogin(stderr.trim());
      throw new Error(said ? `${ended}: ${said}` : ended);
    }
    return stdout.trim();
  } catch (thrown) {
    throw logged(thrown, wasStopped());
  }
}
