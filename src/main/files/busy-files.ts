import { openSync, readFileSync, renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { posix, win32 } from "node:path";
import { PORTABLE_FOLDER } from "../folders.ts";
import { sleep } from "../retry.ts";
import { mayPass, type TaskError } from "../tasks/task-error.ts";

/**
 * Reads, and renames into place, waiting out files that Windows keeps busy: virus scanners and the search indexer
 * open files just written, and a folder holding such a file can't be moved while that lasts.
 */

const BUSY = new Set(["EPERM", "EACCES", "EBUSY"]);

export const isHeld = (error: NodeJS.ErrnoException): boolean => BUSY.has(error.code ?? "");

const isBusy = (error: NodeJS.ErrnoException, platform: NodeJS.Platform): boolean =>
  platform === "win32" && isHeld(error);

/** How often, and with which pauses, a file is tried that a virus scanner or an editor holds for a moment. */
export const SCANNED = { tries: 10, delay: (n: number) => n * 100 };

const pause = (ms: number): void => {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
};

const PAUSE_MS = 100;
const PATIENCE_MS = 2000;

type Patience = { platform?: NodeJS.Platform; wait?: (ms: number) => void };

/** Does something small with a file before anything else happens; tries for two seconds. */
export function whenFree<T>(work: () => T, { platform = process.platform, wait = pause }: Patience = {}): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return work();
    } catch (error) {
      if (!isBusy(error as NodeJS.ErrnoException, platform) || attempt * PAUSE_MS >= PATIENCE_MS) throw error;
      wait(PAUSE_MS);
    }
  }
}

/** Files that another program keeps. Some are read at every drawing, and the launcher stands still while it waits. */
const stuck = new Set<string>();

function waitingOnce<T>(file: string, read: () => T): T {
  try {
    const result = stuck.has(file) ? read() : whenFree(read);
    stuck.delete(file);
    return result;
  } catch (error) {
    if (isHeld(error as NodeJS.ErrnoException)) stuck.add(file);
    throw error;
  }
}

export const openWhenFree = (file: string): number => waitingOnce(file, () => openSync(file, "r"));
export const readWhenFree = (file: string): Buffer => waitingOnce(file, () => readFileSync(file));

/** Without the mark that Notepad begins a file with, so that what the player edited there can still be read. */
export const textWhenFree = (file: string): string => new TextDecoder().decode(readWhenFree(file));

/** Null for a file that isn't there; one that can't be read fails. */
export function contentOf(file: string): Buffer | null {
  try {
    return readWhenFree(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

/** Puts a small file in another's place. */
export const renameOver = (
  from: string,
  to: string,
  { move = renameSync, ...patience }: Patience & { move?: typeof renameSync } = {},
): void => whenFree(() => move(from, to), patience);

type Options = {
  platform?: NodeJS.Platform;
  move?: (from: string, to: string) => Promise<void>;
  wait?: (ms: number) => Promise<void>;
};

/** Moves a file or folder, and says after a minute what may keep it. */
export async function renameRetrying(from: string, to: string, options: Options = {}): Promise<void> {
  const { platform = process.platform, move = rename, wait = sleep } = options;
  for (let attempt = 1; ; attempt++) {
    try {
      return await move(from, to);
    } catch (thrown) {
      const error = thrown as NodeJS.ErrnoException;
      if (!isBusy(error, platform)) throw error;
      if (attempt >= 40) throw busyError(from, to, error);
      await wait(Math.min(250 * attempt, 2000));
    }
  }
}

function busyError(from: string, to: string, error: NodeJS.ErrnoException): TaskError {
  const { basename, dirname } = to.includes("\\") ? win32 : posix;
  const folder = dirname(to);
  const oneDrive = to.split(/[\\/]/).some((part) => /^OneDrive( - .+)?$/i.test(part));
  const elsewhere = "a folder OneDrive doesn't back up, such as C:\\Games";
  const move = to.includes(PORTABLE_FOLDER)
    ? `move the launcher and its ${PORTABLE_FOLDER} folder together to ${elsewhere}`
    : `put the game in ${elsewhere}, with Change folder under Settings, Manage game`;
  const advice = oneDrive
    ? `OneDrive syncing ${folder} usually causes this: pause OneDrive and try again, or ${move}.`
    : `Antivirus scanning new files usually causes this: try again, or exclude ${folder} from scanning.`;
  const message = `Windows kept ${basename(from)} in use, so it couldn't be moved into place (${error.code}). ${advice} (${error.message})`;
  return mayPass(Object.assign(new Error(message, { cause: error }), { code: error.code }));
}
