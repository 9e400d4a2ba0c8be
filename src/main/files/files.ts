import {
  closeSync,
  existsSync,
  lstatSync,
  readdirSync,
  readSync,
  realpathSync,
  type Stats,
  statfsSync,
  statSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { isAbsolute, relative, resolve, sep } from "node:path";
import { type AnyRecord, isRecord } from "../../rules/values.ts";
import { openWhenFree, textWhenFree } from "./busy-files.ts";

/** Looks at files and folders: what is missing or can't be read is an answer here, never a failure. */

/** What `read` gives, or null where the system won't let it. */
export function attempt<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}

/** Whether something is at a path, be it a link that leads nowhere. */
export const isThere = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

export const isLink = (path: string): boolean =>
  lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

/** A real folder, not a link to one. */
export const isFolder = (path: string): boolean =>
  lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

/** Whether a path leads to something, all links followed. */
export const leadsSomewhere = (path: string): boolean => attempt(() => statSync(path)) !== null;

/** The path with all links followed, or as it is when it leads nowhere. */
export const realPath = (path: string): string => attempt(() => realpathSync(path)) ?? path;

/** The path as a key: Windows and macOS find a file under any letter case, macOS under both ways to write an é. */
export function pathKey(path: string, platform: string = process.platform): string {
  if (platform === "win32") return resolve(path).toLowerCase();
  return platform === "darwin" ? resolve(path).normalize("NFC").toLowerCase() : resolve(path);
}

/** Whether a path is the folder or lies in it. */
export function inside(folder: string, path: string, platform: string = process.platform): boolean {
  const way = relative(pathKey(folder, platform), pathKey(path, platform));
  return way === "" || (!isAbsolute(way) && way !== ".." && !way.startsWith(`..${sep}`));
}

/**
 * Changes when the file does. A stick's times alone tell two changes apart only after seconds, and what is unpacked or
 * copied over a file can have its size and the time of its last change.
 */
export const stateOf = ({ size, mtimeMs, ctimeMs, ino }: Stats): string =>
  `${size}:${mtimeMs}:${ctimeMs}:${ino}`;

export function fileState(file: string): string {
  const found = attempt(() => statSync(file));
  return found ? stateOf(found) : "none";
}

/** Asking first is many times quicker than failing, where hundreds of folders aren't there. */
export const namesIn = (folder: string): string[] =>
  (existsSync(folder) && attempt(() => readdirSync(folder))) || [];

/** How much a folder's drive still takes, or null where the system doesn't tell. */
export function freeBytes(folder: string): number | null {
  const drive = attempt(() => statfsSync(folder));
  return drive && drive.bavail * drive.bsize;
}

const SYNC_NAMES = new Set([
  ".stfolder",
  ".stignore",
  ".stversions",
  ".sync",
  ".DS_Store",
  "desktop.ini",
  "Thumbs.db",
]);

/** What synchronisation tools and file browsers leave in the folders they look after. */
export const isSyncMetadata = (name: string): boolean =>
  SYNC_NAMES.has(name) || name.startsWith("._") || /^(\.syncthing\.|~syncthing~).*\.tmp$/s.test(name);

/** Whether nothing else lies in a folder: to the player it is empty. */
export const isEmptyFolder = (folder: string): boolean =>
  attempt(() => readdirSync(folder))?.every(isSyncMetadata) ?? false;

export const readText = (file: string): string | null => attempt(() => textWhenFree(file));

/** The record that a JSON file holds, or null. */
export function readRecord(file: string): AnyRecord | null {
  const content: unknown = attempt(() => JSON.parse(textWhenFree(file)));
  return isRecord(content) ? content : null;
}

/** The first bytes of a file, fewer of a shorter one; null for one that can't be read. */
export const firstBytes = (file: string, count: number): Buffer | null =>
  attempt(() => {
    const handle = openWhenFree(file);
    try {
      const bytes = Buffer.alloc(count);
      return bytes.subarray(0, readSync(handle, bytes, 0, count, 0));
    } finally {
      closeSync(handle);
    }
  });

/** Removes a folder with all in it; what is in use is waited for a moment, and then fails. */
export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
