/*
 * Turns the running task, or none, into what the page shows in the task panel, the status line,
 * the stop buttons and the console. renderActivity does all the drawing: it is called when a task
 * begins, changes or ends, and once a second while one is under way, so the elapsed time moves on.
 * Without a task the words come from the current record and a class on the home page.
 */
import type { TaskRecord } from "../main/state-record.ts";
import { TASK_WORDS } from "../main/tasks/task-kinds.ts";
import { element, setAttribute, setText, setVisible } from "./dom.ts";
import { clearFailed, renderConsoleState } from "./log-drawer.ts";
import { current } from "./record.ts";
import { services } from "./services.ts";

/** The page's words for a task. */
export const taskName = (task: TaskRecord | null): string =>
  task ? (TASK_WORDS[task.kind] ?? task.label) : "Nothing running";

/**
 * Minutes run on past an hour: 3,725 seconds give 62:05. A start ahead of the clock gives 0:00.
 */
function elapsed(startedAt: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - startedAt) / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** What stands in the player's way, or null when the game is ready to play. */
function dueWords(): string | null {
  const record = current();
  const isReady = element("page-home").classList.contains("ready-mode");
  if (isReady && record?.repoError) return "Choose your game's folder to play";
  if (isReady && record?.romError) return "Choose your disc to play";
  return isReady && record?.binaryReady ? null : "Finish setup to play";
}

/**
 * The first that applies wins, so an update is told only when nothing stands in the way of
 * playing.
 */
function statusWords(task: TaskRecord | null): string {
  if (task) return taskName(task);
  const due = dueWords();
  if (due) return due;
  const record = current();
  if (record?.repoReady && !record.hdVisualsReady) return "HD setup needed";
  if (record?.game.needsUpdate && record.config.completedSetup) return "Update ready";
  return "Ready to play";
}

/**
 * Whether the last draw had a task. clearFailed then runs only on the step from none to one, not
 * on each redraw.
 */
let hadTask = false;

/** Draws the running task, or none, everywhere it shows. */
export function renderActivity(task: TaskRecord | null): void {
  services.renderGuideBuild(task);
  if (task && !hadTask) clearFailed();
  hadTask = task !== null;
  renderConsoleState(task);

  const working = task !== null && task.kind !== "play";
  // Null means unknown progress. 0 is a real value, so later checks compare with null.
  const percent = working && Number.isFinite(task.percent) ? task.percent : null;

  setVisible(element("task-panel"), working);
  const small = element<HTMLProgressElement>("status-progress");
  setVisible(small, percent !== null);
  if (percent !== null) small.value = percent;

  setText(element("console-task"), taskName(task));
  const kind = task?.kind;
  const stop = kind === "play" ? "Stop game" : kind === "build" ? "Stop build" : "Stop task";
  for (const id of ["play-stop", "console-stop"]) {
    setVisible(element(id), task?.canStop === true);
    setText(element(id).querySelector(".label"), stop);
  }
  setText(element("task-log"), kind === "build" ? "View build log" : "View activity");

  services.renderModelTask(task);

  setText(element("status-text"), statusWords(task));
  setAttribute(
    element("status"),
    "data-state",
    working ? "working" : task ? "playing" : dueWords() ? "due" : "idle",
  );

  // What follows fills the panel, which is hidden by now unless there is work.
  if (!working) return;
  setText(element("task-name"), taskName(task));
  setText(element("task-detail"), task.detail || "Working…");
  setAttribute(element("task-detail"), "title", task.detail || null);
  setText(element("task-elapsed"), elapsed(task.startedAt));
  setText(element("task-percent"), percent === null ? "" : `${percent}%`);
  // Without a value the track sweeps endlessly.
  setAttribute(element("task-progress"), "value", percent === null ? null : String(percent));
}
