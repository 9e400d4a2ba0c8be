import { createReadStream } from "node:fs";
import { dirname, isAbsolute, resolve } from "node:path";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import type { ReadEntry } from "tar";
import { inside } from "../../main/files/files.ts";

/** Reads the build tools' archive, entry by entry, and keeps every entry inside the folder it unpacks to. */

const PIECE = 1 << 18;

/** Whether an archive's entry is to be unpacked, by its name without a leading "./". */
export type Keep = (name: string) => boolean;

export const entryName = ({ path }: ReadEntry): string => path.replace(/^\.\//, "");

/** Hands over each entry to keep, strictly in turn. What `take` does with it, it does before it returns. */
export async function readArchive(
  archive: string,
  keep: Keep,
  take: (entry: ReadEntry) => void,
): Promise<void> {
  // Not at the launcher's start, which has no use for it.
  const { Parser } = await import("tar");
  const parser = new Parser({
    strict: true,
    onReadEntry: (entry) => {
      if (keep(entryName(entry))) take(entry);
      entry.resume();
    },
  });
  let failure: unknown;
  parser.on("error", (error) => {
    failure ??= error;
  });
  const feed = (piece?: Buffer) => {
    try {
      if (piece) parser.write(piece);
      else parser.end();
    } catch (error) {
      failure ??= error;
    }
    if (failure) throw failure;
  };
  const source = createReadStream(archive, { highWaterMark: PIECE });
  try {
    await pipeline(source, createGunzip({ chunkSize: PIECE }), async (pieces) => {
      for await (const piece of pieces) feed(piece);
      feed();
    });
  } catch (error) {
    // The streams' own error only says that the reading was broken off.
    throw failure ?? error;
  }
}

export const outside = (name: string) =>
  new Error(`Build tool archive has a file outside its folder: ${name}`);

/** Where a path of the archive lies once unpacked into `staging`. */
export function placeIn(staging: string, path: string, name = path): string {
  const place = resolve(staging, path);
  if (isAbsolute(path) || !inside(staging, place)) throw outside(name);
  return place;
}

/** Checks that a symbolic link at `place` leads to somewhere in the folder. */
export function checkLink(staging: string, place: string, target: string, name: string): void {
  if (isAbsolute(target) || !inside(staging, resolve(dirname(place), target))) throw outside(name);
}

export function checkEntry(staging: string, entry: ReadEntry): string {
  const name = entryName(entry);
  const place = placeIn(staging, name);
  const target = entry.linkpath ?? "";
  if (entry.type === "SymbolicLink") checkLink(staging, place, target, name);
  if (entry.type === "Link") placeIn(staging, target, name);
  return place;
}

/** Checks every entry before another program unpacks them. */
export const checkArchive = (archive: string, staging: string, keep: Keep): Promise<void> =>
  readArchive(archive, keep, (entry) => void checkEntry(staging, entry));
