/** A trade room's trade, while it runs and when it has ended. */
import { html, nothing } from "lit-html";
import { evolutionName, shownName } from "../../../page/dex.ts";
import type {
  LastRoomTrade,
  OnlineTradeStage,
  OnlineTradesView,
  TradeRoomView,
} from "../../../trades/online/online-view.ts";
import { framedPicture } from "../names.ts";
import { didNotHappen, isCalledOff, type RoomTrade, tradeProgress } from "./online-words.ts";
import { arrived, ended, type Overlay, steps, swapping } from "./scene.ts";
import { session } from "./session.ts";
import { tradedPair } from "./traded-pair.ts";

type Scene = { view: OnlineTradesView; room: TradeRoomView; live: boolean };

/**
 * The index of the step a stage stands at in the names that running builds. Received and giving
 * share 2, "Saving". Given is 3, which is "Evolving" when that step exists and otherwise past the
 * last one.
 */
const STEP: Record<OnlineTradeStage, number> = { taking: 0, taken: 1, received: 2, giving: 2, given: 3 };

function running({ room: { peer }, live }: Scene, trade: RoomTrade): Overlay {
  // Without a known pair all three are undefined: the overlay still draws, and the track has no
  // evolving step.
  const { mine, theirs, evolvesInto } = tradedPair() ?? {};
  const names = ["Sending yours", "Receiving theirs", "Saving", ...(evolvesInto ? ["Evolving"] : [])];
  const off = isCalledOff(trade);
  // A trade whose own stage isn't known yet counts as "taking", so the track starts at its first
  // step.
  return swapping({
    pokemon: [mine, theirs],
    heading: off ? "Calling the trade off…" : `Trading with ${peer?.name || "the other player"}…`,
    track: off ? null : steps(names, STEP[trade.mine ?? "taking"]),
    sentence: tradeProgress(trade, live),
  });
}

/**
 * Gathers the ended trade from up to three places: its row in the journal, its row in the history,
 * and the pair remembered by the page. Each may be missing, and with none of them it just says the
 * trade is done.
 */
function complete({ view, room, live }: Scene, tradeId: string): Overlay {
  const entry = view.journal.find((row) => row.tradeId === tradeId);
  const item = view.history.find((row) => row.tradeId === tradeId);
  const pair = tradedPair();
  const came = entry?.received ?? item?.received ?? pair?.theirs;
  const went = entry?.sent ?? item?.sent ?? pair?.mine;
  // Uses || and not ??, so a 0 in the history falls through to the journal's value instead of
  // ending the search.
  const into = item?.evolvedInto || entry?.evolvesInto || 0;
  const from = entry?.from || item?.from || room.peer?.name || "the other player";
  // Only the history can say that the evolution has happened. A journal row alone never does.
  const evolved = into > 0 && item?.evolved === true;

  // Finishes the sentence that starts with the Pokémon's name. A journal row without a history row
  // means it is still on its way; once the history has it, the words depend on whether it will
  // evolve and whether the game is running.
  function whereItIs(): string {
    const species = evolutionName(into);
    if (evolved) return `evolved into ${species}! It's in your save.`;
    if (!into || !item) return entry ? "is on its way into your save…" : "is in your save.";
    return live
      ? `is in your save. Watch your game: it evolves into ${species} there.`
      : `is in your save. It evolves into ${species} the next time you play from the launcher.`;
  }

  // The evolution is held back from the picture until the history has the trade, to match the
  // words from whereItIs.
  const told = html`${came ? arrived(came, { into: item ? into : 0, evolved, large: 112, small: 60 }) : nothing}
    <p>${came ? `${shownName(came)} from ${from} ${whereItIs()}` : "The trade is done."}</p>
    ${went ? html`<p class="fine-print">${shownName(went)} went to ${from}.</p>` : nothing}`;
  return ended(tradeId, true, told);
}

function calledOff({ view }: Scene, last: LastRoomTrade): Overlay {
  const { tradeId } = last;
  const pair = tradedPair();
  // The remembered pair may belong to another trade, so it is used only when the ids match.
  // Otherwise no picture is shown.
  const kept =
    view.history.find((row) => row.tradeId === tradeId)?.sent ?? (pair?.tradeId === tradeId && pair.mine);
  const told = html`${kept ? html`<div class="trade-arrived">${framedPicture(kept, 112)}</div>` : nothing}
    <p>${didNotHappen(last)}</p>`;
  return ended(tradeId, false, told);
}

/**
 * An ended trade stays up until it is dismissed, by its id. Any outcome other than "traded" is
 * told as one that didn't happen.
 */
export function onlineOverlay(scene: Scene): Overlay | null {
  const { trade, last } = scene.room;
  if (trade) return running(scene, trade);
  if (!last || last.tradeId === session.dismissed) return null;
  if (last.outcome === "traded") return complete(scene, last.tradeId);
  return calledOff(scene, last);
}
