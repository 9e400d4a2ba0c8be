/** What a page shows in place of its content: it lacks its disc, it is reading, it has failed. */
import { html, nothing, type TemplateResult } from "lit-html";
import { action, runAction } from "../actions.ts";
import { inJukeboxWindow } from "../bridge.ts";
import { showError } from "../message-bar.ts";
import { chosenGame, current } from "../record.ts";

type NeedsDisc = {
  /** One sentence on what the page does with the disc. */
  text: string;
  title?: string;
  /** Where the way leads elsewhere than to the chosen game's disc file. */
  button?: { label: string; onPress(): void };
};

const CHOOSE_DISC = { label: "Choose disc image", onPress: () => runAction("chooseRom") };

export const needsDisc = ({
  text,
  title = "This page needs your disc",
  button = CHOOSE_DISC,
}: NeedsDisc): TemplateResult =>
  html`<div class="page-state empty">
    <span class="waiting-disc"></span>
    <h2>${title}</h2>
    <p>${text}</p>
    <button type="button" class="primary" @click=${button.onPress}>${button.label}</button>
  </div>`;

export const pageWaiting = (text: string): TemplateResult =>
  html`<div class="page-state empty" role="status">
    <span class="waiting-disc turning"></span>
    <p>${text}</p>
  </div>`;

/** What helps after a failure: another try, and first the disc's file where the chosen game's is what's wrong. */
export function waysOn(text: string, retry?: () => void): TemplateResult {
  const again = (look: string) =>
    retry ? html`<button type="button" class=${look} @click=${retry}>Try again</button>` : nothing;
  const whose = /your (.+?) disc file/i.exec(text)?.[1];
  const chosens = /\bdisc file\b/.test(text) && (!whose || whose === chosenGame(current()).name);
  if (!chosens || inJukeboxWindow()) return html`${again("primary")}`;
  const choose = () => void action("chooseRom").then(retry).catch(showError);
  return html`<div class="actions">
    <button type="button" class="primary" @click=${choose}>${CHOOSE_DISC.label}</button>${again("")}
  </div>`;
}

export const pageFailed = (text: string, retry?: () => void): TemplateResult =>
  html`<div class="page-state empty failed" role="alert">
    <i class="icon icon-failed"></i>
    <p>${text}</p>
    ${waysOn(text, retry)}
  </div>`;
