import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { isThere } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, changeConfig, config, portableRoot } from "../main/preferences.ts";
import { outOfSpace } from "../main/programs/failure-lines.ts";
import { asError } from "../main/tasks/task-error.ts";
import { watchStop } from "../main/tasks/task-slots.ts";
import { binaryReady } from "../port/checkout.ts";
import { placeMainDol, validateRom } from "../port/disc-check.ts";
import { nonAsciiPathProblem } from "../port/path-problems.ts";
import { requireSource } from "../port/source/source-tasks.ts";
import { hasPack, texturePack, texturePackDirectory } from "../port/textures/texture-packs.ts";
import { recoverBuild } from "../port/versions/build-transaction.ts";
import { bringOwnFiles } from "../port/versions/own-files.ts";
import { carryUserFiles, type Moved, restoreUserFiles } from "../port/versions/shared-folders.ts";
import { installed, isCurrent, matchesSource, snapshotPath } from "../port/versions/versions.ts";
import { currentSaveDirectory, makeSaveBackup } from "../saves/cards.ts";
import { binaryPath } from "../settings/game-paths.ts";
import type { GameRelease } from "../settings/game-source.ts";
import type { Settings } from "../settings/settings.ts";
import { requireBuildablePath } from "./build-folder.ts";
import { trim } from "./caches.ts";
import { compileGame } from "./compile.ts";
import { hdVisualsReady, installTextures } from "./hd-visuals.ts";
import {
  removeBuildLeftovers,
  removeOldBuildTools,
  removeOldVersions,
  removeOldVersionsInBackground,
} from "./old-versions.ts";
import { downloadSource } from "./port-source.ts";
import { ensureBuildTools, requireRepo } from "./tools/prepare-tools.ts";

/** What the game was played with when the build began; the choices of a player who goes on are not in it. */
type Played = { repo: string; disc: string; settings: Settings };

/**
 * Builds the chosen game and has Play start it from now on. Until then the version played so far stays as it
 * is: a new one is built in a folder of its own. `forceFresh` builds even a current version anew.
 */
export async function build(forceFresh = false) {
  const played: Played = {
    repo: requireRepo(),
    disc: validateRom(config.rom, activeGame().id),
    settings: { ...config.settings },
  };
  const card = currentSaveDirectory();
  await makeSaveBackup("before-port-update");
  await ensureBuildTools();
  const source = requireSource();
  const root = await folderToBuild(played.repo, source, forceFresh);
  // Start-up looks after the versions that are played; a new one may have been left half built too.
  await recoverBuild(root, portableRoot());
  await removeBuildLeftovers([root]);
  // A game set up anew in another folder has what the player kept in the one left for it.
  const left = root === played.repo && config.leftInstalls.findLast(({ repo }) => isThere(repo));
  const before = left ? left.repo : played.repo;
  // By it the next start finds the textures that a drive without links has moved, should this one be cut off.
  if (root !== played.repo && !config.installRoot) changeConfig({ installRoot: played.repo });
  // A drive with half a pack may be full, and through a link to it the rest would go there too.
  const carries = !left || hasPack(texturePackDirectory(left.repo), texturePack(activeGame().id));
  const moved = carries ? await carryTextures(before, root) : [];
  let result: Awaited<ReturnType<typeof compileGame>>;
  try {
    await prepareFolder(root, played);
    result = await compileGame({ root, source, card });
    if (root !== before) await bringOwnFiles(before, root);
    playFrom(root, played, source);
  } catch (error) {
    await restoreUserFiles(moved).catch((reason: Error) =>
      log(`Could not move the HD textures back: ${reason.message}`),
    );
    // The next try goes on in an update's folder, never in a rebuild's. On a full drive not even the game could be played.
    if (forceFresh || outOfSpace(asError(error))) removeOldVersionsInBackground();
    throw error;
  }
  log(`Game ${source.version} is ready. Your saved games stay in the same folder.`);
  await removeOldVersions();
  await removeOldBuildTools();
  await trim(dataFolder()).catch((error: Error) =>
    log(`Could not trim the compiler cache: ${error.message}`),
  );
  return result;
}

/** A download of this very source without a whole build needs no second folder; a build that ends writes its record. */
const unbuilt = (root: string, source: GameRelease): boolean =>
  existsSync(join(root, "launcher-source.json")) &&
  !(installed(root) && existsSync(binaryPath(root, process.platform, source.game))) &&
  matchesSource(root, source);

/** The folder to build, with the source in it. */
async function folderToBuild(playing: string, source: GameRelease, forceFresh: boolean): Promise<string> {
  const inPlace = isCurrent(playing, source, portableRoot()) || unbuilt(playing, source);
  if (!forceFresh && inPlace) return playing;
  let root = snapshotPath(config.installRoot ?? playing, source);
  if (forceFresh || (existsSync(root) && !matchesSource(root, source))) root += `.fresh-${Date.now()}`;
  if (!existsSync(root)) await downloadSource(root);
  if (!matchesSource(root, source)) {
    throw new Error(
      "The update folder has changed. Choose another setup location in Settings and try again.",
    );
  }
  return root;
}

async function carryTextures(playing: string, root: string): Promise<Moved[]> {
  const moved = await carryUserFiles(playing, root);
  if (moved.length) {
    log(
      "This drive cannot link folders (it is likely exFAT or FAT32, as SD cards and USB drives often are), so the HD textures moved into the new game version instead of being shared with the one before.",
    );
  }
  return moved;
}

/** Everything but compiling: refuses a folder in which the build would fail, and fills in what it reads. */
async function prepareFolder(root: string, played: Played): Promise<void> {
  requireBuildablePath(root);
  const portable = portableRoot();
  const problem = nonAsciiPathProblem(root, {
    platform: process.platform,
    portable: portable !== null,
    folder: portable ?? dirname(config.installRoot ?? played.repo),
  });
  if (problem) {
    log(problem.message);
    throw Object.assign(new Error(problem.message), { activityLogged: true });
  }
  if (!hdVisualsReady(root, played.settings)) await installTexturesIfPossible(root);
  placeDiscProgram(root, played.disc);
}

/** The game plays without them, and Play offers them again. */
async function installTexturesIfPossible(root: string): Promise<void> {
  const wasStopped = watchStop();
  try {
    await installTextures(root);
  } catch (thrown) {
    const error = asError(thrown);
    if (wasStopped()) throw error;
    const why = outOfSpace(error) ? "don't fit on the drive" : "can't be downloaded now";
    log(`The HD textures ${why}. The game is built without them, and Play offers them again.`);
  }
}

/** Windows' executable takes its icon from the disc's program; a game may need that program itself. */
function placeDiscProgram(root: string, disc: string): void {
  const { id, name, needsMainDol } = activeGame();
  if (!needsMainDol && process.platform !== "win32") return;
  try {
    placeMainDol(root, disc, id);
  } catch (thrown) {
    const { message } = asError(thrown);
    if (needsMainDol) {
      throw new Error(`Could not copy main.dol from your ${name} disc, which the build needs: ${message}`);
    }
    log(`Could not copy main.dol from your disc for the game's icon: ${message}`);
  }
}

/** Play starts the new version from now on, and can still start the one before. */
function playFrom(root: string, { repo, settings, disc }: Played, source: GameRelease): void {
  const { id } = activeGame();
  const replaced = resolve(root) !== resolve(repo) && binaryReady(repo, id);
  // Built again because it fails, a version must not take the place of the one that the player can go back to.
  const again = isCurrent(repo, source, portableRoot()) && binaryReady(config.previousInstall?.repo, id);
  changeConfig({
    repo: root,
    installRoot: config.installRoot ?? repo,
    completedSetup: true,
    ...(replaced && !again && { previousInstall: { repo, settings, rom: disc } }),
  });
}
