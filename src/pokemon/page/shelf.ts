/** A save's party or one of its boxes, as the page and the trade window both show it. */
import { html, nothing, type TemplateResult } from "lit-html";
import { choice } from "../../page/parts/choice.ts";
import type { ModelPokemon } from "../../saves/model/save-model.ts";
import type { PokemonPlace } from "../../saves/pokemon/identity.ts";
import { redraw, type Shelf } from "./page-state.ts";

/**
 * A null is an empty slot and has to stay in the array: positions are slots, and the length is the
 * box's size.
 */
type Box<Pokemon> = { name: string; pokemon: (Pokemon | null)[] };
export type Shelves<Pokemon> = { party: (Pokemon | null)[]; boxes: Box<Pokemon>[] };

/**
 * Takes the three fields out of whatever is passed, so a selection made from a whole Pokémon
 * doesn't hold on to the rest of it.
 */
export const placeOf = ({ area, box, slot }: PokemonPlace): PokemonPlace => ({ area, box, slot });

/**
 * A missing b matches nothing: the first comparison already fails, so box and slot are read only
 * when b is there.
 */
export const samePlace = (a: PokemonPlace, b: PokemonPlace | null | undefined): boolean =>
  a.area === b?.area && a.box === b.box && a.slot === b.slot;

export const levelCaption = ({ egg, level }: ModelPokemon): string => (egg ? "Egg" : `Lv. ${level}`);

/**
 * Counts the taken slots against all of them: 3 Pokémon in a box of 30 read 3/30.
 */
export const filled = ({ pokemon }: Box<unknown>): string =>
  `${pokemon.filter(Boolean).length}/${pokemon.length}`;

/** A box that the save doesn't have gives way to the first. */
const boxShown = (save: Shelves<unknown>, { box }: Shelf): number => (box < save.boxes.length ? box : 0);

/**
 * Gives an empty list without a save, and also for the boxes of a save that has none.
 */
export function slotsOf<Pokemon>(save: Shelves<Pokemon> | null, shelf: Shelf): (Pokemon | null)[] {
  if (!save) return [];
  return shelf.area === "party" ? save.party : (save.boxes[boxShown(save, shelf)]?.pokemon ?? []);
}

type Bar = {
  /** What stands between the two arrows in place of a list of the boxes. */
  boxTitle?(box: number): unknown;
  /**
   * Runs after the shelf has its new area and before the redraw, so what it changes is part of the
   * same drawing.
   */
  onTab?(): void;
};

/**
 * Writes the choices into the shelf it is given and then redraws. The caller must therefore pass
 * the lasting object and not a copy made for one drawing.
 */
export function shelfBar(
  save: Shelves<unknown> | null,
  shelf: Shelf,
  { boxTitle, onTab }: Bar = {},
): TemplateResult {
  const boxes = save?.boxes ?? [];
  const shown = save ? boxShown(save, shelf) : 0;

  function show(box: number): void {
    shelf.box = box;
    redraw();
  }
  // A function, so that the list of boxes is built only when no boxTitle takes its place. A box
  // without a name goes by its number counted from 1: index 2 becomes "Box 3".
  const boxList = () =>
    choice({
      label: "Box",
      options: boxes.map((box, index) => [index, `${box.name || `Box ${index + 1}`} (${filled(box)})`]),
      value: shown,
      onChange: show,
    });
  function tab(area: Shelf["area"], label: string) {
    const choose = () => {
      shelf.area = area;
      onTab?.();
      redraw();
    };
    return html`<button type="button" aria-pressed=${shelf.area === area} @click=${choose}>${label}</button>`;
  }
  function arrow(step: number, label: string, sign: string) {
    // Wraps around at both ends. Adding the length first keeps the number from going negative, as
    // % keeps the sign: with 14 boxes, back from 0 gives 13 % 14, the last one.
    const turn = () => show((shown + step + boxes.length) % boxes.length);
    return html`<button type="button" class="icon-button" aria-label=${label} title=${label} @click=${turn}>${sign}</button>`;
  }
  return html`<div class="shelf-bar">
    <div class="segments">${tab("party", "Party")}${tab("box", "Boxes")}</div>
    ${
      shelf.area === "box" && boxes.length
        ? html`<div class="box-bar">
          ${arrow(-1, "Previous box", "‹")}${boxTitle ? boxTitle(shown) : boxList()}${arrow(1, "Next box", "›")}
        </div>`
        : nothing
    }
  </div>`;
}

function moveByArrows(event: KeyboardEvent): void {
  const { currentTarget: grid, target, key } = event;
  if (!(grid instanceof HTMLElement) || !key.startsWith("Arrow")) return;
  const tiles = [...grid.querySelectorAll<HTMLButtonElement>(".sprite-tile")];
  // The computed style lists one width for each column, so the number of parts is the number of
  // columns at the current window size.
  const columns = getComputedStyle(grid).gridTemplateColumns.split(" ").length;
  // With 6 columns, up is −6, down 6, left −1 and right 1.
  const step = (key === "ArrowLeft" || key === "ArrowUp" ? -1 : 1) * (/Up|Down/.test(key) ? columns : 1);
  let next = (target instanceof HTMLButtonElement ? tiles.indexOf(target) : 0) + step;
  // Passes over empty slots in the same step, so up and down stay in their column. Past either end
  // there is no tile, which ends the loop and leaves the focus where it was.
  while (tiles[next]?.disabled) next += step;
  tiles[next]?.focus();
  // Keeps the arrow keys from scrolling the shelf as well, even when the focus couldn't move.
  event.preventDefault();
}

/**
 * Disabled, so it can't be picked and moveByArrows skips it, yet it fills its slot in the grid.
 */
const VACANT = html`<button type="button" class="sprite-tile vacant" aria-label="Empty" disabled></button>`;

/**
 * Draws one tile for each slot, empty ones included; leaving those out would move the Pokémon
 * behind them to other places.
 */
export const shelfGrid = <Pokemon>(
  shelf: Shelf,
  slots: readonly (Pokemon | null)[],
  tile: (pokemon: Pokemon) => TemplateResult,
): TemplateResult =>
  html`<div class="shelf-grid" data-area=${shelf.area} @keydown=${moveByArrows}>
    ${slots.map((pokemon) => (pokemon ? tile(pokemon) : VACANT))}
  </div>`;
