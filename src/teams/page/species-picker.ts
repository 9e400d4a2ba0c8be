/** The list of a generation's Pokémon. Of its hundreds of rows only those in sight are drawn, so typing never waits. */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { repeat } from "lit-html/directives/repeat.js";
import { withField } from "../../page/parts/choice.ts";
import { searchField } from "../../page/parts/search-field.ts";
import { sprite } from "../../page/parts/sprite-tile.ts";
import { typePills } from "../../page/parts/type-pill.ts";
import { STATS } from "../../rules/team-sets.ts";
import type { ListedPokemon } from "../battle-data/offers.ts";
import type { Pickable } from "../party-offer.ts";
import { type Builder, focusSlot, type Picker, pickSpecies, SEARCH_LABEL, showSet } from "./builder.ts";
import { numberText } from "./set/editing.ts";
import { findSpecies } from "./species-search.ts";

/**
 * The height of one row in rem. The rows' `top`, the list's full height and the count of rows in
 * sight are all reckoned from it, so the styles must use the same height, handed to them as
 * `--row`.
 */
const ROW_REM = 2.75;
/** Drawn before and after those in sight, for a controller to step onto. */
const SPARE_ROWS = 2;
/**
 * Rows to move for each key. A key that isn't here gives undefined, which `onKey` takes as no
 * step.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, PageDown: 8, PageUp: -8 };

const rowId = (place: number): string => `species-row-${place}`;

const rowsOf = ({ root }: Builder) => root.querySelector(".species-rows");

/**
 * Measures once and keeps the result on the picker until `measureAgain` drops it, so that redraws
 * for other reasons needn't touch the layout.
 */
function sightOf(builder: Builder, picker: Picker): NonNullable<Picker["sight"]> {
  if (picker.sight) return picker.sight;
  const rows = rowsOf(builder);
  const height = ROW_REM * Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
  // Before the first draw there are no rows to measure, so the window's height stands in. That can
  // only ask for too many rows, not too few.
  const { scrollTop = 0, clientHeight = innerHeight } = rows ?? {};
  // At 16 pixels per rem a row is 44 high: scrolled by 100 in a box of 440, the first is 3 and the
  // count 10. Row 2, still partly in sight, is covered by the spare rows.
  const sight = { first: Math.ceil(scrollTop / height), count: Math.ceil(clientHeight / height) };
  if (rows) picker.sight = sight;
  return sight;
}

/**
 * Runs on every scroll and when the window changes size. Without a picker there is nothing to
 * measure.
 */
export function measureAgain(builder: Builder): void {
  if (!builder.picker) return;
  builder.picker.sight = undefined;
  builder.redraw();
}

/** The active one is among them wherever the list has scrolled to: it may have the focus. */
function placesToDraw(builder: Builder, picker: Picker, total: number): number[] {
  const { first, count } = sightOf(builder, picker);
  // With first 3 and count 10 this gives places 1 to 14. The active place is then added,
  // duplicates and places outside the list are dropped, and sorting keeps the rows in the page in
  // list order.
  const near = Array.from({ length: count + 2 * SPARE_ROWS }, (_, index) => first - SPARE_ROWS + index);
  return [...new Set([...near, picker.active])]
    .filter((place) => place >= 0 && place < total)
    .sort((a, b) => a - b);
}

function speciesRow(
  builder: Builder,
  picker: Picker,
  pokemon: ListedPokemon,
  place: number,
  total: number,
): TemplateResult {
  const { id, name, types, abilities, stats } = pokemon;
  // When a Pokémon is being replaced, none is marked as taken. The mark only fades the row: a
  // click still picks it.
  const taken = !picker.replacing && builder.sets.some(({ species }) => species === id);
  // Focus makes a row the active one, and so keeps it drawn when the list scrolls away from it.
  function activate(): void {
    picker.active = place;
    builder.redraw();
  }
  // Only part of the list is in the page, so each row states its place and the total itself. Only
  // the active row has a tabindex of 0, which makes the list a single Tab stop.
  return html`<button
    type="button"
    role="option"
    id=${rowId(place)}
    class="species-row ${taken ? "taken" : ""}"
    aria-selected=${place === picker.active}
    aria-posinset=${place + 1}
    aria-setsize=${total}
    tabindex=${place === picker.active ? 0 : -1}
    .style=${`top: ${place * ROW_REM}rem`}
    @focus=${activate}
    @click=${() => pickSpecies(builder, id)}
  >
    ${sprite({ src: pokemon.sprite, size: "small", dimmed: taken ? "faded" : null })}
    <span class="slot-words"><strong>${name}</strong> <small>${numberText(pokemon)}</small></span>
    ${typePills(types, { small: true })}
    <small class="abilities">${abilities.join(" / ")}</small>
    ${stats.map((stat) => html`<span>${stat}</span>`)}
    <strong>${stats.reduce((sum, stat) => sum + stat, 0)}</strong>
  </button>`;
}

export function speciesPicker(builder: Builder, picker: Picker, all: readonly Pickable[]): TemplateResult {
  // Runs on each draw, but `findSpecies` keeps its last answer while the list and the text stay
  // the same.
  const { found } = findSpecies(all, picker.search);

  function onSearch(search: string): void {
    Object.assign(picker, { search, active: findSpecies(all, search).best });
    // `first` is set to 0 at once, so that this redraw already shows the top rows and doesn't wait
    // for the scroll event.
    if (picker.sight?.first) {
      rowsOf(builder)?.scrollTo(0, 0);
      picker.sight.first = 0;
    }
    builder.redraw();
  }
  function onKey(event: KeyboardEvent): void {
    const step = STEPS[event.key];
    const inSearch = event.target instanceof HTMLInputElement;
    const active = found[picker.active];
    // Enter is handled only in the search field, as on a row the button's own click does the
    // picking. Keys that belong to an input method's composition are left alone, and so is
    // everything when nothing was found.
    if (!active || event.isComposing || !(step || (inSearch && event.key === "Enter"))) return;
    event.preventDefault();
    if (step) stepBy(step, inSearch);
    else pickSpecies(builder, active.id);
  }
  function stepBy(step: number, inSearch: boolean): void {
    // Stops at both ends and doesn't wrap: PageUp from place 3 gives 0.
    picker.active = Math.max(0, Math.min(found.length - 1, picker.active + step));
    // The redraw comes before the query, as the newly active row may not have been drawn until
    // now.
    builder.redraw();
    const row = rowsOf(builder)?.querySelector<HTMLElement>("[aria-selected=true]");
    row?.scrollIntoView({ block: "nearest" });
    // From the search field the focus stays put, so typing can go on; `aria-activedescendant`
    // points to the row instead.
    if (!inSearch) row?.focus();
  }
  function back(): void {
    showSet(builder, builder.current);
    focusSlot(builder, builder.current);
  }

  return html`<div class="species-picker" @keydown=${onKey}>
    <div class="spread">
      ${searchField(html`<input
        type="search"
        spellcheck="false"
        aria-label=${SEARCH_LABEL}
        aria-controls="species-list"
        aria-activedescendant=${found.length ? rowId(picker.active) : nothing}
        placeholder=${SEARCH_LABEL}
        .value=${live(picker.search)}
        @input=${withField(({ value }) => onSearch(value))}
      />`)}
      <button type="button" ?hidden=${!builder.sets.length} @click=${back}>Back to set</button>
    </div>
    <div class="species-heads" aria-hidden="true">
      ${["Pokémon", "Types", "Abilities", ...STATS, "BST"].map((head) => html`<span>${head}</span>`)}
    </div>
    <div class="species-rows figures" @scroll=${() => measureAgain(builder)}>
      <div id="species-list" role="listbox" aria-label="Pokémon" .style=${`height: ${found.length * ROW_REM}rem; --row: ${ROW_REM}rem`}>
        ${repeat(
          placesToDraw(builder, picker, found.length),
          (place) => place,
          (place) => speciesRow(builder, picker, found[place]!, place, found.length),
        )}
      </div>
      ${all.length && !found.length ? html`<p class="empty" role="status">No Pokémon match that.</p>` : nothing}
    </div>
  </div>`;
}
