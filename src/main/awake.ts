import { powerSaveBlocker } from "electron";

/**
 * Keeps the computer from going to sleep by itself, and a Mac from slowing the launcher down behind a
 * full-screen game. Gives what ends it.
 */
export function stayAwake(): () => void {
  const blocker = powerSaveBlocker.start("prevent-app-suspension");
  return () => void powerSaveBlocker.stop(blocker);
}
