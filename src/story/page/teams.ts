/** The trainers' teams under a version, and the changes that are made to them. `null` is the disc as it is. */
import {
  copyOf,
  type Edits,
  levelUpMoves,
  memberAt,
  membersMatch,
  type Place,
  sameMember,
  sharersOf,
  teamHolders,
} from "../edit-rules.ts";
import { type Member, type StoryView, TEAM, type Trainer } from "../story-data.ts";

const SLOTS: readonly number[] = Array.from({ length: TEAM }, (_, k) => k);

/** One place of one trainer. */
export type Slot = { trainer: Trainer; k: number };

const NEW_LEVEL = 10;

/**
 * An edit wins over the disc's member, and an id that neither knows gives null.
 */
export const shadowOf = (data: StoryView, edits: Edits | null, id: number): Member | null =>
  edits?.shadows[id] ?? data.shadows[id]?.member ?? null;

/**
 * The disc's own team decides where to look. A place that holds a Shadow Pokémon there is read by
 * its id, so an edited team list is not asked about it. For other places an edited list answers
 * alone: a place emptied in it isn't filled again from the disc.
 */
export function memberOf(data: StoryView, edits: Edits | null, { trainer, k }: Slot): Member | null {
  const own = trainer.team[k] ?? null;
  if (own?.shadow) return shadowOf(data, edits, own.shadow) ?? own;
  const team = edits?.trainers[trainer.key];
  return team ? memberAt(team[k]) : own;
}

/**
 * Has one entry for each place, with null for an empty one, so an index here can be used as the
 * `k` of a `Slot`.
 */
export const teamOf = (data: StoryView, edits: Edits | null, trainer: Trainer): (Member | null)[] =>
  SLOTS.map((k) => memberOf(data, edits, { trainer, k }));

/**
 * Passing `null` as the edits reads the disc's member, so a change that was set back by hand no
 * longer counts as one.
 */
export const slotEdited = (data: StoryView, edits: Edits | null, slot: Slot): boolean =>
  !sameMember(memberOf(data, edits, slot), memberOf(data, null, slot));

export const trainerEdited = (data: StoryView, edits: Edits | null, trainer: Trainer): boolean =>
  edits !== null && SLOTS.some((k) => slotEdited(data, edits, { trainer, k }));

/**
 * Goes through `teamHolders` and not through all trainers, so a Shadow Pokémon added to a shared
 * team is listed once.
 */
export const addedShadows = (data: StoryView, edits: Edits | null): { trainer: Trainer; member: Member }[] =>
  teamHolders(data).flatMap((trainer) =>
    (edits?.trainers[trainer.key] ?? [])
      .map(memberAt)
      .flatMap((member) => (member?.addShadow ? { trainer, member } : [])),
  );

/** Alike but for their Shadow Pokémon's places. */
export const teamsMatch = (data: StoryView, edits: Edits | null, a: Trainer, b: Trainer): boolean =>
  SLOTS.every(
    (k) =>
      a.team[k]?.shadow ||
      b.team[k]?.shadow ||
      membersMatch(memberOf(data, edits, { trainer: a, k }), memberOf(data, edits, { trainer: b, k })),
  );

export const hasOthers = (data: StoryView, edits: Edits | null, { trainer, k }: Slot): boolean =>
  teamOf(data, edits, trainer).some((member, other) => member && other !== k);

/**
 * The first change to a trainer writes down the whole team, as `memberOf` reads no other place
 * from the disc after that. Shadow places hold just the id, and their members stay in
 * `edits.shadows`. Later calls get the same list back.
 */
function teamFor(edits: Edits, { key, team }: Trainer): Place[] {
  edits.trainers[key] ??= team.map((member) =>
    member?.shadow ? { shadow: member.shadow } : member && copyOf(member),
  );
  return edits.trainers[key];
}

/** A story's Shadow Pokémon is the same wherever it is met; `null` puts the disc's back. */
export function putMember(data: StoryView, edits: Edits, { trainer, k }: Slot, member: Member | null): void {
  // The id comes from the disc's team, not from the edits, so a place can't turn into a story
  // Shadow place or stop being one.
  const id = trainer.team[k]?.shadow;
  if (!id) for (const one of sharersOf(data, trainer)) teamFor(edits, one)[k] = member && copyOf(member);
  else if (member) edits.shadows[id] = copyOf(member);
  else delete edits.shadows[id];
}

/** Gives the other side of a pair the same Pokémon. Each side keeps whether its own is a Shadow Pokémon. */
export function mirror(data: StoryView, edits: Edits, to: Slot, member: Member | null): void {
  // A removal that would leave the other team with nobody is skipped. The two sides can differ
  // from then on.
  if (!member && !hasOthers(data, edits, to)) return;
  // Read before the write below, which would replace them. They go last in the spread so that they
  // win over the incoming member's own: a plain level 70 member put over an added Shadow Pokémon
  // gives a level 70 Shadow Pokémon.
  const { addShadow, shadowMoves } = memberOf(data, edits, to) ?? {};
  putMember(data, edits, to, member && { ...member, addShadow, shadowMoves });
}

/** `partner` is the other side of a linked pair. */
export function resetTeam(data: StoryView, edits: Edits, trainer: Trainer, partner: Trainer | null): void {
  // The entries are deleted, not refilled with the disc's members, so a team that was reset leaves
  // no trace in the edits.
  for (const one of [trainer, partner])
    for (const { key } of one ? sharersOf(data, one) : []) delete edits.trainers[key];
  for (const member of trainer.team) if (member?.shadow) delete edits.shadows[member.shadow];
}

export function newMember(data: StoryView, edits: Edits | null, trainer: Trainer): Member {
  const [species] = data.species;
  // The newcomer gets the highest level in the team: 12, 15 and an empty place give 15. With no
  // members the maximum is 0, and `||` turns that into `NEW_LEVEL`.
  const level = Math.max(0, ...teamOf(data, edits, trainer).map((member) => member?.level ?? 0)) || NEW_LEVEL;
  // Makes a new array at each call, so `ivs` and `evs` never share one.
  const zeros = () => SLOTS.map(() => 0);
  const traits =
    data.game === "xd" ? { nature: 0, gender: 0, ivs: zeros() } : { nature: null, gender: null, ivs: null };
  return {
    species: species?.id ?? 1,
    level,
    item: 0,
    moves: levelUpMoves(species, level),
    ability: 0,
    ...traits,
    evs: zeros(),
  };
}
