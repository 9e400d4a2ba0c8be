import { rename } from "node:fs/promises";
import { posix, win32 } from "node:path";
import { sleep } from "./retry.ts";

const RENAME_BUSY = new Set(["EPERM", "EACCES", "EBUSY"]);

type Options = {
  platform?: NodeJS.Platform;
  attempts?: number;
  delayMs?: number;
  move?: (from: string, to: string) => Promise<void>;
  wait?: (ms: number) => Promise<void>;
};

/**
 * Renames into place, waiting out files that Windows keeps busy: virus scanners and the search indexer
 * open files just written, and a folder holding such a file can't be moved while that lasts.
 */
export async function renameRetrying(from: string, to: string, options: Options = {}): Promise<void> {
  const { platform = process.platform, attempts = 40, delayMs = 250, move = rename, wait = sleep } = options;
  for (let attempt = 1; ; attempt++) {
    try {
      return await move(from, to);
    } catch (thrown) {
      const error = thrown as NodeJS.ErrnoException;
      if (platform !== "win32" || !RENAME_BUSY.has(error.code ?? "")) throw error;
      if (attempt >= attempts) throw busyError(from, to, error);
      await wait(Math.min(delayMs * attempt, 2000));
    }
  }
}

function busyError(from: string, to: string, error: NodeJS.ErrnoException): Error {
  const { basename, dirname } = to.includes("\\") ? win32 : posix;
  const folder = dirname(to);
  const oneDrive = to.split(/[\\/]/).some((part) => /^OneDrive( - .+)?$/i.test(part));
  const advice = oneDrive
    ? `OneDrive syncing ${folder} usually causes this: pause OneDrive and try again, or put the game in a folder OneDrive doesn't back up, such as C:\\Games, with Change folder under Settings, Manage game.`
    : `Antivirus scanning new files usually causes this: try again, or exclude ${folder} from scanning.`;
  const message = `Windows kept ${basename(from)} in use, so it couldn't be moved into place (${error.code}). ${advice} (${error.message})`;
  return Object.assign(new Error(message, { cause: error }), { code: error.code });
}
