import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { broadcast } from "../events.ts";
import { system32 } from "../programs/system32.ts";
import type { TaskRecord } from "../state-record.ts";
import type { TaskError } from "./task-error.ts";

/** The one task and the one child process the launcher has at a time, and how they are stopped. */

type TaskSlot = { label: string; detail: string; percent: number | null; startedAt: number };

type ChildSlot = TaskSlot & {
  /** Null while the build tools download: nothing then that Stop could end. */
  child: ChildProcess | null;
  game: boolean;
};

export const slots: {
  operation: TaskSlot | null;
  active: ChildSlot | null;
  preparingTools: boolean;
} = { operation: null, active: null, preparingTools: false };

let stoppedAt = 0;
let quitting = false;

/** Whether a task or a child process is under way. */
export const busy = (): boolean => Boolean(slots.operation || slots.active);

export function activityState(): TaskRecord | null {
  const shown = slots.active ?? slots.operation;
  if (!shown) return null;
  const { label, detail, percent, startedAt } = shown;
  return { label, detail, percent, startedAt, canStop: Boolean(slots.active?.child) };
}

export const pushActivity = (): void => broadcast("activity", activityState());

/** Tells how far the task itself is, between the programs it runs. */
export function taskProgress(detail: string, percent: number | null = null): void {
  if (slots.operation) Object.assign(slots.operation, { detail, percent });
  pushActivity();
}

/** Ends a process and everything it started; `wait` for when the launcher itself is about to end. */
function endProcessTree(pid: number, { wait = false } = {}): void {
  if (process.platform === "win32") {
    const args = ["/PID", String(pid), "/T", "/F"];
    const options = { stdio: "ignore", windowsHide: true, timeout: 5000 } as const;
    // Windows ends taskkill together with the launcher, and the tree can't be found without its root.
    if (wait) spawnSync(system32("taskkill.exe"), args, options);
    else spawn(system32("taskkill.exe"), args, options).on("error", () => {});
    return;
  }
  try {
    // Every child leads a process group of its own.
    process.kill(-pid, "SIGTERM");
  } catch (error) {
    if ((error as TaskError).code !== "ESRCH") throw error;
  }
}

/** Stop: ends the child process under way. False when there is none. */
export function stopActive(): boolean {
  const pid = slots.active?.child?.pid;
  if (!pid) return false;
  stoppedAt = Date.now();
  endProcessTree(pid);
  return true;
}

/** Whether a failure of work begun at `since` is the player's own doing, so nothing to retry or report. */
export const wasStopped = (since: number): boolean => quitting || stoppedAt >= since;

export const isQuitting = (): boolean => quitting;

/**
 * The launcher closes: from now on no program starts, and the one that runs ends with all it started,
 * so that no compiler still writes when the next launcher looks at the build. A game plays on.
 */
export function endTasksForQuit(isPlay: (label: string) => boolean): void {
  quitting = true;
  const { active } = slots;
  if (active?.child?.pid && !active.game && !isPlay(active.label)) {
    endProcessTree(active.child.pid, { wait: true });
  }
}
