import { html } from "lit-html";
import type { Hero, HeroColors } from "../catalogue/hero-record.ts";

/** Its regions have no sample colours. */
const MOTORCYCLE = ["#a8322a", "#4a54b4", "#2b2a30"];

/** A disc in a hero's three main colours, which tells outfits apart before their model is read. */
export function swatch({ regions, imported }: Hero, colors: HeroColors) {
  if (imported)
    return html`<span class="hero-swatch own"><i class="icon small icon-own-character"></i></span>`;
  const main = regions.slice(0, 3).map(({ id, seeds }, at) => {
    const drawn = seeds[1] ? `#${seeds[1]}` : MOTORCYCLE[at];
    return `--paint-${at + 1}: ${colors[id] ?? drawn}`;
  });
  return html`<span class="hero-swatch" .style=${main.join(";")}></span>`;
}
