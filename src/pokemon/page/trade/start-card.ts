/** Where a trade with a friend, or between the player's games, begins. */
import { html, nothing, type TemplateResult } from "lit-html";
import { evolutionName, shownName } from "../../../page/dex.ts";
import type { GameId } from "../../../settings/games.ts";
import type { OnlineTradeHistoryItem, OnlineTradeRow } from "../../../trades/online/online-view.ts";
import { door } from "../door.ts";
import { gameLabel, picture } from "../names.ts";
import { held } from "../page-state.ts";
import { recentTrades } from "../shadowtrade-panel.ts";
import { blockedSave } from "./local-window.ts";
import { TRADE_STAGE } from "./online-words.ts";
import { askLocal, askOnline, session, showSave } from "./session.ts";

/**
 * Hidden rather than left out when there is no text, so the alert element stays in the page from
 * one request to the next.
 */
const problem = (text: string | null) => html`<p class="problem" role="alert" ?hidden=${!text}>${text}</p>`;

/**
 * Counted after filtering by game, so the other game's trades take up none of these places.
 */
const RECENT = 6;
const ROW_PICTURE = 30;

function join(event: SubmitEvent): void {
  // Without this the browser would submit the form itself and leave the page.
  event.preventDefault();
  // The code goes on as typed, an empty field as an empty string; the answer or the error comes
  // back through askOnline.
  if (event.target instanceof HTMLFormElement)
    void askOnline("open", String(new FormData(event.target).get("code")));
}

/**
 * The reset comes first because askLocal redraws before it waits for the answer: the side, shelf
 * and refusal of an earlier visit are gone by then.
 */
function openLocal(): void {
  showSave(null);
  void askLocal("open");
}

function onItsWay({ sent, received, returned, from, message, stage }: OnlineTradeRow): TemplateResult {
  // A returned trade brought nothing, even if its row names a received Pokémon, so the row falls
  // back to the one sent.
  const came = returned ? null : received;
  return html`<li>
    ${picture(came ?? sent, ROW_PICTURE)}
    <strong>${came ? `${shownName(came)} from ${from || "another player"}` : `Trading ${shownName(sent)}`}</strong>
    <p class="fine-print">${message || TRADE_STAGE[stage]}</p>
  </li>`;
}

function done(item: OnlineTradeHistoryItem): TemplateResult {
  const { sent, received, returned, from, evolvedInto, evolved, at } = item;
  // From here on received is certain to be there, which the rest of the function needs.
  if (returned || !received) {
    return html`<li>
      ${picture(sent, ROW_PICTURE)}<p><strong>${shownName(sent)}</strong> came back (the trade was called off)</p>
    </li>`;
  }
  // The picture changes only once the evolution has happened. A Pokémon that is still to evolve
  // keeps its received species, and the name in the text stays the received one in both cases.
  const now = evolvedInto && evolved ? { ...received, species: evolvedInto } : received;
  // Worded even for a trade without an evolution; the row uses it only when evolvedInto is set.
  const evolution = evolved ? `, now ${evolutionName(evolvedInto)}` : ", evolves when you next play";
  return html`<li title=${new Date(at).toLocaleString()}>
    <span class="traded-pair">${picture(sent, ROW_PICTURE)}⇄${picture(now, ROW_PICTURE)}</span>
    <p><strong>${shownName(sent)}</strong> for <strong>${shownName(received)}</strong> from ${from || "another player"}${evolvedInto ? evolution : nothing}</p>
  </li>`;
}

function friendDoor(game: GameId): TemplateResult {
  // Before the first answer held.online can be missing; the empty journal keeps the filter below
  // working.
  const { notice, journal = [] } = held.online ?? {};
  // The notice is left out of the card when it says the same as this failure, so one message
  // doesn't stand there twice.
  const { online: failure } = session.failure;
  const waiting = journal.filter((row) => row.game === game);
  // Without a model both buttons and the code field are disabled. The hint about saving first
  // gives way to the view's own notice, if there is one.
  const hasNoSave = !held.view?.model;
  return door({
    id: "trade-start",
    title: "Trade with a friend",
    explanation:
      "Make a trade code and share it, or join theirs. You both pick a Pokémon, see every stat of the other's, and ready up. Colosseum and XD trade with each other, and trade evolutions happen when the Pokémon arrives.",
    content: html`${notice && notice !== failure ? html`<p class="note warning" role="status">${notice}</p>` : nothing}
      ${waiting.length ? html`<ul class="trade-rows">${waiting.map(onItsWay)}</ul>` : nothing}
      <button type="button" ?disabled=${hasNoSave} @click=${() => askOnline("open")}>Make a trade code</button>
      <form @submit=${join}>
        <input name="code" maxlength="40" placeholder="ABC-DEF" aria-label="Trade code" autocomplete="off" spellcheck="false" ?disabled=${hasNoSave} />
        <button type="submit" ?disabled=${hasNoSave}>Join</button>
      </form>
      ${problem(failure)}
      ${hasNoSave && !held.view?.notice ? html`<p class="fine-print">There's no ${gameLabel(game)} save yet: play and save once, and you can trade.</p>` : nothing}`,
  });
}

function ownGamesDoor(game: GameId): TemplateResult {
  const view = held.local;
  const other = gameLabel(game === "xd" ? "colosseum" : "xd");
  // Stays empty while there is no local view; the button is then disabled by the missing view
  // instead.
  const blocked = view && blockedSave(view);
  return door({
    id: "trade-own",
    title: "Between your games",
    explanation: `Swap a Pokémon between your ${gameLabel(game)} and ${other} saves, no one else needed. Trade evolutions happen in the game it goes to.`,
    content: html`<button type="button" ?disabled=${!view || blocked} @click=${openLocal}>Trade with your ${other} save</button>
      ${problem(session.failure.local)}
      ${blocked?.notice ? html`<p class="fine-print">${blocked.notice}</p>` : nothing}`,
  });
}

export const tradeDoors = (game: GameId): TemplateResult => html`${friendDoor(game)} ${ownGamesDoor(game)}`;

export function recentOnline(game: GameId): unknown {
  // Nothing is sorted here: the first six of this game in the history's own order count as the
  // recent ones.
  const recent = held.online?.history.filter((item) => item.game === game).slice(0, RECENT) ?? [];
  // Also the case before the first answer, so no empty card is drawn.
  if (!recent.length) return nothing;
  return html`<section id="recent-online" class="sheet side-card">${recentTrades("Recent online trades", recent.map(done))}</section>`;
}
