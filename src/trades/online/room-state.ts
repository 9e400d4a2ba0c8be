import { type AnyRecord, isRecord, numberOf, recordOf, textOf } from "../../rules/values.ts";
import { type GameId, isGameId } from "../../settings/games.ts";
import { nameFrom, sentenceFrom } from "../exchange.ts";
import type { LastRoomTrade } from "./online-view.ts";

/** What a trade room says, made safe to read. */

/** Base64, in its game's layout. */
export type WirePokemon = { game: GameId; data: string };
export type PeerOffer = WirePokemon & { hash: string };

/** In the room's state, and as the reply to a deposit or a question. */
export type RoomTrade = {
  tradeId: string;
  stage: string;
  deadline: number | null;
  reason: string | null;
  /** The room holds this side's Pokémon. */
  deposited: boolean;
  /** What this side receives, once it is released. */
  pokemon: WirePokemon | null;
  from: string;
};

export type TradeRoomState = {
  you: {
    name: string;
    offer: { hash: string; data: string } | null;
    /** The other launcher's, on this player's offer. */
    verdict: { ok: boolean; reason: string | null } | null;
    ready: boolean;
  };
  peer: {
    name: string;
    game: GameId | null;
    present: boolean;
    here: boolean;
    ready: boolean;
    offer: PeerOffer | null;
  };
  trade: RoomTrade | null;
  last: LastRoomTrade | null;
};

const ifRecord = <T>(value: unknown, read: (record: AnyRecord) => T): T | null =>
  isRecord(value) ? read(value) : null;

export const roomTradeFrom = (trade: AnyRecord): RoomTrade => ({
  tradeId: textOf(trade.tradeId),
  stage: textOf(trade.stage),
  deadline: numberOf(trade.deadline) || null,
  reason: sentenceFrom(trade.reason),
  deposited: Boolean(recordOf(trade.deposited).you),
  pokemon: ifRecord(trade.pokemon, ({ game, data }) =>
    isGameId(game) ? { game, data: textOf(data) } : null,
  ),
  from: nameFrom(trade.from),
});

/** One of no known game has no bytes that could be read, and is judged so. */
const peerOfferFrom = ({ hash, game, data }: AnyRecord): PeerOffer => ({
  hash: textOf(hash),
  ...(isGameId(game) ? { game, data: textOf(data) } : { game: "colosseum", data: "" }),
});

export function roomStateFrom(message: AnyRecord): TradeRoomState {
  const [you, peer] = [recordOf(message.you), recordOf(message.peer)];
  return {
    you: {
      name: nameFrom(you.name),
      offer: ifRecord(you.offer, ({ hash, data }) => ({ hash: textOf(hash), data: textOf(data) })),
      verdict: ifRecord(you.verdict, ({ ok, reason }) => ({ ok: ok === true, reason: sentenceFrom(reason) })),
      ready: Boolean(you.ready),
    },
    peer: {
      name: nameFrom(peer.name),
      game: isGameId(peer.game) ? peer.game : null,
      present: Boolean(peer.present),
      here: Boolean(peer.here),
      ready: Boolean(peer.ready),
      offer: ifRecord(peer.offer, peerOfferFrom),
    },
    trade: ifRecord(message.trade, roomTradeFrom),
    last: ifRecord(message.last, ({ tradeId, outcome, reason }) => ({
      tradeId: textOf(tradeId),
      outcome: textOf(outcome),
      reason: sentenceFrom(reason),
    })),
  };
}
