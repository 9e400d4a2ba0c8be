import { html, type TemplateResult } from "lit-html";

/** For `data-type`, which gives any element the type's colours: `--type`, `--type-ground` and `--on-type`. */
export const typeKey = (type: string): string => type.toLowerCase();

/** A `small` pill fits a line of a list. */
export const typePill = (type: string, { small = false } = {}): TemplateResult =>
  html`<span class="type-pill ${small ? "small" : ""}" data-type=${typeKey(type)}>${type}</span>`;

/** A Pokémon's types side by side; one that has the same type twice shows it once. */
export const typePills = (types: readonly string[], options?: { small?: boolean }): TemplateResult =>
  html`<span class="type-pills">${[...new Set(types)].map((type) => html`${typePill(type, options)} `)}</span>`;
