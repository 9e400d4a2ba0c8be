import { mkdirSync, mkdtempSync, readdirSync } from "node:fs";
import { rmdir, writeFile } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { renameRetrying } from "../../main/files/busy-files.ts";
import { attempt, inside, isFolder, isSyncMetadata, readText } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { romsIn } from "./keep-discs.ts";
import { isNamedOwn } from "./own-files.ts";

/** What is in a build that it hasn't made is the player's, such as a mod that they have put beside the program. */

const MADE = "launcher-files.json";

const placesIn = (build: string): string[] =>
  readdirSync(build, { recursive: true, withFileTypes: true }).map(({ parentPath, name }) =>
    relative(build, join(parentPath, name)).replaceAll(sep, "/"),
  );

/** Notes what a build has made, once it is whole. Mods that came in while it ran are none of that. */
export function noteMade(build: string): Promise<void> {
  const made = placesIn(build).filter((place) => !isNamedOwn(place.split("/", 1)[0]!));
  return writeFile(join(build, MADE), JSON.stringify([...made, MADE]));
}

/** The files and whole folders that came into a build later. */
export function addedTo(build: string): string[] {
  if (!isFolder(build)) return [];
  const made: unknown = attempt(() => JSON.parse(readText(join(build, MADE)) ?? ""));
  const inBuild = (place: string) => join(build, place);
  // A build that broke off, or an earlier launcher's, doesn't tell: only mods are known, by their name.
  if (!Array.isArray(made)) return readdirSync(build).filter(isNamedOwn).map(inBuild);
  const known = new Set([".", ...made]);
  return placesIn(build)
    .filter((place) => !known.has(place) && known.has(dirname(place)) && !isSyncMetadata(basename(place)))
    .map(inBuild);
}

/** Moves them into a folder beside a build that is to go. Discs, ROMs and what else is to stay keep their place. */
export async function moveAddedOut(build: string, staying: readonly string[] = []): Promise<void> {
  const added = addedTo(build);
  if (!added.length) return;
  const place = mkdtempSync(join(dirname(build), "your files from build "));
  const move = async (path: string): Promise<void> => {
    if (staying.includes(path)) return;
    if ((await romsIn(path)).length || staying.some((other) => inside(path, other))) {
      if (isFolder(path)) for (const name of readdirSync(path)) await move(join(path, name));
      return;
    }
    const target = join(place, relative(build, path));
    mkdirSync(dirname(target), { recursive: true });
    await renameRetrying(path, target);
  };
  for (const path of added) await move(path);
  await rmdir(place).catch(() => log(`Moved your own files in ${build} to ${place}, as that build goes.`));
}
