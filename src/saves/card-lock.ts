import { Queue } from "../main/tasks/queue.ts";
import { hooks } from "../main/tasks/task-hooks.ts";
import { cardIsOpen, runsFromBefore } from "../port/running/game-from-before.ts";
import type { GameId } from "../settings/games.ts";
import { forgetSpoilers } from "./slots/slots.ts";

/**
 * One lock for each game's memory card. Whatever changes a card holds it, in the order asked; Play waits for
 * it and keeps it until the game has ended; nobody gets it while that game runs.
 */

type Lock = { changes: Queue; playing: boolean };

const free = (): Lock => ({ changes: new Queue(), playing: false });
const locks: Record<GameId, Lock> = { colosseum: free(), xd: free() };

/** Whether the card is its game's: it runs, or a play of it is being prepared. */
export const gameHasCard = (game: GameId): boolean => locks[game].playing || runsFromBefore(game);

/** Changes a card once the changes asked before are done. `change` must not ask for the same card again. */
export async function holdCard<T>(game: GameId, change: () => T | Promise<T>): Promise<T> {
  if (gameHasCard(game)) throw cardIsOpen(game);
  return locks[game].changes.run(() => {
    // A game left running by an earlier launcher may have been found meanwhile.
    if (runsFromBefore(game)) throw cardIsOpen(game);
    return change();
  });
}

/** For a change by which another save is played. */
export async function leaveSave<T>(game: GameId, change: () => T): Promise<T> {
  await hooks.settleTrades(game, false);
  return holdCard(game, change);
}

/** For a change that writes another save over the one that is played. */
export async function replaceSave<T>(game: GameId, change: () => T): Promise<T> {
  await hooks.settleTrades(game, true);
  return holdCard(game, () => {
    forgetSpoilers(game);
    return change();
  });
}

/** Gives the card to its game for one run, after the changes already asked for. */
export async function playOnCard<T>(game: GameId, run: () => Promise<T>): Promise<T> {
  const lock = locks[game];
  lock.playing = true;
  try {
    await lock.changes.busy;
    return await run();
  } finally {
    lock.playing = false;
  }
}
