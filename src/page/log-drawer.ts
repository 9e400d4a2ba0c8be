import { type ActivityEntry, createActivityLog, formatEntry } from "../main/logs/activity-log.ts";
import type { TaskRecord } from "../main/state-record.ts";
import { closeModal } from "./dialogs.ts";
import { element, setAttribute, setText, setVisible } from "./dom.ts";
import { underWay } from "./record.ts";

const activityLog = createActivityLog();

let open = false;
let expanded = false;
let following = true;
let failed = false;
let redrawPending = false;
/** Where the player was when the log took the focus. */
let cameFrom: Element | null = null;

export const consoleOpen = (): boolean => open;

/** The badge on the drawer's button: what the launcher is doing, or that something failed. */
export function renderConsoleState(task: TaskRecord | null): void {
  setText(element("console-badge"), failed ? "Error" : task ? "Live" : "Idle");
  const state = failed ? "error" : task ? "live" : "idle";
  setAttribute(element("console-toggle"), "data-state", state);
  setVisible(element("message-activity"), failed);
}

const redrawState = (): void => renderConsoleState(underWay());

/** The log tells of a failure: the badge says so and the drawer opens on the last lines. */
function markFailed(): void {
  failed = true;
  redrawState();
  setConsoleOpen(true);
}

export function clearFailed(): void {
  failed = false;
}

const output = (): HTMLElement => element("console-output");

function scrollToEnd(): void {
  const lines = output();
  lines.scrollTop = lines.scrollHeight;
}

function drawDrawer(): void {
  // Asked with `:has`, the whole document would be looked at again after each change of a list.
  document.documentElement.toggleAttribute("data-log", open);
  setVisible(element("console"), open);
  document.body.classList.toggle("console-expanded", open && expanded);

  const toggle = element("console-toggle");
  setAttribute(toggle, "aria-expanded", String(open));
  toggle.title = open ? "Hide activity log" : "Show activity log";

  const expand = element("console-expand");
  const words = expanded ? "Restore activity log" : "Expand activity log";
  setAttribute(expand, "aria-pressed", String(expanded));
  setAttribute(expand, "aria-label", words);
  expand.title = words;
}

export function setConsoleOpen(next: boolean): void {
  const opens = next && !open;
  const hadFocus = element("console").contains(document.activeElement);
  open = next;
  if (!open) expanded = false;
  drawDrawer();
  if (!open && hadFocus) {
    element("console-toggle").focus();
    // It may be gone by now.
    if (cameFrom instanceof HTMLElement) cameFrom.focus();
  }
  if (!open) cameFrom = null;
  if (opens) {
    drawLog();
    // The page above has become lower.
    document.activeElement?.scrollIntoView({ block: "nearest" });
  }
  if (open && following) scrollToEnd();
}

export function toggleExpanded(): void {
  expanded = !expanded;
  setConsoleOpen(true);
}

/** Picking a page brings it back from behind an expanded drawer. */
export function shrinkConsole(): void {
  if (!expanded) return;
  expanded = false;
  setConsoleOpen(open);
}

export function setConsoleFollowing(follow: boolean): void {
  following = follow;
  const button = element("console-follow");
  setAttribute(button, "aria-pressed", String(follow));
  setText(button.querySelector(".label"), follow ? "Following output" : "Follow output");
  if (follow) scrollToEnd();
}

export const toggleFollowing = (): void => setConsoleFollowing(!following);

export function showActivityLog(): void {
  closeModal();
  if (!element("console").contains(document.activeElement)) cameFrom = document.activeElement;
  setConsoleOpen(true);
  scrollToEnd();
  output().focus();
}

const isFailure = (entry: ActivityEntry): boolean =>
  entry.stream === "launcher" &&
  (entry.text.startsWith("✕") || entry.text.startsWith("Uncaught launcher error:"));

export function appendLog(entry: ActivityEntry): void {
  if (entry.sequence <= activityLog.resetSequence()) return;
  activityLog.merge(entry);
  if (isFailure(entry)) markFailed();
  scheduleLogRender();
}

/** The lines drawn, by entry id: only new and changed ones touch the page, so text stays selected. */
const drawn = new Map<number, { line: HTMLElement; sequence: number }>();

function drawLog(): void {
  redrawPending = false;
  // A closed drawer costs a build nothing; opening it draws what came meanwhile.
  if (!open) return;
  const entries = activityLog.snapshot();
  const kept = new Set(entries.map((entry) => entry.id));
  for (const [id, { line }] of drawn) {
    if (kept.has(id)) continue;
    line.remove();
    drawn.delete(id);
  }

  const lines = output();
  let next = lines.firstElementChild;
  for (const entry of entries) {
    let known = drawn.get(entry.id);
    if (!known) {
      known = { line: document.createElement("span"), sequence: -1 };
      drawn.set(entry.id, known);
    }
    if (known.sequence !== entry.sequence) {
      known.sequence = entry.sequence;
      known.line.textContent = `${formatEntry(entry)}\n`;
      known.line.className =
        entry.stream === "launcher" && entry.text.startsWith("✕") ? "launcher failure" : entry.stream;
    }
    if (known.line === next) next = next.nextElementSibling;
    else lines.insertBefore(known.line, next);
  }

  setVisible(element("console-empty"), entries.length === 0);
  setText(element("console-count"), `${entries.length} ${entries.length === 1 ? "entry" : "entries"}`);
  if (following) scrollToEnd();
}

/** However fast output comes, the log is drawn once a frame. */
function scheduleLogRender(): void {
  if (redrawPending) return;
  redrawPending = true;
  requestAnimationFrame(drawLog);
}

export function resetLog(sequence: number): void {
  if (sequence <= activityLog.resetSequence()) return;
  activityLog.reset(sequence);
  drawn.clear();
  output().replaceChildren();
  setText(element("console-result"), "");
  setText(element("console-copy").querySelector(".label"), "Copy log");
  failed = false;
  setConsoleFollowing(true);
  redrawState();
  scheduleLogRender();
}

/** Scrolling up to read stops the log from running away. */
export function wireScrolling(): void {
  const lines = output();
  lines.addEventListener(
    "scroll",
    () => {
      const below = lines.scrollHeight - lines.scrollTop - lines.clientHeight;
      if (open && following && below > 24) setConsoleFollowing(false);
    },
    { passive: true },
  );
  new ResizeObserver(() => {
    if (open && following) scrollToEnd();
  }).observe(lines);
}
