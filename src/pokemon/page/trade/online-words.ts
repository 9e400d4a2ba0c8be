/** The sentences of a trade room. */
import { shownName } from "../../../page/dex.ts";
import type { ModelPokemon } from "../../../saves/model/save-model.ts";
import type { LastRoomTrade, OnlineTradeStage, TradeRoomView } from "../../../trades/online/online-view.ts";
import type { Foot } from "./window.ts";

export type RoomTrade = NonNullable<TradeRoomView["trade"]>;

export const TRADE_STAGE: Record<OnlineTradeStage, string> = {
  taking: "Your Pokémon is leaving your save…",
  taken: "Sent: waiting for the other player's Pokémon",
  received: "Arrived: going into your save",
  giving: "Going into your save…",
  given: "In your save",
};

/**
 * Covers both ways a trade can fail, so the heading and the sentence treat them alike.
 */
export const isCalledOff = ({ stage }: RoomTrade): boolean => stage === "returned" || stage === "aborted";

/** `live` while the running game has the save. */
export function tradeProgress(trade: RoomTrade, live: boolean): string {
  // A message on the trade replaces all the sentences below. The trade's overall stage is read
  // only when there is neither a message nor a stage of our own.
  const { message, mine } = trade;
  if (message) return message;
  // Only these two stages wait for the running game to act on the save, so only they get the added
  // sentence.
  if (live && (mine === "taking" || mine === "giving")) {
    return `${TRADE_STAGE[mine]} The game does it at a quiet moment in the field and saves.`;
  }
  if (mine) return TRADE_STAGE[mine];
  return isCalledOff(trade)
    ? "The trade was called off: your Pokémon is coming back to you."
    : "Both ready: trading…";
}

/**
 * The reason goes in brackets: "timeout" becomes "(a game took too long)". A cancelled trade or an
 * empty reason gets no brackets.
 */
export function didNotHappen({ reason }: LastRoomTrade): string {
  const why = reason === "timeout" ? "a game took too long" : reason;
  return `The trade didn't happen${why && reason !== "cancelled" ? ` (${why})` : ""}. Your Pokémon stays yours.`;
}

/**
 * Returns null when the Pokémon may be offered, otherwise the first reason against it. The party
 * is used only for the last check.
 */
export function refusalOf(pokemon: ModelPokemon, party: readonly (ModelPokemon | null)[]): string | null {
  if (pokemon.egg) return "Eggs can't be traded.";
  if (pokemon.shadow) return "Purify it first: Shadow Pokémon go to Shadowtrade instead.";
  if (pokemon.copied) return "Your save has an exact copy of it: a trade couldn't tell the two apart.";
  // Looks for a party member other than this one that is no egg and has HP left; empty slots are
  // skipped. With one healthy and one fainted, the healthy one is refused and the fainted one may
  // go. Pokémon in a box aren't held back by this.
  const another = party.some((one) => one && one.key !== pokemon.key && !one.egg && one.hp > 0);
  return pokemon.area === "party" && !another ? "You can't trade your last Pokémon that can battle." : null;
}

export const theirGame = ({ peer }: TradeRoomView): string =>
  peer?.name ? `${peer.name}'s game` : "Their game";

/**
 * Expects the other player to be connected, which footStatus has checked. The first case that
 * holds wins: our missing offer, their refusal, their missing offer, our game's problem with
 * theirs, the pending check, and then who is ready.
 */
function offersFoot(room: TradeRoomView): Foot {
  const { you, peer } = room;
  const name = peer?.name;
  const them = name || "the other player";
  const theirs = peer?.offer;
  // An offer can come without a summary, and then it is spoken of without a name.
  const theirName = theirs?.summary ? shownName(theirs.summary) : "their Pokémon";
  if (!you?.offer) {
    if (theirs) return { text: `${name || "They"} offered ${theirName}. Pick yours on the left.` };
    return { text: "Pick a Pokémon on the left to offer it." };
  }
  if (you.refusedBecause) {
    // The reason may end in a full stop and the sentence adds its own, so "It has no moves." would
    // otherwise end in two.
    const reason = you.refusedBecause.replace(/\.$/, "");
    const text = `${theirGame(room)} can't take ${shownName(you.offer.summary)}: ${reason}. Pick another.`;
    return { text, problem: true };
  }
  if (!theirs) return { text: `Waiting for ${them} to pick.` };
  const [problem] = theirs.problems;
  if (problem) return { text: `Your game can't take ${theirName}: ${problem.text}`, problem: true };
  // Null means their side hasn't answered yet. That is different from a refusal, which was handled
  // above.
  if (you.accepted === null) return { text: `Waiting for ${them}'s launcher to check your offer…` };
  if (you.ready && !peer.ready) return { text: `You're ready. Waiting for ${them} to ready up…` };
  if (peer.ready && !you.ready) {
    return { text: `${name ? `${name} is` : "They are"} ready! Look it over and ready up to trade.` };
  }
  return { text: "Look both over, then ready up. Changing either offer takes both of you out of ready." };
}

/**
 * Each check relies on the ones before it. Reconnecting hides even a running trade, and a running
 * trade is told even if the other player is gone.
 */
export function footStatus(room: TradeRoomView, live: boolean): Foot {
  const { connection, trade, peer, last } = room;
  if (connection === "reconnecting") return { text: "Reconnecting to the trade room…" };
  if (trade) return { text: tradeProgress(trade, live) };
  if (!peer?.here) {
    // An ended trade on the record shows that somebody was here, so the words speak of leaving
    // instead of waiting for a first player.
    return last
      ? { text: "The other player has left. Share the code to trade with someone else, or leave the room." }
      : { text: "Share the trade code. Everything fills in once they join." };
  }
  if (peer.present) return offersFoot(room);
  return {
    text: `${peer.name || "The other player"} lost their connection. Their place is kept for a minute.`,
  };
}

export function readyText({ trade, you, peer, canReady }: TradeRoomView): string {
  if (trade) return "Trading…";
  if (you?.ready) return "Ready ✓  Undo";
  // Their being ready isn't enough for the eager wording: canReady must hold too, or the button
  // would invite a press while it is disabled.
  return peer?.ready && canReady ? "Ready — let's trade!" : "Ready to trade";
}
