import type { ActionMethod } from "../../page/actions.ts";
import type { GameId } from "../../settings/games.ts";

/** 0: ready to play; 1 to 3: the setup step shown. */
export type Step = 0 | 1 | 2 | 3;

/** The Play page's own values, which no record holds. */
export const playValues: {
  /** Null until first drawn, and again after another game was chosen. */
  wizardStep: Step | null;
  /** What the page asked for and still waits for. Locks Play, Back and the choice of the game. */
  setupPending: ActionMethod | null;
  choosingGame: GameId | null;
} = { wizardStep: null, setupPending: null, choosingGame: null };
