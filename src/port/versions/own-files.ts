import { randomUUID } from "node:crypto";
import { readdirSync, readlinkSync, renameSync, statSync, unlinkSync } from "node:fs";
import { cp, open, rmdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { trash } from "../../main/desktop.ts";
import { isHeld, renameRetrying, SCANNED } from "../../main/files/busy-files.ts";
import {
  attempt,
  fileState,
  inside,
  isFolder,
  isLink,
  isThere,
  leadsSomewhere,
  namesIn,
  realPath,
  removeFolder,
} from "../../main/files/files.ts";
import { sameContent } from "../../main/files/hash-file.ts";
import { log } from "../../main/logs/log.ts";
import { retrying } from "../../main/retry.ts";
import { ids } from "../../settings/games.ts";
import { isArriving, texturePack } from "../textures/texture-packs.ts";
import { isRom, removeKeepingRoms, romsIn } from "./keep-discs.ts";

/** The player's own folders under `mods`, which every version of a game shares through links. */
export const SHARED_FOLDERS = ["textures"] as const;

/** The name a shared folder waits under while it moves into a kept version. */
export const waitingName = (path: string): string => `${path}.moving`;

const SHARED_PLACES: readonly string[] = SHARED_FOLDERS.flatMap((name) => [name, waitingName(name)]);

/** Whether something in a version is named as what is the player's there, switched off or not. */
export const isNamedOwn = (name: string): boolean => /mods|bindings/i.test(name);

const linksIn = (folder: string): string[] =>
  (attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return linksIn(path);
    return entry.isSymbolicLink() ? [path] : [];
  });

/** Where the mods and buttons of a version really lie: the player's links may lead anywhere. */
export function ownPlaces(version: string): string[] {
  const own = namesIn(version)
    .filter(isNamedOwn)
    .map((name) => join(version, name));
  return [...own, ...own.flatMap(linksIn)].map(realPath);
}

const MINUTE = 60_000;

/** A trash that hangs, as on a lost network drive, must not hold up the next task. */
const patience = (): Promise<void> => sleep(10_000, undefined, { ref: false });

/** The name of a copy until it is whole: hidden, so that nobody calls a mod so or saves into half of one. */
const copyingName = (path: string): string => join(dirname(path), `.${basename(path)}.copying`);
const isCopying = (name: string): boolean => /^\..+\.copying$/s.test(name);

/** What the player keeps in a version, but for the shared folders. Fails where that can't be told. */
function ownFiles(version: string): string[] {
  const mods = join(version, "mods");
  const names = isFolder(realPath(mods)) ? readdirSync(mods) : [];
  const own = names.filter((name) => !SHARED_PLACES.includes(name) && !isCopying(name));
  const files = ["bindings.txt", ...own.map((name) => join("mods", name))];
  return files.filter((name) => leadsSomewhere(join(version, name)));
}

/**
 * Copies what else the player keeps where the game reads it, its own folder, which goes some day with all that only it
 * has. What the next version brings stays. A failure is logged: the game plays without them.
 */
export const bringOwnFiles = (previous: string, next: string): Promise<unknown> =>
  copyOwnFiles(previous, next).catch((error: Error) =>
    log(`Not all of your own files in ${previous} could be copied to the new version: ${error.message}`),
  );

/** The same, for a version that goes right afterwards: it fails when not all could be copied. */
export async function copyOwnFiles(
  previous: string,
  next: string,
  shouldStop?: () => boolean,
): Promise<void> {
  const failures: unknown[] = [];
  for (const name of ownFiles(previous)) {
    const [from, to] = [join(previous, name), join(next, name)];
    if (!isThere(to)) await copyWhole(from, to, shouldStop).catch((error) => failures.push(error));
  }
  if (failures.length) throw failures[0];
}

/** Where a version has its mods one by one. */
const MOD_PLACES: readonly string[] = ["mods", ...SHARED_PLACES.map((name) => join("mods", name))];

/** All that is in a version, each mod by itself. */
const placesIn = (version: string, folder = ""): string[] =>
  readdirSync(join(version, folder)).flatMap((name) => {
    const place = join(folder, name);
    const split = MOD_PLACES.includes(place) && isFolder(join(version, place));
    return split ? placesIn(version, place) : [place];
  });

/** Whether textures are what was arriving of a pack of the launcher's. */
const isPartOfPack = (path: string): boolean =>
  ids().some((game) => {
    const pack = attempt(() => texturePack(game)?.folder);
    return pack && isArriving(basename(path), pack);
  });

/**
 * Puts what is the player's in a version that is to go, and not as it is in a kept one, into the trash: whatever was
 * thought of which version had it last, nothing of theirs is ever deleted. Gives what has to stay, as there is no trash.
 */
export async function trashOwnFiles(
  version: string,
  kept: readonly string[],
  port: readonly string[],
  shouldStop?: () => boolean,
): Promise<string[]> {
  // A link holds nothing of its own: where it leads is elsewhere, or one of these.
  const own = () => placesIn(version).filter((name) => !port.includes(name) && !isLink(join(version, name)));
  const textures = own().filter((name) => dirname(dirname(name)) === "mods");
  const arriving = textures.map((name) => join(version, name)).filter(isPartOfPack);
  await removeKeepingRoms(arriving, { shouldStop });
  const hanging = patience();
  const copies: Found[] = [];
  for (const name of own()) {
    const path = join(version, name);
    // What a link leads to is no copy: it may go too, or be this very file.
    const places = kept
      .map((other) => join(realPath(other), name))
      .filter((place) => realPath(place) === place);
    const found: Found[] = [];
    if (await isElsewhere(path, places, found, shouldStop)) {
      copies.push(...found);
      continue;
    }
    // Discs and ROMs stay where they are.
    if (!(await romsIn(path)).length) await Promise.race([trash(path).catch(() => {}), hanging]);
    if (!isThere(path))
      log(`Moved ${path} to the trash: no version of the game that stays has it like this.`);
  }
  refuseOpen(version);
  await removeFound(copies, shouldStop);
  // Whatever the system said of it, and what the player has saved meanwhile.
  return own().map((name) => join(version, name));
}

/** A file or folder with its copy, both as they were when they were compared. */
type Found = { path: string; copy: string; states: string };

const foundAs = (path: string, copy = path): Found => ({
  path,
  copy,
  states: [path, copy].map(fileState).join(),
});

/** Whether a file, or all that is in a folder, is in one of the other places too. Each is found after what is in it. */
async function isElsewhere(
  path: string,
  others: readonly string[],
  found: Found[],
  shouldStop?: () => boolean,
): Promise<boolean> {
  giveWay(shouldStop);
  if (isFolder(path)) {
    for (const name of readdirSync(path)) {
      const places = others.map((other) => join(other, name)).filter((place) => !isLink(place));
      if (!(await isElsewhere(join(path, name), places, found, shouldStop))) return false;
    }
  }
  // A link leads to what stays, and file browsers leave their own files everywhere.
  const alone =
    isFolder(path) || isLink(path) || /^(\.DS_Store|desktop\.ini|Thumbs\.db)$/.test(basename(path));
  const same = alone ? foundAs(path) : await sameFile(path, others, shouldStop);
  if (same) found.push(same);
  return same !== null;
}

/** Windows removes no file that a program has open. Linux does, and what is saved in it later would be nowhere. */
function refuseOpen(folder: string): void {
  const real = realPath(folder);
  for (const program of namesIn("/proc")) {
    const handles = join("/proc", program, "fd");
    for (const handle of namesIn(handles)) {
      const path = attempt(() => readlinkSync(join(handles, handle)));
      if (path && inside(real, path))
        throw Object.assign(new Error(`Another program has ${path} open.`), { code: "EBUSY", path });
    }
  }
}

/** Removes what was found elsewhere, but for what has changed since, here or there. */
async function removeFound(found: readonly Found[], shouldStop?: () => boolean): Promise<void> {
  for (const { path, copy, states } of found) {
    giveWay(shouldStop);
    if (isFolder(path)) {
      await rmdir(path).catch(() => {});
      continue;
    }
    // A copy made just now may only be in memory, and go with the power.
    if (Date.now() - (attempt(() => statSync(copy).ctimeMs) ?? 0) < MINUTE) await flush(copy);
    // At once, so that nothing is saved in between.
    if (!(await isRom(path)) && foundAs(path, copy).states === states) attempt(() => unlinkSync(path));
  }
}

async function sameFile(
  file: string,
  others: readonly string[],
  shouldStop?: () => boolean,
): Promise<Found | null> {
  // A download that stalls may still go on in it: in the trash it can, and deleted it would end nowhere.
  if (Date.now() - statSync(file).mtimeMs < 10 * MINUTE) return null;
  const between = () => giveWay(shouldStop);
  // The version before first: a copy made just now would have to be written to the drive.
  for (const other of others.toReversed()) {
    // The same file, as in a folder that is mounted in both places.
    if (fileState(file) === fileState(other)) continue;
    const found = foundAs(file, other);
    if (await sameContent(file, other, between).catch(between)) return found;
  }
  return null;
}

/** Ends what can go on another time. */
function giveWay(shouldStop = () => false): void {
  if (shouldStop()) throw new Error("The launcher has something else to do, and goes on with it later.");
}

/** Under its name only once it is whole: a copy that was cut off would pass for the next version's own. */
async function copyWhole(from: string, to: string, shouldStop?: () => boolean): Promise<void> {
  const left = copyingName(to);
  // One that was cut off lies among the mods, and the player may have changed it: where there is no trash, it stays.
  if (isThere(left)) await Promise.race([trash(left).catch(() => {}), patience()]);
  const copy = isThere(left) ? copyingName(`${to} ${randomUUID()}`) : left;
  const filter = () => {
    giveWay(shouldStop);
    return true;
  };
  try {
    await retrying(() => cp(from, copy, { recursive: true, dereference: true, filter }), {
      ...SCANNED,
      permanent: (error) => !isHeld(error),
    });
    await flushAll(copy, shouldStop);
    await moveIfFree(copy, to);
    await flush(dirname(to));
  } finally {
    await removeFolder(copy).catch(() => {});
  }
}

/** What the player has saved in a place meanwhile, as while Windows kept a file in use, is theirs and newer. */
function moveIfFree(from: string, to: string): Promise<void> {
  const move = async () => {
    if (!isThere(to)) renameSync(from, to);
  };
  return renameRetrying(from, to, { move });
}

/** Writes a copy through to the drive: its original may go right afterwards, and then the power. */
async function flushAll(path: string, shouldStop?: () => boolean): Promise<void> {
  giveWay(shouldStop);
  if (isFolder(path)) for (const name of namesIn(path)) await flushAll(join(path, name), shouldStop);
  await flush(path);
}

/** The same for one file, or the names in a folder. */
async function flush(path: string): Promise<void> {
  // Windows flushes only what is opened for writing, which read-only files and folders refuse.
  const file = await open(path, process.platform === "win32" ? "r+" : "r").catch(() => null);
  try {
    await file?.sync();
  } catch (error) {
    // Not every drive can flush a folder.
    if (!isFolder(path)) throw error;
  } finally {
    await file?.close();
  }
}

/** Between two drives nothing can be moved: the copy left behind goes with its version. */
export async function moveOrCopy(from: string, to: string, shouldStop?: () => boolean): Promise<void> {
  try {
    await moveIfFree(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    await copyWhole(from, to, shouldStop);
  }
}
