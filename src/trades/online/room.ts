import { laterSpeciesOf } from "../../generations/later-species.ts";
import { attempt } from "../../main/files/files.ts";
import { abilitySlotOf } from "../../saves/pokemon/ability.ts";
import { forReceiver } from "../../saves/pokemon/problems.ts";
import type { GameId } from "../../settings/games.ts";
import { tradeEvolution } from "../evolutions.ts";
import { fromBase64 } from "../journal.ts";
import { stageShown } from "../part.ts";
import { summary } from "../summary.ts";
import type { Offered, OnlineTradeEntry } from "./entry.ts";
import type { OfferProblem, PeerOfferView, TradeRoomView } from "./online-view.ts";
import type { PeerOffer, TradeRoomState } from "./room-state.ts";
import type { Press, TradeSession } from "./trade-session.ts";

/** This player's side of the open room; nothing of it is written down. */

/** `made` is the other's Pokémon in this game's layout. */
export type Judgement = { problems: OfferProblem[]; made: Uint8Array | null; evolvesInto: number };

export type Room = {
  session: TradeSession;
  game: GameId;
  /** The last state that was handled, which is the one the player sees. */
  server: TradeRoomState | null;
  /** The player's last pick; `confirmed` once a state has held it. */
  mine: (Offered & { confirmed: boolean }) | null;
  /** By the hash of the other's offer. */
  verdicts: Map<string, Judgement>;
  /** The player's last, until the room has heard it. */
  press: Press | null;
  /** The connection is back, and what was said last may have been lost with it. */
  repeat: boolean;
};

/** The player's pick counts as offered only while the room holds that very one. */
export const offered = ({ mine, server }: Room): Room["mine"] =>
  mine && mine.data === server?.you.offer?.data ? mine : null;

function peerOfferView({ game, mine, verdicts }: Room, offer: PeerOffer): PeerOfferView {
  const { problems = [], made, evolvesInto = 0 } = verdicts.get(offer.hash) ?? {};
  // This game may have its hidden ability turned off.
  const ability = made && { abilitySlot: abilitySlotOf(game, made) };
  const shown = attempt(() => ({ ...summary(offer.game, fromBase64(offer.data), game), ...ability }));
  return {
    hash: offer.hash,
    summary: shown,
    later: shown && laterSpeciesOf(shown.dataSpecies),
    fromGame: offer.game,
    problems: problems.map((problem) => ({ code: problem.code, text: forReceiver(problem) })),
    // Karrablast and Shelmet follow the offer that faces them.
    evolvesInto:
      made && !problems.length ? tradeEvolution(game, made, mine && fromBase64(mine.data)) : evolvesInto,
  };
}

export function roomView(room: Room, entries: readonly OnlineTradeEntry[]): TradeRoomView {
  const { game, session, server } = room;
  const { role, displayCode: code, connection } = session;
  const head = { game, role, code, connection };
  if (!server) return { ...head, you: null, peer: null, canReady: false, trade: null, last: null };

  const { you, peer, trade, last } = server;
  const mine = offered(room);
  const verdict = mine && you.verdict;
  const theirs = peer.offer && peerOfferView(room, peer.offer);
  const entry = entries.find(({ tradeId }) => tradeId === trade?.tradeId);
  return {
    ...head,
    you: {
      name: you.name,
      offer: mine && { place: mine.place, summary: mine.summary },
      accepted: verdict?.ok ?? null,
      refusedBecause: verdict && !verdict.ok ? verdict.reason : null,
      ready: you.ready,
    },
    peer: { ...peer, offer: theirs },
    canReady: connection === "connected" && verdict?.ok === true && theirs?.problems.length === 0 && !trade,
    trade: trade && {
      tradeId: trade.tradeId,
      stage: trade.stage,
      deadline: trade.deadline,
      reason: trade.reason,
      mine: entry ? stageShown(entry) : null,
      message: entry?.message ?? null,
    },
    last,
  };
}
