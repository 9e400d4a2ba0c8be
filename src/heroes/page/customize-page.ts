/** The Customize page: the heroes, the chosen one on the stage, and their panel. */
import { html, nothing, render } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { teko } from "../../page/bridge.ts";
import { element } from "../../page/dom.ts";
import { errorText } from "../../page/errors.ts";
import { needsDisc } from "../../page/parts/page-states.ts";
import { chosenGame, current } from "../../page/record.ts";
import type { Hero } from "../catalogue/hero-record.ts";
import type { HeroLooks } from "../customize/answers.ts";
import { castingSection } from "./casting.ts";
import { colourSections } from "./colour-rows.ts";
import { chooseHero, heroList } from "./hero-list.ts";
import { heroStage, paint, releaseStage, setStageOpen, tell } from "./hero-stage.ts";
import { characterSections, importButton, removeSection } from "./own-character.ts";
import { chosenHero, drawWith, looks, refreshLooks, saving } from "./page-looks.ts";
import { modelSection, shareSection } from "./sharing.ts";

/**
 * Lets a change of disc reread the heroes only while the page is open; otherwise show() reads them
 * when it opens.
 */
let visible = false;
/** The number of the newest reading of the looks. */
let reading = 0;

const lacksDisc = (): boolean => !current()?.config.rom;

/**
 * An imported character has no colours to choose or share, but can be described and removed.
 */
function sections(hero: Hero, held: HeroLooks) {
  const casting = castingSection(hero, held);
  return hero.imported
    ? [casting, characterSections(hero, held), modelSection(), removeSection(hero)]
    : [colourSections(hero), casting, shareSection(hero), modelSection()];
}

const panel = (hero: Hero, held: HeroLooks) =>
  html`<div id="customize-panel" class="pane narrow sheet" role="tabpanel" aria-label=${hero.label}>
    <header>
      <h2>${hero.label}</h2>
      <p class="hero-note">${hero.from}</p>
    </header>
    ${
      // Made anew for each hero, so that it starts at its top.
      keyed(hero.id, html`<div class="scrolls">${sections(hero, held)}</div>`)
    }
  </div>`;

const head = html`<header class="page-head">
  <div>
    <h1 class="page-title">Customize</h1>
    <p class="page-lead">
      Each hero's colours, on their model from your disc. The story shows your heroes in these colours, and online battles show you as your hero in them.
    </p>
  </div>
</header>`;

function panes() {
  // Until the looks are first read there is no hero, and the panel is left out.
  const hero = looks && chosenHero();
  return html`<div class="panes">
    <div class="pane narrow hero-choice">${heroList()} ${importButton()}</div>
    <div class="pane">${heroStage(hero)}</div>
    ${hero && looks ? panel(hero, looks) : nothing}
  </div>`;
}

function draw(): void {
  const text = `Customize shows each hero on their model from your ${chosenGame(current()).name} disc.`;
  render(
    html`<div class="full-page">${head} ${lacksDisc() ? needsDisc({ text }) : panes()}</div>`,
    element("page-customize"),
  );
  paint();
}
// Hands the drawing to page-looks, whose draw the sections call. They can so redraw the whole page
// without importing this module, which imports them.
drawWith(draw);

/**
 * Takes a number before it waits, and acts on its answer only if no later reading or hide() has
 * raised the count. If reading 1 is slow and a new disc starts reading 2, then 1 neither chooses a
 * hero nor tells of its failure.
 */
async function readHeroes(): Promise<void> {
  const number = ++reading;
  // Comes before the check for a disc, so that the stage is let go even when there is no disc to
  // read.
  releaseStage();
  if (lacksDisc()) return draw();
  tell({ kind: "waiting", text: "Reading your disc…" });
  try {
    const { heroes, shown } = await refreshLooks();
    // The hero shown last may not be among this disc's heroes; then the first one is shown. The
    // list must hold at least one.
    if (number === reading) chooseHero(heroes.includes(shown) ? shown : heroes[0]!);
  } catch (error) {
    if (number === reading) tell({ kind: "failed", text: errorText(error), retry: readHeroes });
  }
}

export function show(): void {
  visible = true;
  setStageOpen(true);
  void readHeroes();
}

/**
 * Raising the count makes a reading that is still under way stale. Changed colours may still be
 * waiting to be saved, so they are flushed now. A failure to close the hero is ignored, since
 * nobody is looking at the page any more.
 */
export function hide(): void {
  visible = false;
  reading++;
  setStageOpen(false);
  void saving.flush();
  teko.heroClose().catch(() => {});
}

/** The disc is another, or has just been chosen. */
export function reset(): void {
  if (visible) void readHeroes();
}
