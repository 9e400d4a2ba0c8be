/** The fields of one trainer's Pokémon. */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { element } from "../../page/dom.ts";
import { choice, type Option } from "../../page/parts/choice.ts";
import { type ListField, listField } from "../../page/parts/list-field.ts";
import { numberField } from "../../page/parts/number-field.ts";
import { HIDDEN_ABILITY, IV_MAX, NATURES, STATS } from "../../rules/team-sets.ts";
import { focusOn } from "../../teams/page/set/editing.ts";
import { addedShadowLimit, levelUpMoves, MAX_LEVEL, takesAddedShadow } from "../edit-rules.ts";
import { type AbilityChoice, EV_MAX, GENDERS, type Member, shadowList } from "../story-data.ts";
import { catalogue, current, itemName, nameOf, speciesOf, story } from "./editor.ts";
import {
  abilitiesOf,
  changeMember,
  removeMember,
  undoMember,
  useCompetitiveMoves,
  withNature,
  withShadowMark,
  withSpecies,
} from "./member-edits.ts";
import { itemNeedsWhere, NO_ITEM, NO_MOVE, options } from "./options.ts";
import { gameIsOld, isFaulty, isLeftOut, leftOutText, spriteOf } from "./pieces.ts";
import { addedShadows, memberOf, type Slot, slotEdited } from "./teams.ts";

/**
 * What each group of fields is given: the slot, its member as the version has it, and shadowId,
 * which is 0 unless the disc's team has one of the story's Shadow Pokémon there. set takes a
 * function, so each change is worked out from the member at that moment and not from the one that
 * was drawn.
 */
type Shown = Slot & {
  member: Member;
  shadowId: number;
  set(change: (member: Member) => Partial<Member>): void;
};

const labelled = (label: string, control: TemplateResult) =>
  html`<label class="se-field"><span>${label}</span>${control}</label>`;
/**
 * Falsy texts are dropped, so callers can write each condition in line with its text.
 */
const notes = (texts: readonly (string | false | null | undefined)[]) =>
  texts.filter(Boolean).map((text) => html`<p class="note">${text}</p>`);
const isChecked = ({ target }: Event): boolean => target instanceof HTMLInputElement && target.checked;
/**
 * Only an explicit false counts as off; a move the catalogue doesn't know is not off.
 */
const moveOff = (id: number): boolean => catalogue().moves.get(id)?.available === false;
/**
 * The first reason that holds is shown: an old game before a missing disc, and that before the
 * setting passed in. With neither of the first two, "its generation off" follows the name as
 * given.
 */
function offText(name: string, setting: string): string {
  const why = story().later.needsDisc ? "needs Colosseum's disc" : setting;
  return `${name} (${gameIsOld() ? "needs a game update" : why})`;
}
const goOnTo = (...labels: string[]): void => focusOn(element("story-detail"), ...labels);
const fixedText = ({ shadowId }: Shown) => story().shadows[shadowId]?.fixed;

/**
 * Places count from 0 but read from 1, so k 0 is "Slot 1". The number of battles is given only
 * above one; for one, or none known, the sentence does without it.
 */
function subtitle({ shadowId, member, k }: Shown): string {
  if (!shadowId) return member.addShadow ? `Slot ${k + 1} · a Shadow Pokémon you added` : `Slot ${k + 1}`;
  const battles = catalogue().met.get(shadowId)?.length ?? 0;
  const list = shadowList(story().game);
  const where =
    battles > 1
      ? `the same in all ${battles} of its battles and the ${list}`
      : `the same wherever it's met, and in the ${list}`;
  return `Shadow Pokémon #${shadowId} · ${where}`;
}

function basics(shown: Shown) {
  const { member, set } = shown;
  // A Pokémon that is left out is shown by name with the reason, and the field gets no value, as
  // its number may not stand for it in the list. The reason is about the pack when it has one, and
  // about its generation when it doesn't.
  const off = isLeftOut(member);
  const away = isFaulty(member) ? "has a fault" : "its pack missing";
  return html`<div class="se-basics">
    ${labelled(
      "Pokémon",
      listField({
        label: "Pokémon",
        text: off ? offText(nameOf(member), member.pack ? away : "its generation off") : nameOf(member),
        value: off ? undefined : member.species,
        rows: options().species,
        disabled: Boolean(fixedText(shown)),
        onPick: (id) => set((now) => withSpecies(now, id)),
        onNext: () => goOnTo("Level"),
      }),
    )}
    ${labelled("Level", numberField({ label: "Level", value: member.level, least: 1, most: MAX_LEVEL, onChange: (level) => set(() => ({ level })) }))}
    ${labelled(
      "Held item",
      listField({
        label: "Held item",
        text: member.item ? itemName(member.item) : NO_ITEM,
        value: member.item,
        rows: options().items,
        onPick: (item) => set(() => ({ item })),
        onNext: () => goOnTo("Move 1"),
      }),
    )}
  </div>`;
}

function shadowSwitch({ trainer, member, shadowId, set }: Shown) {
  const data = story();
  // The story's own Shadow Pokémon can't be unmarked, and some trainers can't take an added one,
  // so neither gets the switch.
  if (shadowId || !takesAddedShadow(trainer, data)) return nothing;
  const [used, limit] = [addedShadows(data, current()).length, addedShadowLimit(data)];
  const taken = data.later.shadows.ok;
  const marked = member.addShadow === true;
  // Only the first text that holds is shown, so an old game comes before the explanation of a
  // mark, and that before the full count. A marked member in a full version therefore reads how
  // snagging works, not that there is no room.
  const note = [
    !taken &&
      "This version of the game can't play Shadow Pokémon you add yet. Update the game (Play page) to play with them.",
    marked &&
      "A Shadow Pokémon you add can be snagged like the story's: once it is, this trainer battles with it as an ordinary Pokémon.",
    used >= limit && `All ${limit} Shadow Pokémon the game has room for are in this version.`,
  ].find(Boolean);
  // A marked one can always be unmarked, even when the version is full or the game is too old;
  // only a new mark is barred then. live compares with the box on the page itself, so a tick that
  // withShadowMark turned down is taken off again at the next drawing.
  return html`<label class="se-check">
      <input type="checkbox" .checked=${live(marked)} ?disabled=${!marked && (used >= limit || !taken)}
        @change=${(event: Event) => set(() => withShadowMark(trainer, isChecked(event)))} />
      Shadow Pokémon <small class="muted">${used} of ${limit} added in this version</small>
    </label>${notes([note])}`;
}

function leftOutNotes(shown: Shown) {
  const { member, trainer, k } = shown;
  const needs = itemNeedsWhere(catalogue().items.get(member.item));
  // This text is used only when the game is new enough. An old game needs its update first,
  // whatever the disc or the settings say.
  const off = story().later.needsDisc
    ? "XD leaves out later generations' moves without your Pokémon Colosseum disc. To play with them, choose Colosseum on the Play page and set up its disc."
    : `Moves marked "off" belong to battle rules turned off under Settings → Later generations: the game leaves them out until they're on.`;
  const moves = gameIsOld()
    ? "This version of the game leaves out the moves that need an update. Update the game (Play page) to play with them."
    : off;
  // Several of these can hold at once and are shown together, unlike the single note under the
  // Shadow Pokémon switch. Each is about a choice that the version keeps though the game may not
  // play it.
  return notes([
    isLeftOut(member) && leftOutText(member, trainer.team[k]),
    member.moves.some(moveOff) && moves,
    needs &&
      `${itemName(member.item)} is held in battle with ${needs}. Until then this Pokémon holds no item; the version keeps it.`,
    fixedText(shown),
  ]);
}

function moveFields({ member, set }: Shown, field: "moves" | "shadowMoves", rows: ListField["rows"]) {
  const kind = field === "moves" ? "Move" : "Shadow move";
  // A move without a name, or with an empty one, shows its number, such as "#57". Id 0 never gets
  // here, since an empty place shows NO_MOVE.
  const textOf = (id: number): string => {
    const name = catalogue().moves.get(id)?.name || `#${id}`;
    return moveOff(id) ? offText(name, "its generation off") : name;
  };
  // with makes a new list with one place replaced, so the member's own list isn't changed in
  // place. The last field has no next one, so its own label is passed to goOnTo as well. If the
  // field isn't there at all, nothing is drawn between the tags.
  return html`<div class="se-moves" ?data-off=${member[field]?.some(moveOff)}>${member[field]?.map((id, i) =>
    listField({
      label: `${kind} ${i + 1}`,
      text: id ? textOf(id) : NO_MOVE,
      value: id,
      rows,
      onPick: (move) => set((now) => ({ [field]: now[field]?.with(i, move) })),
      onNext: () => goOnTo(`${kind} ${i + 2}`, `${kind} ${i + 1}`),
    }),
  )}</div>`;
}

function moves(shown: Shown) {
  const { member, set } = shown;
  // A member with a Shadow move among its ordinary moves chooses from allMoves instead of moves.
  // This looks at the moves themselves and not at whether the member is a Shadow Pokémon.
  const knowsShadowMove = member.moves.some((id) => catalogue().moves.get(id)?.shadow);
  const competitive = html`<button type="button" class="se-link"
    title="The moves Pokémon Showdown's players use most on it, of those it can know at this level, as Difficulty's Competitive movesets give trainers"
    @click=${() => useCompetitiveMoves(shown)}>Use competitive moves</button>`;
  // The level-up moves are worked out from the member at the time of the press, so a level changed
  // just before counts. The competitive button appears only for a species that has sets, and it
  // may still be refused when none of their moves can be known.
  return html`<div class="se-field">
      <div class="se-label"><span>Moves</span>
        <button type="button" class="se-link" title="The moves it knows at this level from leveling up"
          @click=${() => set((now) => ({ moves: levelUpMoves(speciesOf(now), now.level) }))}>Use level-up moves</button>
        ${story().later.sets?.species[member.species] ? competitive : nothing}
      </div>
      ${moveFields(shown, "moves", knowsShadowMove ? options().allMoves : options().moves)}
    </div>
    ${member.shadowMoves ? html`<div class="se-field"><span>Shadow moves</span>${moveFields(shown, "shadowMoves", options().shadowMoves)}</div>` : nothing}`;
}

/**
 * A hidden ability works only if the game can give it, the setting is on and the ability itself
 * isn't marked off; failing one of the three is enough.
 */
function hiddenOff(ability: AbilityChoice): boolean {
  const { ok, on } = story().later.hidden;
  return !ok || !on || ability.off === true;
}

type Trait = Option<number | null>;
const RANDOM: Trait = [null, "Random"];
/**
 * The place in the list is the stored value, so the order of the names matters: "A", "B" become 0
 * and 1. null is kept for random.
 */
const numbered = (names: readonly string[]): Trait[] => names.map((name, i) => [i, name]);

function abilityOptions(member: Member): Trait[] {
  const choices = abilitiesOf(speciesOf(member));
  const list = choices.map(
    (one): Trait => [
      one.slot,
      one.slot === HIDDEN_ABILITY ? `${one.name} (Hidden${hiddenOff(one) ? ", off" : ""})` : one.name,
    ],
  );
  const { ability } = member;
  // A stored slot that the species doesn't list still gets a row, or the control would have no
  // option for the member's value. Slot 1 then reads "Ability 2".
  if (ability !== null && !choices.some(({ slot }) => slot === ability)) {
    list.push([ability, ability === HIDDEN_ABILITY ? "Hidden ability" : `Ability ${ability + 1}`]);
  }
  // XD gets no random ability. A species without abilities gets a single dash with value 0, so the
  // list is never empty.
  return [...(story().game === "xd" ? [] : [RANDOM]), ...(list.length ? list : [[0, "—"] as const])];
}

function hiddenNote(member: Member): string {
  if (member.ability !== HIDDEN_ABILITY) return "";
  // Whether the game can give hidden abilities is asked first, because turning on a setting
  // wouldn't help a game that can't.
  if (!story().later.hidden.ok) {
    return "This version of the game can't give trainers' Pokémon their hidden ability yet. Update the game (Play page) to play with it; until then it has its first ability.";
  }
  // The species may list no hidden ability while the member still has that slot. The note is shown
  // then too, only without an ability's name.
  const hidden = abilitiesOf(speciesOf(member)).find(({ slot }) => slot === HIDDEN_ABILITY);
  if (hidden && !hiddenOff(hidden)) return "";
  const start = hidden
    ? `${hidden.name} is ${nameOf(member)}'s hidden ability: it has it`
    : "It has its hidden ability";
  return `${start} with Hidden abilities on (Settings → Later generations → Customize rules). Until then it has its first ability; the version keeps it.`;
}

function statFields({ member, set }: Shown, field: "ivs" | "evs", disabled: boolean) {
  // The field decides both the label and the upper bound, so IVs and EVs share the same controls.
  // A missing value shows as 0, and a change replaces one number in a new list, leaving the other
  // stats as they are.
  const [kind, most] = field === "ivs" ? (["IV", IV_MAX] as const) : (["EV", EV_MAX] as const);
  return html`<div class="se-stats">${STATS.map((stat, i) =>
    labelled(
      stat,
      numberField({
        label: `${stat} ${kind}`,
        value: member[field]?.[i] ?? 0,
        most,
        disabled,
        onChange: (value) => set((now) => ({ [field]: now[field]?.with(i, value) })),
      }),
    ),
  )}</div>`;
}

function traits(shown: Shown) {
  const { member, set } = shown;
  const xd = story().game === "xd";
  // In XD a random nature means the gender and IVs are random too, so the gender and EV fields are
  // barred until a nature is chosen. withNature keeps the data in step with this.
  const rolled = xd && member.nature === null;
  // Random IVs are stored as null. Unticking gives each stat IV_MAX, which is then there to lower.
  // XD doesn't show this box, since its IVs are rolled or fixed together with the nature.
  const randomIvs = html`<label class="se-check"><input type="checkbox" .checked=${live(!member.ivs)}
    @change=${(event: Event) => set(() => ({ ivs: isChecked(event) ? null : STATS.map(() => IV_MAX) }))} />Random</label>`;
  return html`<details class="fold">
    <summary>Ability, nature and stats</summary>
    <div class="se-fields">
      <div class="se-traits">
        ${labelled("Ability", choice({ label: "Ability", options: abilityOptions(member), value: member.ability, onChange: (ability) => set(() => ({ ability })) }))}
        ${labelled("Nature", choice({ label: "Nature", options: [RANDOM, ...numbered(NATURES)], value: member.nature, onChange: (nature) => set((now) => withNature(now, nature)) }))}
        ${labelled(
          "Gender",
          choice({
            label: "Gender",
            // XD has no way to roll the gender alone.
            options: [[null, "Random", xd], ...numbered(GENDERS)],
            value: member.gender,
            disabled: rolled,
            onChange: (gender) => set(() => ({ gender })),
          }),
        )}
      </div>
      ${notes([hiddenNote(member), rolled && "With a random nature, XD rolls its gender, IVs and EVs too."])}
      <div class="se-field">
        <div class="se-label"><span>IVs</span>${xd ? nothing : randomIvs}</div>
        ${member.ivs ? statFields(shown, "ivs", false) : html`<p class="muted">${xd ? "Rolled by the game." : "Random, as the game rolls them."}</p>`}
      </div>
      <div class="se-field"><span>EVs</span>${statFields(shown, "evs", rolled)}</div>
    </div>
  </details>`;
}

/** Without `close` the fields stand for good. */
export function memberFields(slot: Slot, close?: () => void) {
  // Reads the version's member, and an empty place has no fields at all.
  const member = memberOf(story(), current(), slot);
  if (!member) return nothing;
  // Taken from the disc's team and not from the version, so whether a place belongs to the story's
  // Shadow Pokémon doesn't change with edits. 0 stands for none.
  const shadowId = slot.trainer.team[slot.k]?.shadow ?? 0;
  const shown: Shown = { ...slot, member, shadowId, set: (change) => changeMember(slot, change) };
  const edited = slotEdited(story(), current(), slot);
  const action = (label: string, title: string, press: () => void) =>
    html`<button type="button" class="small" title=${title} @click=${press}>${label}</button>`;
  // One of the story's Shadow Pokémon can be undone but not removed, so Remove is left out for it.
  // One that the player added is marked as a Shadow Pokémon here too, yet can be removed like any
  // other.
  return html`<div class="se-member se-fields" ?data-shadow=${shadowId > 0 || member.addShadow} ?data-edited=${edited}>
    <div class="se-head">
      ${spriteOf(member, "large")}
      <div class="se-words"><strong>${nameOf(member)}</strong><small>${subtitle(shown)}</small></div>
      <div class="actions">
        ${edited ? action("Undo", "Put back the disc's Pokémon", () => undoMember(slot)) : nothing}
        ${shadowId ? nothing : action("Remove", "Take this Pokémon out of the team", () => removeMember(slot))}
        ${close ? action("Done", "Hide these fields", close) : nothing}
      </div>
    </div>
    ${basics(shown)} ${shadowSwitch(shown)} ${leftOutNotes(shown)} ${moves(shown)} ${traits(shown)}
  </div>`;
}
