/** The player's parties as cards, of which one is chosen: the Story party, then those they built. */
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { unlessInHand } from "../../../page/parts/in-hand.ts";
import { generationNeeded, type TeamSet } from "../../../rules/team-sets.ts";
import {
  MAX_PARTIES,
  PARTY_SIZE,
  type Party,
  STORY,
  TRAINER_LENGTH,
} from "../../../settings/online-setup.ts";
import { itemName, moveName, speciesName, speciesSprite, teamData } from "../../../teams/page/team-data.ts";
import type { OnlineState } from "../../online-state.ts";
import { pressButton, sectionHead, withInput } from "../buttons-and-fields.ts";
import { changeSetup } from "../page-state.ts";
import { joined } from "../wording.ts";
import { rulesAtLeast, withBattleRules } from "./chosen-party.ts";
import { copyStory, editParty } from "./party-editing.ts";
import { generationTitle, memberTitle, partySummary, storyIsUsable, storyNotes } from "./party-words.ts";

/**
 * The title may run over several lines. The hover text shows them all, but slotOf reads out just
 * the first.
 */
type Slot = { species: number; title: string; caption?: string };
type Card = {
  name: TemplateResult;
  /**
   * May be shorter or longer than PARTY_SIZE: card draws exactly that many places, fills the
   * missing ones with a dash and leaves out the surplus.
   */
  slots: Slot[];
  notes: unknown;
  /** Stands beside the choice, not in it: pressing it chooses nothing. */
  button: unknown;
  /**
   * Without it the choice loses its tab stop and click handler and is marked disabled, while the
   * button beside it still works.
   */
  usable: boolean;
  chosen: boolean;
  onChoose(): void;
};

/**
 * Splitting with a limit of 1 gives an array of one string, which turns into that string when it
 * becomes the attribute.
 */
const slotOf = (slot: Slot | undefined) =>
  slot
    ? html`<span class="party-slot" role="img" aria-label=${slot.title.split("\n", 1)} title=${slot.title}>${speciesSprite(slot.species, "small")}${slot.caption}</span>`
    : html`<span class="party-slot vacant" aria-hidden="true">–</span>`;

/**
 * Both kinds of card come through here. The choice is a div with a radio role, so the keys that a
 * real radio button would handle have to be handled by hand.
 */
function card({ name, slots, notes, button, usable, chosen, onChoose }: Card): TemplateResult {
  function onKey(event: KeyboardEvent): void {
    if (event.key !== " " && event.key !== "Enter") return;
    // Space would otherwise scroll the page as well as choose the card.
    event.preventDefault();
    onChoose();
  }
  return html`<div class="party-card">
    <div
      role="radio"
      aria-checked=${chosen}
      aria-disabled=${!usable}
      tabindex=${usable ? 0 : nothing}
      @click=${usable ? onChoose : nothing}
      @keydown=${onKey}
    >
      <p class="party-title">${name}</p>
      <p class="party-slots">${Array.from({ length: PARTY_SIZE }, (_, place) => slotOf(slots[place]))}</p>
      ${notes}
    </div>
    ${button}
  </div>`;
}

function storyCard({ story, setup }: OnlineState): TemplateResult {
  // The highest demand of the whole Story party. Choosing the card passes it to rulesAtLeast, so
  // the room's battle rules can go up but not down.
  const generation = generationNeeded(story.members.map(({ set }) => set));
  const copy = {
    label: "Copy to a new party",
    title: "Start a party of your own from these Pokémon, to change their moves, items and spreads",
    style: "small party-copy",
    onPress: () => void copyStory(story),
  };
  return card({
    name: html`<strong>Story party</strong> <span class="badge">From your save</span>`,
    slots: story.members.map((member) => ({
      species: member.species,
      title: memberTitle(member, speciesName(member.species)),
      caption: `Lv. ${member.level}`,
    })),
    notes: storyNotes(story, setup.crossplay).map((note) => html`<p class="party-note">${note}</p>`),
    button: story.members.length && setup.parties.length < MAX_PARTIES ? pressButton(copy) : nothing,
    usable: storyIsUsable(story),
    chosen: setup.selected === STORY,
    onChoose: () =>
      changeSetup({ selected: STORY, battleRules: rulesAtLeast(setup.battleRules, generation) }),
  });
}

/**
 * The first line is the name with its item, the second the moves. The nickname wins over the
 * species name, and "Level-up moves" stands in when the joined moves come out empty.
 */
function setTitle({ species, nickname, item, moves }: TeamSet): string {
  const name = nickname || speciesName(species);
  // Item and move names come from the team data, so until it has loaded the title is the name
  // alone.
  if (!teamData()) return name;
  return `${joined([name, item > 0 && itemName(item)], " @ ")}\n${joined(moves.map(moveName), " · ") || "Level-up moves"}`;
}

function builtCard(state: OnlineState, party: Party): TemplateResult {
  const { id, name, generation } = party;
  // A party can be saved before it is full. It then shows with its empty places and can be edited,
  // but not chosen.
  const usable = party.members.length === PARTY_SIZE;
  // With the room at 3 and a party of generation 4 this is max(3, min(4, 6)) = 4. With the room at
  // 6 it stays 6.
  const rules = rulesAtLeast(state.setup.battleRules, generation);
  const tag = html`<span class="badge accent" title=${generationTitle(generation)}>Gen ${generation}</span>`;
  return card({
    name: html`${generation >= 4 ? tag : nothing} <strong>${name}</strong>`,
    slots: party.sets.map((set) => ({ species: set.species, title: setTitle(set) })),
    notes: html`<p class="party-note ${usable ? "" : "warns"}">${partySummary(party)}</p>`,
    button: pressButton({
      label: "Edit",
      spoken: `Edit ${name}`,
      style: "quiet small party-edit",
      onPress: () => editParty(party),
    }),
    usable,
    chosen: state.setup.selected === id,
    // Spreading false adds nothing, so a party that fits the present rules leaves the mechanics
    // and the Fairy setting alone. Only when the rules must rise does withBattleRules clear the
    // one and work out the other.
    onChoose: () =>
      changeSetup({ selected: id, ...(rules !== state.setup.battleRules && withBattleRules(state, rules)) }),
  });
}

/**
 * The change event comes when the player leaves the field or presses Enter, so the name is stored
 * once and not at every key.
 */
const trainerField = (trainer: string) =>
  html`<label class="trainer-field">
    Trainer name
    <input
      id="online-trainer"
      maxlength=${TRAINER_LENGTH}
      autocomplete="off"
      spellcheck="false"
      ${unlessInHand(trainer)}
      @change=${withInput(({ value }) => changeSetup({ trainer: value }))}
    />
  </label>`;

export function partiesPane(state: OnlineState): TemplateResult {
  const { parties, trainer } = state.setup;
  // The same limit takes the copy button off the Story card, so neither way of adding a party is
  // open once the list is full.
  const off = parties.length >= MAX_PARTIES;
  const title = off ? `You have ${MAX_PARTIES} parties. Delete one to make room for another.` : undefined;
  return html`<section class="online-parties" aria-label="Your parties">
    ${sectionHead("Your parties", pressButton({ label: "New party", style: "small", off, title, onPress: () => editParty(null) }))}
    ${trainerField(trainer)}
    <div role="radiogroup" aria-label="Choose the party to battle with">
      ${storyCard(state)}
      ${repeat(
        parties,
        ({ id }) => id,
        (party) => builtCard(state, party),
      )}
    </div>
  </section>`;
}
