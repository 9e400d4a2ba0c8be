/** A trade between the player's games, while it runs and when it has ended. */
import { html, nothing } from "lit-html";
import { evolutionName, shownName, speciesName } from "../../../page/dex.ts";
import type { LocalSideView, LocalTradesView } from "../../../trades/local/local-view.ts";
import type { TradeSummary } from "../../../trades/summary.ts";
import { gameLabel } from "../names.ts";
import { arrived, ended, type Overlay, steps, swapping } from "./scene.ts";
import { session } from "./session.ts";

/**
 * With two sides the track has three steps: one for each game a Pokémon leaves, then one for the
 * saving.
 */
function running({ stage, message, sides }: NonNullable<LocalTradesView["trade"]>): Overlay {
  const names = [...sides.map(({ game }) => `Out of ${gameLabel(game)}`), "Into both saves"];
  // Until every side is given, the count of taken sides is the progress. One taken gives 1, both
  // taken with one given still gives 2, and both given gives 3, the full track.
  const reached = sides.every(({ given }) => given)
    ? names.length
    : sides.filter(({ taken }) => taken).length;
  // Only a running game has to wait for its moment in the field, so a side that isn't live is
  // never named here.
  const waiting = sides.find(({ live, taken, given }) => live && !(taken && given));
  const byTheGame =
    waiting && `${gameLabel(waiting.game)} does its part at a quiet moment in the field, and saves.`;
  // A message from the trade comes before the line about the waiting game. While the Pokémon are
  // put back the track is left out.
  return swapping({
    pokemon: sides.map(({ sent }) => sent),
    heading: stage === "returning" ? "Putting them back…" : "Trading between your games…",
    track: stage === "returning" ? null : steps(names, reached),
    sentence: message || byTheGame || "Trading…",
  });
}

/**
 * Without an evolution it only tells when the Pokémon shows up. With one, it tells apart an
 * evolution already done, one to watch in the running game, and one that comes with the next play.
 */
function whatNext({ game, evolvesInto, evolved, live }: LocalSideView, came: TradeSummary): string {
  const label = gameLabel(game);
  if (!evolvesInto) return live ? `${label} shows it now.` : `${label} shows it the next time you play.`;
  if (evolved) return `It evolved from ${speciesName(came.species)}!`;
  const species = evolutionName(evolvesInto);
  return live
    ? `Watch ${label}: it evolves into ${species} there.`
    : `It evolves into ${species} the next time you play ${label}.`;
}

function column(side: LocalSideView | undefined): unknown {
  if (!side?.received) return nothing;
  const { received: came, evolvesInto: into } = side;
  // An evolvesInto of 0 means no evolution, whatever the evolved flag says.
  const evolved = into > 0 && side.evolved;
  // A Pokémon shown under its species name takes the name of what it became, so a "Haunter" reads
  // as "Gengar". A nickname stays as it is.
  const name =
    evolved && shownName(came) === speciesName(came.species) ? evolutionName(into) : shownName(came);
  return html`<div>
    ${arrived(came, { into, evolved, large: 96, small: 52 })}
    <strong>${name} is in your ${gameLabel(side.game)} save</strong>
    <p class="fine-print">${whatNext(side, came)}</p>
  </div>`;
}

/**
 * A running trade always wins. An ended one shows until its id is the dismissed one, so the next
 * trade, with another id, shows again.
 */
export function localOverlay({ trade, last, viewer, other }: LocalTradesView): Overlay | null {
  if (trade) return running(trade);
  if (!last || last.tradeId === session.dismissed) return null;
  if (last.returned) {
    const reason = last.reason || "The trade didn't happen.";
    return ended(last.tradeId, false, html`<p>${reason} Both Pokémon are where they were.</p>`);
  }
  // The columns follow viewer and other, not the order of the sides in the trade. A side that
  // isn't found draws nothing.
  const columns = [viewer, other].map((game) => column(last.sides.find((side) => side.game === game)));
  return ended(last.tradeId, true, html`<div class="trade-columns">${columns}</div>`);
}
