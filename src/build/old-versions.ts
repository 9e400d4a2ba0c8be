import { rmdir } from "node:fs/promises";
import { basename } from "node:path";
import { isThere, realPath } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { changeGame, config, portableRoot } from "../main/preferences.ts";
import { asError, type TaskError } from "../main/tasks/task-error.ts";
import { binaryReady, isAway } from "../port/checkout.ts";
import { texturePack, texturePackDirectory } from "../port/textures/texture-packs.ts";
import { removeArrived } from "../port/textures/texture-room.ts";
import { copyOwnFiles } from "../port/versions/own-files.ts";
import {
  isDownloaded,
  type PruneOptions,
  pruneBuildLeftovers,
  pruneSnapshots,
  updatesOf,
} from "../port/versions/prune-versions.ts";
import { carryUserFiles } from "../port/versions/shared-folders.ts";
import { toolRoot } from "../port/versions/versions.ts";
import { isRunning } from "../saves/presence.ts";
import { allFields, type GameFields, type LeftInstall } from "../settings/game-fields.ts";
import { binaryPath } from "../settings/game-paths.ts";
import { type GameId, ids } from "../settings/games.ts";
import { cardFolders, logKeptRom, playerFiles } from "./player-files.ts";
import { pruneToolsets } from "./tools/prune-tool-sets.ts";

/** Removes the game versions, unfinished builds and build tools that nothing uses any more. */

type ShouldStop = () => boolean;

const keptVersions = ({ repo, previousInstall }: GameFields): string[] =>
  [repo, previousInstall?.repo].filter((folder): folder is string => Boolean(folder));

const plural = (count: number, what: string): string => `${count} ${what}${count === 1 ? "" : "s"}`;

const BUSY = new Set(["EBUSY", "EPERM", "EACCES"]);

const logFailure = (what: string) => (error: TaskError, folder: string) => {
  const { code = "", path, message } = error;
  if (BUSY.has(code) && path) {
    log(
      `Could not remove all of ${what} ${folder}: another program has ${basename(path)} open. The launcher tries again the next time it starts.`,
    );
  } else log(`Could not remove ${what} ${folder}: ${message}`);
};

const logOldVersion = logFailure("old game version");

/** One pass over every game. `shouldStop` is asked before each file. */
export async function removeOldVersions(shouldStop: ShouldStop = () => false): Promise<void> {
  const every = allFields(config);
  const current = Object.values(every).map(({ repo }) => repo);
  const protect = [...cardFolders(), ...playerFiles(every), ...current].filter(Boolean);
  for (const id of ids()) {
    const fields = every[id];
    if (fields && !shouldStop()) await removeOldGameVersions(id, fields, protect, shouldStop);
  }
}

async function removeOldGameVersions(
  id: GameId,
  fields: GameFields,
  protect: readonly string[],
  shouldStop: ShouldStop,
): Promise<void> {
  // It may be a version that is no longer kept, and still reads its files.
  if (isRunning(id)) return;
  const kept = keptVersions(fields);
  const guarded = protect.filter((path) => !kept.includes(path));
  const options = { protect: guarded, shouldStop, onKept: logKeptRom };
  if (binaryReady(fields.repo, id)) {
    if (fields.installRoot) {
      // One that the player left for another of these goes below, once what is theirs in it came along.
      const spared = [...guarded, ...fields.leftInstalls.map(({ repo }) => repo)];
      const own = { ...options, protect: spared, onError: logOldVersion };
      const versions = await pruneSnapshots(fields.installRoot, kept, own);
      if (versions.length) {
        log(`Removed ${plural(versions.length, "old game version")} to free up disk space.`);
      }
    }
    for (const left of fields.leftInstalls) await removeLeftInstall(id, left, kept, options);
  }
  // A first setup that keeps failing leaves them too, and never gets as far as a game.
  await removeBuildLeftovers(kept, options);
}

/** Removes the game in a folder that the player has left for another, and brings along what is the player's in it. */
async function removeLeftInstall(
  id: GameId,
  left: LeftInstall,
  kept: readonly string[],
  options: PruneOptions,
): Promise<void> {
  const base = left.installRoot ?? left.repo;
  const releases = `${base}.releases`;
  // Its drive is away, and may come back.
  if (options.shouldStop?.() || ![base, releases].some(isThere)) return;
  try {
    // Half a pack, which may have filled its drive, would be copied to the next one. Only where a disc keeps the left
    // game, the new one may still have its textures in there.
    const played = realPath(texturePackDirectory(kept[0]!));
    for (const textures of [base, ...(await updatesOf(base))].map(texturePackDirectory))
      if (realPath(textures) !== played) await removeArrived(textures, texturePack(id));
    await carryUserFiles(left.repo, kept[0]!);
    await copyOwnFiles(left.repo, kept[0]!, options.shouldStop);
    const removed = await pruneSnapshots(base, kept, { ...options, onError: logOldVersion });
    if (removed.length) log(`Removed the game you left in ${left.repo} to free up disk space.`);
    await rmdir(releases).catch(() => {});
  } catch (error) {
    if (options.shouldStop?.()) return;
    logOldVersion(asError(error), left.repo);
  }
  const versions = [base, ...(await updatesOf(base))];
  if (versions.some((version) => !kept.includes(version) && isDownloaded(version))) return;
  const { leftInstalls } = allFields(config)[id]!;
  changeGame(id, { leftInstalls: leftInstalls.filter(({ repo }) => repo !== left.repo) });
}

/** Removes the builds that a rebuild replaced, or that failed, from these versions. */
export async function removeBuildLeftovers(
  versions: readonly string[],
  options: PruneOptions = { protect: [...cardFolders(), ...playerFiles()], onKept: logKeptRom },
): Promise<void> {
  let builds = 0;
  for (const root of versions) {
    if (options.shouldStop?.()) break;
    const removed = await pruneBuildLeftovers(root, { ...options, onError: logFailure("old game build") });
    builds += removed.length;
  }
  if (builds) log(`Removed ${plural(builds, "replaced or unfinished game build")} to free up disk space.`);
}

/** Removes the tool sets that no kept version was built with: outside Windows a game plays with theirs. */
export async function removeOldBuildTools(): Promise<void> {
  const every = Object.entries(allFields(config)) as [GameId, GameFields][];
  const built = every.flatMap(([id, fields]) =>
    keptVersions(fields).filter((root) => isThere(binaryPath(root, process.platform, id))),
  );
  const used = built.map((root) => toolRoot(root, portableRoot()));
  const removed = await pruneToolsets(dataFolder(), used, {
    // A version that doesn't say what it was built with may need any of them.
    leftoversOnly: used.includes(null) || ids().some(isRunning) || every.some(([, fields]) => isAway(fields)),
    onError: (error, path) => log(`Could not remove old build tools ${path}: ${error.message}`),
  });
  if (!removed.length) return;
  const what = removed.length === 1 ? "old build tools" : `${removed.length} old build tool folders`;
  log(`Removed ${what} that no game version uses any more, to free up disk space.`);
}

let removing: { stop: boolean; done: Promise<void> } | null = null;

/** At start-up, beside the window: on Windows removing a version can take minutes. */
export function removeOldVersionsInBackground(): void {
  if (removing) return;
  const job = { stop: false, done: Promise.resolve() };
  removing = job;
  job.done = removeOldVersions(() => job.stop)
    .catch((error: Error) => log(`Could not remove old game versions: ${error.message}`))
    .finally(() => {
      removing = null;
    });
}

/** Has the background removal end after the file it is on; what is left goes another time. */
export async function endOldVersionRemoval(): Promise<void> {
  if (!removing) return;
  removing.stop = true;
  await removing.done;
}
