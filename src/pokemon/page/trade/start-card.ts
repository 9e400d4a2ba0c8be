/** Where a trade with a friend, or between the player's games, begins. */
import { html, nothing, type TemplateResult } from "lit-html";
import type { GameId } from "../../../settings/games.ts";
import type { OnlineTradeHistoryItem, OnlineTradeRow } from "../../../trades/online/view.ts";
import { held } from "../held.ts";
import { evolutionName, gameLabel, picture, shownName } from "../names.ts";
import { recentTrades } from "../shadowtrade-panel.ts";
import { blockedSave } from "./local-window.ts";
import { TRADE_STAGE } from "./online-words.ts";
import { askLocal, askOnline, showSave } from "./session.ts";

const RECENT = 6;
const ROW_PICTURE = 30;

function join(event: SubmitEvent): void {
  event.preventDefault();
  if (event.target instanceof HTMLFormElement)
    void askOnline("open", String(new FormData(event.target).get("code")));
}

function openLocal(): void {
  showSave(null);
  void askLocal("open");
}

function localStart(game: GameId): TemplateResult {
  const view = held.local;
  const other = gameLabel(game === "xd" ? "colosseum" : "xd");
  const blocked = view && blockedSave(view);
  return html`<p class="or-rule">or, on this computer</p>
    <button type="button" ?disabled=${!view || blocked} @click=${openLocal}>Trade with your ${other} save</button>
    <p class="fine-print">${
      blocked?.notice ??
      `Swap a Pokémon between your ${gameLabel(game)} and ${other} saves, no one else needed. Trade evolutions happen in the game it goes to.`
    }</p>`;
}

function onItsWay({ sent, received, returned, from, message, stage }: OnlineTradeRow): TemplateResult {
  const came = returned ? null : received;
  return html`<li>
    ${picture(came ?? sent, ROW_PICTURE)}
    <strong>${came ? `${shownName(came)} from ${from || "another player"}` : `Trading ${shownName(sent)}`}</strong>
    <p class="fine-print">${message || TRADE_STAGE[stage]}</p>
  </li>`;
}

function done(item: OnlineTradeHistoryItem): TemplateResult {
  const { sent, received, returned, from, evolvedInto, evolved, at } = item;
  if (returned || !received) {
    return html`<li>
      ${picture(sent, ROW_PICTURE)}<p><strong>${shownName(sent)}</strong> came back (the trade was called off)</p>
    </li>`;
  }
  const now = evolvedInto && evolved ? { ...received, species: evolvedInto } : received;
  const evolution = evolved ? `, now ${evolutionName(evolvedInto)}` : ", evolves when you next play";
  return html`<li title=${new Date(at).toLocaleString()}>
    <span class="traded-pair">${picture(sent, ROW_PICTURE)}⇄${picture(now, ROW_PICTURE)}</span>
    <p><strong>${shownName(sent)}</strong> for <strong>${shownName(received)}</strong> from ${from || "another player"}${evolvedInto ? evolution : nothing}</p>
  </li>`;
}

export function startCard(game: GameId): TemplateResult {
  const { notice, journal = [], history = [] } = held.online ?? {};
  const waiting = journal.filter((row) => row.game === game);
  const recent = history.filter((item) => item.game === game).slice(0, RECENT);
  return html`<section id="trade-start" class="sheet side-card" aria-labelledby="trade-start-title">
    <div><span class="kicker">ONLINE TRADE</span><h2 id="trade-start-title">Trade with a friend</h2></div>
    ${notice ? html`<p class="note warning" role="status">${notice}</p>` : nothing}
    ${waiting.length ? html`<ul class="trade-rows">${waiting.map(onItsWay)}</ul>` : nothing}
    <p class="fine-print">Make a trade code and share it, or join theirs. You both pick a Pokémon, see every stat of the other's, and ready up. Colosseum and XD trade with each other, and trade evolutions happen when the Pokémon arrives.</p>
    <button type="button" class="primary" @click=${() => askOnline("open")}>Make a trade code</button>
    <form @submit=${join}>
      <input name="code" maxlength="9" placeholder="ABC-DEF" aria-label="Trade code" autocomplete="off" spellcheck="false" />
      <button type="submit">Join</button>
    </form>
    ${localStart(game)}
    ${recentTrades("Recent online trades", recent.map(done))}
  </section>`;
}
