/** The chosen game's Shadowtrades: those on their way, and the last ones done. */
import { html, nothing, type TemplateResult } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { shownName } from "../../page/dex.ts";
import { setMessage, showError } from "../../page/message-bar.ts";
import type {
  ShadowtradeHistoryEntry,
  ShadowtradeRow,
  ShadowtradeStage,
} from "../../trades/shadowtrade/shadowtrade-view.ts";
import type { PokemonPageView } from "../model/page-view.ts";
import { door } from "./door.ts";
import { gameLabel, picture } from "./names.ts";
import { redraw, refresh } from "./page-state.ts";

/**
 * How many finished trades the card lists at most.
 */
const RECENT = 8;

const STAGE: Record<ShadowtradeStage, string> = {
  taking: "Leaving your save…",
  taken: "Not sent: coming back to your save",
  waiting: "In the pool: a Shadow Pokémon comes back when another player trades one your save can take",
  received: "Received: going into your save",
  giving: "Going into your save…",
  given: "In your save",
};

/**
 * One flag for all trades, kept outside the view because it arrives as an event of its own. That
 * is why setting it has to redraw.
 */
let waitsForGame = false;
export const WAITS_FOR_FIELD = "Waiting for the game: walk around in the field, outside menus and battles.";
/**
 * Trades whose cancel hasn't been answered yet; a draw in the meantime shows their button
 * disabled.
 */
const cancelling = new Set<string>();

export function setWaitsForGame(waits: boolean): void {
  waitsForGame = waits;
  redraw();
}

/**
 * An empty name becomes "from another player". The game is added only for a trade that came from
 * the other one.
 */
export const fromWhom = ({ from, crossed }: Pick<ShadowtradeHistoryEntry, "from" | "crossed">): string =>
  `from ${from || "another player"}${crossed ? ` in Pokémon ${gameLabel(crossed)}` : ""}`;

/**
 * The first that applies wins: waiting for the game, then the trade's own message, then its stage.
 * What was received is named after the stage unless it is your own coming back, which has no other
 * player to mention.
 */
function progress({ stage, message, received }: ShadowtradeRow): string {
  if (waitsForGame && (stage === "taking" || stage === "giving")) return WAITS_FOR_FIELD;
  if (message) return message;
  return received && !received.returned
    ? `${STAGE[stage]}: ${shownName(received)} ${fromWhom(received)}`
    : STAGE[stage];
}

async function cancel(tradeId: string): Promise<void> {
  cancelling.add(tradeId);
  setMessage("");
  // The failure is shown and goes no further, so the lines below run either way. Otherwise the id
  // would stay in the set and the button would remain disabled.
  await teko.shadowtradeCancel(tradeId).catch(showError);
  cancelling.delete(tradeId);
  await refresh();
}

/**
 * Cancel is offered only at "taken" and "waiting"; at the other stages the Pokémon is on its way
 * into or out of a save.
 */
function tradeRow(trade: ShadowtradeRow): TemplateResult {
  const { tradeId, stage, sent, received } = trade;
  const name = `${shownName(sent)} (Lv. ${sent.level})`;
  return html`<li>
    ${picture(sent, 30)}
    <strong>${received?.returned || stage === "taken" ? `${name} is coming back` : `Sent ${name}`}</strong>
    <p class="fine-print">${progress(trade)}</p>
    ${
      stage === "taken" || stage === "waiting"
        ? html`<button
          type="button"
          class="small"
          title="Take it back out of the pool, if no one has it yet"
          ?disabled=${cancelling.has(tradeId)}
          @click=${() => cancel(tradeId)}
        >Cancel</button>`
        : nothing
    }
  </li>`;
}

/**
 * For one that came back, the text leaves out the exchange and names only what was sent.
 */
function historyRow(item: ShadowtradeHistoryEntry): TemplateResult {
  const { sent, received, returned } = item;
  const text = returned
    ? `${shownName(sent)} came back to you`
    : `${shownName(sent)} for ${shownName(received)} (Lv. ${received.level}) ${fromWhom(item)}`;
  return html`<li>${picture(received, 30)}<p>${text}</p></li>`;
}

/**
 * Without rows there is no heading either.
 */
export const recentTrades = (title: string, rows: TemplateResult[]): unknown =>
  rows.length ? html`<h3 class="kicker">${title}</h3><ul class="trade-rows recent">${rows}</ul>` : nothing;

/** Whether a trade stands still for now; one that is done in a moment doesn't. */
export const shadowtradeWaits = ({ game, trades: { trades } }: PokemonPageView): boolean =>
  trades.some((trade) => trade.game === game && (waitsForGame || trade.stage === "waiting" || trade.message));

/**
 * The view holds the trades of both games, so they are filtered before the history is cut to
 * `RECENT`. With eight entries of the other game in front of three of this one, all three still
 * show; cut first, none would.
 */
export function shadowtradeDoor({ game, trades: view }: PokemonPageView): TemplateResult {
  const trades = view.trades.filter((trade) => trade.game === game);
  const recent = view.history.filter((item) => item.game === game).slice(0, RECENT);
  return door({
    id: "shadowtrade",
    title: "Shadowtrade",
    explanation:
      "Trade a Shadow Pokémon with another player, sight unseen, in Pokémon Colosseum or Pokémon XD. Yours leaves your save; another player's Shadow Pokémon comes back, still to be purified. One from the other game arrives as one of your story's Shadow Pokémon, its heart gauge just as open. Only ones your save can take come to you.",
    content: html`${
      trades.length
        ? html`<ul class="trade-rows">${trades.map(tradeRow)}</ul>`
        : html`<p class="fine-print none-yet">No trades on their way.</p>`
    }
      ${recentTrades("Recent trades", recent.map(historyRow))}`,
  });
}
