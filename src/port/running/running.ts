import type { GameId } from "../../settings/games.ts";
import type { GameLink } from "./game-link.ts";

/** What the launcher knows of the game that runs. An online battle plays on no save and leaves all of it alone. */
export const running: {
  /** The game whose story runs: started by this launcher, or left running by an earlier one and linked again. */
  storyGame: GameId | null;
  /** That game is a co-op guest's: it has the host's save, and none of the player's own Pokémon. */
  guest: boolean;
  /** How many plays of a story are under way, their preparation included. */
  storyStarting: number;
  /** Listens for a game left running by an earlier launcher. */
  adoptLink: GameLink | null;
  /** Whether the story that runs is such a game. */
  adopted: boolean;
} = { storyGame: null, guest: false, storyStarting: 0, adoptLink: null, adopted: false };

export const storyGame = (): GameId | null => running.storyGame;
