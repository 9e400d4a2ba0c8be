/** What stands over the two cards while a trade runs and when it has ended. */
import { html, nothing, type TemplateResult } from "lit-html";
import { evolutionName } from "../../../page/dex.ts";
import type { TradeSummary } from "../../../trades/summary.ts";
import { framedPicture, picture } from "../names.ts";
import { dismiss } from "./session.ts";

/**
 * A true complete makes tradeWindow mark its steps as done; a running or called-off trade leaves
 * it false.
 */
export type Overlay = { complete: boolean; content: TemplateResult };

export const ball = (waiting = false): TemplateResult =>
  html`<svg class="ball ${waiting ? "waiting" : ""}" viewBox="0 0 64 64" aria-hidden="true">
    <circle cx="32" cy="32" r="27" /><path d="M5 32h19m16 0h19" /><circle cx="32" cy="32" r="8" />
  </svg>`;

/** Those before the one reached are done; past the last, all are. */
export const steps = (names: readonly string[], reached: number): TemplateResult =>
  html`<ol class="trade-steps">
    ${names.map(
      (name, step) =>
        html`<li class=${step < reached ? "done" : ""} aria-current=${step === reached ? "step" : nothing}
          ><i>${step < reached ? "✓" : step + 1}</i>${name}</li>`,
    )}
  </ol>`;

type Swap = {
  /**
   * Left, then right. A missing one leaves its side empty, but the side itself stays in the
   * layout.
   */
  pokemon: (TradeSummary | null | undefined)[];
  heading: string;
  /** None while the trade is being called off. */
  track: TemplateResult | null;
  sentence: string;
};

export function swapping({ pokemon: [left, right], heading, track, sentence }: Swap): Overlay {
  const content = html`<div class="trade-swap">
      <div>${left ? framedPicture(left, 84) : nothing}</div>
      <i></i>
      <div>${right ? framedPicture(right, 84) : nothing}</div>
    </div>
    <h2>${heading}</h2>
    ${track}
    <p>${sentence}</p>`;
  return { complete: false, content };
}

/**
 * The button hands this trade's id to dismiss, which keeps it in the session and redraws; a
 * called-off trade has the same button with other words.
 */
export function ended(tradeId: string, complete: boolean, told: TemplateResult): Overlay {
  const content = html`<h2>${complete ? "Trade complete!" : "Trade called off"}</h2>
    ${told}
    <button type="button" class="primary" @click=${() => dismiss(tradeId)}>${complete ? "Trade again" : "OK"}</button>`;
  return { complete, content };
}

/**
 * An into of 0 means there is no evolution. Set evolved only together with a real into, because
 * that branch of arrived draws into without looking for 0.
 */
type Arrival = { into: number; evolved: boolean; large: number; small: number };

/** A Pokémon that came, with what it evolved into or will. */
export function arrived(came: TradeSummary, { into, evolved, large, small }: Arrival): TemplateResult {
  // The evolution has no summary of its own, so its picture is drawn from the new species and the
  // shininess of the one that came.
  const next = { species: into, shiny: came.shiny };
  if (evolved) {
    return html`<div class="trade-arrived">
      <span class="faded">${picture(came, small)}</span>›${framedPicture(next, large)}
    </div>`;
  }
  // Built even when into is 0, so evolutionName gets that 0 too; the return below then leaves the
  // result out.
  const toCome = html`›<span class="faded to-come" title="${evolutionName(into)}, once it evolves">${picture(next, small)}</span>`;
  return html`<div class="trade-arrived">${framedPicture(came, large)}${into ? toCome : nothing}</div>`;
}
