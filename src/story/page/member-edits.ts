/** What the controls of a member and of a card do. A refused change makes no version and changes nothing. */
import { askBeforeLosing } from "../../page/parts/ask-before-losing.ts";
import { addedShadowLimit, copyOf, firstShadowMoves, levelUpMoves, takesAddedShadow } from "../edit-rules.ts";
import { pick } from "../later/competitive-moves.ts";
import type { AbilityChoice, Member, Trainer } from "../story-data.ts";
import type { AnySpecies } from "./catalogue.ts";
import { redraw, redrawAll } from "./drawing.ts";
import { catalogue, current, editor, linkedSide, linkedSlot, nameOf, speciesOf, story } from "./editor.ts";
import {
  addedShadows,
  hasOthers,
  memberOf,
  mirror,
  newMember,
  putMember,
  resetTeam,
  type Slot,
  teamOf,
} from "./teams.ts";
import { changed, editable, refuse } from "./versions.ts";

/**
 * Reads the version and not the run, so an edit starts from the version's member even while the
 * run's teams are shown.
 */
const memberNow = (slot: Slot): Member | null => memberOf(story(), current(), slot);

/** Puts a member, or none, into a place and into that of the linked team; false when there is no version for it. */
function put(slot: Slot, member: Member | null): boolean {
  // The partner is found before anything is written: the link holds only while both teams match,
  // and putting the member in this place first could make them differ, so the partner would miss
  // the change.
  const partner = linkedSlot(slot);
  const version = editable();
  if (!version) return false;
  putMember(story(), version, slot, member);
  if (partner) mirror(story(), version, partner, member);
  changed();
  return true;
}

/**
 * The change gets the member as it stands now and returns only the fields to replace. An empty
 * place is left alone, but the page is drawn again either way, also after a refusal.
 */
export function changeMember(slot: Slot, change: (member: Member) => Partial<Member>): void {
  const member = memberNow(slot);
  if (member) put(slot, { ...copyOf(member), ...change(member) });
  // Other cards than the open one show a Shadow Pokémon and a shared team.
  const sides = [slot.trainer, catalogue().pairs.get(slot.trainer.key)?.partner];
  // redrawAll moves the drawing number on, without which guarded search results would keep their
  // old look. The smaller redraw is enough when no other card shows this member.
  if (slot.trainer.team[slot.k]?.shadow || sides.some((side) => side?.sharedWith.length)) redrawAll();
  else redraw("list", "detail");
}

/**
 * The story's later abilities win for a species that isn't from a pack. Otherwise slots are
 * numbered before nameless ones are dropped, so names "A", "", "C" give slots 0 and 2, and a
 * stored slot keeps its meaning.
 */
export function abilitiesOf(species: AnySpecies | undefined): AbilityChoice[] {
  const played = species && !species.pack ? story().later.abilities[species.id] : undefined;
  return played?.length
    ? played
    : (species?.abilities ?? []).map((name, slot) => ({ slot, name })).filter(({ name }) => name);
}

/**
 * A random ability stays random, and a slot is kept if the new species has it too; slot 1 falls
 * back to 0 when it doesn't. An undefined pack clears the one left from the old species.
 */
export function withSpecies({ ability }: Member, id: number): Partial<Member> {
  const species = catalogue().species.get(id);
  const keeps = ability === null || abilitiesOf(species).some(({ slot }) => slot === ability);
  return { species: id, pack: species?.pack ?? undefined, ability: keeps ? ability : 0 };
}

/** XD rolls nature, gender and IVs together or not at all. */
export function withNature({ gender, ivs }: Member, nature: number | null): Partial<Member> {
  // Outside XD the nature stands alone. In XD, choosing one fills what was random with gender 0
  // and six IVs of 0 but keeps values already set; going back to random clears both.
  if (story().game !== "xd") return { nature };
  return nature === null
    ? { nature, gender: null, ivs: null }
    : { nature, gender: gender ?? 0, ivs: ivs ?? Array(6).fill(0) };
}

export function withShadowMark(trainer: Trainer, wanted: boolean): Partial<Member> {
  const data = story();
  // The member being marked isn't counted yet, so the count must be below the limit: with room for
  // 8, it passes at 7 and fails at 8. A failed or unwanted mark clears both fields.
  const marked =
    wanted &&
    takesAddedShadow(trainer, data) &&
    addedShadows(data, current()).length < addedShadowLimit(data);
  return {
    addShadow: marked || undefined,
    shadowMoves: marked && data.game === "xd" ? firstShadowMoves(data) : undefined,
  };
}

export function useCompetitiveMoves(slot: Slot): void {
  const member = memberNow(slot);
  const { sets } = story().later;
  if (!member || !sets) return;
  const moves = pick({
    ...sets,
    list: sets.species[member.species],
    level: member.level,
    own: levelUpMoves(speciesOf(member), member.level),
    // A move missing from the catalogue is not known, but one that doesn't say whether it is
    // available counts as available.
    known: (id) => catalogue().moves.has(id) && catalogue().moves.get(id)?.available !== false,
    careful: teamOf(story(), current(), slot.trainer).some((one) => one?.shadow || one?.addShadow),
  });
  if (moves) changeMember(slot, () => ({ moves }));
  else refuse(`${nameOf(member)} has no competitive moves it can know at this level.`);
}

/**
 * The new member is opened only if a version took it; after a refusal the fields shown before stay
 * open.
 */
export function addMember(card: string, slot: Slot): void {
  if (put(slot, newMember(story(), current(), slot.trainer)))
    editor.open = { card, trainer: slot.trainer.key, k: slot.k };
  redrawAll();
}

export function removeMember(slot: Slot): void {
  if (!hasOthers(story(), current(), slot)) refuse("A trainer needs at least one Pokémon.");
  else if (put(slot, null)) editor.open = null;
  redrawAll();
}

/**
 * One of the story's Shadow Pokémon is undone by putting null, not by writing the disc's member
 * into the version.
 */
export function undoMember(slot: Slot): void {
  const own = slot.trainer.team[slot.k];
  // Undoing an added one takes it out, and it may be the last.
  if (!own) removeMember(slot);
  else put(slot, own.shadow ? null : own);
  redrawAll();
}

/** One press would take back many changes, a Shadow Pokémon's in all of its battles. */
export function askToReset(trainer: Trainer): void {
  // A place without a Shadow Pokémon looks up 0, and one the version hasn't changed finds nothing;
  // both give an empty list that flatMap drops, so the question names only those that would really
  // go back.
  const shadows = trainer.team.flatMap((member) => current()?.shadows[member?.shadow ?? 0] ?? []);
  askBeforeLosing({
    id: "story-reset-dialog",
    question: `Put back ${trainer.name}'s team as the disc has it?`,
    sentence: [
      "Your changes to it are lost.",
      ...shadows.map((member) => `Shadow ${nameOf(member)} goes back to the disc's in every battle it's in.`),
    ].join(" "),
    yes: "Reset",
    onYes: () => resetTrainer(trainer),
  });
}

function resetTrainer(trainer: Trainer): void {
  // As in put, the link has to be read before the reset, which can make the two teams differ.
  // Without a version there is nothing to take back.
  const partner = linkedSide(trainer);
  const version = current();
  if (!version) return;
  resetTeam(story(), version, trainer, partner);
  editor.open = null;
  changed();
  redrawAll();
}
