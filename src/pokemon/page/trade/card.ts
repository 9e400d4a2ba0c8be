/** One side of a trade. */
import { html, nothing, type TemplateResult } from "lit-html";
import type { TradeSummary } from "../../../trades/summary.ts";
import { problemLines } from "../sheet/facts.ts";
import { type BodyOptions, offerBody } from "../sheet/offer-body.ts";
import { openEveryStat } from "./every-stat.ts";
import { ball } from "./scene.ts";

/** What a card says while it has no Pokémon. */
export type Vacancy = { waiting?: boolean; line: string; sentence: string; control?: unknown };

type Card = BodyOptions & {
  /**
   * Judged by the caller, so its meaning differs: a local card gives "away" to a save that is
   * ready but not running, an online card to a player whose connection is gone.
   */
  presence: "here" | "away" | "none";
  name: string;
  tooltip?: string;
  tag: string | null;
  ready?: boolean;
  summary: TradeSummary | null | undefined;
  /** What ends its head while it has a Pokémon. */
  corner: unknown;
  vacancy: Vacancy;
};

/**
 * Names the frame by the first state that holds: a card that is ready but has one problem gets
 * "refused", not "ready". Without a Pokémon and without problems it gets an empty string, even
 * when ready is set.
 */
function frameOf({ summary, problems, ready }: Card): string {
  if (problems.length) return "refused";
  if (summary && ready) return "ready";
  return summary?.edited ? "edited" : "";
}

/**
 * The summary decides both halves. With one, the head gains its buttons and the whole card is
 * passed on as the options of offerBody; without one, the problems are listed here.
 */
export function offerCard(card: Card): TemplateResult {
  const { presence, name, tooltip, tag, summary, corner, vacancy, problems } = card;
  return html`<article class="offer-card sheet ${frameOf(card)}" aria-label=${name}>
    <header>
      <div>
        <i class="presence ${presence}"></i>
        <h2 title=${tooltip ?? nothing}>${name}</h2>
        ${tag ? html`<span class="badge">${tag}</span>` : nothing}
      </div>
      ${
        summary
          ? html`<div><button type="button" class="quiet small" @click=${openEveryStat}>Every stat ›</button>${corner}</div>`
          : nothing
      }
    </header>
    ${
      summary
        ? offerBody(summary, card)
        : html`<div class="offer-vacancy">
          ${ball(vacancy.waiting)}<strong>${vacancy.line}</strong>${vacancy.control}
          <p class="fine-print">${vacancy.sentence}</p>
          ${problemLines(problems)}
        </div>`
    }
  </article>`;
}
