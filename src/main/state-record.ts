import type { TaskKind } from "./tasks/task-kinds.ts";

/** The one record the page draws itself from. It holds what `state` in `src/app/state.ts` puts together. */
export interface StateRecord {}

/** What the page is told about the work under way. */
export type TaskRecord = {
  kind: TaskKind;
  /** The kind of the task that a program runs for. */
  within?: TaskKind;
  label: string;
  detail: string;
  /** 0 to 100, or null when there is no measure. */
  percent: number | null;
  /** Milliseconds since the epoch. */
  startedAt: number;
  canStop?: boolean;
};

export type WindowState = { fullscreen: boolean; maximized: boolean; minimized: boolean };

export type ReportOffer = {
  id: string;
  kind: "crash" | "step" | "manual";
  /** The failed task's kind and label. */
  task?: TaskKind;
  label: string;
  message: string;
  game: string;
  crashReport: boolean;
  /** The session log's size in bytes. */
  logSize: number;
};
export type OpenglOffer = { id: string; message: string; again: "play" | "playPrevious" | null };
