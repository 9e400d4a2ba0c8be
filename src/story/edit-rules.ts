/** What a version of story edits is, and the rules that the page and the main process both hold it to. */
import { cutText } from "../rules/short-text.ts";
import type { GameId } from "../settings/games.ts";
import { fourMoves } from "./later/competitive-moves.ts";
import {
  DECK,
  type DiscMember,
  type Member,
  type Prices,
  type Species,
  STORY_GROUP,
  type StoryView,
  type Trainer,
} from "./story-data.ts";

export const MAX_LEVEL = 100;
export const MAX_SHOP_ITEMS = 100;
export const MAX_PRICE = 0xffff;
export const MAX_VERSIONS = 50;
export const NAME_LENGTH = 40;
export const NEW_NAME = "My edits";
/** The Shadow ids that the story leaves free. */
export const ADDED_SHADOWS: Readonly<Record<GameId, number>> = { colosseum: 48, xd: 44 };

/** A story's Shadow Pokémon is edited once, under `shadows`; a team holds only its id. */
export type Place = Member | { shadow: number } | null;

export type Edits = {
  trainers: Record<string, Place[]>;
  shadows: Record<string, Member>;
  shops: Record<string, number[]>;
  /** By item: a price holds in every shop. */
  prices: Record<string, Prices>;
};
export type VersionHead = { id: string; name: string; created: number; updated: number };
export type Version = VersionHead & Edits;
export type Summary = Record<keyof Edits, number>;

export const noEdits = (): Edits => ({ trainers: {}, shadows: {}, shops: {}, prices: {} });

export const memberAt = (place: Place | undefined): Member | null =>
  place && "species" in place ? place : null;

export const tooManyVersions = (verb: string): string =>
  `You can keep up to ${MAX_VERSIONS} versions. Delete one to ${verb} another.`;

export const newId = (): string =>
  `v${Date.now().toString(36)}${Math.floor(Math.random() * 36 ** 4)
    .toString(36)
    .padStart(4, "0")}`;

/** A name that none of `taken` is; the base gives way to the ending and the number. */
export function uniqueName(base: string, taken: readonly string[], ending = ""): string {
  for (let count = 1; ; count++) {
    const end = count > 1 ? `${ending} (${count})` : ending;
    const name = cutText(base, NAME_LENGTH - end.length).trimEnd() + end;
    if (!taken.includes(name)) return name;
  }
}

type Numbers = readonly number[] | null | undefined;
export const sameList = (a: Numbers, b: Numbers): boolean =>
  a && b ? a.length === b.length && a.every((value, i) => value === b[i]) : !a && !b;

/** The same but for being made a Shadow Pokémon. */
export function membersMatch(a: Member | null, b: Member | null): boolean {
  if (!a || !b) return a === b;
  return (
    a.species === b.species &&
    a.level === b.level &&
    a.item === b.item &&
    a.ability === b.ability &&
    a.nature === b.nature &&
    a.gender === b.gender &&
    sameList(a.moves, b.moves) &&
    sameList(a.ivs, b.ivs) &&
    sameList(a.evs, b.evs) &&
    sameList(a.addShadow ? null : a.shadowMoves, b.addShadow ? null : b.shadowMoves)
  );
}

export const sameMember = (a: Member | null, b: Member | null): boolean =>
  membersMatch(a, b) && a?.addShadow === b?.addShadow && sameList(a?.shadowMoves, b?.shadowMoves);

/** A copy to edit, without what says where the disc keeps it. */
export function copyOf(member: Member & Partial<DiscMember>): Member {
  const { row: _row, shared: _shared, ...fields } = member;
  return structuredClone(fields);
}

/** All who have this trainer's team. In Colosseum it may be the same rows of the disc; a version holds it for each. */
export const sharersOf = ({ trainers }: StoryView, trainer: Trainer): Trainer[] =>
  trainer.sharedWith.length ? trainers.filter(({ first }) => first === trainer.first) : [trainer];

/** One trainer for each team of the disc: where several share it, the last. */
export const teamHolders = (data: StoryView): Trainer[] =>
  data.trainers.filter((trainer) => sharersOf(data, trainer).at(-1) === trainer);

export const takesAddedShadow = ({ group, deck }: Trainer, { game }: StoryView): boolean =>
  group === STORY_GROUP && (game !== "xd" || deck === DECK.story);

export const addedShadowLimit = ({ game, later }: StoryView): number =>
  Math.min(ADDED_SHADOWS[game], later.shadows.pool);

/** For Shadow Pokémon that take a number by which the player's save may know another. */
export const movedText = (count: number): string =>
  `The game can't tell ${count} of this version's added Shadow Pokémon from others that you played with: if you snagged those, these count as snagged.`;

/** What XD's added Shadow Pokémon knows until it is given others. */
export const firstShadowMoves = ({ moves }: StoryView): number[] => [
  moves.find(({ shadow }) => shadow)?.id ?? 0,
  0,
  0,
  0,
];

/** The last four that it has learned; a move learned twice counts at its last learning. */
export function levelUpMoves(
  species: Species | undefined,
  level: number,
  usable: (move: number) => boolean = () => true,
): number[] {
  const learned = (species?.learnset ?? [])
    .filter(([at, move]) => at <= level && usable(move))
    .map(([, move]) => move);
  return fourMoves(learned.filter((move, i) => learned.lastIndexOf(move) === i).slice(-4));
}

export const itemPrice = (edits: Edits | null, id: number, own: Prices | undefined): Prices =>
  edits?.prices[id] ?? { price: own?.price ?? 0, coupons: own?.coupons ?? 0 };

export function summarize(data: StoryView, { trainers, shadows, shops, prices }: Edits): Summary {
  const changed = ({ key, team }: Trainer) =>
    trainers[key]?.some((place, k) => !team[k]?.shadow && !sameMember(memberAt(place), team[k] ?? null));
  return {
    trainers: data.trainers.filter(changed).length,
    shadows: Object.values(data.shadows).filter(
      ({ id, member }) => !sameMember(shadows[id] ?? member, member),
    ).length,
    shops: data.shops.filter(({ id, items }) => !sameList(shops[id] ?? items, items)).length,
    prices: Object.keys(prices).length,
  };
}
