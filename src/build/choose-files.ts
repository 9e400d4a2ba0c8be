import { existsSync, mkdirSync } from "node:fs";
import { rmdir } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import type { Sender } from "../main/bridge.ts";
import { choosePaths, confirmed } from "../main/dialogs.ts";
import { attempt, inside, isFolder, pathKey } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import {
  activeGame,
  binaryOf,
  changeConfig,
  changeGame,
  config,
  gameFieldOptions,
  gameName,
  portableRoot,
} from "../main/preferences.ts";
import { refusedForNow } from "../main/tasks/task-error.ts";
import { hooks } from "../main/tasks/task-hooks.ts";
import { busy } from "../main/tasks/task-slots.ts";
import { binaryReady, isAway, isPort } from "../port/checkout.ts";
import { type Refusal, validateRom } from "../port/disc-check.ts";
import { isUnfinished, keptDownload, removeDownload } from "../port/source/source-download.ts";
import { buildFolder } from "../port/versions/build-transaction.ts";
import { isDownloaded } from "../port/versions/prune-versions.ts";
import { relinkUserFolders } from "../port/versions/shared-folders.ts";
import { allFields, type LeftInstall, switchGame } from "../settings/game-fields.ts";
import { type GameId, get, ids } from "../settings/games.ts";
import { forgetBlockedPath } from "./build-folder.ts";
import { refuseSwitchInBattle } from "./game-picker.ts";
import { endOldVersionRemoval } from "./old-versions.ts";
import { isTaken } from "./port-source.ts";

/** The player's choice of the disc, and of the folder the game is set up in. */

export function refuseWhileBusy(): void {
  if (busy()) throw refusedForNow("Finish the current task before changing game files.");
}

function refusePortable(): void {
  if (portableRoot()) throw new Error("The portable launcher keeps its setup files in its own folder.");
}

/** What the player chose, or null. A task can have begun while the dialog was open. */
async function ask(...question: Parameters<typeof choosePaths>): Promise<string | null> {
  refuseWhileBusy();
  const [chosen] = await choosePaths(...question);
  if (!chosen) return null;
  // It may be removing the very folder that was chosen.
  await endOldVersionRemoval();
  refuseWhileBusy();
  return chosen;
}

/** The disc as the game it belongs to: one of the other game's chooses that game. */
function identifyDisc(file: string): { disc: string; game: GameId } {
  const game = activeGame().id;
  try {
    return { disc: validateRom(file, game), game };
  } catch (error) {
    const { otherGame } = error as Refusal;
    if (!otherGame) throw error;
    return { disc: validateRom(file, otherGame), game: otherGame };
  }
}

const askForDisc = (sender: Sender, game: string) =>
  ask(sender, {
    title: `Choose a file from your own ${game} disc`,
    properties: ["openFile"],
    filters: [
      { name: "Game disc files", extensions: ["iso", "gcm"] },
      { name: "All files", extensions: ["*"] },
    ],
  });

/** Colosseum's disc, of which XD has need too. XD stays the chosen game. */
export async function chooseTeamDisc(sender: Sender): Promise<void> {
  if (config.game === "colosseum") return chooseRom(sender);
  const file = await askForDisc(sender, get("colosseum").name);
  if (!file) return;
  changeGame("colosseum", { rom: validateRom(file, "colosseum") });
}

export async function chooseRom(sender: Sender): Promise<void> {
  const file = await askForDisc(sender, gameName());
  if (!file) return;
  const { disc, game } = identifyDisc(file);
  if (game === config.game) changeConfig({ rom: disc });
  else {
    refuseSwitchInBattle();
    const switched = switchGame(config, game, gameFieldOptions);
    const completedSetup = switched.completedSetup || existsSync(binaryOf(switched.repo, game));
    changeConfig({ ...switched, rom: disc, completedSetup });
    forgetBlockedPath();
    log(`That's your ${gameName()} disc, so the launcher switched to ${gameName()}.`);
  }
  hooks.broadcastOnline();
}

/** Whether a folder is another game's, now or since its first setup. */
function otherGameFolder(folder: string): boolean {
  const every = allFields(config);
  const others = ids().filter((id) => id !== config.game);
  return others
    .flatMap((id) => [every[id]?.repo, every[id]?.installRoot])
    .some((path) => path && pathKey(path) === pathKey(folder));
}

/** Whether a folder lies where the launcher, or its next version, removes what isn't its own. */
function isEmptied(folder: string): boolean {
  const own = ids()
    .flatMap((id) => [gameFieldOptions.defaultRepo(id), join(dataFolder(), get(id).locationFolder)])
    .flatMap((repo) => [repo, `${repo}.releases`]);
  if (inside(dataFolder(), folder) && !own.some((place) => inside(place, folder))) return true;
  const games = Object.values(allFields(config)).map(({ repo }) =>
    isDownloaded(repo) ? repo : buildFolder(repo),
  );
  return isUnfinished(folder) || [dirname(process.execPath), ...games].some((place) => inside(place, folder));
}

/** The game that the player left in a place: updates lie beside its first folder, which may be gone. */
function leftIn(chosen: string): string | undefined {
  const left = config.leftInstalls.findLast(({ repo, installRoot }) => {
    const first = installRoot ?? repo;
    return [first, dirname(first)].some((place) => pathKey(place) === pathKey(chosen));
  });
  return left?.repo;
}

/** The game in a folder, or in the one around its own: a player who moved it may have moved all of them. */
function gameIn(chosen: string): string | null {
  const { id, locationFolder } = activeGame();
  const names = isAway(config) ? resolve(config.repo).split(sep) : [];
  const moved = names.map((_, at) => join(chosen, ...names.slice(at + 1)));
  const first = join(chosen, locationFolder);
  const isHere = config.installRoot && pathKey(config.installRoot) === pathKey(first);
  const places = [leftIn(chosen), chosen, ...moved, isHere ? config.repo : null, first];
  return places.find((place) => isPort(place, id)) ?? null;
}

/** The same game in another place, with those of its versions that have come along. */
function useMoved(repo: string): void {
  let [from, to] = [resolve(config.repo), resolve(repo)];
  while (basename(from) === basename(to) && dirname(from) !== from && dirname(to) !== to) {
    [from, to] = [dirname(from), dirname(to)];
  }
  const moved = (path: string) => (inside(from, path) ? join(to, relative(from, path)) : path);
  const { installRoot, previousInstall } = config;
  const previous = previousInstall && { ...previousInstall, repo: moved(previousInstall.repo) };
  const cameAlong = previous && binaryReady(previous.repo, config.game);
  for (const version of [repo, ...(cameAlong ? [previous.repo] : [])]) relinkUserFolders(version, moved);
  changeConfig({
    repo,
    installRoot: installRoot && inside(from, installRoot) ? moved(installRoot) : null,
    previousInstall: cameAlong ? previous : null,
  });
}

type Question = { message: string; detail: string };

/** Has the game in this folder from now on. What it leaves is removed once the game plays there, if the player agrees. */
async function useFolder(sender: Sender, repo: string, question?: Question): Promise<void> {
  const before = config.repo;
  const isGone = isAway(config);
  const own = [before, isGone && config.installRoot].filter((path): path is string => Boolean(path));
  const isAgain = own.some((path) => pathKey(path) === pathKey(repo));
  // Chosen again, the game's own folder is no new start: the version before it would be forgotten, and never removed.
  if (isAgain && !isGone) return;
  if (otherGameFolder(repo)) {
    throw new Error("That folder is the other game's. Each game needs its own setup folder.");
  }
  if (isEmptied(repo)) {
    throw new Error("The launcher removes what is in that folder at times. Choose another location.");
  }
  const isMoved = isGone && binaryReady(repo, config.game);
  const leaves = !isAgain && !isMoved && (isGone || isDownloaded(before));
  const left = leaves
    ? [{ repo: before, installRoot: config.installRoot, previousInstall: config.previousInstall }]
    : [];
  if (question || left.length) {
    const { message, detail } = question ?? {
      message: `Play ${gameName()} from this folder?`,
      detail: `The game is in ${repo}.`,
    };
    const when = isGone ? "If its drive comes back" : "Once it plays there";
    const removal = left.length
      ? ` ${when}, the launcher removes the game in ${before}, and brings your HD textures, mods and buttons along.`
      : "";
    const sure = await confirmed(sender, {
      type: "question",
      message,
      detail: `${detail}${removal} Your saves and settings stay as they are.`,
      button: "Use this folder",
    });
    if (!sure) return;
    refuseWhileBusy();
  }
  if (isMoved) useMoved(repo);
  else {
    // Where nothing can be saved, the player hears of it before anything is downloaded.
    if (!existsSync(repo)) mkdirSync(repo);
    const isChosen = (one: LeftInstall) => pathKey(one.repo) === pathKey(repo);
    const { installRoot = null, previousInstall = null } = config.leftInstalls.find(isChosen) ?? {};
    const leftInstalls = [...config.leftInstalls, ...left].filter((one) => !isChosen(one));
    const completedSetup = existsSync(binaryOf(repo));
    changeConfig({ repo, installRoot, previousInstall, leftInstalls, completedSetup });
  }
  forgetBlockedPath();
  hooks.broadcastOnline();
  // Last: a task that begins while it goes must find the folder chosen.
  if (isAgain) return;
  await removeDownload(keptDownload(before)).catch(() => {});
  // Made above for a place that was only tried, it is still empty. Windows also removes a link to a full one.
  const isOwn = basename(before) === activeGame().locationFolder && attempt(() => isFolder(before));
  if (isOwn) await rmdir(before).catch(() => {});
}

/** The game's own folder in a place that the player chose. */
function folderIn(place: string): string {
  const folder = join(place, activeGame().locationFolder);
  if (isTaken(folder)) {
    throw new Error("That location already has a game setup folder. Choose another location.");
  }
  return folder;
}

/**
 * A folder that has the setup files already, or a place to download them to: a player whose game lies too deep
 * for Windows, or in OneDrive, is sent here for another.
 */
export async function chooseRepo(sender: Sender): Promise<void> {
  refusePortable();
  const chosen = await ask(sender, {
    title: "Choose a folder with setup files",
    properties: ["openDirectory", "createDirectory"],
  });
  if (!chosen) return;
  const game = gameIn(chosen);
  if (game) return useFolder(sender, game);
  if (existsSync(join(chosen, "build.sh"))) {
    throw new Error(`That folder does not have the setup files this launcher needs for ${gameName()}.`);
  }
  await startAnew(sender, folderIn(chosen));
}

const startAnew = (sender: Sender, folder: string): Promise<void> =>
  useFolder(sender, folder, {
    message: `Set ${gameName()} up anew in this folder?`,
    detail: `There are no setup files in it yet. They download to ${folder}, and the game is built there.`,
  });

/** For a game that the player has deleted: in its old place, or in the launcher's own folder while that is away. */
export async function setUpAnew(sender: Sender): Promise<void> {
  refuseWhileBusy();
  await endOldVersionRemoval();
  const before = config.installRoot ?? config.repo;
  const isFree = isFolder(dirname(before)) && !isTaken(before);
  await startAnew(sender, isFree ? before : gameFieldOptions.defaultRepo(config.game));
}

/** A place for the game's own folder, which Download port source fills unless the game is there. */
export async function chooseLocation(sender: Sender): Promise<void> {
  refusePortable();
  const place = await ask(sender, {
    title: "Choose where to download setup files",
    properties: ["openDirectory", "createDirectory"],
  });
  if (place) await useFolder(sender, gameIn(place) ?? folderIn(place));
}
