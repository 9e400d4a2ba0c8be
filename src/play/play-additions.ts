import type { GameLink } from "../port/running/game-link.ts";
import type { LiveChange, LiveGame } from "../saves/access/live-game.ts";
import type { GameId } from "../settings/games.ts";
import type { Run } from "./run.ts";

/** What the features add to a play, each at its own place in the order; set at start-up. */

/** Prepares something for the run and notes on it what the game is given. */
export type RunStep = (run: Run) => void | Promise<void>;

/** The places in a run's preparation; `PREPARATION` has their order. */
export type RunPlace =
  /** Co-op: a guest's game has the host's Pokémon. */
  | "hostPokemon"
  /** The HD textures of Battle Revolution's and the 3DS games' models. */
  | "modelTextures"
  /** The expansion file with the Pokémon packs and later generations. */
  | "expansion"
  /** HD faces and sprites of the expansion's Pokémon. */
  | "hdSprites"
  /** The heroes' rides and field or snag models. */
  | "heroModels"
  /** The hero chosen for every story save. */
  | "storyHero"
  /** The heroes in their own colours. */
  | "storyColors"
  /** The Story editor's active version and the run's teams. */
  | "storyEdits"
  /** Refuses while a trade is changing the save. */
  | "tradesIdle"
  /** The Game Boy Advances on the controller sockets. */
  | "gbaLink"
  /** The co-op game that the player hosts or joins. */
  | "coop"
  /** The item pictures and the Mega Evolution effect. */
  | "pictures"
  /** The player's own songs. */
  | "soundtrack";

type OtherAdditions = {
  /** Makes the later generations' models once the game is built; fails only when the player stops it. */
  ensureModelAssets(): Promise<void>;
  /** Installs those models' HD textures, in the same way. */
  ensureModelTextures(): Promise<void>;
  /** Stops the music in the Jukebox's own window; the page hears of it by itself. */
  stopMusic(): void;
  /** Makes the bag's item pictures when they are due, once a request; the same again. */
  itemPictures(): Promise<void>;
  /** Shows the play on Discord, and ends that. */
  startPresence(since: number, battle: boolean): void;
  stopPresence(): void;
  /** Gives what is done for the trades that wait for a game's save, each time its live picture changes. */
  watchSave(game: GameId): (live: LiveGame, change: LiveChange) => void;
  /** Whether the running story was started as a co-op guest, also by an earlier launcher. */
  isGuest(game: GameId): boolean;
  /** Wires live co-op hosting to a running story's link. */
  hostLive(link: GameLink, game: GameId): void;
  /** Settles the trades that waited for a game to close. */
  syncTrades(): void;
};

export type PlayAdditions = Record<RunPlace, RunStep> & OtherAdditions;

export let additions: PlayAdditions;

export function usePlayAdditions(given: PlayAdditions): void {
  additions = given;
}
