import { appendFileSync, closeSync, mkdirSync, openSync, rmSync, truncateSync } from "node:fs";
import { appendFile, copyFile } from "node:fs/promises";
import { join } from "node:path";
import { attempt, namesIn } from "../files/files.ts";
import { readBounded } from "../reports/long-text.ts";
import { refused } from "../tasks/task-error.ts";
import { type ActivityEntry, type ActivityStream, formatEntries, formatEntry } from "./activity-log.ts";

export type SessionLog = ReturnType<typeof createSessionLog>;

/** The window is held some 35 ms for each MB that goes to the clipboard. */
const COPY_LIMIT = 2 * 1024 * 1024;
const COPIED_HEAD = 64 * 1024;

/** How many sessions' logs are kept, the running one's among them. */
const KEPT_LOGS = 5;

/** Their names begin with their times. */
function removeOldLogs(folder: string): void {
  const logs = namesIn(folder).filter((name) => /^activity-[\dTZ-]+\.log$/.test(name));
  for (const name of logs.sort().slice(0, -KEPT_LOGS)) attempt(() => rmSync(join(folder, name)));
}

/** The whole session on disk, so that a long build never pushes out what was said before it. */
export function createSessionLog(directory: string, onError: (error: Error) => void) {
  let path = "";
  let handle: number | null = null;
  let failed = false;
  let gathered: string | null = null;

  /** Kept open: a build prints a hundred thousand lines. */
  function opened(): number {
    if (handle !== null) return handle;
    const folder = join(directory, "logs");
    const time = new Date().toISOString().replace(/[:.]/g, "-");
    const isNew = !path;
    path ||= join(folder, `activity-${time}-${process.pid}.log`);
    mkdirSync(folder, { recursive: true });
    handle = openSync(path, "a", 0o600);
    if (isNew) removeOldLogs(folder);
    return handle;
  }

  function guard(work: () => void): void {
    try {
      work();
    } catch (error) {
      failed = true;
      onError(error as Error);
    }
  }

  function append(text: string): void {
    if (text && !failed) guard(() => appendFileSync(opened(), text));
  }

  function file(done = "read"): string {
    if (failed) throw refused(`The session log could not be ${done}. See the activity log.`);
    opened();
    return path;
  }

  return {
    reset(): void {
      failed = false;
      guard(() => {
        // Opened anew, since its folder may have been removed meanwhile.
        if (handle !== null) closeSync(handle);
        handle = null;
        opened();
        // By its path: Windows lets no file be cut through a handle that only appends.
        truncateSync(path);
      });
    },
    /** On disk at once, so that the log is whole even if the launcher dies. */
    write(text: string, stream: ActivityStream): void {
      const line = `${formatEntry({ stream, text })}\n`;
      if (gathered === null) append(line);
      else gathered += line;
    },
    /** Saves the lines written during `work`, which waits for nothing, in one go when it ends. */
    together(work: () => void): void {
      gathered = "";
      try {
        work();
      } finally {
        const text = gathered;
        gathered = null;
        append(text);
      }
    },
    /** For the clipboard: a long log comes without its middle, and says so there. */
    async read(partial: readonly ActivityEntry[] = []): Promise<{ text: string; isWhole: boolean }> {
      const path = file("copied");
      const { text, isWhole } = await readBounded(path, COPY_LIMIT, COPIED_HEAD);
      return { text: Buffer.concat(text).toString() + formatEntries(partial), isWhole };
    },
    file: (): string => file(),
    /** Beside the window, which a long log would hold for seconds. */
    async save(destination: string, partial: readonly ActivityEntry[] = []): Promise<void> {
      await copyFile(file("saved"), destination);
      await appendFile(destination, formatEntries(partial));
    },
  };
}
