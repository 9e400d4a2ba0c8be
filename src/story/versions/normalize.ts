/** Makes anything a valid version of one disc's story: a shared file comes from a stranger. */

import { shortText } from "../../rules/short-text.ts";
import { HIDDEN_ABILITY, IV_MAX, NATURES } from "../../rules/team-sets.ts";
import { type AnyRecord, isRecord, listOf, numberOf, recordOf, textOf } from "../../rules/values.ts";
import {
  addedShadowLimit,
  type Edits,
  firstShadowMoves,
  itemPrice,
  MAX_LEVEL,
  MAX_PRICE,
  MAX_SHOP_ITEMS,
  memberAt,
  NAME_LENGTH,
  NEW_NAME,
  newId,
  type Place,
  sameMember,
  sharersOf,
  takesAddedShadow,
  teamHolders,
  type Version,
  type VersionHead,
} from "../edit-rules.ts";
import { type Ids, idsOf } from "../later/ids.ts";
import { EV_MAX, GENDERS, type Member, type StoryView, TEAM, type Trainer } from "../story-data.ts";

const MOST = 0xffff;
const LAST_TIME = 8_640_000_000_000_000;
const DEFAULT_LEVEL = 5;
const LONGEST_PACK_KEY = 512;

function whole<Fallback>(value: unknown, low: number, high: number, fallback: Fallback): number | Fallback {
  const number = typeof value === "number" ? value : numberOf(value);
  return Number.isInteger(number) && number >= low && number <= high ? number : fallback;
}

export const versionName = (value: unknown, fallback = NEW_NAME): string =>
  shortText(textOf(value).trim(), NAME_LENGTH).trim() || fallback;

/** A version as the store holds it: its edits have their shape, but no disc has seen them. */
export type StoredVersion = VersionHead & Record<keyof Edits, AnyRecord>;

function shaped(entries: unknown, key: RegExp, fits: (value: unknown) => boolean): AnyRecord {
  const all = recordOf(entries);
  const kept: Record<string, unknown> = {};
  for (const name in all) if (key.test(name) && fits(all[name])) kept[name] = all[name];
  return kept;
}

function headOf({ id, name, created, updated }: AnyRecord): VersionHead {
  return {
    id: /^[\w-]{1,40}$/.test(textOf(id)) ? textOf(id) : newId(),
    name: versionName(name),
    created: whole(created, 0, LAST_TIME, Date.now()),
    updated: whole(updated, 0, LAST_TIME, Date.now()),
  };
}

const isTeam = (places: unknown): places is unknown[] => Array.isArray(places) && places.length === TEAM;

export function storedVersion(input: unknown): StoredVersion {
  const given = recordOf(input);
  return {
    ...headOf(given),
    trainers: shaped(given.trainers, /^(?:t|\d+:)\d+$/, isTeam),
    shadows: shaped(given.shadows, /^\d+$/, () => true),
    shops: shaped(given.shops, /^\d+$/, Array.isArray),
    prices: shaped(given.prices, /^\d+$/, isRecord),
  };
}

type Against = { data: StoryView; ids: Ids };

/** The number if an edit may name it, else 0. Without the later lists, any may be theirs. */
function named(value: unknown, list: ReadonlySet<number>, partial: boolean): number {
  const id = whole(value, 1, MOST, 0);
  return partial || list.has(id) ? id : 0;
}

function fourOf(input: unknown, list: ReadonlySet<number>, partial: boolean): number[] {
  const given = listOf(input);
  return [0, 1, 2, 3].map((i) => named(given[i], list, partial));
}

const sixOf = (input: unknown, most: number): number[] =>
  Array.isArray(input) && input.length === 6
    ? input.map((value) => whole(value, 0, most, 0))
    : [0, 0, 0, 0, 0, 0];

/**
 * The discs hold values that no edit could give (an EV of 65535, a fourth gender). Editing one place copies the
 * whole team, so whatever equals the disc's own value stays as it is.
 */
function keepOwn(member: Member, input: AnyRecord, own: Member): void {
  for (const field of ["level", "item", "ability", "nature", "gender"] as const)
    if (input[field] === own[field]) Object.assign(member, { [field]: own[field] });
  for (const field of ["moves", "ivs", "evs", "shadowMoves"] as const) {
    const [values, given] = [member[field], listOf(input[field])];
    if (values?.length !== given.length) continue;
    member[field] = values.map((value, i) => {
      const ownValue = own[field]?.[i];
      return ownValue !== undefined && given[i] === ownValue ? ownValue : value;
    });
  }
}

/** `own` is the disc's member in its place; it has a Shadow id when this is the edit of a Shadow Pokémon. */
function normalizeMember(
  input: unknown,
  own: Member | null | undefined,
  { data, ids }: Against,
): Member | null {
  if (!isRecord(input)) return null;
  const { partial } = data.later;
  const xd = data.game === "xd";
  const key = textOf(input.pack).length <= LONGEST_PACK_KEY ? textOf(input.pack) : "";
  // A pack that is away may come back, so its Pokémon stay.
  const away = key !== "" && !ids.packs.has(key);
  const species =
    ids.packs.get(key) ??
    (own && input.species === own.species
      ? own.species
      : named(input.species, ids.known.species, partial || away));
  if (!species) return null;

  const member: Member = {
    species,
    level: whole(input.level, 1, MAX_LEVEL, DEFAULT_LEVEL),
    item: named(input.item, ids.known.items, partial),
    moves: fourOf(input.moves, ids.known.moves, partial),
    ability: input.ability === null && !xd ? null : whole(input.ability, 0, HIDDEN_ABILITY, 0),
    nature: input.nature === null ? null : whole(input.nature, 0, NATURES.length - 1, null),
    gender: input.gender === null ? null : whole(input.gender, 0, GENDERS.length - 1, null),
    ivs: input.ivs === null && !xd ? null : sixOf(input.ivs, IV_MAX),
    evs: sixOf(input.evs, EV_MAX),
  };
  if (own?.shadow && xd) member.shadowMoves = fourOf(input.shadowMoves, ids.known.moves, partial);
  if (own) keepOwn(member, input, own);
  if (xd) {
    // One flag makes nature, gender and IVs random.
    const rolled = member.nature === null;
    member.gender = rolled ? null : (member.gender ?? own?.gender ?? 0);
    if (rolled) member.ivs = null;
  }
  const pack = away ? key : ids.packOf.get(species);
  if (pack) member.pack = pack;
  if (own?.shadow) member.shadow = own.shadow;
  else if (input.addShadow === true) {
    member.addShadow = true;
    const moves = xd ? fourOf(input.shadowMoves, ids.shadowMoves, false) : null;
    if (moves) member.shadowMoves = moves.some(Boolean) ? moves : firstShadowMoves(data);
  }
  return member;
}

/** An added Shadow Pokémon that is kept apart from its version. */
export const normalizeAdded = (input: unknown, data: StoryView): Member | null =>
  normalizeMember({ ...recordOf(input), addShadow: true }, null, { data, ids: idsOf(data) });

/** Where a file gives those who share a team different ones, the later trainer's changes hold. */
function mergedTeam(sharers: readonly Trainer[], teams: AnyRecord, against: Against): Place[] {
  let merged: Place[] = [];
  for (const { key, team } of sharers) {
    const places = teams[key];
    if (!isTeam(places)) continue;
    const next = team.map((own, k): Place => {
      if (own?.shadow) return { shadow: own.shadow };
      const member = normalizeMember(places[k], own, against);
      return merged.length && sameMember(member, own) ? (merged[k] ?? null) : member;
    });
    // Each of them may have emptied other places.
    if (next.some(Boolean)) merged = next;
  }
  return merged;
}

/** In the disc's order, so that which added Shadow Pokémon stay never depends on the order of the keys. */
function normalizeTeams(teams: AnyRecord, against: Against): Edits["trainers"] {
  const { data } = against;
  const kept: Edits["trainers"] = {};
  let room = addedShadowLimit(data);
  for (const trainer of teamHolders(data)) {
    const sharers = sharersOf(data, trainer);
    const team = mergedTeam(sharers, teams, against).map((place): Place => {
      const member = memberAt(place);
      if (!member?.addShadow || (takesAddedShadow(trainer, data) && room-- > 0)) return place;
      const { addShadow: _mark, shadowMoves: _moves, ...plain } = member;
      return plain;
    });
    if (team.length) for (const { key } of sharers) kept[key] = team;
  }
  return kept;
}

function normalizeShadows(shadows: AnyRecord, against: Against): Edits["shadows"] {
  const kept: Edits["shadows"] = {};
  for (const { id, member: own, fixed } of Object.values(against.data.shadows)) {
    const input = shadows[id];
    const member = normalizeMember(
      fixed && isRecord(input) ? { ...input, species: own.species, pack: null } : input,
      own,
      against,
    );
    if (member) kept[id] = member;
  }
  return kept;
}

function normalizeShops(shops: AnyRecord, { data, ids }: Against): Edits["shops"] {
  const kept: Edits["shops"] = {};
  for (const { id, locked, items } of data.shops) {
    const list = shops[id];
    if (locked || !Array.isArray(list)) continue;
    const known = list.map((item) =>
      items.includes(item) ? Number(item) : named(item, ids.known.items, data.later.partial),
    );
    kept[id] = [...new Set(known)].filter(Boolean).slice(0, MAX_SHOP_ITEMS);
  }
  return kept;
}

function normalizePrices(prices: AnyRecord, { data, ids }: Against): Edits["prices"] {
  const kept: Edits["prices"] = {};
  for (const [key, entry] of Object.entries(prices)) {
    const id = /^\d+$/.test(key) ? named(key, ids.known.items, data.later.partial) : 0;
    if (!id || !isRecord(entry)) continue;
    const own = itemPrice(null, id, ids.items.get(id));
    const [price, coupons] = [
      whole(entry.price, 0, MAX_PRICE, own.price),
      whole(entry.coupons, 0, MAX_PRICE, own.coupons),
    ];
    if (!ids.items.has(id) || price !== own.price || coupons !== own.coupons) kept[id] = { price, coupons };
  }
  return kept;
}

/** Only ever removes or repairs, so a valid version comes back the same. */
export function normalizeVersion(input: unknown, data: StoryView): Version {
  const given = recordOf(input);
  const against = { data, ids: idsOf(data) };
  return {
    ...headOf(given),
    trainers: normalizeTeams(recordOf(given.trainers), against),
    shadows: normalizeShadows(recordOf(given.shadows), against),
    shops: normalizeShops(recordOf(given.shops), against),
    prices: normalizePrices(recordOf(given.prices), against),
  };
}
