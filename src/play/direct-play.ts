import { hdVisualsReady } from "../build/hd-visuals.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, config } from "../main/preferences.ts";
import { exclusive, playLabel } from "../main/tasks/tasks.ts";
import { binaryReady } from "../port/checkout.ts";
import { validateRom } from "../port/disc-check.ts";
import { updateWaits } from "../port/source/source-tasks.ts";
import { play } from "./play.ts";

/** `--play`: the game without the launcher's window. */

let failure: string | null = null;

/** Why the game didn't play, for the window that opened instead. */
export const directPlayFailure = (): string | null => failure;

/** What has to be done in the window first, or null. */
function directPlayBlocker(): string | null {
  const { id } = activeGame();
  if (!binaryReady(config.repo, id)) return "the game is not set up yet.";
  try {
    validateRom(config.rom, id);
  } catch (error) {
    return (error as Error).message;
  }
  if (config.settings.autoUpdate && updateWaits()) return "a game update is ready.";
  return hdVisualsReady(config.repo, config.settings) ? null : "HD visuals need to be set up.";
}

/** Plays the chosen game. False when the launcher is to open its window instead. */
export async function playDirectly(): Promise<boolean> {
  const blocker = directPlayBlocker();
  if (blocker) {
    log(`Opened the launcher instead of the game: ${blocker}`);
    return false;
  }
  try {
    await exclusive("play", playLabel(), () => play(), true);
    return true;
  } catch (error) {
    failure = (error as Error).message;
    return false;
  }
}
