import { Queue } from "../main/tasks/queue.ts";
import { hooks } from "../main/tasks/task-hooks.ts";
import { running } from "../port/running/running.ts";
import type { GameId } from "../settings/games.ts";
import { cardIsOpen, presenceOf, refuseOnOpenCard } from "./presence.ts";
import { forgetSpoilers } from "./slots/slots.ts";

/**
 * One lock for each game's memory card. Whatever changes a card holds it, in the order asked; Play waits for
 * it and keeps it until the game has ended; nobody gets it while that game runs.
 */

const changes: Record<GameId, Queue> = { colosseum: new Queue(), xd: new Queue() };

/** Changes a card once the changes asked before are done. `change` must not ask for the same card again. */
export async function holdCard<T>(game: GameId, change: () => T | Promise<T>): Promise<T> {
  if (presenceOf(game) !== "closed") throw cardIsOpen(game);
  return changes[game].run(() => {
    // A game left running by an earlier launcher may have been found meanwhile.
    refuseOnOpenCard(game);
    return change();
  });
}

/** For a change by which another save is played. */
export const leaveSave = <T>(game: GameId, change: () => T): Promise<T> =>
  hooks.settleTrades(game, false, () => holdCard(game, change));

/** For a change that writes another save over the one that is played. */
export const replaceSave = <T>(game: GameId, change: () => T): Promise<T> =>
  hooks.settleTrades(game, true, () =>
    holdCard(game, () => {
      forgetSpoilers(game);
      return change();
    }),
  );

/** Gives the card to its game for one run, after the changes already asked for. */
export async function playOnCard<T>(game: GameId, run: () => Promise<T>): Promise<T> {
  running.onCard = game;
  try {
    await changes[game].busy;
    return await run();
  } finally {
    running.onCard = null;
  }
}
