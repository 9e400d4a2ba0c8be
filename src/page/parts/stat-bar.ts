import { html, nothing, type TemplateResult } from "lit-html";

export const STATS = ["HP", "Attack", "Defense", "Sp. Atk", "Sp. Def", "Speed"] as const;
const MAX_STAT = 255;

type Stat = {
  label: string;
  value: number;
  /** The value of a full bar; that of a base stat unless given. */
  most?: number;
  /** What a nature does to it. */
  nature?: "raised" | "lowered" | null;
};

/** One row of label, figure and bar. Rows in a `.stat-bars` line up. */
export function statBar({ label, value, most = MAX_STAT, nature }: Stat): TemplateResult {
  const percent = Math.round(Math.min(1, Math.max(0, value / most || 0)) * 100);
  // As a property: the page's security policy refuses the attribute.
  return html`<div class="stat-bar" .style=${`--percent: ${percent}`}>
    <span class="stat-label"
      >${label}${nature ? html`<i class="icon stat-${nature}" role="img" aria-label=${nature}></i>` : nothing}</span
    >
    <span class="stat-value">${value}</span>
    <span class="stat-track" aria-hidden="true"><span class="stat-fill"></span></span>
  </div>`;
}

/** The six stats in their usual order. */
export const statBars = (values: readonly number[], most?: number): TemplateResult =>
  html`<div class="stat-bars">${STATS.map((label, i) => statBar({ label, value: values[i] ?? 0, most }))}</div>`;
