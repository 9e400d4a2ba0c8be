/** The picked Pokémon, large, with what can be done with it. */
import { html, nothing, type TemplateResult } from "lit-html";
import { shownName, speciesName } from "../../page/dex.ts";
import type { PagePokemon, PokemonPageView } from "../model/page-view.ts";
import { editIfPossible, editProblem, formSection } from "./editing.ts";
import { picture, typeOf } from "./names.ts";
import { selectedPokemon } from "./page-state.ts";
import { sendButton, sendNote } from "./shadowtrade-send.ts";
import { ball } from "./trade/scene.ts";

/**
 * Friendship is held to this maximum and also measured against it for the bar.
 */
const MOST_FRIENDSHIP = 255;
const EDITED = "Modified with the save editor: can't go to Shadowtrade and shows a warning in Online Trades";

/**
 * Gives nothing when the badge doesn't hold, so callers can list all of them without conditions.
 * Without a `title` the attribute is left out altogether, and the space after the span keeps
 * neighbours apart.
 */
const badge = (holds: boolean, text: string, kind = "", title?: string) =>
  holds ? html`<span class="badge ${kind}" title=${title ?? nothing}>${text}</span> ` : nothing;

const badges = ({ shadow, edited, shiny, traded, egg, hp, maxHp }: PagePokemon) =>
  html`<p class="detail-badges">
    ${badge(shadow, "Shadow Pokémon", "shadow")}${badge(edited, "Edited", "accent", EDITED)}
    ${badge(shiny, "Shiny", "warning")}
    ${badge(traded, "From Shadowtrade", "", "It has a Shadow of its own in your save, apart from the story's")}
    ${badge(egg, "Egg")}${badge(!egg, `HP ${hp}/${maxHp}`)}
  </p>`;

/**
 * `percent` runs from 0 to 100, to match the bar's `max`.
 */
const gauge = (kind: string, percent: number, text: string) =>
  html`<label class="gauge ${kind}">${text}<progress max="100" value=${percent}></progress></label>`;

/**
 * Null means that there is no gauge to show, but 0 is a real value: the bar is then empty and the
 * text says that the heart is open. The test for null must therefore stay apart from the test for
 * zero.
 */
function heartGauge({ shadow, heartPercent }: PagePokemon): unknown {
  if (!shadow || heartPercent === null) return nothing;
  const text = heartPercent ? `Heart gauge ${heartPercent}% closed` : "Its heart is open: ready to purify";
  return gauge("heart", heartPercent, text);
}

function friendshipGauge({ egg, friendship }: PagePokemon): unknown {
  // An egg keeps its steps to hatch there.
  if (egg) return nothing;
  // A larger number is cut to the maximum, so the bar can't overflow. A friendship of 70 shows as
  // 70/255, with the bar at round(27.45) = 27.
  const value = Math.min(MOST_FRIENDSHIP, friendship);
  return gauge("", Math.round((value / MOST_FRIENDSHIP) * 100), `Friendship ${value}/${MOST_FRIENDSHIP}`);
}

/**
 * Draws whatever `selectedPokemon` finds now, or a prompt when nothing is picked. The view
 * supplies the box names and whether the game runs.
 */
export function detail(view: PokemonPageView): TemplateResult {
  const pokemon = selectedPokemon();
  if (!pokemon) {
    return html`<div class="pokemon-detail unpicked">${ball()}<p class="fine-print">Pick a Pokémon to see it here.</p></div>`;
  }
  // `box` is an index into the view's boxes and is used only outside the party. Slots count from 0
  // in the model and from 1 on the page.
  const where = pokemon.area === "party" ? "Party" : view.model?.boxes[pokemon.box]?.name;
  // Asked once and used three times: it disables the button, becomes its tooltip and appears as a
  // note below it, since a disabled button alone wouldn't explain itself.
  const problem = editProblem(pokemon);
  return html`<section id="pokemon-detail" class="pokemon-detail scrolls" aria-label="Picked Pokémon" tabindex="0">
    <div class="detail-stage" data-type=${pokemon.shadow ? "shadow" : typeOf(pokemon)}>${picture(pokemon, 96)}</div>
    <div>
      <h2>${shownName(pokemon)}</h2>
      <p class="fine-print">${speciesName(pokemon.species)} · Lv. ${pokemon.level} · ${where}, slot ${pokemon.slot + 1}</p>
    </div>
    ${badges(pokemon)} ${heartGauge(pokemon)} ${friendshipGauge(pokemon)}
    <div class="detail-part">
      <button
        type="button"
        class="primary"
        title=${problem ?? "Edit this Pokémon in your save file"}
        ?disabled=${problem !== null}
        @click=${() => editIfPossible(pokemon)}
      >Edit Pokémon</button>
      ${sendButton(pokemon, view)}
      ${problem ? html`<p class="fine-print">${problem}</p>` : nothing}
      <p class="fine-print">${sendNote(pokemon, view)}</p>
    </div>
    ${formSection(pokemon, view.gameRunning)}
  </section>`;
}
