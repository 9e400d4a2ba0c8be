import { readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { attempt, namesIn } from "../files/files.ts";
import { log } from "../logs/log.ts";
import { portableRoot } from "../preferences.ts";
import type { TaskError } from "../tasks/task-error.ts";

/** The reports the game writes when it crashes. They stay on this computer until the player shares one. */

/** A report is a few kilobytes; more than this is no report. */
const LONGEST = 1024 * 1024;
/** The report's time comes from the disk, the play's start from the computer's clock. */
const CLOCK_SLACK = 2000;

type Place = { env?: NodeJS.ProcessEnv; platform?: NodeJS.Platform; portable?: string | null };

/** Where the game writes them; a portable launcher's game keeps its caches in the portable folder. */
export function directory(place: Place = {}): string {
  const { env = process.env, platform = process.platform, portable = portableRoot() } = place;
  const base =
    platform === "win32"
      ? portable
        ? join(portable, "cache")
        : env.LOCALAPPDATA || "."
      : env.XDG_STATE_HOME || join(homedir(), ".local", "state");
  return join(base, "teko-port", "crashes");
}

type CrashReport = { file: string; time: number };

/** The newest first. */
export function list(folder: string): CrashReport[] {
  const found: CrashReport[] = [];
  for (const name of namesIn(folder)) {
    if (!name.startsWith("crash-") || !name.endsWith(".log")) continue;
    const file = join(folder, name);
    const time = attempt(() => statSync(file).mtimeMs);
    if (time !== null) found.push({ file, time });
  }
  return found.sort((a, b) => b.time - a.time);
}

/** The report of a play begun at `since`; an older one is another play's. */
export function newestSince(folder: string, since: number): CrashReport | null {
  const newest = list(folder)[0];
  return newest && newest.time >= since - CLOCK_SLACK ? newest : null;
}

export function read(file: string): string {
  const text = readFileSync(file, "utf8");
  return text.length > LONGEST ? `${text.slice(0, LONGEST)}\n[cut short]\n` : text;
}

export function summary(folder: string) {
  const reports = list(folder);
  return { folder, count: reports.length, newest: reports[0]?.time ?? null };
}

/** Marks a failed play as the game's crash and names the report it left, if any. */
export function noteCrashReport(error: TaskError, since: number): void {
  error.gameCrash = true;
  const report = newestSince(directory(), since);
  if (!report) return;
  error.crashReport = report.file;
  log(`Crash report: ${report.file}`);
  error.message += " Settings → Launcher can copy its crash report for a bug report.";
}
