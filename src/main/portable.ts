import { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { rename } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, resolve, win32 } from "node:path";
import { isRecord } from "../rules/values.ts";
import { renameOver } from "./files/busy-files.ts";
import { inside, namesIn, removeFolder } from "./files/files.ts";
import { PORTABLE_FOLDER } from "./folders.ts";

/** The Windows portable launcher's folder, which the player can carry to another drive or computer with its program. */

type Saved = Record<string, unknown>;

const PATH_KEYS = ["repo", "rom", "pbrDisc", "usumRom", "installRoot", "saveDirectory"];

export function root(env: NodeJS.ProcessEnv = process.env, platform: string = process.platform) {
  const opened = env.PORTABLE_EXECUTABLE_DIR;
  return platform === "win32" && opened ? join(opened, PORTABLE_FOLDER) : null;
}

function convertKeys(record: Saved, keys: string[], convert: (path: string) => string): Saved {
  const copy = { ...record };
  for (const key of keys) {
    const path = copy[key];
    if (typeof path === "string" && path) copy[key] = convert(path);
  }
  return copy;
}

function convertPaths(config: unknown, convert: (path: string) => string): unknown {
  if (!isRecord(config)) return config;
  const copy = convertKeys(config, PATH_KEYS, convert);
  if (copy.previousInstall) copy.previousInstall = convertPaths(copy.previousInstall, convert);
  if (isRecord(copy.games)) {
    copy.games = Object.fromEntries(
      Object.entries(copy.games).map(([id, fields]) => [id, convertPaths(fields, convert)]),
    );
  }
  if (isRecord(copy.gba)) {
    const gba = convertKeys(copy.gba, ["bios"], convert);
    if (gba.sockets && typeof gba.sockets === "object") {
      const sockets = Object.entries(gba.sockets).map(([id, socket]) => [
        id,
        isRecord(socket) ? convertKeys(socket, ["rom", "save"], convert) : socket,
      ]);
      gba.sockets = Array.isArray(gba.sockets)
        ? sockets.map(([, socket]) => socket)
        : Object.fromEntries(sockets);
    }
    copy.gba = gba;
  }
  return copy;
}

/** The preferences as the file holds them: paths inside the portable folder relative to it. */
export function storedPaths<T>(config: T, base: string | null): T {
  if (!base) return config;
  return convertPaths(config, (path) =>
    isAbsolute(path) && inside(base, path) ? relative(base, path) || "." : path,
  ) as T;
}

export function resolvedPaths(saved: unknown, base: string | null): unknown {
  if (!base) return saved;
  return convertPaths(saved, (path) => (isAbsolute(path) ? path : resolve(base, path)));
}

/** Where a path that once lay inside the portable folder has its place in it now; null for any other path. */
function placeInside(base: string, file: string): string | null {
  const parts = file.split(/[\\/]+/);
  const at = parts.findLastIndex((part) => part.toLowerCase() === PORTABLE_FOLDER.toLowerCase());
  return at < 0 ? null : join(base, ...parts.slice(at + 1));
}

/** Where a path lies now, wherever the portable folder was then: it may have been moved, or copied with all in it. */
export const followed = (file: string, base: string | null): string =>
  (base && placeInside(base, file)) ?? file;

/** Where a path recorded inside the portable folder is now, after the folder moved. */
export function relocated(file: string, base: string | null): string {
  if (!base || typeof file !== "string") return file;
  if (!isAbsolute(file) && !win32.isAbsolute(file)) return file;
  if (existsSync(file)) return file;
  const present = placeInside(base, file);
  return present && existsSync(present) ? present : file;
}

/** The first disc in the portable folder or beside the program that `validate` accepts. */
export function findDisc(base: string, validate: (path: string) => string): string | null {
  for (const folder of [base, dirname(base)]) {
    for (const name of namesIn(folder).sort()) {
      if (!/\.(iso|gcm)$/i.test(name)) continue;
      try {
        return validate(join(folder, name));
      } catch {
        // Another game's disc, or a damaged one: the next may do.
      }
    }
  }
  return null;
}

/**
 * Copies the launcher's scripts out of the temporary folder it runs from: a second start of the portable
 * program deletes that folder under the running launcher.
 */
export function copyScripts(from: string, base: string): string | null {
  const target = join(base, "launcher-scripts");
  copyFolder(from, target);
  return existsSync(target) ? target : null;
}

/**
 * The portable program unpacks itself for each start, and removes that when it ends. Windows, shutting down, ends it
 * before it can: then all of it stays in the temporary folder.
 */
export async function removeOldUnpacked(program: string): Promise<void> {
  const own = dirname(dirname(program));
  const temporary = dirname(own);
  for (const name of namesIn(temporary).filter((one) => /^ns\w+\.tmp$/i.test(one))) {
    const folder = join(temporary, name);
    const holdsLauncher = existsSync(join(folder, relative(own, program)));
    if (folder === own || !holdsLauncher) continue;
    const free = `${folder}.old`;
    // Windows renames no folder from which a program runs.
    await rename(folder, free)
      .then(() => removeFolder(free))
      .catch(() => {});
  }
}

function copyFolder(from: string, target: string): void {
  let entries: import("node:fs").Dirent[];
  try {
    mkdirSync(target, { recursive: true });
    entries = readdirSync(from, { withFileTypes: true });
  } catch {
    return;
  }
  for (const entry of entries) {
    const source = join(from, entry.name);
    const copy = join(target, entry.name);
    if (entry.isDirectory()) copyFolder(source, copy);
    else replaceFile(source, copy);
  }
}

function replaceFile(source: string, target: string): void {
  const temporary = `${target}.${process.pid}.tmp`;
  try {
    copyFileSync(source, temporary);
    renameOver(temporary, target);
  } catch {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // A leftover does no harm; the earlier copy still serves.
    }
  }
}
