import type { ChildProcess } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { broadcast } from "../events.ts";
import { endProcessTree, endProcessTreeNow } from "../programs/end-tree.ts";
import type { TaskRecord } from "../state-record.ts";

/** The one task and the one child process the launcher has at a time, and how they are stopped. */

type TaskSlot = Omit<TaskRecord, "within" | "canStop">;

type ChildSlot = TaskSlot & {
  /** Null while the build tools download: nothing then that Stop could end. */
  child: ChildProcess | null;
  /** Since Stop was pressed: settles once nothing that the child started runs any more. */
  ending?: Promise<void>;
};

export const slots: {
  operation: TaskSlot | null;
  active: ChildSlot | null;
  preparingTools: boolean;
} = { operation: null, active: null, preparingTools: false };

let stops = 0;
let quitting = false;

/** Whether a task or a child process is under way. */
export const busy = (): boolean => Boolean(slots.operation || slots.active);

/** Waits until no program runs for the launcher, and doesn't keep it from closing meanwhile. */
export async function programEnded(): Promise<void> {
  while (slots.active) await sleep(200, undefined, { ref: false });
}

export function activityState(): TaskRecord | null {
  const shown = slots.active ?? slots.operation;
  if (!shown) return null;
  const { kind, label, detail, percent, startedAt } = shown;
  const canStop = Boolean(slots.active?.child);
  return { kind, within: slots.operation?.kind, label, detail, percent, startedAt, canStop };
}

export const pushActivity = (): void => broadcast("activity", activityState());

/** Tells how far the task itself is, between the programs it runs. */
export function taskProgress(detail: string, percent: number | null = null): void {
  if (slots.operation) Object.assign(slots.operation, { detail, percent });
  pushActivity();
}

/** How long a stopped child's output may stay open after it: a program that left its tree can hold it for hours. */
const OUTPUT_REST_MS = 1000;

function letGoOfOutput(child: ChildProcess): void {
  const close = () =>
    setTimeout(() => {
      child.stdout?.destroy();
      child.stderr?.destroy();
    }, OUTPUT_REST_MS);
  if (child.exitCode === null && child.signalCode === null) child.once("exit", close);
  else close();
}

/** Stop: ends the child process under way. False when there is none. */
export function stopActive(): boolean {
  const { active } = slots;
  if (!active?.child?.pid) return false;
  stops++;
  active.ending = endProcessTree(active.child.pid);
  letGoOfOutput(active.child);
  return true;
}

/** For work that begins now: whether its failure is the player's own doing, so nothing to retry or report. */
export function watchStop(): () => boolean {
  const before = stops;
  return () => quitting || stops > before;
}

export const isQuitting = (): boolean => quitting;

/**
 * The launcher closes: from now on no program starts, and the one that runs ends with all it started,
 * so that no compiler still writes when the next launcher looks at the build. A game plays on.
 */
export function endTasksForQuit(): void {
  quitting = true;
  const { active } = slots;
  if (active?.child?.pid && active.kind !== "play") endProcessTreeNow(active.child.pid);
}
