/** One trainer's battles in one room. */
import { html, nothing } from "lit-html";
import { element, showUnfolded } from "../../page/dom.ts";
import { portraitHtml } from "../../pokedex/page/trainer-portraits.ts";
import { membersMatch, sameMember } from "../edit-rules.ts";
import type { Member, Trainer } from "../story-data.ts";
import type { CardEntry } from "./catalogue.ts";
import { redraw, redrawAll } from "./drawing.ts";
import {
  cardEdited,
  catalogue,
  current,
  editor,
  linkedSide,
  nameOf,
  shownRun,
  shownShadow,
  shownTeam,
  story,
} from "./editor.ts";
import { goToCard } from "./go-to.ts";
import { addMember, askToReset } from "./member-edits.ts";
import { memberFields } from "./member-fields.ts";
import {
  editedBadge,
  isLeftOut,
  leftOutText,
  movesText,
  playedName,
  runChange,
  segments,
  shadowBadge,
  spriteOf,
} from "./pieces.ts";
import { memberOf, type Slot, teamsMatch, trainerEdited } from "./teams.ts";
import { levelsText, ordinal, placeText, sharedText } from "./words.ts";

/**
 * The set keeps each id once, in the order first met, since both sides of a pair can hold the same
 * Shadow Pokémon. While the run is shown, the ids come from the run's teams and not from the
 * disc's.
 */
export const shadowIdsOf = (trainers: readonly Trainer[]): number[] => [
  ...new Set(
    trainers.flatMap((trainer) =>
      (shownRun() ? shownTeam(trainer) : trainer.team).flatMap((member) => member?.shadow ?? []),
    ),
  ),
];

/**
 * Used for the plain tile of a run and for the button of an editable team. An empty `mark` draws
 * no line.
 */
function tileWords(member: Member, mark: string) {
  // An item number that the catalogue doesn't have gives undefined, and the line for the held item
  // is left out.
  const item = catalogue().items.get(member.item);
  return html`${spriteOf(member)}
    <span class="se-words">
      <span class="se-line"><strong>${nameOf(member)}</strong> <span class="se-level">Lv. ${member.level}</span>
        ${member.shadow || member.addShadow ? shadowBadge("Shadow") : nothing}</span>
      <small>${movesText(member)}</small>
      ${item ? html`<small class="se-held"><i class="icon icon-held"></i>${playedName(item)}</small>` : nothing}
      ${mark ? html`<small class="se-mark">${mark}</small>` : nothing}
    </span>`;
}

/**
 * The order of the checks matters. A member that differs only by its added Shadow mark would
 * otherwise read as "was" followed by its own name and level. If its level changed too,
 * `membersMatch` fails and the "was" text shows. With no member on the disc, it was added.
 */
function editMark(own: Member | null, member: Member): string {
  if (sameMember(own, member)) return "";
  if (member.addShadow && membersMatch(own, member)) return "made a Shadow Pokémon";
  return own ? `was ${nameOf(own)} Lv. ${own.level}` : "added to the team";
}

/**
 * Looks the fields up when it is called, so it has to come after the redraw that puts them on the
 * page.
 */
const revealFields = (): void => showUnfolded(element("story-detail").querySelector(".se-member"));

/**
 * `null` closes the fields that are open.
 */
function openMember(open: typeof editor.open): void {
  editor.open = open;
  redraw("detail");
  revealFields();
}

function tile(card: string, slot: Slot, member: Member, isOpen: boolean) {
  // With `null` for the edits this is the disc's member, which both kinds of mark compare against.
  const own = memberOf(story(), null, slot);
  const isShadow = Boolean(member.shadow || member.addShadow);
  // A run can only be looked at, so its tile is a plain element without a click. A Shadow Pokémon
  // that differs still gets its words, but not the `data-edited` attribute.
  if (shownRun()) {
    const mark = runChange(own, member);
    return html`<div class="se-tile" ?data-shadow=${isShadow} ?data-edited=${mark !== "" && !isShadow}>${tileWords(member, mark)}</div>`;
  }
  // From here the tile is a button, and pressing the one that is open closes it.
  const mark = editMark(own, member);
  const off = isLeftOut(member);
  return html`<button type="button" class="se-tile" aria-expanded=${isOpen} title=${off ? leftOutText(member, own) : nothing}
    ?data-shadow=${isShadow} ?data-edited=${mark !== ""} ?data-off=${off}
    @click=${() => openMember(isOpen ? null : { card, trainer: slot.trainer.key, k: slot.k })}>${tileWords(member, mark)}</button>`;
}

function team(card: string, trainer: Trainer) {
  const members = shownTeam(trainer);
  // The card and the trainer must both fit, because one card can show several trainers in turn. -1
  // matches no place, so no tile is open and no fields are drawn.
  const open = editor.open?.card === card && editor.open.trainer === trainer.key ? editor.open.k : -1;
  // The first empty place, which a new member takes: a team of A, null, B, null gives 1. It is -1
  // when the team is full or a run is shown, and the add button is then left out.
  const free = shownRun() ? -1 : members.indexOf(null);
  const add = (): void => {
    addMember(card, { trainer, k: free });
    revealFields();
  };
  // Empty places draw nothing but still count in `k`, so a tile after a gap keeps its true place.
  return html`<div class="se-team">
      ${members.map((member, k) => (member ? tile(card, { trainer, k }, member, k === open) : nothing))}
      ${free < 0 ? nothing : html`<button type="button" class="se-tile se-add" aria-label="Add a Pokémon to ${trainer.name}'s team" @click=${add}>+ Add a Pokémon</button>`}
    </div>
    ${open < 0 || shownRun() ? nothing : memberFields({ trainer, k: open }, () => openMember(null))}`;
}

function showBattle(card: string, stage: number, after: boolean): void {
  // Kept under the card's key, so `trainerCard` finds the choice again at the next redraw.
  editor.cardStates.set(card, { stage, after });
  if (!after || editor.open?.card === card) editor.open = null;
  redraw("detail");
}

function pairNote(before: Trainer, after: Trainer) {
  // For a pair that isn't linked, the teams are compared with `null` edits. The note thus tells
  // what the disc has, whatever was changed since.
  if (!linkedSide(before)) {
    return teamsMatch(story(), null, before, after)
      ? "Each team is changed on its own."
      : "The disc gives these two teams different Pokémon, so each is changed on its own.";
  }
  const unlink = (): void => {
    // The key is made in the order before, then after. Everything is redrawn, since the change of
    // link concerns more than this card's fields.
    editor.unlinked.add(`${before.key}/${after.key}`);
    redrawAll();
  };
  return html`A change goes to both teams. <button type="button" class="se-link" @click=${unlink}>Edit them separately</button>`;
}

const choiceRow = (label: string, choices: Parameters<typeof segments>[1], note: unknown = nothing) =>
  html`<div class="se-choice"><span class="kicker">${label}</span>${segments(label, choices)}<small class="muted">${note}</small></div>`;

/**
 * People are looked up by name, and this card's own entry is left out by identity, so two cards of
 * the same name in one room both count.
 */
function alsoBattled(entry: CardEntry) {
  const others =
    catalogue()
      .people.get(entry.card.name)
      ?.filter((other) => other !== entry) ?? [];
  if (!others.length) return nothing;
  const link = (other: CardEntry, i: number) =>
    html`${i ? ", " : ""}<button type="button" class="se-link" @click=${() => goToCard(other)}>${placeText(other)}</button>`;
  return html`<p class="se-aside">${entry.card.name} is also battled in ${others.map(link)}.</p>`;
}

export function trainerCard(entry: CardEntry) {
  const { key, name, className, stages } = entry.card;
  const state = editor.cardStates.get(key);
  // A remembered stage that this card doesn't have falls back to the first battle.
  const stage = state && state.stage < stages.length ? state.stage : 0;
  // For each battle, the trainers behind its keys: the first is the side before the snag, the
  // second, if there is one, the side after. A key that the catalogue doesn't know drops out.
  const sides = stages.map(({ keys }) => keys.flatMap((one) => catalogue().trainers.get(one) ?? []));
  const [before, after] = sides[stage] ?? [];
  // The choice "Already snagged" counts only where the battle has a second side. Without one the
  // first is shown, and without any trainer the card draws nothing.
  const trainer = (state?.after && after) || before;
  if (!before || !trainer) return nothing;
  const editing = !shownRun();
  const edited = editing && cardEdited(entry);
  const beside = stages[stage]?.with ?? [];
  // Each battle is labelled with the levels of its first side, even while the second one is shown.
  const battles = sides.map(([first], i) => ({
    label: html`${ordinal(i + 1)} <small>${first && levelsText(shownTeam(first))}</small>`,
    on: i === stage,
    // Going to another battle starts at its side before the snag.
    press: () => showBattle(key, i, false),
  }));
  // The labels stand in the order of the sides, so `i` picks the trainer to compare with and `i >
  // 0` means after.
  const snagged = ["Not snagged yet", "Already snagged"].map((label, i) => ({
    label,
    on: trainer === sides[stage]?.[i],
    press: () => showBattle(key, stage, i > 0),
  }));
  const shadowName = (id: number | undefined) => `Shadow ${nameOf(shownShadow(id ?? 0))}`;
  const reset = html`<button type="button" class="small" title="Put back the disc's team" @click=${() => askToReset(trainer)}>Reset</button>`;
  // The edited badge goes by the whole card, while Reset shows only if the trainer in view differs
  // from the disc. Notes on pairs and shared teams are left out while a run is shown, as nothing
  // can be changed there.
  return html`<article class="se-card" data-card=${key} aria-label=${name} ?data-edited=${edited}>
    <div class="se-head">
      ${portraitHtml(story().game, trainer.model)}
      <div class="se-words"><h3>${name}</h3><small>${className}${beside.length ? ` · with ${beside.join(" and ")}` : ""}</small></div>
      <div class="actions">
        ${shadowIdsOf(entry.trainers).map((id) => shadowBadge(shadowName(id)))} ${edited ? editedBadge : nothing}
        ${editing && trainerEdited(story(), current(), trainer) ? reset : nothing}
      </div>
    </div>
    ${stages.length > 1 ? choiceRow("Battle", battles) : nothing}
    ${after ? choiceRow(shadowName(before.team.find((member) => member?.shadow)?.shadow), snagged, editing ? pairNote(before, after) : nothing) : nothing}
    ${editing && trainer.sharedWith.length ? html`<p class="se-aside">${sharedText(trainer.sharedWith)}</p>` : nothing}
    ${alsoBattled(entry)} ${team(key, trainer)}
  </article>`;
}
