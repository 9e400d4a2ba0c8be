/** Small things that several parts of the page draw. */
import { html, nothing } from "lit-html";
import { sprite } from "../../page/parts/sprite-tile.ts";
import type { Member } from "../story-data.ts";
import { catalogue, nameOf, speciesOf } from "./editor.ts";

export function spriteOf(member: Member | null, size: "tiny" | "small" | "large" = "small") {
  const src = member && speciesOf(member)?.sprite;
  if (src) return sprite({ src, size });
  return html`<span class="sprite" data-size=${size} data-initials=${nameOf(member).slice(0, 2)} aria-hidden="true"></span>`;
}

export const editedMark = (edited: boolean) =>
  edited ? html`<i class="se-dot" role="img" title="Edited" aria-label="Edited"></i>` : nothing;

export const editedBadge = html`<span class="badge accent">Edited</span>`;
export const shadowBadge = (text: string) => html`<span class="badge se-shadow">${text}</span>`;

/** Struck through while the game leaves it out. */
export const playedName = ({ name, available }: { name: string; available?: boolean }) =>
  available === false ? html`<s>${name}</s>` : name;

export function movesText({ moves }: Member) {
  const known = moves.filter(Boolean).map((id) => catalogue().moves.get(id) ?? { name: "?" });
  return known.length ? known.map((move, i) => [i ? " · " : "", playedName(move)]) : "No moves";
}

/** How a run's Pokémon differs from the disc's. */
export function runChange(own: Member | null, member: Member | null): string {
  if (!member) return "";
  if (!own) return "added to the team";
  if (own.species !== member.species) return `was ${nameOf(own)} Lv. ${own.level}`;
  return own.level === member.level ? "" : `was Lv. ${own.level}`;
}

export const promptOf = (icon: string, title: string, text = "") =>
  html`<div class="empty"><i class="icon icon-${icon}"></i><h2>${title}</h2>${text ? html`<p>${text}</p>` : nothing}</div>`;

type Segment = { label: unknown; on: boolean; press(): void };

export const segments = (label: string, choices: readonly Segment[], id?: string) =>
  html`<div class="segments" role="group" aria-label=${label} id=${id ?? nothing}>
    ${choices.map(({ label: words, on, press }) => html`<button type="button" aria-pressed=${on} @click=${press}>${words}</button>`)}
  </div>`;

type NumberField = {
  label: string;
  value: number;
  low?: number;
  high: number;
  disabled?: boolean;
  title?: string;
  /** How far a press of a controller's shoulder button moves it. */
  stride?: number;
  set(value: number): void;
};

/** Shows the whole number within its range that was kept. */
export function numberField({
  label,
  value,
  low = 0,
  high,
  disabled = false,
  title,
  stride = 1,
  set,
}: NumberField) {
  const commit = ({ target }: Event): void => {
    if (!(target instanceof HTMLInputElement)) return;
    const kept = Math.min(high, Math.max(low, Math.round(target.valueAsNumber) || 0));
    target.value = String(kept);
    set(kept);
  };
  return html`<input type="number" step="1" min=${low} max=${high} aria-label=${label} title=${title || nothing}
    data-value=${value} data-gamepad-steps=${stride} ?disabled=${disabled} @change=${commit} />`;
}

/** Gives the fields their values once they are drawn: a select can take its own only after its options are in place. */
export function fillValues(root: HTMLElement): void {
  for (const field of root.querySelectorAll<HTMLInputElement | HTMLSelectElement>("[data-value]")) {
    const { value = "" } = field.dataset;
    if (field.value === value) continue;
    field.value = value;
    if (field instanceof HTMLSelectElement && field.selectedIndex < 0) field.selectedIndex = 0;
  }
}
