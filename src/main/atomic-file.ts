import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/**
 * Writes a file so that its path always holds either the whole old content or the whole new one,
 * also when the power goes: a temporary file beside it is flushed to disk, then renamed over it.
 */
export function writeWhole(file: string, data: string | Uint8Array, options: { mode?: number } = {}): void {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = `${file}.tmp`;
  // An older temporary file would keep its own, perhaps wider, permissions.
  rmSync(temporary, { force: true });
  try {
    const handle = openSync(temporary, "w", options.mode ?? 0o666);
    try {
      writeFileSync(handle, data);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
