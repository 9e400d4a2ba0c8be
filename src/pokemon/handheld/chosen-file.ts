import { closeSync, openSync, readSync, statSync } from "node:fs";
import { basename } from "node:path";

/** Files that the player picks can be anything, a whole disc too: their size is known before they are read. */

function saying<Result>(file: string, read: () => Result): Result {
  try {
    return read();
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    throw new Error(`Can't read ${basename(file)}: ${code ?? message}.`);
  }
}

function readUpTo(file: string, count: number): Uint8Array {
  const handle = openSync(file, "r");
  try {
    const bytes = new Uint8Array(count);
    return bytes.subarray(0, readSync(handle, bytes, 0, count, 0));
  } finally {
    closeSync(handle);
  }
}

function sizeOf(file: string): number {
  const found = statSync(file);
  // Opening a pipe would wait for ever.
  if (!found.isFile()) throw new Error("it isn't a file");
  return found.size;
}

/** The whole file, or null when it is longer than `most`. */
export const readSmallFile = (file: string, most: number): Uint8Array | null =>
  saying(file, () => {
    const size = sizeOf(file);
    return size > most ? null : readUpTo(file, size);
  });

/** The first bytes of a file, fewer of a shorter one. */
export const readStart = (file: string, count: number): Uint8Array =>
  saying(file, () => readUpTo(file, Math.min(count, sizeOf(file))));
