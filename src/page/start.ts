import type { TaskRecord } from "../main/state-record.ts";
import { runAction } from "./actions.ts";
import { inJukeboxWindow, teko } from "./bridge.ts";
import { startController } from "./controller.ts";
import { openDialog, wireDialogs } from "./dialogs.ts";
import { element, find, onClick, setText } from "./dom.ts";
import { refresh, sync } from "./draw.ts";
import { errorText } from "./errors.ts";
import {
  appendLog,
  consoleOpen,
  resetLog,
  setConsoleOpen,
  showActivityLog,
  toggleExpanded,
  toggleFollowing,
  wireScrolling,
} from "./log-drawer.ts";
import { setMessage, showError } from "./message-bar.ts";
import { currentPage, showPage, wireNavigation } from "./navigation.ts";
import { current, isGameTask } from "./record.ts";
import { wireReports } from "./reports.ts";
import { services } from "./services.ts";
import { renderActivity } from "./task-status.ts";
import { askWindowState, toggleFullScreen, wireWindowFrame } from "./window-frame.ts";

/** A task began, changed or ended. */
export function takeActivity(task: TaskRecord | null): void {
  const record = current();
  const before = record?.active ?? null;
  const presenceChanged = (task !== null) !== (before !== null);
  const gameStarted = isGameTask(task) && task?.label !== before?.label;
  if (record) record.active = task;
  renderActivity(task);
  if (record) services.advanceUpdate?.();
  // Locks and unlocks everything at once, ahead of the new record.
  if (record && presenceChanged) refresh(record);
  if (presenceChanged || gameStarted) sync().catch(showError);
}

async function copyLog(): Promise<void> {
  const button = element<HTMLButtonElement>("console-copy");
  const label = button.querySelector(".label");
  const result = element("console-result");
  button.disabled = true;
  setText(label, "Copy log");
  setText(result, "");
  try {
    await teko.copyActivityLog();
    setText(result, "Full session copied.");
    setText(label, "Copied");
  } catch (error) {
    setConsoleOpen(true);
    setText(result, `Could not copy log: ${errorText(error)}`);
  }
  button.disabled = false;
}

function wireConsole(): void {
  onClick("console-toggle", () => setConsoleOpen(!consoleOpen()));
  onClick("console-close", () => setConsoleOpen(false));
  onClick("console-expand", toggleExpanded);
  onClick("console-follow", toggleFollowing);
  onClick("console-copy", () => void copyLog());
  onClick("console-save", () => void teko.saveActivityLog().catch(showError));
  onClick("console-stop", () => runAction("stop"));
  onClick("message-activity", showActivityLog);
  find("task-log")?.addEventListener("click", showActivityLog);
  onClick("message-close", () => setMessage(""));
  wireScrolling();
}

function wireKeys(): void {
  document.addEventListener("keydown", (event) => {
    if (event.defaultPrevented || services.capturing?.()) return;
    if (event.key === "Escape" && !openDialog() && currentPage() !== "play") showPage("play");
    const macFullScreen = event.key.toLowerCase() === "f" && event.ctrlKey && event.metaKey;
    if ((event.key === "F11" || macFullScreen) && !event.repeat) {
      event.preventDefault();
      toggleFullScreen();
    }
  });
  // A file dropped beside its place must not replace the page.
  for (const kind of ["dragover", "drop"] as const) {
    window.addEventListener(kind, (event) => {
      if (event.dataTransfer?.types.includes("Files")) event.preventDefault();
    });
  }
}

export async function start(): Promise<void> {
  wireDialogs();
  wireNavigation();
  wireWindowFrame();
  wireConsole();
  wireReports();
  wireKeys();
  teko.onLog(appendLog);
  teko.onLogReset(resetLog);
  teko.onActivity(takeActivity);
  teko.onSettingsChanged(() => void sync().catch(showError));
  teko.onAppUpdate((status) => services.renderAppUpdate?.(status));
  startController();
  askWindowState();

  setInterval(() => {
    const task = current()?.active;
    if (task) renderActivity(task);
  }, 1000);

  try {
    await sync();
    performance.mark("first-record");
    for (const entry of current()?.logs ?? []) appendLog(entry);
    if (!inJukeboxWindow() && !services.showPathProblem?.()) services.showWhatsNew?.();
  } catch (error) {
    showError(error);
  }
}
