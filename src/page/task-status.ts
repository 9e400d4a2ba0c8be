import type { TaskRecord } from "../main/state-record.ts";
import { element, setAttribute, setText, setVisible } from "./dom.ts";
import { clearFailed, renderConsoleState } from "./log-drawer.ts";
import { current, isGameTask } from "./record.ts";
import { services } from "./services.ts";

const NAMES: [matches: RegExp, words: string][] = [
  [/^Play Pokémon /, "Game running"],
  [/^Build /, "Setting up your game"],
  [/^Download (port|decomp|renderer)/, "Downloading setup files"],
  [/^(Download build|Prepare build|Unpack build|Update private)/, "Preparing build tools"],
  [/^Install HD textures$/, "Downloading HD textures"],
  [/^Install Battle Revolution HD textures$/, "Downloading Battle Revolution HD textures"],
  [/^Preview cleanup$/, "Checking removable files"],
  [/^Clean build output$/, "Freeing up space"],
];

/** The page's words for a task's label. */
export function taskName(label: string | null | undefined): string {
  if (!label) return "Nothing running";
  return NAMES.find(([matches]) => matches.test(label))?.[1] ?? label;
}

function elapsed(startedAt: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - startedAt) / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** What stands in the player's way, or null when the game is ready to play. */
function dueWords(): string | null {
  const record = current();
  const isReady = element("page-home").classList.contains("ready-mode");
  if (isReady && record?.romError) return "Choose your disc to play";
  return isReady && record?.binaryReady ? null : "Finish setup to play";
}

function statusWords(task: TaskRecord | null): string {
  if (task) return taskName(task.label);
  const due = dueWords();
  if (due) return due;
  const record = current();
  if (record?.repoReady && !record.hdVisualsReady) return "HD setup needed";
  if (record?.game.needsUpdate && record.config.completedSetup) return "Update ready";
  return "Ready to play";
}

const stopWords = (task: TaskRecord | null): string => {
  if (isGameTask(task)) return "Stop game";
  return task?.label.startsWith("Build ") ? "Stop build" : "Stop task";
};

let hadTask = false;

/** Draws the running task, or none, everywhere it shows. */
export function renderActivity(task: TaskRecord | null): void {
  services.renderGuideBuild(task);
  if (task && !hadTask) clearFailed();
  hadTask = task !== null;
  renderConsoleState(task);

  const working = task !== null && !isGameTask(task);
  const percent = working && Number.isFinite(task.percent) ? task.percent : null;

  setVisible(element("task-panel"), working);
  const small = element<HTMLProgressElement>("status-progress");
  setVisible(small, percent !== null);
  if (percent !== null) small.value = percent;

  setText(element("console-task"), taskName(task?.label));
  for (const id of ["play-stop", "console-stop"]) {
    setVisible(element(id), task?.canStop === true);
    setText(element(id).querySelector(".label"), stopWords(task));
  }
  setText(element("task-log"), task?.label.startsWith("Build ") ? "View build log" : "View activity");

  services.renderModelTask(task);

  setText(element("status-text"), statusWords(task));
  setAttribute(
    element("status"),
    "data-state",
    working ? "working" : task ? "playing" : dueWords() ? "due" : "idle",
  );

  if (!working) return;
  setText(element("task-name"), taskName(task.label));
  setText(element("task-detail"), task.detail || "Working…");
  setAttribute(element("task-detail"), "title", task.detail || null);
  setText(element("task-elapsed"), elapsed(task.startedAt));
  setText(element("task-percent"), percent === null ? "" : `${percent}%`);
  // Without a value the track sweeps endlessly.
  setAttribute(element("task-progress"), "value", percent === null ? null : String(percent));
}
