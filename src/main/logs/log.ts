import { broadcast } from "../events.ts";
import { dataFolder, hasDataFolder } from "../folders.ts";
import { cleanOutputLine } from "../tasks/progress.ts";
import { type ActivityEntry, type ActivityStream, createActivityLog } from "./activity-log.ts";
import { withoutLogin } from "./redact.ts";
import { createSessionLog, type SessionLog } from "./session-log.ts";

export const activityLog = createActivityLog();

/** The lines of child processes that have not ended yet, by id: not in the session log so far. */
const partialOutput = new Map<number, ActivityEntry>();

let session: SessionLog | null = null;

/** Made at the first line written after start-up has named the data folder. */
export function sessionLog(): SessionLog {
  session ??= createSessionLog(dataFolder(), (error) => {
    broadcast("log", activityLog.write(`Could not save the session log: ${error.message}`));
  });
  return session;
}

function saveLine(text: string, stream: ActivityStream): void {
  if (hasDataFolder()) sessionLog().write(withoutLogin(text), stream);
}

/** How long output waits for the page after some was sent: a build can print far more than anyone reads. */
const PAGE_REST = 100;

/** Output the page hasn't got yet, by id. */
const unsent = new Map<number, ActivityEntry>();
let resting = false;
let together = false;

function sendOutput(): void {
  if (resting || together || !unsent.size) return;
  const oldest = activityLog.snapshot()[0]?.id ?? 0;
  for (const entry of unsent.values()) if (entry.id >= oldest) broadcast("log", entry);
  unsent.clear();
  resting = true;
  setTimeout(() => {
    resting = false;
    sendOutput();
  }, PAGE_REST);
}

/** Saves and shows what `work` logs in one go: a program can print thousands of lines at once. */
export function logTogether(work: () => void): void {
  together = true;
  try {
    if (hasDataFolder()) sessionLog().together(work);
    else work();
  } finally {
    together = false;
    sendOutput();
  }
}

export function logOutput(
  text: string,
  stream: ActivityStream,
  previous?: ActivityEntry | null,
): ActivityEntry {
  const entry = activityLog.write(withoutLogin(text), stream, previous);
  if (stream === "launcher") {
    broadcast("log", entry);
  } else {
    partialOutput.set(entry.id, entry);
    unsent.set(entry.id, entry);
    sendOutput();
  }
  return entry;
}

/** The launcher's own sentences, into both logs. */
export function log(message: string): void {
  for (const line of message.replaceAll("\r", "").split("\n")) {
    if (!line) continue;
    const text = cleanOutputLine(line);
    logOutput(text, "launcher");
    saveLine(text, "launcher");
  }
}

/** A child's line has ended. */
export function completeOutput(text: string, stream: ActivityStream, entry?: ActivityEntry | null): void {
  if (entry) partialOutput.delete(entry.id);
  saveLine(text, stream);
}

export const unfinishedLines = (): ActivityEntry[] => [...partialOutput.values()].sort((a, b) => a.id - b.id);

export function flushPartialOutput(): void {
  for (const { text, stream } of unfinishedLines()) saveLine(text, stream);
  partialOutput.clear();
}

/** Every play tells its own story: both logs begin again. */
export function startNewLog(): void {
  activityLog.reset();
  partialOutput.clear();
  unsent.clear();
  broadcast("log-reset", activityLog.resetSequence());
  if (hasDataFolder()) sessionLog().reset();
}
