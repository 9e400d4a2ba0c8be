/** The party and the PC boxes. */
import { html, nothing, type TemplateResult } from "lit-html";
import { shownName, spriteOf } from "../../page/dex.ts";
import { spriteTile } from "../../page/parts/sprite-tile.ts";
import type { PagePokemon, PageSave } from "../model/page-view.ts";
import { editIfPossible } from "./editing.ts";
import { held, redraw } from "./page-state.ts";
import { levelCaption, placeOf, samePlace, shelfBar, shelfGrid, slotsOf } from "./shelf.ts";

/**
 * Reads the selection while drawing, so a new pick shows only after a redraw.
 */
function tile(pokemon: PagePokemon): TemplateResult {
  const { shadow, edited, shiny, traded, level } = pokemon;
  const name = shownName(pokemon);
  // A mark that isn't set leaves a falsy entry, which is filtered out before the parts are joined
  // with commas.
  const told = [
    name,
    `level ${level}`,
    shadow && "Shadow Pokémon",
    edited && "Edited",
    traded && "from Shadowtrade",
  ];
  return spriteTile({
    name,
    src: spriteOf(pokemon),
    caption: levelCaption(pokemon),
    marks: { shadow, edited, shiny },
    title: told.filter(Boolean).join(", "),
    picked: samePlace(pokemon, held.selection),
    // The detail of a click event counts clicks in quick succession. The first one selects; the
    // second arrives with 2, selects the same place again and then asks to edit. A third brings 3
    // and does nothing more than select.
    onPick({ detail: clicks }) {
      // Keeps the place and not the Pokémon, so after a change of the save the selection points to
      // whatever is in that slot.
      held.selection = placeOf(pokemon);
      redraw();
      if (clicks === 2) editIfPossible(pokemon);
    },
  });
}

/**
 * The same slots feed the grid and the check for emptiness. An empty party or box still draws its
 * grid of vacant tiles, with the line of text below it.
 */
export function storage(save: PageSave): TemplateResult {
  const { shelf } = held;
  const slots = slotsOf(save, shelf);
  const empty = shelf.area === "party" ? "Your party is empty." : "This box is empty.";
  return html`<section id="pokemon-storage" class="shelf" aria-label="Party and boxes">
    ${shelfBar(save, shelf)}
    <div class="scrolls">${shelfGrid(shelf, slots, tile)}</div>
    ${slots.some(Boolean) ? nothing : html`<p class="fine-print">${empty}</p>`}
  </section>`;
}
