import { log } from "../main/logs/log.ts";
import { config, gameFieldOptions, gameName, saveConfig, useConfig } from "../main/preferences.ts";
import { refusedForNow } from "../main/tasks/task-error.ts";
import { hooks } from "../main/tasks/task-hooks.ts";
import { busy } from "../main/tasks/task-slots.ts";
import { noteInstalledGame, recoverGame } from "../port/start-preferences.ts";
import { switchGame } from "../settings/game-fields.ts";
import { ids } from "../settings/games.ts";
import { forgetBlockedPath } from "./build-folder.ts";

/** The battle's next game would start in the other one. */
export function refuseSwitchInBattle(): void {
  if (hooks.inBattle()) throw new Error("Leave the battle on the Online page before choosing another game.");
}

function refuseWhileBusy(): void {
  if (busy()) throw refusedForNow("Finish the current task before choosing another game.");
  refuseSwitchInBattle();
}

/** Chooses a game, as the picker on the Play page does. */
export async function selectGame(asked: unknown): Promise<void> {
  refuseWhileBusy();
  const id = ids().find((known) => known === asked);
  if (!id) throw new Error("No such game.");
  if (id === config.game) return;
  // Recovered before it is chosen, so that no task can start on a build that is being put back.
  await recoverGame(switchGame(config, id, gameFieldOptions).repo);
  refuseWhileBusy();
  useConfig(switchGame(config, id, gameFieldOptions));
  forgetBlockedPath();
  noteInstalledGame();
  log(`Chose ${gameName()}.`);
  // Rooms depend on the chosen game.
  hooks.broadcastOnline();
  // Last: a choice that can't be saved stands for this run.
  saveConfig();
}

/** The game named on the command line, chosen as if the player had picked it. */
export async function chooseStartGame(id: string | null): Promise<void> {
  if (!id || id === config.game) return;
  if (!ids().some((known) => known === id)) {
    log(`Opened on ${gameName()}: the launcher has no game "${id}".`);
    return;
  }
  try {
    await selectGame(id);
  } catch (error) {
    // A full drive must not keep the launcher from opening.
    log(`Could not save preferences: ${(error as Error).message}`);
  }
}
