/** The stage that a 3D model stands on. */
import { html, nothing, type TemplateResult } from "lit-html";
import { waysOn } from "./page-states.ts";
import { typeKey } from "./type-pill.ts";

export const NO_3D_VIEW =
  "The 3D view couldn't start. Try again, or restart the launcher to reset its graphics.";

export type StageStatus = {
  text: string;
  /** A wait has a spinner and a failure a sign; a note stands at the foot and leaves the model in sight. */
  kind: "waiting" | "failed" | "empty" | "note";
  /** Offers "Try again". */
  retry?: () => void;
};

type Stage = {
  /** What holds the canvas: a stage view's `element`. */
  view: Element;
  /** The types that it is lit in; without any, the game's accent. */
  types?: readonly string[];
  status?: StageStatus | null;
  /** What stands at its top left and at its top right. */
  heading?: unknown;
  controls?: unknown;
  /** A bar along its foot. Give `nothing` while it is empty, so that the model doesn't change its size. */
  footer?: unknown;
};

const SIGNS = {
  waiting: "spinner",
  failed: "icon icon-failed",
  empty: "icon icon-no-model",
  note: "icon small icon-info",
};

const statusOf = ({ text, kind, retry }: StageStatus) =>
  html`<div class="stage-message" data-kind=${kind}>
    <i class=${SIGNS[kind]}></i>
    <p>${text}</p>
    ${waysOn(text, retry)}
  </div>`;

export function stage({ view, types = [], status, heading, controls, footer }: Stage): TemplateResult {
  const [first, second = first] = types.map(typeKey);
  return html`<div class="stage over-art">
    <div class="stage-light" data-type=${first ?? nothing}></div>
    <div class="stage-light second" data-type=${second ?? nothing}></div>
    ${view}
    <div class="stage-top">
      <div class="stage-heading">${heading}</div>
      <div class="stage-controls">${controls}</div>
    </div>
    <div class="stage-status" role="status">${status ? statusOf(status) : nothing}</div>
    ${footer === undefined ? nothing : html`<div class="stage-footer">${footer}</div>`}
  </div>`;
}
