/** The editor's fields: a set's, and what only a Pokémon of a save has. */
import { html, nothing, type TemplateResult } from "lit-html";
import { choice } from "../../../page/parts/choice.ts";
import { listField } from "../../../page/parts/list-field.ts";
import { numberField } from "../../../page/parts/number-field.ts";
import { typePills } from "../../../page/parts/type-pill.ts";
import { LAST_LEVEL } from "../../../rules/experience.ts";
import { searchKey } from "../../../rules/search-key.ts";
import { genders } from "../../../rules/team-sets.ts";
import { type EditValues, SHADOW_KEEPS } from "../../../saves/editor/edit-values.ts";
import type { Named } from "../../../teams/battle-data/offers.ts";
import {
  type Editing,
  focusOn,
  labelled,
  nationalOf,
  numberText,
  setHead,
} from "../../../teams/page/set/editing.ts";
import {
  friendshipField,
  genderField,
  itemAndAbility,
  nicknameField,
  shinyField,
} from "../../../teams/page/set/set-fields.ts";
import { hiddenPowerNote, movesSection, unlearnedMoves } from "../../../teams/page/set/set-moves.ts";
import { statsSection } from "../../../teams/page/set/set-stats.ts";
import { categoriesUnder } from "../../../teams/party-offer.ts";
import type { CatalogueSpecies } from "../catalogue.ts";
import type { EditOpened } from "../editor-requests.ts";

/** `values` are changed in place; those of `opened` stay as the save has them. */
export type Form = { opened: EditOpened; values: EditValues; root: HTMLElement; redraw(): void };

/**
 * Undefined when the Pokémon's species isn't in the catalogue, so callers need a fallback.
 */
const speciesOf = ({ opened, values }: Form) =>
  opened.catalog.species.find(({ id }) => id === values.species);

/**
 * The values object itself stays the same, as other parts of the form hold on to it. Changes made
 * here show only because of the redraw that follows.
 */
function update({ values, redraw }: Form, changes: Partial<EditValues>): void {
  Object.assign(values, changes);
  redraw();
}

/** It keeps all that the new species allows, and a name that was only its species' follows. */
function changeSpecies(form: Form, to: CatalogueSpecies | undefined): void {
  const { nickname, ability, gender, species } = form.values;
  // Picking the same species again leaves everything alone, the chosen look included.
  if (!to || to.id === species) return;
  const possible = genders(to.gender);
  // The new values are worked out before any is assigned, so speciesOf still finds the old species
  // here. An unedited "PIKACHU" thus becomes "RAICHU", while a name the player gave stays. An
  // ability slot that the new species lacks falls back to 0, a gender it can't have to the first
  // possible one, and the look to the natural one.
  update(form, {
    species: to.id,
    nickname: nickname === speciesOf(form)?.ownName.toUpperCase() ? to.ownName.toUpperCase() : nickname,
    ability: to.abilities.some(({ slot }) => slot === ability) ? ability : 0,
    gender: possible.find((one) => one === gender) ?? possible[0] ?? "",
    variant: null,
  });
}

function speciesField(form: Form, name: string): TemplateResult {
  const { catalog, shadow } = form.opened;
  // Part of a name is enough, but a number or type has to match as a whole: "25" finds the species
  // with that national number, and "fire" those of that type. An empty search matches every name.
  const matches = (one: CatalogueSpecies, search: string) =>
    searchKey(one.name).includes(search) ||
    nationalOf(one) === Number(search) ||
    one.types.some((type) => searchKey(type) === search);
  const field = listField({
    label: "Species",
    kind: "species",
    text: name,
    value: form.values.species,
    disabled: shadow,
    rows: (search) =>
      catalog.species
        .filter((one) => matches(one, search))
        .map((one) => ({
          value: one.id,
          name: one.name,
          cells: [one.name, numberText(one), typePills(one.types, { small: true })],
        })),
    // The list hands back an id. Should it be in no entry, changeSpecies gets undefined and does
    // nothing.
    onPick: (species) =>
      changeSpecies(
        form,
        catalog.species.find(({ id }) => id === species),
      ),
    // Lets the player type the level straight after picking a species.
    onNext: () => focusOn(form.root, "Level"),
  });
  return labelled("Species", field);
}

function levelField(form: Form): TemplateResult {
  const field = numberField({
    label: "Level",
    value: form.values.level,
    least: 1,
    most: LAST_LEVEL,
    onChange: (level) => update(form, { level }),
  });
  return labelled("Level", field);
}

/** Only where there is a choice. A look whose model is gone stays until another is chosen. */
function lookField(form: Form) {
  const { opened, values } = form;
  const made = speciesOf(form)?.looks ?? [];
  // The look in the save belongs to the species in the save, so it no longer counts once another
  // is picked.
  const had = opened.values.species === values.species ? opened.values.variant : null;
  // If the save has look 3 and the species offers 1 and 2, the choices are "Natural", those two
  // and "As it is". Without the last one, the select would have no option for the current value.
  const gone =
    had === null || made.some(({ variant }) => variant === had) ? [] : [{ variant: had, label: "As it is" }];
  const looks = [{ variant: null, label: "Natural" }, ...made, ...gone];
  const select = choice({
    label: "Look",
    options: looks.map(({ variant, label }) => [variant, label]),
    value: values.variant,
    onChange: (variant) => update(form, { variant }),
  });
  // "Natural" is there in any case, so a single entry means that there is nothing to choose.
  return looks.length > 1 ? labelled("Look", select) : nothing;
}

const notThere = (names: string): string => `The game doesn't have ${names} with these settings.`;

/**
 * Gives the line under the moves: first of all the lack of any move, then moves that are turned
 * off or can't be learned, and the note on Hidden Power when there is nothing to warn of.
 */
function moveNote(editing: Editing, off: readonly string[]): { text: string; warning?: boolean } {
  if (!editing.set.moves.length)
    return { text: "A Pokémon knows one to four different moves.", warning: true };
  // A move that is turned off gets its own sentence, so it isn't also reported as one that can't
  // be learned.
  const unlearned = unlearnedMoves(editing).filter((name) => !off.includes(name));
  if (!unlearned.length && !off.length) return { text: hiddenPowerNote(editing) };
  const it = unlearned.length > 1 ? "them" : "it";
  const sentences = [
    off.length && notThere(off.join(" or ")),
    unlearned.length &&
      `${editing.speciesName} can't learn ${unlearned.join(" or ")} in any Gen ${editing.offer.generation} game. It can still know ${it}.`,
  ];
  // A sentence without moves to name is 0 in the list, and is filtered out before joining.
  return { text: sentences.filter(Boolean).join(" "), warning: true };
}

/**
 * Draws the whole form from the current values, using the fields of the team editor. Nothing is
 * kept between drawings: the notes, names and choices are worked out anew on each redraw.
 */
export function editorForm(form: Form): TemplateResult {
  const { opened, values, root, redraw } = form;
  const { catalog, shadow } = opened;
  const species = speciesOf(form);
  const named = (entries: readonly Named[], id: number) => entries.find((one) => one.id === id)?.name;
  const { turnedOff } = catalog;
  // A move that isn't turned off gives an empty list here, so only the names of those that are
  // remain.
  const offMoves = values.moves.flatMap((move) => named(turnedOff.moves, move) ?? []);
  const offItem = named(turnedOff.items, values.item);
  // The set is the values object itself and not a copy, so that what the shared fields change in
  // it lands in the edit. A species that isn't in the catalogue is shown by its number, such as
  // "#471", with an empty learnset.
  const editing: Editing = {
    set: values,
    speciesName: species?.name ?? `#${values.species}`,
    listed: species,
    facts: species,
    learnset: new Map(species?.learnset),
    offer: { ...catalog, categoryOf: categoriesUnder(catalog.battleRules) },
    // Names moves that the Pokémon knows but that aren't on offer.
    moveName: (move) => named(turnedOff.moves, move),
    // An item it carries may be a ball or one that is turned off, so those lists are searched
    // after the offered ones.
    itemName: (item) => named([...catalog.items, ...catalog.otherItems, ...turnedOff.items], item),
    itemNote: offItem && notThere(offItem),
    locked: shadow ? SHADOW_KEEPS : [],
    root,
    redraw,
  };
  // For a Shadow Pokémon, the species field is disabled by itself, while the shared fields go by
  // the locked list above.
  return html`<div class="set-editor">
    ${setHead(editing, html`${speciesField(form, editing.speciesName)}${levelField(form)}`, shadow)}
    <p class="note" ?hidden=${!shadow}>
      A Shadow Pokémon keeps its species, nature, gender, shininess and IVs until it's purified. Any change, even of
      its nickname, keeps it from Shadowtrade.
    </p>
    <div class="set-basics">
      ${nicknameField(editing)}${genderField(editing, false)}${lookField(form)}${friendshipField(editing)}
      ${shinyField(editing)}
    </div>
    <div class="set-columns">
      <div>${movesSection(editing, moveNote(editing, offMoves))}${itemAndAbility(editing)}</div>
      ${statsSection(editing, values.level)}
    </div>
  </div>`;
}
