/*
 * Looks a program up along a search path and starts it under a time limit, turning the way it
 * ended into a Probe. Start errors, bad exit codes, signals and timeouts come back as ok false
 * with a problem, so callers read a result instead of catching. The executable check is a
 * parameter, which lets a search run without touching the disk.
 */
import { spawn } from "node:child_process";
import { accessSync, constants, statSync } from "node:fs";
import { basename, join } from "node:path";

/** Runs a Mac's programs briefly, to learn whether they work. */

export type Probe = { ok: boolean; stdout: string; stderr: string; problem?: string };
export type RunProbe = (
  command: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
  timeout?: number,
) => Promise<Probe>;

export const PROBE_MS = 10_000;
const MOST_TEXT = 16_384;

/** Whether a path is a program the launcher may run. */
export function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    // A folder can pass the X_OK check too, as its execute bit means it may be entered, so only a
    // regular file counts.
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

export const findProgram = (name: string, path = "", executable = isExecutable): string | null =>
  path
    .split(":")
    .filter(Boolean)
    .map((folder) => join(folder, name))
    .find(executable) ?? null;

/** Runs a program with a time limit; it never fails, but says why the program did. */
export const probe: RunProbe = (command, args, env, timeout = PROBE_MS) =>
  new Promise((settle) => {
    const said = { stdout: "", stderr: "" };
    const child = spawn(command, args, { env, stdio: ["ignore", "pipe", "pipe"] });
    // After a timeout the close event calls this again, but a promise keeps its first result, so
    // the time limit stays the problem.
    const end = (reason?: string) => {
      clearTimeout(timer);
      const result = { ok: !reason, stdout: said.stdout.trim(), stderr: said.stderr.trim() };
      settle(reason ? { ...result, problem: `${basename(command)} ${reason}` } : result);
    };
    const timer = setTimeout(() => {
      child.kill("SIGKILL");
      end(`did not start within ${timeout / 1000} s`);
    }, timeout);
    for (const stream of ["stdout", "stderr"] as const) {
      child[stream].setEncoding("utf8").on("data", (text: string) => {
        // The length is checked before adding, so the text can pass the limit by one chunk.
        if (said[stream].length < MOST_TEXT) said[stream] += text;
      });
    }
    child.on("error", (error) => end(`could not start: ${error.message}`));
    // Close comes after both streams have ended, so stderr is complete here; a program stopped by
    // a signal has a null code.
    child.on("close", (code, signal) => {
      if (code === 0) return end();
      const line = said.stderr.trim().split("\n", 1)[0]?.trim().slice(0, 200);
      const ended = signal ? `was stopped by ${signal}` : `exited with code ${code}`;
      end(line ? `${ended}: ${line}` : ended);
    });
  });
