import { execFile, spawnSync } from "node:child_process";
import { win32 } from "node:path";
import type { TaskError } from "../tasks/task-error.ts";
import { hooks } from "../tasks/task-hooks.ts";
import { powershell, system32 } from "./system32.ts";

/** Ends a process and everything it started. */

type Command = { program: string; args: string[]; env?: NodeJS.ProcessEnv };

const TIME_LIMIT = 8000;
const ROUNDS = 20;

const END_ALL_IN_FOLDER = `for ($n = 0; $n -lt ${ROUNDS}; $n++) {
  $left = @(Get-Process | Where-Object { $_.Path -and $_.Path.StartsWith($env:TEKO_END_IN, 'OrdinalIgnoreCase') })
  if ($left.Count -eq 0) { break }
  $left | Stop-Process -Force -ErrorAction SilentlyContinue
  Start-Sleep -Milliseconds 100
}`;

const taskkill = (pids: number[]): Command => ({
  program: system32("taskkill.exe"),
  args: [...pids.flatMap((pid) => ["/PID", String(pid)]), "/T", "/F"],
});

/** What MSYS2's `ps -l` prints: PID, PPID, PGID and WINPID, after a letter for a process that waits. */
const groupsIn = (text: string) =>
  [...text.matchAll(/^[A-Z ]\s+\d+\s+\d+\s+(\d+)\s+(\d+)\s/gm)].map(([, group, pid]) => ({
    group,
    pid: Number(pid),
  }));

/**
 * The commands that end a child and all it started on Windows; each is told what the one before printed.
 * taskkill follows parents, and MSYS2 starts every program through one that ends at once. So whatever runs
 * from the launcher's own tools ends too, and of the player's own MSYS2 whatever is of the child's group.
 */
export function* windowsCommands(
  child: number,
  { toolsFolder, ownMsys }: { toolsFolder: string; ownMsys?: string },
): Generator<Command, void, string> {
  if (!ownMsys) {
    yield taskkill([child]);
    const args = ["-NoProfile", "-NonInteractive", "-Command", END_ALL_IN_FOLDER];
    yield { program: powershell(), args, env: { ...process.env, TEKO_END_IN: `${toolsFolder}\\` } };
    return;
  }
  const ps = { program: win32.join(ownMsys, "usr", "bin", "ps.exe"), args: ["-l"] };
  // Asked first: once the child is gone, nothing tells its group.
  const group = groupsIn(yield ps).find(({ pid }) => pid === child)?.group;
  yield taskkill([child]);
  for (let round = 0; group && round < ROUNDS; round++) {
    const left = groupsIn(yield ps).filter((process) => process.group === group);
    if (!left.length) return;
    yield taskkill(left.map(({ pid }) => pid));
  }
}

const commandsFor = (pid: number) =>
  windowsCommands(pid, { toolsFolder: hooks.buildToolsFolder(), ownMsys: process.env.TEKO_MSYS2_ROOT });

const OPTIONS = { encoding: "utf8", timeout: TIME_LIMIT, windowsHide: true } as const;

const printed = ({ program, args, env }: Command): Promise<string> =>
  new Promise((done) => execFile(program, args, { ...OPTIONS, env }, (_, text) => done(text)));

function endGroup(leader: number): void {
  try {
    // Every child leads a process group of its own.
    process.kill(-leader, "SIGTERM");
  } catch (error) {
    // None is left to end; a Mac says EPERM while an ended one isn't cleared away yet.
    if (!["ESRCH", "EPERM"].includes((error as TaskError).code ?? "")) throw error;
  }
}

async function endOnWindows(pid: number): Promise<void> {
  const commands = commandsFor(pid);
  for (let step = commands.next(); !step.done; ) step = commands.next(await printed(step.value));
}

/** Settles once all have been told to end; on Windows, once none is left. */
export function endProcessTree(pid: number): Promise<void> {
  if (process.platform === "win32") return endOnWindows(pid);
  endGroup(pid);
  return Promise.resolve();
}

/** For when the launcher itself is about to end: Windows ends what it has started together with it. */
export function endProcessTreeNow(pid: number): void {
  if (process.platform !== "win32") {
    endGroup(pid);
    return;
  }
  const commands = commandsFor(pid);
  for (let step = commands.next(); !step.done; ) {
    const { program, args, env } = step.value;
    step = commands.next(spawnSync(program, args, { ...OPTIONS, env }).stdout ?? "");
  }
}
