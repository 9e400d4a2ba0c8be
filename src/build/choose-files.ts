import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Sender } from "../main/bridge.ts";
import { choosePaths, confirmed } from "../main/dialogs.ts";
import { pathKey } from "../main/files/files.ts";
import { log } from "../main/logs/log.ts";
import {
  activeGame,
  binaryOf,
  changeConfig,
  config,
  gameFieldOptions,
  gameName,
  portableRoot,
} from "../main/preferences.ts";
import { hooks } from "../main/tasks/task-hooks.ts";
import { busy } from "../main/tasks/task-slots.ts";
import { isPort } from "../port/checkout.ts";
import { type Refusal, validateRom } from "../port/disc-check.ts";
import { allFields, switchGame } from "../settings/game-fields.ts";
import { type GameId, ids } from "../settings/games.ts";
import { forgetBlockedPath } from "./build-folder.ts";
import { refuseSwitchInBattle } from "./game-picker.ts";
import { endOldVersionRemoval } from "./old-versions.ts";
import { isTaken } from "./port-source.ts";

/** The player's choice of the disc, and of the folder the game is set up in. */

export function refuseWhileBusy(): void {
  if (busy()) throw new Error("Finish the current task before changing game files.");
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

export async function chooseRom(sender: Sender): Promise<void> {
  const file = await ask(sender, {
    title: `Choose a file from your own ${gameName()} disc`,
    properties: ["openFile"],
    filters: [
      { name: "Game disc files", extensions: ["iso", "gcm"] },
      { name: "All files", extensions: ["*"] },
    ],
  });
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

function useFolder(repo: string): void {
  // Chosen again, the game's own folder is no new start: the version before it would be forgotten, and never removed.
  if (pathKey(repo) === pathKey(config.repo)) return;
  if (otherGameFolder(repo)) {
    throw new Error("That folder is the other game's. Each game needs its own setup folder.");
  }
  // Where nothing can be saved, the player hears of it before anything is downloaded.
  if (!existsSync(repo)) mkdirSync(repo);
  const completedSetup = existsSync(binaryOf(repo));
  changeConfig({ repo, installRoot: null, previousInstall: null, completedSetup });
  forgetBlockedPath();
  hooks.broadcastOnline();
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
  if (isPort(chosen, activeGame().id)) return useFolder(chosen);
  if (existsSync(join(chosen, "build.sh"))) {
    throw new Error(`That folder does not have the setup files this launcher needs for ${gameName()}.`);
  }
  const folder = folderIn(chosen);
  const sure = await confirmed(sender, {
    type: "question",
    message: `Set ${gameName()} up anew in this folder?`,
    detail: `There are no setup files in it yet. They download to ${folder}, and the game is built there. Your saves and settings stay as they are.`,
    button: "Use this folder",
  });
  if (!sure) return;
  refuseWhileBusy();
  useFolder(folder);
}

/** A place for the game's own folder, which Download port source fills. */
export async function chooseLocation(sender: Sender): Promise<void> {
  refusePortable();
  const place = await ask(sender, {
    title: "Choose where to download setup files",
    properties: ["openDirectory", "createDirectory"],
  });
  if (place) useFolder(folderIn(place));
}
