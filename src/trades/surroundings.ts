import type { RoomAnswer } from "../main/room-server/request.ts";
import type { SaveAccess } from "../saves/access/save-access.ts";
import type { PokemonIdentity } from "../saves/pokemon/identity.ts";
import type { TradeReceiver } from "../saves/pokemon/problems.ts";
import type { GameId } from "../settings/games.ts";
import type { Arrivals } from "./arrivals/arrivals.ts";
import type { JournalPlace } from "./journal.ts";
import type { Part } from "./part.ts";

/** Fails with the sentence for the player where that save can't be reached now. */
export type AccessFor = (game: GameId) => SaveAccess;
export type AskServer = (path: string, options: { body: unknown }) => Promise<RoomAnswer>;

/** A Pokémon of a game's save that an unfinished trade may still take, give or announce. */
export type Claim = { game: GameId; identity: PokemonIdentity };

/** One of a game's saves, by its slot and its trainer's id. A trade of an earlier launcher may lack them. */
export type SaveSlot = { game: GameId; slot?: number; saveTrainer?: number };

/** What every kind of trade is made with. */
export type Surroundings = JournalPlace & {
  log(text: string): void;
  accessFor: AccessFor;
  receiverFor(game: GameId): TradeReceiver;
  arrivals: Arrivals;
  /**
   * Whether an unfinished trade of any kind is about this Pokémon. Trades settle a cut by looking for their
   * Pokémon in the save, so a second trade that moved it meanwhile would have the first one copy it. `but` is the
   * part that asks.
   */
  isClaimed(claim: Claim, but?: Part): boolean;
  slotInUse(game: GameId): number;
  /** A backup is about to take its save's place, and needs what came: no trade with that save ends now. */
  isBeingReplaced(game: GameId): boolean;
  /**
   * The sentence for a trade whose save isn't the one that is played now. It waits for its own: its Pokémon is
   * missing from every other, which would pass for a take that happened.
   */
  elsewhere(save: SaveSlot): string | null;
};

export const STILL_TRADING = "That Pokémon's last trade isn't finished yet. Try again once it is.";
export const NO_SAVE = "There is no save to trade from yet.";
export const UNDER_WAY = "A trade is under way.";
export const DAMAGED = "That Pokémon's data is damaged.";
