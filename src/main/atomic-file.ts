import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/** Makes a new file and writes it through to the drive; fails when there is one of that name. */
export function writeNew(file: string, data: string | Uint8Array, mode = 0o666): void {
  const handle = openSync(file, "wx", mode);
  try {
    writeFileSync(handle, data);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

const BUSY = new Set(["EPERM", "EACCES", "EBUSY"]);
const pause = (ms: number): void => {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
};

/**
 * Puts a file in another's place. Windows refuses while a virus scanner reads a file just written, so there
 * it tries for up to two seconds.
 */
export function renameOver(
  from: string,
  to: string,
  { platform = process.platform, move = renameSync, wait = pause } = {},
): void {
  for (let attempt = 1; ; attempt++) {
    try {
      move(from, to);
      return;
    } catch (error) {
      const { code = "" } = error as NodeJS.ErrnoException;
      if (platform !== "win32" || !BUSY.has(code) || attempt >= 20) throw error;
      wait(100);
    }
  }
}

/**
 * Writes a file so that its path always holds either the whole old content or the whole new one,
 * also when the power goes: a temporary file beside it is flushed to disk, then renamed over it.
 */
export function writeWhole(
  file: string,
  data: string | Uint8Array,
  { mode, temporary = `${file}.tmp` }: { mode?: number; temporary?: string } = {},
): void {
  mkdirSync(dirname(file), { recursive: true });
  // An older temporary file would keep its own, perhaps wider, permissions.
  rmSync(temporary, { force: true });
  try {
    writeNew(temporary, data, mode);
    renameOver(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
