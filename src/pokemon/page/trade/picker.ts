/** The side of a trade window from which a Pokémon is picked. */
import { html, type TemplateResult } from "lit-html";
import { shownName, spriteOf } from "../../../page/dex.ts";
import { spriteTile } from "../../../page/parts/sprite-tile.ts";
import type { ModelPokemon, Picked } from "../../../saves/model/save-model.ts";
import type { PokemonPlace } from "../../../saves/pokemon/identity.ts";
import { redraw } from "../page-state.ts";
import {
  filled,
  levelCaption,
  placeOf,
  type Shelves,
  samePlace,
  shelfBar,
  shelfGrid,
  slotsOf,
} from "../shelf.ts";
import { session } from "./session.ts";

type Picker<Pokemon> = {
  /** What stands over the title. */
  above?: unknown;
  title: string;
  save: Shelves<Pokemon> | null;
  /**
   * The place on offer, marked in the grid. Null and undefined both mark nothing.
   */
  picked: PokemonPlace | null | undefined;
  underWay: boolean;
  hint: string;
  /**
   * Null lets the Pokémon be picked. A text greys it out and is shown when it is clicked.
   */
  refusalOf(pokemon: Pokemon): string | null;
  onPick(picked: Picked): void;
};

const UNDER_WAY = "A trade is under way: your Pokémon stay put until it's done.";

/**
 * Changes the state only, so whoever calls it has to see to the redraw.
 */
export function clearRefusal(): void {
  session.refusal = null;
}

export function picker<Pokemon extends ModelPokemon>(options: Picker<Pokemon>): TemplateResult {
  const { above, title, save, picked, underWay, hint, refusalOf, onPick } = options;
  const { shelf } = session;
  // Done while drawing, so an old refusal doesn't come back under the grid once the trade has
  // ended.
  if (underWay) clearRefusal();

  function tile(pokemon: Pokemon): TemplateResult {
    const name = shownName(pokemon);
    const refusal = refusalOf(pokemon);
    const offered = samePlace(pokemon, picked);
    // A refusal takes precedence, so an offered Pokémon that has since become untradable shows the
    // reason and not "your offer".
    const remark = refusal ?? (offered ? "your offer" : null);
    return spriteTile({
      name,
      src: spriteOf(pokemon),
      layout: shelf.area === "party" ? "row" : "slot",
      caption: levelCaption(pokemon),
      marks: { shadow: pokemon.shadow, shiny: pokemon.shiny },
      dimmed: refusal ? "grey" : null,
      title: `${name}, Lv. ${pokemon.level}${remark ? ` — ${remark}` : ""}`,
      picked: offered,
      disabled: underWay,
      // Refused tiles stay clickable on purpose of this handler: the click is what brings up the
      // reason. Only a running trade disables them.
      onPick() {
        // Clicking the current offer again sends nothing, unless it is now refused and the reason
        // has to be shown.
        if (offered && !refusal) return;
        // With no refusal this stores null, so a good pick also clears the reason left by an
        // earlier click.
        session.refusal = refusal && `${name}: ${refusal}`;
        // Nothing is sent for a refused Pokémon, so the redraw has to be asked for here to show
        // the reason.
        if (refusal) redraw();
        else onPick({ ...placeOf(pokemon), key: pokemon.key });
      },
    });
  }

  // Without a save, or for an index that has no box, it yields no title instead of failing.
  function boxTitle(index: number): unknown {
    const box = save?.boxes[index];
    return box && html`<span>${box.name} · ${filled(box)}</span>`;
  }

  return html`<section id="trade-picker" class="sheet" tabindex="-1" aria-labelledby="trade-picker-title">
    ${above}
    <h2 id="trade-picker-title">${title}</h2>
    ${shelfBar(save, shelf, { boxTitle, onTab: clearRefusal })}
    <div class="scrolls">${shelfGrid(shelf, slotsOf(save, shelf), tile)}</div>
    <p class="fine-print ${session.refusal ? "problem" : ""}" role="status">${underWay ? UNDER_WAY : (session.refusal ?? hint)}</p>
  </section>`;
}
