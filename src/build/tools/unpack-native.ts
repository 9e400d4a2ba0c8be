/*
 * Starts a tar program as a child process and turns its printed lines into progress, or into an
 * error the player can act on. Lines from both output streams go into one record, which counts
 * them and keeps the latest lines and the first complaints. When the process closes with a code
 * other than zero, that record becomes the failure message, with advice picked by matching the
 * complaints. A timer restarted by output ends a tar that has gone quiet. The relative paths among
 * the arguments hold only if tar is started in the folder they were shortened against.
 */
import { spawn } from "node:child_process";
import { relative } from "node:path";
import { createInterface } from "node:readline";
import { inside } from "../../main/files/files.ts";
import { DISK_FULL } from "../../main/programs/failure-lines.ts";
import { mayPass } from "../../main/tasks/task-error.ts";
import { filesUnpacked, grouped, type Progress, REPORT_EVERY } from "./unpack.ts";

/** Unpacks with Windows' own tar, by far the fastest there, and reads why it failed. */

const STALL_MS = 300_000;
const REMEMBERED_LINES = 20;
const REMEMBERED_PROBLEMS = 3;

/**
 * tar's arguments, for a start in `folder`. Windows' tar reads them in a legacy code page that an emoji in
 * the player's folder names doesn't survive, while the working folder may have any name.
 */
export function nativeUnpackArgs(archive: string, staging: string, top: string, folder: string): string[] {
  const short = (path: string) => (inside(folder, path) ? relative(folder, path) : path);
  return ["-xvzf", short(archive), "-C", short(staging), top];
}

const BLOCKED = /denied|EPERM|EACCES|virus|unwanted software|used by another process|locked/i;
const TOO_DEEP = /too long|ENAMETOOLONG|No such file or directory|cannot find the path/i;

/** What the player can do about tar's complaints. */
export function unpackAdvice(problems: readonly string[], folder = "the build tools folder"): string {
  const said = (pattern: RegExp) => problems.some((problem) => pattern.test(problem));
  if (said(/no space/i) || said(DISK_FULL)) {
    return `The drive holding ${folder} is full: free up space on it, then try again.`;
  }
  // This test must come before the one for deep paths, since a complaint such as "Permission
  // denied: No such file or directory" matches both patterns.
  if (said(BLOCKED)) {
    return `Antivirus, or Windows Security's Controlled folder access, blocked writing them: allow ${folder} there (or move the launcher to a folder such as C:\\Games), then try again.`;
  }
  if (said(TOO_DEEP)) {
    return `Windows can't create a path of 260 characters or more, and ${folder} is too deep for the build tools: move the launcher to a short folder such as C:\\Games, then try again.`;
  }
  return `Antivirus scanning or a long folder path can cause this: try again, or allow ${folder} in your antivirus, or move the launcher to a short folder such as C:\\Games.`;
}

/** What tar has printed so far: a line for every file, and complaints among them. */
function createRecord(progress: Progress) {
  const record = { files: 0, failed: 0, problems: [] as string[], lines: [] as string[] };
  const add = (text: string): void => {
    const line = text.trim();
    if (!line) return;
    // Complaints are counted here too, so the number told is of printed lines, slightly above the
    // files written when some fail.
    record.files++;
    record.lines.push(line);
    if (record.lines.length > REMEMBERED_LINES) record.lines.shift();
    // A colon followed by a space marks a complaint, as in "x a1: Access is denied."; a plain "x
    // a1" has none. Tar's closing "Error exit delayed" line names no file, so it isn't counted as
    // a failure.
    if (/:\s/.test(line) && !/Error exit delayed/i.test(line)) {
      record.failed++;
      if (record.problems.length < REMEMBERED_PROBLEMS) record.problems.push(line);
    }
    if (record.files % REPORT_EVERY === 0) progress(null, filesUnpacked(record.files));
  };
  return { record, add };
}

type Record = ReturnType<typeof createRecord>["record"];

function failureMessage(ended: string, { failed, problems, lines }: Record, folder?: string): string {
  const start = `Unpacking the build tools failed (tar ${ended}).`;
  const advice = unpackAdvice(problems, folder);
  // Without complaints the last five lines stand in for them. The final full stop is cut because
  // the sentence below adds its own.
  const said = (problems.length ? problems : lines.slice(-5)).join(" | ").replace(/\.$/, "");
  if (!said) return `${start} ${advice}`;
  // The count appears once more failed than are remembered: with 4 failures and 3 kept, it says "4
  // files failed, the first: ".
  const count = failed > problems.length ? `${grouped(failed)} files failed, the first: ` : "";
  return `${start} ${count}${said}. ${advice}`;
}

function stallMessage({ files, lines }: Record, stallMs: number): string {
  // 300,000 ms reads "5 min", and 1,000 ms reads "1 s".
  const wait = stallMs >= 60_000 ? `${Math.round(stallMs / 60_000)} min` : `${Math.round(stallMs / 1000)} s`;
  const last = lines.length ? ` Last file: ${lines.at(-1)}` : "";
  return `Unpacking the build tools stopped: tar named no new file for ${wait} (after ${grouped(files)} files). Antivirus scanning or a long folder path can cause this; try again, or move the launcher to a short folder such as C:\\Games.${last}`;
}

export function unpackNative(
  tar: string,
  args: readonly string[],
  progress: Progress,
  { stallMs = STALL_MS, folder, cwd }: { stallMs?: number; folder?: string; cwd?: string } = {},
): Promise<void> {
  return new Promise((done, fail) => {
    const failWith = (message: string) => fail(mayPass(new Error(message)));
    const { record, add } = createRecord(progress);
    const child = spawn(tar, args, { cwd, windowsHide: true, stdio: ["ignore", "pipe", "pipe"] });
    const stalled = setTimeout(() => {
      child.kill("SIGKILL");
      // The promise is settled here, so the failure that "close" reports after the kill changes
      // nothing.
      failWith(stallMessage(record, stallMs));
    }, stallMs);
    for (const stream of [child.stdout, child.stderr]) {
      // Raw output restarts the wait, even before it makes up a whole line.
      stream.on("data", () => stalled.refresh());
      createInterface({ input: stream }).on("line", add);
    }
    child.on("error", (error) => {
      clearTimeout(stalled);
      fail(error);
    });
    // "close" comes after both streams have ended, unlike "exit", so the last complaints aren't
    // lost. The code is null when a signal ended tar, and the signal's name is told instead.
    child.on("close", (code, signal) => {
      clearTimeout(stalled);
      if (code === 0) done();
      else failWith(failureMessage(signal ?? `exit code ${code}`, record, folder));
    });
  });
}
