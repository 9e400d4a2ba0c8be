import type { LaterSpecies } from "../../generations/later-species.ts";
import type { PokemonPlace } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";
import type { TradeSummary } from "../summary.ts";

/** Online Trades as the page is given them. Species are in the numbers of this player's game. */

export type OnlineTradeAction = "view" | "open" | "offer" | "ready" | "unready" | "leave" | "sync";
export type OnlineTradeStage = "taking" | "taken" | "received" | "giving" | "given";
export type TradeRole = "host" | "joiner";

/** Why a save can't take an offer. */
export type OfferProblem = { code: string; text: string };

/** The room's last trade; `outcome` is "traded" when it went through. */
export type LastRoomTrade = { tradeId: string; outcome: string; reason: string | null };

export type PeerOfferView = {
  hash: string;
  /** Null when its bytes aren't a Pokémon; `problems` says so. */
  summary: TradeSummary | null;
  /** What to call it while this game doesn't have it. */
  later: LaterSpecies | null;
  fromGame: GameId;
  problems: OfferProblem[];
  evolvesInto: number;
};

export type TradeRoomView = {
  game: GameId;
  role: TradeRole;
  /** As it is shown: "KQ7-M2D". */
  code: string | null;
  connection: "connected" | "reconnecting";
  /** Null, like `peer`, until the room's first state. */
  you: {
    name: string;
    offer: { place: PokemonPlace; summary: TradeSummary } | null;
    /** Null until the other launcher has judged the offer. */
    accepted: boolean | null;
    refusedBecause: string | null;
    ready: boolean;
  } | null;
  peer: {
    name: string;
    game: GameId | null;
    /** Connected now. */
    present: boolean;
    /** In the room. */
    here: boolean;
    ready: boolean;
    offer: PeerOfferView | null;
  } | null;
  canReady: boolean;
  trade: {
    tradeId: string;
    /** The room's: "committed", "released", "returned", "aborted", "done", or another while it waits. */
    stage: string;
    deadline: number | null;
    reason: string | null;
    mine: OnlineTradeStage | null;
    message: string | null;
  } | null;
  last: LastRoomTrade | null;
};

export type OnlineTradeRow = {
  tradeId: string;
  game: GameId;
  stage: OnlineTradeStage;
  message: string | null;
  sent: TradeSummary;
  received: TradeSummary | null;
  from: string | null;
  returned: boolean;
  evolvesInto: number;
  createdAt: number;
};

export type OnlineTradeHistoryItem = {
  tradeId: string;
  game: GameId;
  sent: TradeSummary;
  received: TradeSummary | null;
  from: string | null;
  returned: boolean;
  evolvedInto: number;
  /** False while its evolution waits for the game. */
  evolved: boolean;
  at: number;
  shown?: boolean;
};

export type OnlineTradesView = {
  room: TradeRoomView | null;
  notice: string | null;
  journal: OnlineTradeRow[];
  history: OnlineTradeHistoryItem[];
};
