import type { Dress } from "./battle/dressing.ts";

/** What battles and co-op take from other features. Without one they go on as they do when it fails. */

type OnlineAdditions = {
  /** The hero and colours that this player battles as. */
  playerLook(): object | null;
  dressPlayers: Dress;
};

export const additions: Partial<OnlineAdditions> = {};

export function useOnlineAdditions(given: Partial<OnlineAdditions>): void {
  Object.assign(additions, given);
}
