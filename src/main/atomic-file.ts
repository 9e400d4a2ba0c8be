import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { renameOver } from "./rename.ts";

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

/**
 * Writes a file so that its path always holds either the whole old content or the whole new one,
 * also when the power goes: a temporary file beside it is flushed to disk, then renamed over it.
 */
export function writeWhole(
  file: string,
  data: string | Uint8Array,
  {
    mode,
    temporary = `${file}.tmp`,
    patience,
  }: { mode?: number; temporary?: string; patience?: number } = {},
): void {
  mkdirSync(dirname(file), { recursive: true });
  // An older temporary file would keep its own, perhaps wider, permissions.
  rmSync(temporary, { force: true });
  try {
    writeNew(temporary, data, mode);
    renameOver(temporary, file, { patience });
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
