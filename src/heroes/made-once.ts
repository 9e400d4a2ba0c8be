/**
 * Folders that a builder makes once for a set of inputs, named by a digest of them. Only a folder under its final
 * name that holds its marker is whole. They are made in worker threads.
 */
import { createHash, randomBytes } from "node:crypto";
import { existsSync, lstatSync, mkdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { renameRetrying } from "../main/files/busy-files.ts";
import { attempt, namesIn, readRecord } from "../main/files/files.ts";
import type { AnyRecord } from "../rules/values.ts";
import { BUILDER } from "./builder.ts";

const MARKER = "made.json";
const UNFINISHED = ".tmp";
/** An attempt older than this isn't running any more. */
const ABANDONED_MS = 600_000;

export type MadeOnce = {
  root: string;
  /** All that the result is made from, but for the code that makes it. */
  inputs: Iterable<string | Uint8Array>;
  digits: 16 | 24;
  /** How many of the newest folders stay; with "only this one" the root must never serve two jobs at once. */
  keep: "only this one" | number;
};

/** Writes a file at a path inside the folder being made, with the folders on the way. */
export type WriteFile = (path: string, bytes: Uint8Array | string) => void;

function keyOf({ inputs, digits }: Pick<MadeOnce, "inputs" | "digits">): string {
  const hash = createHash("sha256").update(BUILDER);
  for (const input of inputs) hash.update(input);
  return hash.digest("hex").slice(0, digits);
}

export const isMade = (folder: string): boolean => existsSync(join(folder, MARKER));

/** What the builder noted of a made folder. */
export const markerOf = (folder: string): AnyRecord => readRecord(join(folder, MARKER)) ?? {};

/** The marker goes first: a removal that stops at an open file must not leave a folder that is trusted. */
function remove(path: string): void {
  if (isMade(path)) rmSync(join(path, MARKER), { force: true });
  rmSync(path, { recursive: true, force: true });
}

function beyondNewest(root: string, count: number): string[] {
  const folders = namesIn(root)
    .flatMap((name) => {
      const found = attempt(() => lstatSync(join(root, name)));
      return found?.isDirectory() ? [{ name, time: found.mtimeMs }] : [];
    })
    .sort((a, b) => b.time - a.time);
  return [
    ...folders.filter(({ name }) => !name.endsWith(UNFINISHED)).slice(count),
    ...folders.filter(({ name, time }) => name.endsWith(UNFINISHED) && Date.now() - time > ABANDONED_MS),
  ].map(({ name }) => name);
}

/** What can't be removed now goes another time; the result stands either way. */
function clean({ root, keep }: MadeOnce, key: string): void {
  for (const name of typeof keep === "number" ? beyondNewest(root, keep) : namesIn(root)) {
    if (name !== key) attempt(() => remove(join(root, name)));
  }
}

/** Where another job was quicker, its folder stays: the game may have been given it already. */
async function moveIntoPlace(fresh: string, folder: string): Promise<void> {
  if (isMade(folder)) return;
  try {
    remove(folder);
    await renameRetrying(fresh, folder);
  } catch (error) {
    if (!isMade(folder)) throw error;
  }
}

/** The path of the made folder. Where it isn't there yet, `make` writes its files and answers its marker. */
export async function madeOnce(
  what: MadeOnce,
  make: (write: WriteFile, key: string) => object | Promise<object>,
): Promise<string> {
  const key = keyOf(what);
  const folder = join(what.root, key);
  if (isMade(folder)) {
    if (typeof what.keep === "number") attempt(() => utimesSync(folder, new Date(), new Date()));
    return folder;
  }
  const fresh = `${folder}.${randomBytes(4).toString("hex")}${UNFINISHED}`;
  const write: WriteFile = (path, bytes) => {
    mkdirSync(dirname(join(fresh, path)), { recursive: true });
    // Flushed, or a power cut could leave the marker beside empty files.
    writeFileSync(join(fresh, path), bytes, { flush: true });
  };
  try {
    write(MARKER, JSON.stringify(await make(write, key)));
    await moveIntoPlace(fresh, folder);
  } finally {
    // What can't be made is tried again at every play, and would fill the disk.
    attempt(() => remove(fresh));
  }
  clean(what, key);
  return folder;
}
