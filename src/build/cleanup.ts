import { existsSync, lstatSync, readdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { trash } from "../main/desktop.ts";
import { isThere, removeFolder } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, binaryOf, config } from "../main/preferences.ts";
import { mayPass, refusedForNow } from "../main/tasks/task-error.ts";
import { taskProgress } from "../main/tasks/task-slots.ts";
import { isPort } from "../port/checkout.ts";
import { type TexturePack, texturePack, texturePackDirectory } from "../port/textures/texture-packs.ts";
import { removeArrived } from "../port/textures/texture-room.ts";
import { addedTo, moveAddedOut } from "../port/versions/added-files.ts";
import { buildFolder } from "../port/versions/build-transaction.ts";
import { isRom, type RemovalError, removeKeepingRoms } from "../port/versions/keep-discs.ts";
import { buildLeftovers } from "../port/versions/prune-versions.ts";
import { playsWithoutTools } from "../port/versions/versions.ts";
import { makeSaveBackup } from "../saves/cards.ts";
import { isRunning } from "../saves/presence.ts";
import { cleanupWouldRemoveSaves } from "../saves/slots/move-saves.ts";
import { allFields, type GameFields } from "../settings/game-fields.ts";
import { binaryPath } from "../settings/game-paths.ts";
import type { GameId } from "../settings/games.ts";
import { clear } from "./caches.ts";
import { removeOldBuildTools, removeOldVersions } from "./old-versions.ts";
import { cardFolders, logKeptRom, playerFiles } from "./player-files.ts";
import { requireRepo } from "./tools/prepare-tools.ts";
import { toolsFolderOf } from "./tools/tool-files.ts";
import { status } from "./tools/tool-status.ts";

/** Frees disk space for the player: what the launcher can make again goes, what is the player's stays. */

/** The bytes a cleanup of the folder would free, up to the first folder that can't be read. */
async function removableBytes(folder: string): Promise<number> {
  const own = new Set([...playerFiles(), ...addedTo(folder)].map((file) => resolve(file)));
  let bytes = 0;
  const add = async (path: string): Promise<void> => {
    const status = lstatSync(path);
    if (own.has(resolve(path))) return;
    if (status.isDirectory()) for (const name of readdirSync(path)) await add(join(path, name));
    else if (status.isFile() && !(await isRom(path, status))) bytes += status.size;
  };
  await add(folder).catch(() => {});
  return bytes;
}

/** Removes the build but for the player's files, and tells of each that stays. */
async function removeBuild(root: string): Promise<void> {
  const build = buildFolder(root);
  const keep = playerFiles();
  await moveAddedOut(build, keep);
  try {
    // First the program: what is left when the launcher is closed meanwhile must not pass for a game.
    await removeKeepingRoms(binaryOf(root));
    const { kept } = await removeKeepingRoms(build, { keep });
    kept.forEach(logKeptRom);
  } catch (error) {
    (error as RemovalError).keptRoms?.forEach(logKeptRom);
    throw error;
  }
}

/** What a stopped installation of the HD textures left beside them. */
async function removeTextureLeftovers(root: string, pack: TexturePack | null): Promise<void> {
  const textures = texturePackDirectory(root);
  await removeArrived(textures, pack);
  // A pack that was giving way to the next may still have images of the player's. Not waited for: a trash may hang.
  const replaced = join(textures, `.${pack?.folder}-old`);
  if (isThere(replaced)) trash(replaced).catch(() => {});
}

/** Free up space; a dry run only tells how much. */
export async function clean(dryRun: boolean): Promise<{ ok: true }> {
  const root = requireRepo();
  if (dryRun) {
    let bytes = 0;
    const left = existsSync(binaryOf(root)) ? config.leftInstalls.map(({ repo }) => repo) : [];
    for (const build of [buildFolder(root), ...(await buildLeftovers(root)), ...left])
      bytes += await removableBytes(build);
    const size = (bytes / 1e9).toFixed(1);
    log(`Free up space would remove the game's build (${size} GB). The next Play builds it again.`);
    return { ok: true };
  }
  const { id, shortName } = activeGame();
  if (isRunning(id))
    throw refusedForNow(`Close ${shortName} first: it runs from the build that this removes.`);
  if (cardFolders().some((card) => cleanupWouldRemoveSaves(root, card))) {
    throw new Error(
      "Your memory card is inside a build folder. Move it outside the build folders before cleanup.",
    );
  }
  // On a full drive this makes the room that the backup needs.
  await clear(dataFolder()).then(
    () => log("Removed the compiler cache."),
    (error: Error) => log(`Could not remove the compiler cache: ${error.message}`),
  );
  await removeTextureLeftovers(root, texturePack(id));
  // Before the build: beside a game that can't be played every version stays.
  await removeOldVersions();
  await makeSaveBackup("before-cleanup");
  await removeBuild(root);
  log("Removed the game's build. It builds again the next time you play.");
  await removeOldBuildTools();
  return { ok: true };
}

/** Whether every game that can be played, the chosen one among them, can be without the tools. */
function gamesPlayWithoutTools(platform: string): boolean {
  const games = Object.entries(allFields(config)) as [GameId, GameFields][];
  const playable = games.filter(
    ([id, { repo }]) => isPort(repo, id) && isThere(binaryPath(repo, platform, id)),
  );
  return (
    playable.some(([id]) => id === activeGame().id) &&
    playable.every(([id, { repo }]) => playsWithoutTools(repo, platform, process.env, id))
  );
}

export async function removeBuildTools(platform: string = process.platform): Promise<void> {
  if (platform !== "win32") {
    throw new Error("On this computer the game runs with libraries from the build tools, so they stay.");
  }
  if (status(dataFolder(), platform).mode === "own") {
    throw new Error("The launcher builds with your own MSYS2 (TEKO_MSYS2_ROOT) and never removes it.");
  }
  requireRepo();
  if (!gamesPlayWithoutTools(platform)) {
    throw new Error(
      "The game still needs DLLs from the build tools. Update or rebuild the game, then try again.",
    );
  }
  taskProgress("Removing build tools…");
  const folder = toolsFolderOf(dataFolder(), platform);
  try {
    await removeFolder(folder);
  } catch (error) {
    throw mayPass(
      new Error(
        `Some build tools could not be removed (${(error as Error).message}). Close programs using files in ${folder}, then try again.`,
        { cause: error },
      ),
    );
  }
  log(
    `Removed the build tools from ${folder}. The game plays without them; the launcher downloads them again the next time it builds or sets up the game.`,
  );
}
