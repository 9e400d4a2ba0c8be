/** A set's four move fields, and the list they open. */
import { html, nothing, type TemplateResult } from "lit-html";
import { type ListRow, listField } from "../../../page/parts/list-field.ts";
import { type GripHooks, gripRow } from "../../../page/parts/move-grip.ts";
import { typePill } from "../../../page/parts/type-pill.ts";
import { searchKey } from "../../../rules/search-key.ts";
import { HIDDEN_POWER, hiddenPower, reorderMoves } from "../../../rules/team-sets.ts";
import { MOVE_SLOTS } from "../../../saves/layouts.ts";
import { type BattleMove, byName } from "../../battle-data/offers.ts";
import { change, type Editing, focusOn } from "./editing.ts";

/**
 * There are eight heads for the eight cells `rowOf` puts in a row, in the same order. The last is
 * blank because the move's description under it needs no title.
 */
const HEADER = ["Move", "Type", "Category", "Pow", "Acc", "PP", "Learned", ""];
/**
 * Caps only the moves the Pokémon can't learn, counted after the search has narrowed them. The
 * learnable ones are listed in full.
 */
const MOST_OTHERS = 700;
const NONE = "—";

/** The moves with another in a slot, or with that slot cleared by 0. They never have a gap. */
const withMove = (moves: readonly number[], slot: number, move: number): number[] =>
  moves.toSpliced(slot, 1, ...(move ? [move] : []));

/** A move as this set has it under these rules. */
function asPlayed({ set, offer }: Editing, move: BattleMove): BattleMove {
  // `hiddenPower` works out type and power from the IVs and the battle rules, and they replace the
  // listed ones. The category is asked for afterwards, so that `categoryOf` is given the move with
  // its final type.
  const own = move.id === HIDDEN_POWER ? { ...move, ...hiddenPower(set.ivs, offer.battleRules) } : move;
  return { ...own, category: offer.categoryOf(own) };
}

/**
 * A power of 0 or 1 shows as a dash, since a 1 isn't shown as a real strength: 1 gives "—", 40
 * gives 40.
 */
const powerText = ({ power }: BattleMove) => (power > 1 ? power : NONE);
const accuracyText = ({ accuracy }: BattleMove) => (accuracy ? `${accuracy}%` : NONE);
const odd = (text: string) => html`<span class="odd">${text}</span>`;

/**
 * Narrows the offer in three steps: without the moves of the other slots, as this set plays them,
 * then by the search. `asPlayed` comes before the search, so Hidden Power is found under the type
 * its IVs give it. `search` is compared as it comes and must already be in `searchKey`'s form.
 */
function moveRows(editing: Editing, slot: number, search: string): ListRow[] {
  const { set, offer, learnset, speciesName } = editing;
  // Leaves out this slot's own move, so that the list still offers it: with moves 10, 20 and 30,
  // slot 1 excludes only 10 and 30.
  const elsewhere = set.moves.toSpliced(slot, 1);
  const matches = offer.moves
    .filter(({ id }) => !elsewhere.includes(id))
    .map((move) => asPlayed(editing, move))
    .filter(
      (move) =>
        searchKey(move.name).includes(search) ||
        searchKey(move.type) === search ||
        searchKey(move.category) === search,
    );
  const rowOf = (move: BattleMove): ListRow => ({
    value: move.id,
    name: move.name,
    title: move.doc,
    cells: [
      move.name,
      typePill(move.type, { small: true }),
      move.category,
      powerText(move),
      accuracyText(move),
      move.pp,
      learnset.get(move.id) ?? odd(NONE),
      move.doc,
    ],
  });
  // `filter` has made a new array, so sorting in place leaves the offer's own order alone.
  const learnable = matches.filter(({ id }) => learnset.has(id)).sort(byName);
  // An empty search matches every move, so without this test the list would open with all the
  // unlearnable ones too. They appear only once something is typed.
  const others = search ? matches.filter(({ id }) => !learnset.has(id)).slice(0, MOST_OTHERS) : [];
  // The heading is a row of its own between the two groups, and is left out when nothing would
  // follow it.
  const heading = others.length
    ? [{ heading: `Moves ${speciesName} can't learn in Gen ${offer.generation}` }]
    : [];
  return [...learnable.map(rowOf), ...heading, ...others.map(rowOf)];
}

/**
 * An empty slot and a move outside this offer both draw nothing. A move that is offered but not in
 * the learnset still gets its facts, with "Not in Gen …" where the way of learning it would stand.
 */
function factsLine(editing: Editing, id: number | undefined) {
  const { offer, learnset } = editing;
  const known = offer.moves.find((move) => move.id === id);
  if (!known) return nothing;
  const move = asPlayed(editing, known);
  return html`${typePill(move.type, { small: true })} <span>${move.category}</span>
    <span>${powerText(move)} pow</span> <span>${accuracyText(move)} acc</span> <span>${move.pp} PP</span>
    <span class="how">${learnset.get(move.id) ?? odd(`Not in Gen ${offer.generation}`)}</span>`;
}

/**
 * Falls back from the offer to `moveName`, and then to the bare number, so a move from outside
 * this generation still has something to show.
 */
const nameOfMove = ({ offer, moveName }: Editing, id: number): string =>
  offer.moves.find((move) => move.id === id)?.name ?? moveName(id) ?? `#${id}`;

function moveRow(editing: Editing, slot: number): TemplateResult {
  const { set, learnset, root } = editing;
  const id = set.moves[slot];
  // A slot past the end adds to the end, as `toSpliced` limits its start to the length: putting 30
  // in slot 3 of 10, 20 gives 10, 20, 30. Clearing slot 0 of those three moves the others up.
  const put = (move: number) => change(editing, { moves: withMove(set.moves, slot, move) });
  const field = listField({
    label: `Move ${slot + 1}`,
    placeholder: `Move ${slot + 1}`,
    text: id ? nameOfMove(editing, id) : "",
    value: id,
    kind: "moves",
    header: HEADER,
    rows: (search) => moveRows(editing, slot, search),
    onPick: put,
    onClear: () => put(0),
    // Goes no further than the first empty field: with one move, leaving slot 2 leads to "Move 2".
    // After the last of a full set there is no such field, and "Item" is the other label given.
    onNext: () => focusOn(root, `Move ${Math.min(slot + 1, set.moves.length) + 1}`, "Item"),
  });
  // On an empty slot the button is only marked as disabled, so it can keep the focus after
  // clearing. A click there still calls `put(0)`, which finds nothing to remove.
  return html`<div class="move-field ${id && !learnset.has(id) ? "unlearned" : ""}">${field}</div>
    <button
      type="button"
      class="quiet small icon-button"
      title="Clear this move"
      aria-label="Clear move ${slot + 1}"
      aria-disabled=${id ? nothing : "true"}
      @click=${() => put(0)}
    ><i class="icon small icon-close"></i></button>
    <p class="move-facts figures">${factsLine(editing, id)}</p>`;
}

/** The names of those it knows and can't learn. */
export const unlearnedMoves = (editing: Editing): string[] =>
  editing.set.moves.filter((move) => !editing.learnset.has(move)).map((move) => nameOfMove(editing, move));

export function hiddenPowerNote({ set, offer }: Editing): string {
  const { type, power } = hiddenPower(set.ivs, offer.battleRules);
  return set.moves.includes(HIDDEN_POWER) ? `Hidden Power is ${type}, ${power} power, from its IVs.` : "";
}

export function movesSection(editing: Editing, note: { text: string; warning?: boolean }): TemplateResult {
  const { set } = editing;
  // Only filled slots can be moved, so that reordering can't leave a gap among the moves.
  const hooks: GripHooks = {
    movable: (slot) => slot < set.moves.length,
    count: () => set.moves.length,
    reorder: (from, to) => change(editing, { moves: reorderMoves(set.moves, from, to) }),
  };
  return html`<section class="set-moves">
    <h4>Moves</h4>
    ${Array.from({ length: MOVE_SLOTS }, (_, slot) => gripRow(slot, hooks, moveRow(editing, slot)))}
    <p class="note ${note.warning ? "warning" : ""}" ?hidden=${!note.text}>${note.text}</p>
  </section>`;
}
