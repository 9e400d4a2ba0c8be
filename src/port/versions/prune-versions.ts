import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readlinkSync, unlinkSync, writeFileSync } from "node:fs";
import { readdir, rmdir } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { renameRetrying } from "../../main/files/busy-files.ts";
import {
  attempt,
  inside,
  isFolder,
  isLink,
  isThere,
  leadsSomewhere,
  realPath,
} from "../../main/files/files.ts";
import { moveAddedOut } from "./added-files.ts";
import { trackedNames } from "./git-revision.ts";
import { type RemovalError, removeKeepingRoms } from "./keep-discs.ts";
import {
  isNamedOwn,
  moveOrCopy,
  ownPlaces,
  SHARED_FOLDERS,
  trashOwnFiles,
  waitingName,
} from "./own-files.ts";
import { linkFolder } from "./shared-folders.ts";

export type PruneOptions = {
  /** Paths that must survive: memory cards, the player's chosen files, every game's current version. */
  protect?: readonly string[];
  onError?: (error: Error, folder: string) => void;
  /** Asked before every file, so that a task waits for one file at most. */
  shouldStop?: () => boolean;
  /** A disc or ROM that stays where it is. */
  onKept?: (file: string) => void;
};

const UUID = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
/** What came of a version before its download or its updates ended. */
const UNFINISHED = new RegExp(`\\.(releases|download-(part|${UUID}))$`);
const LEFTOVER = new RegExp(`^(.+)\\.(?:previous|failed|interrupted)-${UUID}$`);

/** What the launcher writes into the versions it downloads. */
const sourceMark = (folder: string): string => join(resolve(folder), "launcher-source.json");
/** Whether a version is the launcher's own, and not one that the player has made or brought. */
export const isDownloaded = (folder: string): boolean => existsSync(sourceMark(folder));

/** What the launcher itself puts into a version, git's files among it. */
const MADE =
  /^(\.git|\.launcher-[-\da-f]{36}|deps|launcher-source\.json|build(\.launcher-transaction\.json)?)$/;

/**
 * The port's and the launcher's in a version. The rest is the player's, or what the game wrote for them, as is each
 * folder that mods lead to.
 */
function portPlaces(version: string, own: readonly string[]): string[] {
  const tracked = trackedNames(version);
  return readdirSync(version).filter((name) => {
    if (isNamedOwn(name) || !(MADE.test(name) || LEFTOVER.test(name) || tracked.has(name))) return false;
    const folder = realPath(join(version, name));
    return !own.some((place) => inside(folder, place));
  });
}

const listed = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

const withParents = (path: string): string[] =>
  dirname(path) === path ? [path] : [path, ...withParents(dirname(path))];

/** Whether one of the paths lies in the folder, also when links lead there. */
function holds(folder: string, paths: readonly string[]): boolean {
  const places = paths.flatMap((path) => [resolve(path), realPath(resolve(path))]);
  if ([folder, realPath(folder)].some((place) => places.some((path) => inside(place, path)))) return true;
  // Neither paths nor the system tell that a network drive's two addresses lead to one folder: a new file does.
  const probe = `.launcher-${randomUUID()}`;
  writeFileSync(join(folder, probe), "");
  const found = [...new Set(places.flatMap(withParents))].some((path) => existsSync(join(path, probe)));
  attempt(() => unlinkSync(join(folder, probe)));
  return found;
}

/** Removes a folder that holds nothing spared; whether it is gone. A failure is told and never stops the pruning. */
async function remove(
  folder: string,
  spared: readonly string[],
  { shouldStop, onKept, onError }: PruneOptions,
  clear = async () => {
    await moveAddedOut(folder);
    return removeKeepingRoms(folder, { shouldStop });
  },
): Promise<boolean> {
  try {
    if (!isFolder(folder) || holds(folder, spared)) return false;
    const { gone, kept } = await clear();
    for (const file of kept) onKept?.(file);
    return gone;
  } catch (error) {
    const { keptRoms = [] } = error as RemovalError;
    for (const file of keptRoms) if (file !== sourceMark(folder)) onKept?.(file);
    if (!shouldStop?.()) onError?.(error as Error, folder);
    return false;
  }
}

const RELEASES = ".releases";

/**
 * The versions that updates have put beside a game's first folder. A player may have chosen one of them by its own
 * folder: beside it lie its own updates, in a folder that comes after them here.
 */
export async function updatesOf(base: string): Promise<string[]> {
  const releases = base + RELEASES;
  const found: string[] = [];
  for (const path of (await listed(releases)).map((name) => join(releases, name))) {
    if (path.endsWith(RELEASES)) found.push(...(await updatesOf(path.slice(0, -RELEASES.length))));
    found.push(path);
  }
  return found;
}

/** Removes the versions of a game that are neither played nor kept; gives the folders removed. */
export async function pruneSnapshots(
  base: string,
  keep: readonly string[],
  options: PruneOptions = {},
): Promise<string[]> {
  // A player may have linked the mods of one version, or game, to another's.
  const others = [...keep, ...(options.protect ?? [])];
  const spared = others.flatMap((path) => [path, join(path, "mods")]);
  // Beside the versions, players keep backups too.
  const candidates = (await updatesOf(base)).filter((path) => isDownloaded(path) || UNFINISHED.test(path));
  // The first install goes once updates replaced it, if the launcher downloaded it itself.
  if (keep.length && isDownloaded(base)) candidates.push(base);

  await finishAdoptions(keep).catch((error: Error) => options.onError?.(error, base + RELEASES));
  const adopted = new Map<string, string>();
  const removed: string[] = [];
  for (const candidate of candidates) {
    if (options.shouldStop?.()) break;
    if (candidate.endsWith(RELEASES)) {
      await rmdir(candidate).catch(() => {});
      continue;
    }
    const clear = async () => {
      const { shouldStop } = options;
      // Before the textures move, and links among them lead elsewhere.
      const own = [candidate, ...others].flatMap(ownPlaces);
      await saveSharedFolders(candidate, keep, adopted, shouldStop);
      const builds = readdirSync(candidate).filter((name) => name === "build" || LEFTOVER.test(name));
      for (const name of builds) await moveAddedOut(join(candidate, name));
      // All by names that were read before: what the player puts beside them at any moment stays.
      const port = portPlaces(candidate, own);
      // These go last: without git's files nothing tells what the port's are, and without the mark the rest of a
      // first install would never be removed.
      const [git, mark] = [join(candidate, ".git"), sourceMark(candidate)];
      const files = port.map((name) => join(candidate, name)).filter((path) => path !== git && path !== mark);
      await removeKeepingRoms(files, { shouldStop });
      const staying = await trashOwnFiles(candidate, keep, port, shouldStop);
      await removeKeepingRoms(git, { shouldStop });
      await removeKeepingRoms(candidate, { shouldStop, keep: staying, files: [] });
      return removeKeepingRoms(candidate, { shouldStop, keep: staying, files: [mark] });
    };
    if (await remove(candidate, spared, options, clear)) removed.push(candidate);
  }
  return removed;
}

/** Ends what a launcher stopped halfway through, so that every kept version has the shared folders again. */
async function finishAdoptions(keep: readonly string[]): Promise<void> {
  for (const name of SHARED_FOLDERS) {
    const places = keep.filter(isFolder).map((version) => join(version, "mods", name));
    for (const path of places) {
      if (!isFolder(waitingName(path))) continue;
      if (isLink(path) && !leadsSomewhere(path)) unlinkSync(path);
      if (!isThere(path)) await renameRetrying(waitingName(path), path);
    }
    const found = places.find(leadsSomewhere);
    if (!found) continue;
    for (const path of places.filter((place) => !leadsSomewhere(place))) linkAgain(path, realPath(found));
  }
}

function linkAgain(path: string, target: string): void {
  try {
    if (isThere(path)) unlinkSync(path);
    mkdirSync(dirname(path), { recursive: true });
    linkFolder(target, path);
  } catch {
    // On a drive without links only one version can have them.
  }
}

/** Moves the shared folders that kept versions reach through links out of a version that is to go. */
async function saveSharedFolders(
  candidate: string,
  keep: readonly string[],
  adopted: Map<string, string>,
  shouldStop?: () => boolean,
): Promise<void> {
  for (const name of SHARED_FOLDERS) {
    for (const version of keep) {
      const path = join(version, "mods", name);
      if (!isLink(path)) continue;
      const target = resolve(dirname(path), readlinkSync(path));
      if (!holds(candidate, [target])) continue;
      const real = realPath(target);
      const elsewhere = adopted.get(target) ?? (holds(candidate, [real]) ? undefined : real);
      if (elsewhere) {
        unlinkSync(path);
        linkFolder(elsewhere, path);
      } else if (leadsSomewhere(target)) {
        // First into the version, then in the link's place: at no moment is the folder only in what goes.
        await moveOrCopy(real, waitingName(path), shouldStop);
        adopted.set(target, path);
        unlinkSync(path);
        await renameRetrying(waitingName(path), path);
      } else {
        unlinkSync(path);
      }
    }
    const mods = join(candidate, "mods");
    // Where a link leads is the player's own place, and stays.
    if (keep[0] && isFolder(mods)) await bringHome(join(mods, name), join(keep[0], "mods", name), keep);
  }
}

/**
 * On a drive without links an update moves the shared folders into the new version. When the launcher was
 * ended before it was built, they are still there, and the version played has none, or only what it got since.
 */
async function bringHome(folder: string, place: string, keep: readonly string[]): Promise<void> {
  if (!isFolder(folder)) return;
  if (isLink(place) && !leadsSomewhere(place)) unlinkSync(place);
  // Another folder that the player has linked to may only be tried out, or be an unplugged drive's.
  if (isLink(place) && !keep.some((version) => inside(realPath(version), realPath(place)))) return;
  mkdirSync(place, { recursive: true });
  for (const name of await listed(folder)) {
    if (!isThere(join(place, name))) await moveOrCopy(join(folder, name), join(place, name));
  }
}

/** The builds in a version that a rebuild replaced, or that failed. */
export async function buildLeftovers(root: string): Promise<string[]> {
  const leftovers = (await listed(root)).filter((name) => {
    const stem = LEFTOVER.exec(name)?.[1];
    // While its journal is there, the old build may still have to come back.
    return stem && !existsSync(join(root, `${stem}.launcher-transaction.json`));
  });
  return leftovers.map((name) => join(root, name));
}

/** Removes them; gives the folders removed. */
export async function pruneBuildLeftovers(root: string, options: PruneOptions = {}): Promise<string[]> {
  const removed: string[] = [];
  for (const folder of await buildLeftovers(root)) {
    if (options.shouldStop?.()) break;
    if (await remove(folder, options.protect ?? [], options)) removed.push(folder);
  }
  return removed;
}
