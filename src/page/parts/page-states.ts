/** What a page shows in place of its content: it lacks its disc, it is reading, it has failed. */
import { html, nothing, type TemplateResult } from "lit-html";
import { runAction } from "../actions.ts";

type NeedsDisc = {
  /** One sentence on what the page does with the disc. */
  text: string;
  title?: string;
  /** Where the way leads elsewhere than to the chosen game's disc file. */
  button?: { label: string; onPress(): void };
};

const CHOOSE_DISC = { label: "Choose disc file", onPress: () => runAction("chooseRom") };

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

export const pageFailed = (text: string, retry?: () => void): TemplateResult =>
  html`<div class="page-state empty failed" role="alert">
    <i class="icon icon-failed"></i>
    <p>${text}</p>
    ${retry ? html`<button type="button" class="primary" @click=${retry}>Try again</button>` : nothing}
  </div>`;
