import { isRecord, listOf } from "../../rules/values.ts";
import type { PokemonIdentity, PokemonPlace } from "../../saves/pokemon/identity.ts";
import { type GameId, isGameId } from "../../settings/games.ts";
import { holdsOnly, isIdentity, Journal } from "../journal.ts";
import type { LocalTradeStage } from "./view.ts";

/** The journal of trades between the player's games. Bytes are Base64, each in its side's own layout. */

export type Side = {
  game: GameId;
  /** The save that it began with. */
  slot?: number;
  trainer: string | null;
  /** Of the Pokémon that this save sends. */
  identity: PokemonIdentity;
  place: PokemonPlace;
  data: string;
  /** With `giving`: the save was asked, and how that went isn't known. */
  taking: boolean;
  taken: boolean;
  giving?: boolean;
  /** While a take or give is in doubt: how many relatives its Pokémon had in the save before. */
  relatives?: number;
  /** The other's Pokémon, or its own while the trade is `returning`. */
  given: boolean;
  /** With the trainer id of the save it went into, for its arrival. */
  placed: {
    identity: PokemonIdentity;
    place: PokemonPlace | null;
    data: string;
    saveTrainer?: number;
  } | null;
  evolvesInto: number;
};

export type LocalTradeEntry = {
  tradeId: string;
  stage: LocalTradeStage;
  createdAt: number;
  message: string | null;
  /** Why it is `returning`; the message may meanwhile be about something else. */
  reason?: string;
  /** The running game's first. */
  sides: Side[];
};

export type PastSide = {
  game: GameId;
  trainer: string | null;
  sent: string;
  received: string | null;
  evolvesInto: number;
  evolved: boolean;
  shown?: boolean;
};

export type LocalHistoryItem = {
  tradeId: string;
  at: number;
  returned: boolean;
  reason: string | null;
  sides: PastSide[];
};

type State = { journal: LocalTradeEntry[]; history: LocalHistoryItem[] };
export type LocalJournal = Journal<State>;

export const otherGame = (game: GameId): GameId => (game === "xd" ? "colosseum" : "xd");

const twoSides = (sides: unknown, bytes: "data" | "sent"): boolean =>
  listOf(sides).filter((side) => isRecord(side) && isGameId(side.game) && typeof side[bytes] === "string")
    .length === 2;

export const openJournal = (folder: string, onChange: () => void): LocalJournal =>
  new Journal<State>({
    folder,
    name: "The journal of trades between your games",
    empty: () => ({ journal: [], history: [] }),
    accepts: ({ journal, history }) =>
      holdsOnly(
        journal,
        ({ sides }) => twoSides(sides, "data") && holdsOnly(sides, ({ identity }) => isIdentity(identity)),
      ) && holdsOnly(history, ({ sides }) => twoSides(sides, "sent")),
    onChange,
  });
