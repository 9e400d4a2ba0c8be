/** The team builder's view of one Pokémon. */
import { html, nothing, type TemplateResult } from "lit-html";
import { choice } from "../../page/parts/choice.ts";
import { LEVELS } from "../../rules/formats.ts";
import type { TeamSet } from "../../rules/team-sets.ts";
import type { PartyOffer } from "../party-offer.ts";
import { type Builder, moveSet, openPicker, removeSet } from "./builder.ts";
import { type Editing, labelled, setHead } from "./set/editing.ts";
import { friendshipField, genderField, itemAndAbility, nicknameField, shinyField } from "./set/set-fields.ts";
import { hiddenPowerNote, movesSection, unlearnedMoves } from "./set/set-moves.ts";
import { statsSection } from "./set/set-stats.ts";
import { itemName, listedPokemon, moveName, speciesName, teamData } from "./team-data.ts";

/**
 * Three cases in order: no moves chosen, all of them learnable, and some that are not. Only the
 * last is a warning, and it forbids nothing.
 */
function moveNote(editing: Editing): { text: string; warning?: boolean } {
  const { set, speciesName: species, offer } = editing;
  if (!set.moves.length) {
    return {
      text: `With no moves chosen, ${set.nickname || species} battles with the moves it learns by the room's level.`,
    };
  }
  const unlearned = unlearnedMoves(editing);
  if (!unlearned.length) return { text: hiddenPowerNote(editing) };
  const it = unlearned.length > 1 ? "them" : "it";
  // From the fourth generation on, learnsets also hold moves carried over from earlier games, so
  // the text rules that way out too. For one move in Gen 5 it reads "in any Gen 5 game, nor bring
  // it from one of Gen 3".
  const brought = offer.generation >= 4 ? `, nor bring ${it} from one of Gen 3` : "";
  return {
    text: `${species} can't learn ${unlearned.join(" or ")} in any Gen ${offer.generation} game${brought}. It still battles with ${it}.`,
    warning: true,
  };
}

/**
 * `Editing` leaves the ball out of its set, so this field can't go through `change`. It writes to
 * the party's set and redraws by itself. Until the team data is there, the list of balls is empty.
 */
function ballField({ redraw }: Builder, set: TeamSet): TemplateResult {
  const select = choice({
    label: "Poké Ball",
    options: (teamData()?.balls ?? []).map(({ id, name }) => [id, name]),
    value: set.ball,
    onChange(ball) {
      set.ball = ball;
      redraw();
    },
  });
  return labelled("Poké Ball", select);
}

/**
 * The level belongs to the builder, not to the set: it changes the stats shown for the whole party
 * and leaves each Pokémon as it is.
 */
function levelChoice(builder: Builder): TemplateResult {
  function show(level: number): void {
    builder.level = level;
    builder.redraw();
  }
  return html`<div class="segments" role="group" aria-label="Show stats at">
    ${LEVELS.map(
      (level) =>
        html`<button type="button" aria-pressed=${level === builder.level} @click=${() => show(level)}>Lv. ${level}</button>`,
    )}
  </div>`;
}

/** For a controller, which can't drag a slot. */
function orderButton(builder: Builder, way: "up" | "down"): TemplateResult {
  // For the first slot "up" gives -1, and for the last "down" gives the party's length. Neither
  // has a set, so the button is marked as disabled. It can still be pressed and keep the focus,
  // and `moveSet` then does nothing.
  const to = builder.current + (way === "up" ? -1 : 1);
  return html`<button
    type="button"
    class="quiet small icon-button"
    title="Move ${way} in the party"
    aria-label="Move ${way} in the party"
    aria-disabled=${builder.sets[to] ? nothing : "true"}
    @click=${() => moveSet(builder, builder.current, to)}
  ><i class="icon small icon-order-${way}"></i></button>`;
}

export function setEditor(builder: Builder, offer: PartyOffer, set: TeamSet): TemplateResult {
  // Made anew at each drawing around the same `set` object, so what the fields change lands in the
  // builder's party. `facts` is undefined for a species the offer lacks, and the fields have to
  // cope with that. `redraw` is handed over without its builder and must not depend on `this`.
  const editing: Editing = {
    set,
    offer,
    speciesName: speciesName(set.species),
    listed: listedPokemon(set.species),
    facts: offer.species[set.species],
    learnset: offer.learnset(set.species),
    moveName,
    itemName,
    root: builder.root,
    redraw: builder.redraw,
  };
  // Changing opens the picker in replacing mode, which keeps the item, nature and training and
  // those moves the new species can learn. Removing the last Pokémon opens the picker as well.
  const actions = html`<div class="actions">
    ${orderButton(builder, "up")}${orderButton(builder, "down")}
    <button type="button" class="small" @click=${() => openPicker(builder, true)}>Change Pokémon</button>
    <button type="button" class="small" @click=${() => removeSet(builder)}>Remove</button>
  </div>`;
  return html`<div class="set-editor">
    ${setHead(editing, actions)}
    <div class="set-basics">
      ${nicknameField(editing)}${genderField(editing, true)}${ballField(builder, set)}${friendshipField(editing)}
      ${shinyField(editing)}
    </div>
    <div class="set-columns">
      <div>${movesSection(editing, moveNote(editing))}${itemAndAbility(editing)}</div>
      ${statsSection(editing, builder.level, levelChoice(builder))}
    </div>
  </div>`;
}
