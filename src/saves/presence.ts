import { refusedForNow } from "../main/tasks/task-error.ts";
import { heldGame, shortGameName } from "../port/running/game-note.ts";
import { running } from "../port/running/running.ts";
import type { GameId } from "../settings/games.ts";
import { type LiveGame, storySave } from "./access/live-game.ts";

/**
 * Where a game's save is at this moment, and so who may touch it:
 * - `closed`: on its card, which is changed under its lock (`holdCard`);
 * - `preparing`: a play of it is about to start, and nobody else changes the card any more;
 * - `loaded`: in the running game, which makes each change itself;
 * - `unloaded`: the game runs, at its title, not linked yet, or too old to link;
 * - `guest`: the game runs with a friend's save, and the player's own waits;
 * - `held`: an earlier launcher left the game running, and it hasn't linked to this one.
 *
 * Whoever wants the save itself, or the reason why it can't be had, asks `reachSave` (`src/trades/trade-access.ts`).
 */
export type Presence = "closed" | "preparing" | "loaded" | "unloaded" | "guest" | "held";

export function presenceOf(game: GameId): Presence {
  if (running.storyGame === game) {
    if (running.guest) return "guest";
    return liveGame(game)?.current()?.head.loaded ? "loaded" : "unloaded";
  }
  if (heldGame()?.game === game) return "held";
  return running.onCard === game ? "preparing" : "closed";
}

/** Its story runs, whoever started it: the game may write to its card at any moment. */
export const isRunning = (game: GameId): boolean => !["closed", "preparing"].includes(presenceOf(game));

/** The running game's own word on its save, as far as it has linked. */
export const liveGame = (game: GameId): LiveGame | null =>
  running.storyGame === game ? storySave.live : null;

/** The game would write over what is put on its card. */
export const cardIsOpen = (game: GameId): Error =>
  refusedForNow(`Close ${shortGameName(game)} first: it uses its memory card while it runs.`);

export function refuseOnOpenCard(game: GameId): void {
  if (isRunning(game)) throw cardIsOpen(game);
}

const fromBefore = (game: GameId, then: string): string =>
  `${shortGameName(game)} is still running from before (it was open when the launcher closed). ${then}`;

/** For a game that is `guest` or `held`. */
export const heldMessage = (game: GameId): string =>
  running.storyGame === game
    ? `${shortGameName(game)} is playing a friend's story. Your Pokémon wait until it closes.`
    : fromBefore(game, "Your Pokémon wait until it links to the launcher or closes.");

/** The game that an earlier launcher left running, linked to this one or not, and what the player does first. */
export function gameFromBefore(
  then = "Close it first, then play.",
): { game: GameId; message: string } | null {
  const game = running.adopted ? running.storyGame : heldGame()?.game;
  return game ? { game, message: fromBefore(game, then) } : null;
}

/** A second game would share the first one's card, caches and settings. */
export function refuseBesideGameFromBefore(): void {
  const left = gameFromBefore();
  if (left) throw refusedForNow(left.message);
}
