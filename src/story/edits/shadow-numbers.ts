/**
 * The game numbers the Shadow Pokémon that a version adds by the order of their lines, and a save knows those it has
 * snagged by number. So each keeps the number that it was first played with, and somebody whom the player never meets
 * holds the number of one that is away.
 */
import {
  ADDED_SHADOWS,
  copyOf,
  firstShadowMoves,
  memberAt,
  sharersOf,
  takesAddedShadow,
  teamHolders,
  type Version,
} from "../edit-rules.ts";
import type { Member, StoryView, Trainer } from "../story-data.ts";

/** An added Shadow Pokémon as a play had it. */
export type Given = { trainer: string; k: number; member: Member };
/** Each at its number. */
export type Numbers = readonly (Given | null)[];
/** What this version's last play gave, and what those of the game's other versions did. */
export type Played = { own: Numbers; others: readonly Numbers[] };
export const NEVER_PLAYED: Played = { own: [], others: [] };

/** A Pokémon in a trainer's place. */
export type Standing = { trainer: Trainer; k: number; member: Member };

/** Another Pokémon in the same place is another to snag. A pack's may be numbered anew. */
const isSame = (before: Given | null | undefined, { trainer, k, member }: Given): boolean =>
  before?.trainer === trainer &&
  before.k === k &&
  (before.member.pack ?? before.member.species) === (member.pack ?? member.species);

/** Places of trainers that no battle names, and that the player leaves as they are. */
function unmetPlaces(data: StoryView, version: Version): Standing[] {
  const met = data.places
    .filter(({ other }) => !other)
    .flatMap(({ rooms }) => rooms.flatMap(({ cards }) => cards.flatMap(({ stages }) => stages)))
    .flatMap(({ keys }) => keys);
  if (!met.length) return [];
  const taken = new Set([...met, ...Object.keys(version.trainers)]);
  const unmet = teamHolders(data).filter(
    (trainer) =>
      takesAddedShadow(trainer, data) && sharersOf(data, trainer).every(({ key }) => !taken.has(key)),
  );
  return unmet.flatMap((trainer) =>
    trainer.team.flatMap((own, k) => {
      const member = own ?? trainer.team.find(Boolean);
      return !member || own?.shadow ? [] : { trainer, k, member };
    }),
  );
}

type Numbering = {
  data: StoryView;
  version: Version;
  /** The Shadow Pokémon that this play adds. */
  added: readonly Standing[];
  played: Played;
  /** One that is away, as this play can have it. */
  playable(member: Member): Member | null;
};

/**
 * `lines` has them in the order of their numbers, `given` is for the next play. `moved` take a number by which the
 * save may know another.
 */
export function numberShadows({ data, version, added, played, playable }: Numbering) {
  const { own, others } = played;
  const numbers = Array.from({ length: ADDED_SHADOWS[data.game] }, (_, n) => own[n] ?? null);
  const present = new Map<number, Standing>();
  /** Gives each the first number that fits, and returns those that none does. */
  const place = (all: readonly Standing[], fits: (n: number, given: Given) => boolean): Standing[] =>
    all.filter((one) => {
      const given = { ...one, trainer: one.trainer.key };
      const number = numbers.findIndex((_, n) => !present.has(n) && fits(n, given));
      if (number < 0) return true;
      numbers[number] = given;
      present.set(number, one);
      return false;
    });
  let waiting = place(added, (n, one) => isSame(numbers[n], one));
  // A copy of a version goes on with its numbers, and another version of the same playthrough takes none of them.
  waiting = place(waiting, (n, one) => !numbers[n] && others.some((list) => isSame(list[n], one)));
  waiting = place(waiting, (n) => !numbers[n] && !others.some((list) => list[n]));
  let moved = waiting.length;
  waiting = place(waiting, (n) => !numbers[n]);
  // One that only this play leaves out will be back.
  const isWanted = (given: Given): boolean => {
    const member = memberAt(version.trainers[given.trainer]?.[given.k]);
    return member?.addShadow === true && isSame(given, { ...given, member });
  };
  place(waiting, (n) => !numbers[n] || !isWanted(numbers[n]));

  const lines: Standing[] = [];
  const given: (Given | null)[] = [];
  const last = Math.max(-1, ...present.keys());
  const unmet = unmetPlaces(data, version);
  for (const [n, before] of numbers.slice(0, numbers.findLastIndex(Boolean) + 1).entries()) {
    const one = present.get(n);
    const holder = one ? null : unmet.shift();
    // Nobody is left to hold it, so the next one gets its number.
    if (!one && !holder && n < last) continue;
    if (one && lines.length !== n) moved++;
    if (one) lines.push(one);
    if (holder) {
      const away = (before ?? others.map((list) => list[n]).find(Boolean))?.member;
      const member = copyOf((away && playable(away)) ?? holder.member);
      const shadowMoves = data.game === "xd" ? (away?.shadowMoves ?? firstShadowMoves(data)) : undefined;
      lines.push({ ...holder, member: { ...member, addShadow: true, shadowMoves } });
    }
    given.push(before);
  }
  return { lines, given, moved };
}
