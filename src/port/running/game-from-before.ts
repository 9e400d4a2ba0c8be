import { refused } from "../../main/tasks/task-error.ts";
import type { GameId } from "../../settings/games.ts";
import { heldGame, shortGameName } from "./game-note.ts";
import { running } from "./running.ts";

/** The game that runs without being this launcher's child: one left by an earlier launcher, linked again or not. */
const gameFromBefore = (): GameId | null =>
  running.adopted ? running.storyGame : (heldGame()?.game ?? null);

/** Whether such a game has this game's card open: nobody else may write there. */
export const runsFromBefore = (game: GameId): boolean => gameFromBefore() === game;

/** The game would write over what is put on its card. */
export const cardIsOpen = (game: GameId): Error =>
  refused(`Close ${shortGameName(game)} first: it uses its memory card while it runs.`);

export function refuseOnOpenCard(game: GameId): void {
  if (runsFromBefore(game)) throw cardIsOpen(game);
}

/** A second game would share the first one's card, caches and settings. */
export function refuseBesideGameFromBefore(): void {
  const game = gameFromBefore();
  if (!game) return;
  throw refused(
    `${shortGameName(game)} is still running from before (it was open when the launcher closed). Close it first, then play.`,
  );
}
