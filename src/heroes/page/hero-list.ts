import { html } from "lit-html";
import { hero } from "../catalogue/catalogue.ts";
import type { Hero } from "../catalogue/hero-record.ts";
import { showHero } from "./hero-stage.ts";
import { modelNote, shareNote } from "./notes.ts";
import { colorsOf, looks } from "./page-looks.ts";
import { swatch } from "./swatch.ts";

const chosenTab = () => document.querySelector<HTMLElement>('#customize-heroes [aria-selected="true"]');
export const focusChosenHero = (): void => chosenTab()?.focus();

export function chooseHero(id: string): void {
  showHero(id);
  shareNote.say("");
  modelNote.say("");
  chosenTab()?.scrollIntoView({ block: "nearest" });
}

function walk(event: KeyboardEvent): void {
  if (!looks) return;
  const { heroes, shown } = looks;
  const at = heroes.indexOf(shown);
  const places: Record<string, number> = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: -1 };
  const place = places[event.key];
  const next = place !== undefined && heroes.at(place % heroes.length);
  if (!next) return;
  event.preventDefault();
  chooseHero(next);
  focusChosenHero();
}

const tab = (one: Hero) =>
  html`<button
    type="button"
    role="tab"
    aria-selected=${one.id === looks?.shown}
    aria-controls="customize-panel"
    @click=${({ detail }: MouseEvent) => detail < 2 && chooseHero(one.id)}
  >
    ${swatch(one, colorsOf(one.id))}
    <span><strong>${one.label}</strong> <small>${one.from}</small></span>
  </button>`;

export const heroList = () =>
  html`<div id="customize-heroes" class="scrolls" role="tablist" aria-label="Heroes" aria-orientation="vertical" @keydown=${walk}>
    ${looks?.heroes.flatMap((id) => hero(id) ?? []).map(tab)}
  </div>`;
