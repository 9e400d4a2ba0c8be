/*
 * Fills the update dialog from the view that modal() works out of the record, the plan, the notes
 * and the flow. drawUpdateModal can run at any time and replaces texts, lists and visibility as a
 * whole. What it drew stays in updateModal, where the code behind the buttons finds the action of
 * each.
 */
import { html, nothing, render } from "lit-html";
import { button, element, setText, setVisible } from "../../../page/dom.ts";
import { current } from "../../../page/record.ts";
import {
  type ModalContext,
  type ModalMode,
  type ModalView,
  modal,
  modeOf,
  type Row,
} from "../update-modal-view.ts";
import type { Step } from "../update-status.ts";
import { currentPlan, updates, updatesBoth } from "./update-state.ts";

/** Draws the update dialog. */

export const updateDialog = element<HTMLDialogElement>("update-modal");
export const autoBox = element<HTMLInputElement>("update-auto");
export const bothBox = element<HTMLInputElement>("update-both");

/**
 * A null mode means that no drawing has begun for this opening. Whoever opens the dialog resets it
 * first, so that the next drawing sets the tick boxes again.
 */
export const updateModal: { mode: ModalMode | null; context: ModalContext; view: ModalView | null } = {
  mode: null,
  context: null,
  view: null,
};

const row = ({ kind, title, detail, from, to }: Row) => html`
  <li>
    <span class="sign"><i class="icon small icon-${kind === "launcher" ? "download" : "disc"}"></i></span>
    <span class="words"><span>${title}</span><small>${detail}</small></span>
    <span class="versions figures">${from} → <b>${to}</b></span>
  </li>`;

// Two templates: a bar that has once had a value doesn't sweep again.
const bar = ({ title, percent }: Step) =>
  percent === null
    ? html`<progress aria-label=${title}></progress>`
    : html`<progress aria-label=${title} max="100" value=${percent}></progress>`;

const SIGNS: Partial<Record<Step["state"], string>> = { done: "✓", stopped: "!" };

/**
 * A step shows its sign or else its place in the list: the second one reads 2 while active and ✓
 * once done. Only the active step has a bar.
 */
const step = (one: Step, index: number) => html`
  <li data-state=${one.state} aria-current=${one.state === "active" ? "step" : nothing}>
    <span class="sign">${SIGNS[one.state] ?? index + 1}</span>
    <div class="words">
      <span>${one.title}</span>${one.detail ? html`<small>${one.detail}</small>` : nothing}
      ${one.state === "active" ? bar(one) : nothing}
    </div>
  </li>`;

/**
 * Empty words hide the holder, which is the text's own element unless a row is given. The rows
 * passed for the tick boxes make a box vanish along with its label.
 */
function drawWords(id: string, words: string | null | undefined, holder = element(id)): void {
  setText(element(id), words ?? "");
  setVisible(holder, Boolean(words));
}

/**
 * An empty list is still rendered, which clears the items of an earlier mode, and its holder is
 * hidden.
 */
function drawList(id: string, items: readonly unknown[], holder = element(id)): void {
  render(items, element(id));
  setVisible(holder, items.length > 0);
}

export function drawUpdateModal(): void {
  const data = current();
  if (!data) return;
  const { flow, notes } = updates;
  const mode = modeOf(flow);
  const view = modal(mode, { data, notes, flow, value: currentPlan(), context: updateModal.context });
  // Only as the mode begins: drawing again must not undo the player's tick.
  if (mode !== updateModal.mode) {
    autoBox.checked = data.config.settings.autoUpdate;
    bothBox.checked = updatesBoth();
  }
  // Must follow the comparison above, which needs the mode of the previous drawing.
  Object.assign(updateModal, { mode, view });

  updateDialog.dataset.mode = mode;
  drawWords("update-eyebrow", view.eyebrow);
  drawWords("update-title", view.title);
  drawWords("update-lead", view.lead);
  drawList("update-rows", view.rows.map(row));
  drawList("update-steps", view.steps?.map(step) ?? []);
  const news = view.news.map((line) => html`<li>${line}</li>`);
  drawList("update-news-list", news, element("update-news"));
  drawWords("update-note", view.note);
  drawWords("update-warn", view.warn);
  drawWords("update-both-label", view.both?.label, element("update-both-row"));
  drawWords("update-auto-label", view.auto?.label, element("update-auto-row"));
  drawWords("update-secondary", view.secondary?.label);
  drawWords("update-primary", view.primary.label);
  // Set on every drawing, since the same button serves all modes: one that merely hides the dialog
  // isn't emphasised.
  button("update-primary").classList.toggle("primary", view.primary.action !== "hide");
}
