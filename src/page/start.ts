import type { TaskRecord } from "../main/state-record.ts";
import { inJukeboxWindow, teko } from "./bridge.ts";
import { isCovered, wireDialogs } from "./dialogs.ts";
import { element, showUnfolded } from "./dom.ts";
import { refresh, sync } from "./draw.ts";
import { startController } from "./gamepad/controller.ts";
import { wireLogButtons } from "./log-buttons.ts";
import { appendLog, resetLog } from "./log-drawer.ts";
import { keepFocus } from "./lost-focus.ts";
import { showError } from "./message-bar.ts";
import { currentPage, pages, showPage, wireNavigation } from "./navigation.ts";
import { current, underWay } from "./record.ts";
import { wireReports } from "./report-dialog.ts";
import { services } from "./services.ts";
import { renderActivity } from "./task-status.ts";
import { askWindowState, toggleFullScreen, wireWindowFrame } from "./window-frame.ts";

/** A task began, changed or ended. */
function takeActivity(task: TaskRecord | null): void {
  const record = current();
  const before = record?.active ?? null;
  const presenceChanged = (task !== null) !== (before !== null);
  const gameStarted = task?.kind === "play" && before?.kind !== "play";
  if (record) record.active = task;
  renderActivity(task ?? underWay());
  if (record) services.advanceUpdate();
  // Locks and unlocks everything at once, ahead of the new record.
  if (record && presenceChanged) refresh(record);
  if (presenceChanged || gameStarted) sync().catch(showError);
}

/** Whether the browser empties a search field on this Escape. It doesn't on the one that stands for a controller's B. */
const emptiesSearch = ({ target, isTrusted }: KeyboardEvent): boolean =>
  isTrusted &&
  target instanceof HTMLInputElement &&
  target.matches("[type=search]:read-write") &&
  !!target.value;

function wireKeys(): void {
  document.addEventListener("keydown", (event) => {
    if (event.defaultPrevented || event.isComposing || services.capturing()) return;
    const leaves = event.key === "Escape" && !isCovered() && currentPage() !== "play";
    if (leaves && !emptiesSearch(event)) {
      showPage("play");
      // What had the focus is hidden now.
      element(pages.play.button).focus();
    }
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
  wireLogButtons();
  wireReports();
  wireKeys();
  keepFocus();
  document.addEventListener(
    "toggle",
    ({ target }) => {
      if (target instanceof HTMLDetailsElement && target.open) showUnfolded(target);
    },
    true,
  );
  teko.onLog(appendLog);
  teko.onLogReset(resetLog);
  teko.onActivity(takeActivity);
  teko.onSettingsChanged(() => void sync().catch(showError));
  teko.onAppUpdate((status) => services.renderAppUpdate(status));
  askWindowState();
  // Meanwhile a drive may have come or gone, or a file moved.
  window.addEventListener("focus", () => void sync().catch(showError));
  // A field gives up what was typed into it only as it is left. Ahead of what saves as the page closes.
  window.addEventListener("pagehide", () => (document.activeElement as HTMLElement | null)?.blur(), true);

  setInterval(() => {
    const task = underWay();
    if (task) renderActivity(task);
  }, 1000);

  try {
    await sync();
    performance.mark("first-record");
    for (const entry of current()?.logs ?? []) appendLog(entry);
    if (!inJukeboxWindow() && !services.showPathProblem()) services.showWhatsNew();
  } catch (error) {
    document.body.hidden = false;
    showError(error);
  }
  // The browser takes a while to look for controllers.
  startController();
}
