import type { GameId } from "../../settings/games.ts";
import type { GameLink } from "./game-link.ts";

/** What Play notes of the story that runs, never of a battle. All others ask `src/saves/presence.ts`. */
export const running: {
  /** The game whose story runs: started by this launcher, or left running by an earlier one and linked again. */
  storyGame: GameId | null;
  /** That game is a co-op guest's: it has the host's save, and none of the player's own Pokémon. */
  guest: boolean;
  /** The game whose card a play has, from its preparation to its end. */
  onCard: GameId | null;
  /** Listens for a game left running by an earlier launcher. */
  adoptLink: GameLink | null;
  /** Whether the story that runs is such a game. */
  adopted: boolean;
} = { storyGame: null, guest: false, onCard: null, adoptLink: null, adopted: false };
