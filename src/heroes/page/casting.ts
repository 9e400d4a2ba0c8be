/** Who the player is in the story and online. */
import { html, nothing } from "lit-html";
import type { Hero } from "../catalogue/hero-record.ts";
import type { HeroLooks } from "../customize/answers.ts";
import { storyHero } from "../looks/looks-record.ts";
import { changeLooks } from "./page-looks.ts";
import { appearanceNote, type Casting, onlineCasting, storyCasting, storyObstacle } from "./words.ts";

/**
 * The button of a part the hero already has is disabled and shows another icon, so a second press
 * can't cast them again.
 */
const row = ({ button, isCast, note }: Casting, icon: string, cast: () => void, more: unknown = nothing) =>
  html`<div class="hero-casting">
    <button type="button" ?disabled=${isCast} @click=${cast}>
      <i class="icon small ${isCast ? "icon-cast" : icon}"></i><span>${button}</span>
    </button>
    <p class="hero-note">${note}</p>
    ${more}
  </div>`;

export function castingSection(hero: Hero, looks: HeroLooks) {
  // Only an explicit false ends here: a hero whose record doesn't say goes on to the choices
  // below.
  if (hero.playable === false)
    return html`<section><p class="hero-note">${appearanceNote(hero)}</p></section>`;
  const ownHeroes = html`<button
    type="button"
    class="small"
    ?hidden=${!storyHero(looks, looks.game)}
    @click=${() => changeLooks({ story: null })}
  >
    Use each save's own hero
  </button>`;
  // An obstacle replaces both rows, the online one too. The button back to each save's own hero
  // stays, so that a story hero who can't play can still be taken out of the story.
  const obstacle = storyObstacle(hero, looks);
  if (obstacle)
    return html`<section><div class="hero-casting"><p class="hero-note">${obstacle}</p>${ownHeroes}</div></section>`;
  // An imported character gets no online row.
  return html`<section>
    ${row(storyCasting(hero, looks), "icon-play", () => changeLooks({ story: hero.id }), ownHeroes)}
    ${hero.imported ? nothing : row(onlineCasting(hero, looks), "icon-online", () => changeLooks({ online: hero.id }))}
  </section>`;
}
