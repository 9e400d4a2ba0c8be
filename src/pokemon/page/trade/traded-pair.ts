/** The two Pokémon of a trade room's trade: the room forgets the offers before its window is done with them. */

import { knowLater } from "../../../page/dex.ts";
import { chosenGame, current } from "../../../page/record.ts";
import type { OnlineTradesView, TradeRoomView } from "../../../trades/online/online-view.ts";
import type { TradeSummary } from "../../../trades/summary.ts";
import { held } from "../page-state.ts";
import type { RoomTrade } from "./online-words.ts";
import { inNumbersOf } from "./room-numbers.ts";

type Pair = { tradeId: string; mine?: TradeSummary; theirs?: TradeSummary; evolvesInto?: number };

/**
 * Outlives the offers in the view. Only keepOnline changes it.
 */
let pair: Pair | null = null;

export const tradedPair = (): Pair | null => pair;

function pairOf({ journal }: OnlineTradesView, { you, peer }: TradeRoomView, { tradeId }: RoomTrade): Pair {
  const entry = journal.find((row) => row.tradeId === tradeId);
  // A remembered pair counts only for the same trade, or while the trade has no id; another
  // trade's Pokémon must not show up in this one.
  const known = !tradeId || pair?.tradeId === tradeId ? pair : null;
  // Live offers come first, then the journal, then what was remembered. An evolvesInto of 0 falls
  // through as well, unlike a summary, which must be missing.
  return {
    tradeId,
    mine: you?.offer?.summary ?? entry?.sent ?? known?.mine,
    theirs: peer?.offer?.summary ?? entry?.received ?? known?.theirs,
    evolvesInto: peer?.offer?.evolvesInto || entry?.evolvesInto || known?.evolvesInto,
  };
}

export function keepOnline(answer: OnlineTradesView): void {
  const view = inNumbersOf(chosenGame(current()).id, answer);
  held.online = view;
  const { summary, later } = view.room?.peer?.offer ?? {};
  // Keyed by the species after renumbering, so this must follow inNumbersOf.
  if (summary && later) knowLater({ [summary.species]: later });
  // A room without a trade leaves the pair as it was.
  if (!view.room) pair = null;
  else if (view.room.trade) pair = pairOf(view, view.room, view.room.trade);
}
