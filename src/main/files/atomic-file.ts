import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { renameOver, renameRetrying } from "./busy-files.ts";
import { attempt } from "./files.ts";
import { writeTrouble } from "./write-trouble.ts";

/** Makes a new file and writes it through to the drive; fails when there is one of that name. */
export function writeNew(file: string, data: string | Uint8Array, mode = 0o666): void {
  try {
    const handle = openSync(file, "wx", mode);
    try {
      writeFileSync(handle, data);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
  } catch (error) {
    throw writeTrouble(error, file);
  }
}

type Options = { mode?: number; temporary?: string };

function writeTemporary(file: string, temporary: string, data: string | Uint8Array, mode?: number): void {
  mkdirSync(dirname(file), { recursive: true });
  // An older temporary file would keep its own, perhaps wider, permissions.
  rmSync(temporary, { force: true });
  writeNew(temporary, data, mode);
}

/**
 * Writes a file so that its path always holds either the whole old content or the whole new one,
 * also when the power goes: a temporary file beside it is flushed to disk, then renamed over it.
 */
export function writeWhole(
  file: string,
  data: string | Uint8Array,
  { mode, temporary = `${file}.tmp` }: Options = {},
): void {
  try {
    writeTemporary(file, temporary, data, mode);
    renameOver(temporary, file);
  } catch (error) {
    attempt(() => rmSync(temporary, { force: true }));
    throw writeTrouble(error, file);
  }
}

/** Into a folder of the player's, where a file of theirs may have the usual temporary name. */
export const writeBesideOthers = (file: string, data: string | Uint8Array): void =>
  writeWhole(file, data, { temporary: `${file}.${process.pid}.tmp` });

/** As `writeWhole`, but a file that Windows keeps busy is waited for a minute, while the launcher goes on. */
export async function writeWholePatiently(
  file: string,
  data: string | Uint8Array,
  { mode, temporary = `${file}.tmp` }: Options = {},
): Promise<void> {
  try {
    writeTemporary(file, temporary, data, mode);
    await renameRetrying(temporary, file, { move: async (from, to) => renameSync(from, to) });
  } catch (error) {
    attempt(() => rmSync(temporary, { force: true }));
    throw writeTrouble(error, file);
  }
}
