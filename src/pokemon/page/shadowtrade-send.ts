/** Sending the picked Shadow Pokémon to Shadowtrade. */
import { html, nothing, render } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { shownName } from "../../page/dex.ts";
import { showOver } from "../../page/dialogs.ts";
import { setMessage, showError } from "../../page/message-bar.ts";
import { closeButton, madeDialog } from "../../page/parts/made-dialog.ts";
import type { ShadowtradeView } from "../../trades/shadowtrade/shadowtrade-view.ts";
import type { PagePokemon, PokemonPageView } from "../model/page-view.ts";
import { framedPicture } from "./names.ts";
import { held, redraw, refresh, selectedPokemon } from "./page-state.ts";
import { fromWhom, setWaitsForGame } from "./shadowtrade-panel.ts";
import { samePlace } from "./shelf.ts";

/**
 * True from the confirming click until the refresh after the offer has resolved. sendButton reads
 * it to keep its button disabled, so a second offer can't start from there while one is under way.
 */
let sending = false;
/** The key of the Pokémon that the dialog asks about. */
let askedAbout: string | null = null;

/**
 * The callback given here drops the question: with the key back at null, drawSendDialog returns at
 * once and leaves the dialog alone.
 */
const dialog = (): HTMLDialogElement =>
  madeDialog("shadowtrade-confirm", () => {
    askedAbout = null;
  });

/**
 * Null means nothing stands in the way. The Pokémon's own problem wins over the page's, and the
 * notice is read only when canTrade is false, so a notice alone doesn't block a trade.
 */
const problemOf = ({ tradeProblem }: PagePokemon, { canTrade, notice }: PokemonPageView): string | null =>
  tradeProblem ?? (canTrade ? null : (notice ?? "Trading isn't possible right now."));

/**
 * The text starts with a space because sendNote puts it straight after a full sentence; an empty
 * string adds nothing there.
 */
function whoGetsIt({ tradeLater, tradeGen6, tradeGen7 }: PagePokemon): string {
  const only = (its: string, theirs = its) =>
    ` As a Generation ${its} Pokémon, it goes only to a player whose game has Generation ${theirs} Pokémon turned on.`;
  // Checked from the newest generation down: with both tradeGen7 and tradeGen6 set, the text
  // speaks of Generation 7.
  if (tradeGen7) return only("7");
  if (tradeGen6) return only("5 or 6", "5 and 6");
  return tradeLater ? only("4") : "";
}

/**
 * Gives one reason at a time: not being a Shadow Pokémon comes first, then what problemOf finds,
 * and only without either the text on what a trade does.
 */
export function sendNote(pokemon: PagePokemon, view: PokemonPageView): string {
  if (!pokemon.shadow) return "Only Shadow Pokémon can go to Shadowtrade.";
  return (
    problemOf(pokemon, view) ??
    `It leaves your save, and a Shadow Pokémon another player sent comes back.${whoGetsIt(pokemon)}`
  );
}

/** The trade just made is the one that wasn't known before: the same Pokémon may have been sent a moment ago. */
function outcome(name: string, before: ShadowtradeView, after: ShadowtradeView): string {
  // Both lists count as known, so an older offer that moves from trades to history meanwhile isn't
  // taken for this one. With a waiting and b in history before, a history of a, b, c afterwards
  // gives c.
  const known = new Set([...before.trades, ...before.history].map(({ tradeId }) => tradeId));
  const done = after.history.find(({ tradeId }) => !known.has(tradeId));
  if (!done)
    return `${name} is in the Shadowtrade pool. A Shadow Pokémon comes back when another player trades.`;
  // A returned Pokémon is the player's own, so the message names the one sent and not one
  // received.
  if (done.returned) return `${shownName(done.sent)} came back to you`;
  return `Traded! ${shownName(done.received)} ${fromWhom(done)} is in your save.`;
}

/**
 * The trades come from the view that the question was drawn with, so they are the state before the
 * offer that outcome compares the answer with.
 */
async function send(pokemon: PagePokemon, { source, trades }: PokemonPageView): Promise<void> {
  const name = shownName(pokemon);
  // Cleared before the wait begins, so that a redraw during it finds no open question.
  askedAbout = null;
  dialog().close();
  sending = true;
  setMessage(
    source === "live" ? `Sending ${name}: the game saves once it's out of your save…` : `Sending ${name}…`,
  );
  try {
    const answer = await teko.shadowtradeOffer(pokemon);
    // The player may have picked another place while the offer was under way; that pick is kept. A
    // failed offer jumps past this line and keeps the selection too.
    if (samePlace(pokemon, held.selection)) held.selection = null;
    setMessage(outcome(name, trades, answer));
  } catch (error) {
    showError(error);
  }
  // Runs after a failure as well as a success. The sending flag falls only afterwards, so the
  // button stays off until the refresh is done.
  await refresh();
  sending = false;
  setWaitsForGame(false);
}

/**
 * Shown for Colosseum alone, and not for a Pokémon marked as traded.
 */
const HO_OH = html`<p class="note warning"><strong>Ho-Oh needs all 48 of the story's Shadow Pokémon purified.</strong>
  Once this one leaves, you can't purify it yourself. It only counts again if Shadowtrade brings you another player's copy of this same story Shadow Pokémon and you purify that.</p>`;

const WHILE_RUNNING = html`<p class="note">The game is running: it makes the trade itself and saves your game once you're walking around in the field.</p>`;

/**
 * The send button holds on to the Pokémon and view of this drawing, so what is sent is what the
 * question showed. Another call of drawSendDialog puts newer ones in their place.
 */
const question = (pokemon: PagePokemon, view: PokemonPageView) =>
  html`<header>
      <div>
        <span class="kicker">SHADOWTRADE</span>
        <h2 id="shadowtrade-confirm-title">Send ${shownName(pokemon)}?</h2>
        <p>Another player gets it, and you get a Shadow Pokémon someone sent.</p>
      </div>
      ${closeButton()}
    </header>
    <div class="dialog-body">
      <div class="spread">
        ${framedPicture(pokemon, 72)}
        <p>It leaves your save as soon as you send it, and your save is backed up first. You can't choose what comes back: when no one has traded one your save can take yet, it comes once someone does. Until then you can cancel and get it back, unless it has already gone to someone.</p>
      </div>
      ${view.game === "colosseum" && !pokemon.traded ? HO_OH : nothing}
      ${view.source === "live" ? WHILE_RUNNING : nothing}
    </div>
    <footer>
      <button type="button" data-close-modal>Keep it</button>
      <button type="button" @click=${() => send(pokemon, view)}>Send to Shadowtrade</button>
    </footer>`;

/** The running game may put another Pokémon in the picked place: the question is then off, never about that one. */
export function drawSendDialog(): void {
  if (askedAbout === null) return;
  const pokemon = selectedPokemon();
  // Without a view or a selection the keys can't match either, so the dialog closes in those cases
  // too.
  if (held.view && pokemon?.key === askedAbout) render(question(pokemon, held.view), dialog());
  else dialog().close();
}

export function sendButton(pokemon: PagePokemon, view: PokemonPageView): unknown {
  if (!pokemon.shadow) return nothing;
  const ask = () => {
    // The key has to be set before the redraw, because drawSendDialog draws nothing while it is
    // null.
    askedAbout = pokemon.key;
    redraw();
    showOver(dialog());
  };
  const off = sending || view.trades.busy || problemOf(pokemon, view) !== null;
  return html`<button type="button" ?disabled=${off} @click=${ask}>Send to Shadowtrade</button>`;
}
