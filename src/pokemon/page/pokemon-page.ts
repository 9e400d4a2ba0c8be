/** The Pokémon page: the chosen game's party and boxes, or the trade window in their place. */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { forgetDex, isReadingDex } from "../../page/dex.ts";
import { element, find } from "../../page/dom.ts";
import { onGameChange } from "../../page/draw.ts";
import { setMessage, showError } from "../../page/message-bar.ts";
import { showPage } from "../../page/navigation.ts";
import { drawingOnce } from "../../page/parts/made-dialog.ts";
import { pageFailed, pageWaiting } from "../../page/parts/page-states.ts";
import { current } from "../../page/record.ts";
import { loadTeamData } from "../../teams/page/team-data.ts";
import { ecardPanel, refreshEcards } from "../ecards/page/ecard-panel.ts";
import { setGameRunning } from "../editor/page/pokemon-editor.ts";
import { importMenu } from "../import/page/import-menu.ts";
import { drawImport } from "../import/page/import-window.ts";
import type { PokemonPageView } from "../model/page-view.ts";
import { detail } from "./detail.ts";
import { gameLabel } from "./names.ts";
import { drawWith, held, redraw, refresh } from "./page-state.ts";
import { setWaitsForGame, shadowtradeDoor, shadowtradeWaits } from "./shadowtrade-panel.ts";
import { drawSendDialog } from "./shadowtrade-send.ts";
import { storage } from "./storage.ts";
import { drawEveryStat } from "./trade/every-stat.ts";
import { localWindow } from "./trade/local-window.ts";
import { onlineWindow } from "./trade/online-window.ts";
import { ball } from "./trade/scene.ts";
import { localShown, session } from "./trade/session.ts";
import { recentOnline, tradeDoors } from "./trade/start-card.ts";
import { keepOnline } from "./trade/traded-pair.ts";

const ignore = (): void => {};

const importButton = importMenu();

/** The notice says why the save can't be read. */
const isUnread = ({ model, notice, gameRunning }: PokemonPageView): boolean =>
  !model && notice !== null && !gameRunning;

function lead(view: PokemonPageView | null): string {
  if (!view || isUnread(view)) return "Your party and PC boxes, from your save.";
  const label = gameLabel(view.game);
  if (!view.model) return `No ${label} save yet: play and save, and your Pokémon show here.`;
  const { trainer } = view.model;
  return `${trainer ? `${trainer}'s` : "Your"} party and PC boxes, in your ${label} save.`;
}

const SOURCES = {
  live: html`<span class="badge good">Live from the game</span>`,
  card: html`<span class="badge">From your save</span>`,
};

const READING_NAMES = html`<span class="reading-names fine-print" role="status"><span class="spinner"></span>Reading names and pictures…</span>`;

/** The save that plays next can be a new one, with the player's others still there. */
const OTHER_SAVES = html`<p>Your next New Game starts a new save. Your other saves are still there: choose one on the Saves page to see its Pokémon.</p>
  <button type="button" @click=${() => showPage("saves")}>Go to Saves</button>`;

function newSaveNext(): boolean {
  const slots = current()?.saveSlots ?? [];
  return slots.some(({ active, hasSave }) => active && !hasSave) && slots.some(({ hasSave }) => hasSave);
}

const UNREAD = html`<div class="page-state empty">
  ${ball()}
  <h2>Your save can't be read</h2>
  <button type="button" class="primary" @click=${() => showPage("saves")}>Go to Saves</button>
</div>`;

const noSave = () => html`<div class="page-state empty">
  ${ball()}
  <h2>No Pokémon to show yet</h2>
  <p>Your party and PC boxes appear once you have saved in the game.</p>
  <button type="button" class="primary" @click=${() => showPage("play")}>Go to Play</button>
  ${newSaveNext() ? OTHER_SAVES : nothing}
</div>`;

/** A Pokémon that is away comes first, where it and its Cancel are seen without scrolling. */
function sideCards(view: PokemonPageView): TemplateResult {
  const shadowtrade = shadowtradeDoor(view);
  const [above, below] = shadowtradeWaits(view) ? [shadowtrade, nothing] : [nothing, shadowtrade];
  return html`${above} ${tradeDoors(view.game)} ${below} ${recentOnline(view.game)} ${ecardPanel}`;
}

const body = (view: PokemonPageView) =>
  html`<div class="panes">
    <div class="pane">
      ${view.notice ? html`<p id="pokemon-notice" class="note warning">${view.notice}</p>` : nothing}
      <div class="sheet pokemon-pc">${view.model ? [storage(view.model), detail(view)] : isUnread(view) ? UNREAD : noSave()}</div>
    </div>
    <div class="pane narrow scrolls pokemon-side">${sideCards(view)}</div>
  </div>`;

function overview(): TemplateResult {
  const { view, unread } = held;
  return html`<div id="pokemon-overview" class="full-page" tabindex="-1">
    <header class="page-head">
      <div><h1 class="page-title">Pokémon</h1><p class="page-lead">${lead(view)}</p></div>
      <div class="actions">
        ${view?.model && isReadingDex() ? READING_NAMES : nothing}
        ${view?.source ? SOURCES[view.source] : nothing} ${importButton}
        <button type="button" title="Read the save again and check on your trades" @click=${refreshByHand}>
          <i class="icon small icon-refresh"></i>Refresh
        </button>
      </div>
    </header>
    ${view ? body(view) : unread ? pageFailed(unread, refreshByHand) : pageWaiting("Reading your save…")}
  </div>`;
}

function openTrade(): TemplateResult | null {
  const { online } = held;
  if (online?.room) return onlineWindow(online, online.room);
  const local = localShown();
  return local && localWindow(local);
}

/** The card from which the last trade was begun, to which the keyboard comes back. */
let tradeDoor = "";

function draw(): void {
  const root = element("page-pokemon");
  const hadFocus = root.contains(document.activeElement);
  const trade = openTrade();
  const wasTrading = find("trade-window") !== null;
  // What was said before it would lie over its steps.
  if (trade && !wasTrading) setMessage("");
  if (trade) tradeDoor = held.online?.room ? "trade-start" : "trade-own";
  render(trade ?? overview(), root);
  // When the pressed button has gone, the keyboard goes on from what comes next, not from the top of the window.
  if (hadFocus && !root.contains(document.activeElement)) {
    (find("trade-picker") ?? find("pokemon-overview"))?.focus();
    if (wasTrading) find(tradeDoor)?.querySelector("button")?.focus();
  }
  setGameRunning(held.view?.gameRunning ?? false);
  drawSendDialog();
  drawImport();
  drawEveryStat();
}

async function readLocalTrades(): Promise<void> {
  held.local = await teko.localTrade("view");
  redraw();
}

async function readOnlineTrades(): Promise<void> {
  await loadTeamData();
  keepOnline(await teko.onlineTrade("view"));
  redraw();
}

/** What a trade was refused for is past once the save is reached another way: the player has continued it. */
async function readView(): Promise<void> {
  const source = held.view?.source;
  await refresh();
  if (held.view?.source === source) return;
  session.failure = { online: null, local: null };
  redraw();
}

function readSave(): void {
  void readView();
  void refreshEcards();
  // Whether the two games can trade goes by both saves, so the start card needs it as much as the window.
  readLocalTrades().catch(ignore);
  // What the other player offers may fit now.
  readOnlineTrades().catch(ignore);
}

function refreshByHand(): void {
  setMessage("");
  held.unread = null;
  // A pack's Pokémon may have been given another name.
  forgetDex();
  readSave();
  void loadTeamData().then(redraw);
  teko.shadowtradeSync().then(refresh, showError);
}

const progressSeen = new Map<string, string>();

/** A trade that has moved on has taken a Pokémon out of the save, or put one in. */
function follow(kind: "online" | "local", progress: unknown): void {
  const [before, now] = [progressSeen.get(kind), JSON.stringify(progress)];
  progressSeen.set(kind, now);
  if (held.shown && before !== undefined && before !== now) void refresh();
  redraw();
}

drawWith(drawingOnce(draw));

teko.onPokemonChanged(() => held.shown && readSave());
teko.onShadowtradeWaiting(() => setWaitsForGame(true));
teko.onShadowtrade((trades) => {
  if (held.view) held.view.trades = trades;
  redraw();
});
teko.onOnlineTrades((view) => {
  keepOnline(view);
  follow("online", [view.journal.map(({ tradeId, stage }) => [tradeId, stage]), view.history[0]?.tradeId]);
});
teko.onLocalTrades((view) => {
  held.local = view;
  follow("local", [view.trade?.sides.map(({ taken, given }) => [taken, given]), view.history[0]?.tradeId]);
});

// Every request goes to the chosen game's save: the other's Pokémon must not stand there to be pressed.
onGameChange(() => {
  Object.assign(held, { view: null, local: null, selection: null, unread: null });
  session.failure = { online: null, local: null };
  redraw();
  if (held.shown) readSave();
});

export function show(): void {
  held.shown = true;
  redraw();
  readSave();
  teko.shadowtradeSync().then(refresh, ignore);
}

export function hide(): void {
  held.shown = false;
}

export function resetDex(): void {
  if (!held.shown) return;
  void refresh();
  void loadTeamData().then(redraw);
}
