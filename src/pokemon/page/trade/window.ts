/** The trade window's frame, the same for a trade room and between the player's games. */
import { html, nothing, type TemplateResult } from "lit-html";
import { openEveryStat } from "./every-stat.ts";
import { type Overlay, steps } from "./scene.ts";

export type Foot = { text: string; problem?: boolean };

type Button = { text: string; title?: string | false; disabled?: boolean; onPress(): void };

type Parts = {
  title: TemplateResult;
  secondStep: string;
  /** How many of the two sides have a Pokémon. */
  offers: number;
  underWay: boolean;
  picker: TemplateResult;
  cards: TemplateResult[];
  /**
   * Any overlay makes the cards inert, so they can't be used beneath it; null frees them again.
   */
  overlay: Overlay | null;
  foot: Foot;
  leave: Button;
  takeBack: Button | null;
  /**
   * While pressed, the button swaps its primary class for the pressed one; disabling it is a
   * separate choice of the caller.
   */
  confirm: Button & { pressed?: boolean };
};

/**
 * A false, empty or missing title becomes lit's nothing, which removes the attribute instead of
 * writing "false" into it.
 */
const button = ({ text, title, disabled, onPress }: Button, kind = "") =>
  html`<button type="button" class=${kind} title=${title || nothing} ?disabled=${disabled} @click=${onPress}>${text}</button>`;

/**
 * Keeps no state: the two kinds of trade differ only in the parts they pass in.
 */
export function tradeWindow(parts: Parts): TemplateResult {
  const { title, secondStep, offers, underWay, picker, cards, overlay, foot, leave, takeBack, confirm } =
    parts;
  // The length matters too: a complete overlay passes 4 to steps, one past the last index, 3, and
  // so all four are ticked.
  const names = ["Pick", secondStep, "Trade", "Done"];
  // With one offer the comparison gives 0, so "Pick" is current; with two it gives 1, the second
  // step. A trade under way is at 2 whatever the offers say.
  const reached = underWay ? 2 : Number(offers === 2);
  return html`<div id="trade-window" class="full-page">
    <header class="trade-bar" data-gamepad-bar>
      <div class="trade-title">${title}</div>
      ${steps(names, overlay?.complete ? names.length : reached)} ${button(leave)}
    </header>
    <div class="panes">
      ${picker}
      <div class="trade-table">
        <div class="trade-cards scrolls" role="group" aria-label="Both Pokémon" tabindex="0" ?inert=${overlay !== null}>${cards}</div>
        <span class="swap-arrow"><i class="icon icon-swap"></i></span>
        ${overlay ? html`<div id="trade-overlay" role="status">${overlay.content}</div>` : nothing}
      </div>
    </div>
    <footer class="trade-foot" data-gamepad-bar>
      <p id="trade-status" class=${foot.problem ? "problem" : ""} role="status">${foot.text}</p>
      ${offers ? button({ text: "Compare every stat", onPress: openEveryStat }) : nothing}
      ${takeBack ? button(takeBack) : nothing} ${button(confirm, confirm.pressed ? "confirm pressed" : "confirm primary")}
    </footer>
  </div>`;
}
