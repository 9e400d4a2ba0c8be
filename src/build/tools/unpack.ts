import {
  closeSync,
  futimesSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { copyFile } from "node:fs/promises";
import { dirname, join, normalize, relative } from "node:path";
import type { ReadEntry } from "tar";
import { attempt } from "../../main/files/files.ts";
import { checkEntry, checkLink, entryName, type Keep, outside, placeIn, readArchive } from "./archive.ts";

/** Tells a phase in words, without a percent, or a download's percent without words. */
export type Progress = (percent: number | null | undefined, detail?: string) => void;

export const REPORT_EVERY = 1000;
export const grouped = (count: number): string => count.toLocaleString("en-US");
export const filesUnpacked = (count: number): string => `Unpacking build tools… ${grouped(count)} files`;

const codeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException).code;

/** Runs `make`; what an earlier entry of the same name left gives way. */
function replacing<T>(place: string, make: () => T): T {
  try {
    return make();
  } catch (error) {
    if (codeOf(error) !== "EEXIST") throw error;
    unlinkSync(place);
    return make();
  }
}

/**
 * Writes entries into an empty folder. Each is a few quick calls that the launcher waits for: handed to
 * Node's own threads one by one, tens of thousands of small files take twenty times as long.
 */
function createWriter(staging: string) {
  const folders = new Set([staging]);
  let opened: number | null = null;

  function close(): void {
    if (opened !== null) closeSync(opened);
    opened = null;
  }

  /** Makes a folder, and never takes a link for one: what is written through it could land anywhere. */
  function ensureFolder(place: string, name: string): void {
    if (folders.has(place)) return;
    ensureFolder(dirname(place), name);
    try {
      mkdirSync(place);
    } catch (error) {
      if (codeOf(error) !== "EEXIST" || !lstatSync(place).isDirectory()) throw outside(name);
    }
    folders.add(place);
  }

  function writeFile(entry: ReadEntry, place: string): void {
    const file = replacing(place, () => openSync(place, "wx", (entry.mode ?? 0o644) & 0o777));
    opened = file;
    entry.on("data", (piece) => {
      for (let at = 0; at < piece.length; ) at += writeSync(file, piece, at);
    });
    entry.on("end", () => {
      // Python trusts a compiled module only while its source keeps its time.
      if (entry.mtime) futimesSync(file, entry.mtime, entry.mtime);
      close();
    });
  }

  function writeLink(place: string, target: string, name: string): void {
    checkLink(staging, place, target, name);
    // Without ".." behind a name, no other link can make it lead further out than it says.
    replacing(place, () => symlinkSync(normalize(target), place));
  }

  function writeHardLink(place: string, target: string, name: string): void {
    const found = lstatSync(target, { throwIfNoEntry: false });
    if (!found) throw incomplete(staging, place, target);
    if (found.isSymbolicLink()) writeLink(place, readlinkSync(target), name);
    else replacing(place, () => linkSync(target, place));
  }

  return { ensureFolder, writeFile, writeLink, writeHardLink, close };
}

const incomplete = (staging: string, link: string, target: string) =>
  new Error(
    `Build tool archive is incomplete: ${relative(staging, link)} links to ${relative(staging, target)}, which it doesn't hold.`,
  );

/** Unpacks the entries to keep, on a drive without hard links with copies in their place. */
export async function unpackScript(
  archive: string,
  staging: string,
  keep: Keep,
  progress: Progress,
  { copyLinks = false } = {},
): Promise<void> {
  const writer = createWriter(staging);
  const copies: { link: string; target: string; name: string }[] = [];
  let count = 0;
  await readArchive(archive, keep, (entry) => {
    const name = entryName(entry);
    const place = checkEntry(staging, entry);
    const linked = entry.linkpath ?? "";
    if (entry.type === "Directory") {
      writer.ensureFolder(place, name);
    } else {
      if (place === staging) throw outside(name);
      writer.ensureFolder(dirname(place), name);
      if (entry.type === "SymbolicLink") writer.writeLink(place, linked, name);
      else if (entry.type !== "Link") writer.writeFile(entry, place);
      else if (copyLinks) copies.push({ link: place, target: placeIn(staging, linked, name), name });
      else writer.writeHardLink(place, placeIn(staging, linked, name), name);
    }
    count++;
    if (count % REPORT_EVERY === 0) progress(null, filesUnpacked(count));
  }).finally(writer.close); // Windows removes no folder that holds an open file.
  for (const { link, target } of copies) {
    await copyFile(target, link).catch((error) => {
      throw codeOf(error) === "ENOENT" ? incomplete(staging, link, target) : error;
    });
  }
}

/** exFAT and FAT32 drives, as most SD cards and USB sticks are, can't make hard links. */
export function hardLinksWork(folder: string): boolean {
  const probe = join(folder, ".hard-link-probe");
  const link = `${probe}-2`;
  try {
    writeFileSync(probe, "");
    linkSync(probe, link);
    return true;
  } catch {
    return false;
  } finally {
    for (const file of [probe, link]) attempt(() => rmSync(file, { force: true }));
  }
}
