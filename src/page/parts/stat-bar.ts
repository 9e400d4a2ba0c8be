import { html, type TemplateResult } from "lit-html";
import { STAT_NAMES } from "../../rules/team-sets.ts";

const MAX_STAT = 255;

function statBar(label: string, value: number): TemplateResult {
  const percent = Math.round(Math.min(1, Math.max(0, value / MAX_STAT || 0)) * 100);
  // As a property: the page's security policy refuses the attribute.
  return html`<div class="stat-bar" .style=${`--percent: ${percent}`}>
    <span class="stat-label">${label}</span>
    <span class="stat-value">${value}</span>
    <span class="stat-track" aria-hidden="true"><span class="stat-fill"></span></span>
  </div>`;
}

/** The six base stats in their usual order, each as label, figure and bar. */
export const statBars = (values: readonly number[]): TemplateResult =>
  html`<div class="stat-bars">${STAT_NAMES.map((label, i) => statBar(label, values[i] ?? 0))}</div>`;
