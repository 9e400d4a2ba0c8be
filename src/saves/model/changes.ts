import { u8, u32 } from "../../formats/bytes.ts";
import { type CommandResult, done, failed } from "../access/save-access.ts";
import { HERO, SIZE, XD } from "../layouts.ts";
import { identityOf, type PokemonIdentity, type PokemonPlace } from "../pokemon/identity.ts";
import { emptyPokemon } from "../pokemon/record.ts";
import type { SaveContext } from "./context.ts";
import {
  allPlaces,
  allSlots,
  bytesAt,
  findPokemon,
  holds,
  isOccupied,
  partySlots,
  placeOf,
  type Slot,
} from "./places.ts";
import {
  entryOf,
  FIRST_ENTRY_ID,
  fillEntry,
  isShadow,
  mergeXdRecord,
  noteWhere,
  setShadowId,
  shadowIdOf,
  tradableIds,
  xdRecord,
} from "./shadows.ts";
import { ENTRY_COUNT, newShadowEntries } from "./side-data.ts";

/** Pokémon into and out of one copy of a save. A refused change leaves the copy as it was. */

export function takeFrom(
  ctx: SaveContext,
  identity: PokemonIdentity,
  place?: PokemonPlace | null,
): CommandResult {
  const found = findPokemon(ctx, identity, place);
  if (!found) return failed("missing");
  let gap = found.bytes;
  const followers = found.area === "party" ? partySlots(ctx).slice(found.slot + 1) : [];
  for (const follower of followers.filter(isOccupied)) {
    gap.set(bytesAt(ctx, follower));
    gap = bytesAt(ctx, follower);
  }
  gap.set(emptyPokemon(ctx.game));
  return done(placeOf(found));
}

/** A box's slot that is free at the place, else the first free slot; or the answer when none is needed or there is none. */
function roomFor(ctx: SaveContext, data: Uint8Array, place?: PokemonPlace | null): Slot | CommandResult {
  if (data.length !== SIZE[ctx.game] || !isOccupied({ buffer: data, at: 0 })) return failed("invalid");
  const identity = identityOf(ctx.game, data);
  if (!holds(ctx, identity)) {
    const free = allSlots(ctx).filter((slot) => !isOccupied(slot));
    const isBefore = ({ area, box, slot }: Slot) =>
      area === "box" && area === place?.area && box === place.box && slot === place.slot;
    return free.find(isBefore) ?? free[0] ?? failed("full");
  }
  const found = findPokemon(ctx, identity);
  return done({ ...(found && placeOf(found)), already: true });
}

/** Puts a Pokémon in as it is. */
export function putInto(ctx: SaveContext, data: Uint8Array, place?: PokemonPlace | null): CommandResult {
  const room = roomFor(ctx, data, place);
  if ("ok" in room) return room;
  bytesAt(ctx, room).set(data);
  const id = shadowIdOf(ctx.game, data);
  const record = id ? xdRecord(ctx, id) : null;
  if (record && u32(record, XD.record.rnd) === identityOf(ctx.game, data).rnd) noteWhere(record, room);
  return done(placeOf(room));
}

/** Puts Pokémon in one after another, up to the first that finds the save full. */
export function putAllInto(ctx: SaveContext, pokemon: readonly Uint8Array[]): CommandResult[] {
  const results: CommandResult[] = [];
  for (const data of pokemon) {
    const result = putInto(ctx, data);
    results.push(result);
    if (!result.ok && result.code === "full") break;
  }
  return results;
}

/** The Pokémon of the save that are on received-Shadow entries, by entry id. */
function entryHolders(ctx: SaveContext): Map<number, Uint8Array[]> {
  const holders = new Map<number, Uint8Array[]>();
  for (const spot of allPlaces(ctx).filter(isOccupied)) {
    const id = shadowIdOf(ctx.game, spot.buffer, spot.at);
    if (id >= FIRST_ENTRY_ID) holders.set(id, [...(holders.get(id) ?? []), bytesAt(ctx, spot)]);
  }
  return holders;
}

/** The entry for the next received Shadow: an unused one, else one whose Pokémon is purified. */
export function freeEntry(ctx: SaveContext): number | null {
  const holders = entryHolders(ctx);
  const ids = Array.from({ length: ENTRY_COUNT }, (_, index) => FIRST_ENTRY_ID + index);
  const purified = (id: number) => holders.get(id)?.every((bytes) => !isShadow(ctx, bytes));
  return ids.find((id) => !holders.has(id)) ?? ids.find(purified) ?? null;
}

/** XD's count of Shadows met, which is the next one's order. */
export const shadowsMet = ({ plain, sections }: SaveContext): number =>
  u8(plain, sections.hero + HERO.shadowsMet);

/** Puts a received Shadow Pokémon in on an entry of its own, so the story's own with its id stays as it is. */
export function giveTo(
  ctx: SaveContext,
  data: Uint8Array,
  sent?: Uint8Array | null,
  place?: PokemonPlace | null,
): CommandResult {
  const { game } = ctx;
  const room = roomFor(ctx, data, place);
  if ("ok" in room) return room;
  const storyId = shadowIdOf(game, data);
  if (!tradableIds(game).includes(storyId)) return failed("invalid");
  if (game === "xd" && sent?.length !== XD.record.size) return failed("invalid");
  const id = freeEntry(ctx);
  if (id === null) return failed("entries");

  for (const purified of entryHolders(ctx).get(id) ?? []) setShadowId(game, purified, 0);
  ctx.side.shadows ??= newShadowEntries(game);
  const own = xdRecord(ctx, storyId);
  const record = sent && own ? mergeXdRecord(sent, own, id, room, shadowsMet(ctx)) : null;
  fillEntry(entryOf(ctx, id)!, storyId, record);
  const bytes = bytesAt(ctx, room);
  bytes.set(data);
  setShadowId(game, bytes, id);
  return done({ ...placeOf(room), entry: id });
}
