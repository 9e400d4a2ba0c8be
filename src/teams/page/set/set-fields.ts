/** Who a set is, and what it holds and can do. */
import { html, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { choice, withField } from "../../../page/parts/choice.ts";
import { unlessInHand } from "../../../page/parts/in-hand.ts";
import { type ListRow, listField } from "../../../page/parts/list-field.ts";
import { numberField } from "../../../page/parts/number-field.ts";
import { searchKey } from "../../../rules/search-key.ts";
import {
  cleanNickname,
  GENDER,
  genders,
  MOST_FRIENDSHIP,
  NICKNAME_LENGTH,
} from "../../../rules/team-sets.ts";
import { change, type Editing, focusOn, labelled } from "./editing.ts";

const GENDER_NAMES = { M: "Male ♂", F: "Female ♀" } as const;
/**
 * The value 0 is what a set without an item holds, so picking this row clears the item.
 */
const NO_ITEM: ListRow = { value: 0, cells: ["No item", "It holds nothing."] };

/** What was typed stays in it until it is left. */
export function nicknameField(editing: Editing): TemplateResult {
  // Each input stores the cleaned nickname at once, while the field may still show the text as
  // typed. Leaving the field writes the stored one back, so that the two agree again.
  const field = html`<input
    type="text"
    aria-label="Nickname"
    maxlength=${NICKNAME_LENGTH}
    autocomplete="off"
    spellcheck="false"
    placeholder=${editing.speciesName}
    .defaultValue=${editing.set.nickname}
    ${unlessInHand(editing.set.nickname)}
    @input=${withField(({ value }) => change(editing, { nickname: cleanNickname(value) }))}
    @blur=${withField((left) => {
      left.value = editing.set.nickname;
    })}
  />`;
  return labelled("Nickname", field);
}

/** `random`: the gender may be left to chance. */
export function genderField(editing: Editing, random: boolean): TemplateResult {
  // A species without facts is treated as genderless.
  const possible = genders(editing.facts?.gender ?? GENDER.none);
  // The extra choice has the empty value. With two genders it is "Random" if chance is allowed and
  // is otherwise left out, with one gender there is none, and with no gender "Genderless" is the
  // only option.
  const none = possible.length ? (random && possible.length > 1 ? ["Random"] : []) : ["Genderless"];
  const select = choice({
    label: "Gender",
    options: [
      ...none.map((text) => ["", text] as const),
      ...possible.map((gender) => [gender, GENDER_NAMES[gender]] as const),
    ],
    value: editing.set.gender,
    disabled: editing.locked?.includes("gender"),
    onChange: (gender) => change(editing, { gender }),
  });
  return labelled("Gender", select);
}

export function friendshipField(editing: Editing): TemplateResult {
  const field = numberField({
    label: "Friendship",
    value: editing.set.friendship,
    most: MOST_FRIENDSHIP,
    onChange: (friendship) => change(editing, { friendship }),
  });
  return labelled("Friendship", field);
}

/**
 * A click changes the box before the set. `live` compares with the box itself rather than with the
 * value last drawn, so the box is put right even if the set's value hasn't changed since.
 */
export const shinyField = (editing: Editing): TemplateResult =>
  html`<label class="set-shiny">
    <input
      type="checkbox"
      ?disabled=${editing.locked?.includes("shiny")}
      .checked=${live(editing.set.shiny)}
      @change=${() => change(editing, { shiny: !editing.set.shiny })}
    />Shiny
  </label>`;

/**
 * An item that the offer lacks still shows its name through `itemName`, or plain "Item" if that
 * has none either.
 */
function itemField(editing: Editing): TemplateResult {
  const { set, offer, root } = editing;
  const field = listField({
    label: "Item",
    kind: "items",
    text: set.item ? (editing.itemName(set.item) ?? "Item") : "",
    value: set.item,
    placeholder: "No item",
    // Names and descriptions are both searched in the form `searchKey` gives them, so `search`
    // must come in that form too. "No item" is listed only while nothing is typed.
    rows: (search) => [
      ...(search ? [] : [NO_ITEM]),
      ...offer.items
        .filter(({ name, doc }) => searchKey(name).includes(search) || searchKey(doc).includes(search))
        .map(({ id, name, doc }) => ({ value: id, name, title: doc, cells: [name, doc] })),
    ],
    onPick: (item) => change(editing, { item }),
    // `focusOn` skips controls that are disabled or absent, so the focus goes to the nature when
    // the ability can't take it.
    onNext: () => focusOn(root, "Ability", "Nature"),
  });
  // An `itemNote` replaces the description even when it is empty. The prompt then appears, as it
  // does for no item or for one that the offer lacks.
  const doc = editing.itemNote ?? offer.items.find(({ id }) => id === set.item)?.doc;
  return labelled("Held item", field, doc || "Choose an item for it to hold in battle.");
}

function abilityField(editing: Editing): TemplateResult {
  const abilities = editing.facts?.abilities ?? [];
  const select = choice({
    label: "Ability",
    options: abilities.map(({ slot, name, hidden }) => [slot, hidden ? `${name} (hidden ability)` : name]),
    value: editing.set.ability,
    onChange: (ability) => change(editing, { ability }),
  });
  // If the set's slot is not among the species' abilities, the first one is described. Without
  // any, the empty text still keeps the line below the field, which `labelled` leaves out only for
  // undefined.
  const chosen = abilities.find(({ slot }) => slot === editing.set.ability) ?? abilities[0];
  return labelled("Ability", select, chosen?.doc ?? "");
}

export const itemAndAbility = (editing: Editing): TemplateResult =>
  html`<div class="set-pair">${itemField(editing)}${abilityField(editing)}</div>`;
