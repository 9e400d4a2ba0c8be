/** The party's six slots. */
import { html, nothing, type TemplateResult } from "lit-html";
import { counted } from "../../page/counted.ts";
import type { TeamSet } from "../../rules/team-sets.ts";
import { PARTY_SIZE } from "../../saves/layouts.ts";
import { type Builder, focusSlot, moveSet, openPicker, showSet } from "./builder.ts";
import { setSprite } from "./set/editing.ts";
import { itemName, listedPokemon, speciesName } from "./team-data.ts";

/**
 * Kept outside the slots because a drag starts on one and passes over others, each with handlers
 * of its own. `from` is the slot being dragged, `over` the one it would land on; null means that
 * no drag is under way.
 */
let drag: { from: number; over: number | null } | null = null;

function caption({ item, moves }: TeamSet): string {
  if (item) return itemName(item) ?? "Item";
  return moves.length ? counted(moves.length, "move") : "Level-up moves";
}

/**
 * Without an offer there is no learnset, so every move would count as one that can't be learned.
 * The test for `offer` keeps the badge away until there is something to judge by.
 */
function warning({ offer }: Builder, { species, moves }: TeamSet) {
  const learnset = offer?.learnset(species);
  const count = moves.filter((move) => !learnset?.has(move)).length;
  if (!offer || !count) return nothing;
  const text = `${counted(count, "move")} it can't learn in Gen ${offer.generation}`;
  return html`<span class="badge warning" role="img" aria-label=${text} title=${text}>!</span>`;
}

function filledSlot(builder: Builder, set: TeamSet, slot: number): TemplateResult {
  const name = set.nickname || speciesName(set.species);
  // From the first slot upwards `to` is -1, and from the last set downwards it is past the end;
  // neither holds a set, so nothing moves. The focus follows the set, so that pressing again
  // carries it further.
  function step(event: KeyboardEvent): void {
    if (!event.altKey || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
    event.preventDefault();
    const to = slot + (event.key === "ArrowUp" ? -1 : 1);
    if (!builder.sets[to]) return;
    moveSet(builder, slot, to);
    focusSlot(builder, to);
  }
  // The template can't notice a change to `drag` by itself, so each change needs a redraw for the
  // drop mark to follow.
  function setDrag(next: typeof drag): void {
    drag = next;
    builder.redraw();
  }
  // A browser allows a drop only where dragover is cancelled, so a slot refuses itself and
  // anything that isn't a slot. The event repeats while the pointer rests, hence the redraw only
  // on a change.
  function over(event: DragEvent): void {
    if (!drag || drag.from === slot) return;
    event.preventDefault();
    if (drag.over !== slot) setDrag({ ...drag, over: slot });
  }
  return html`<button
    type="button"
    class="team-slot ${drag?.over === slot ? "drop-here" : ""}"
    draggable="true"
    title="${name}: edit its set"
    aria-current=${!builder.picker && builder.current === slot}
    @click=${() => showSet(builder, slot)}
    @keydown=${step}
    @dragstart=${() => setDrag({ from: slot, over: null })}
    @dragover=${over}
    @dragleave=${() => setDrag(drag && { ...drag, over: null })}
    @drop=${() => drag && moveSet(builder, drag.from, slot)}
    @dragend=${() => setDrag(null)}
  >
    ${setSprite(listedPokemon(set.species), set.shiny, "small")}
    <span class="slot-words"><strong>${name}</strong> <small>${caption(set)}</small></span>
    ${warning(builder, set)}
  </button>`;
}

/**
 * Only the slot right after the last set can be pressed, which keeps the party free of gaps. With
 * two sets the third slot reads "Add Pokémon" and the fourth is a disabled "Slot 4".
 */
function emptySlot(builder: Builder, slot: number): TemplateResult {
  const next = slot === builder.sets.length;
  return html`<button
    type="button"
    class="team-slot vacant"
    ?disabled=${!next}
    aria-current=${next && builder.picker?.replacing === false}
    @click=${() => openPicker(builder, false)}
  >
    ${next ? html`<i class="icon icon-plus"></i>Add Pokémon` : `Slot ${slot + 1}`}
  </button>`;
}

export const teamColumn = (builder: Builder): TemplateResult =>
  html`<div class="team-column" role="group" aria-label="The party">
    ${Array.from({ length: PARTY_SIZE }, (_, slot) => {
      const set = builder.sets[slot];
      return set ? filledSlot(builder, set, slot) : emptySlot(builder, slot);
    })}
    <small class="muted">Drag to change the order. The first one leads.</small>
  </div>`;
