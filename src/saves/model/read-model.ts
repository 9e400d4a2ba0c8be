/*
 * Turns one copy of a save into the plain model of its trainer, party and boxes, without changing
 * the copy. `modelOf` first collects the keys that occur more than once in the whole save, then
 * hands that set to `pokemonIn` for each slot. Empty slots stay in the lists as null, so an index
 * there is still the slot's number.
 */
import { s32, u8, u16, u32 } from "../../formats/bytes.ts";
import { shinyFor } from "../../rules/team-sets.ts";
import { BOX_NAME_UNITS, COLOSSEUM, EDITED_FLAG, HERO, layoutOf, XD } from "../layouts.ts";
import { identityOf, keyOf } from "../pokemon/identity.ts";
import { readName } from "../pokemon/names.ts";
import type { SaveContext } from "./context.ts";
import { allPlaces, boxesOf, bytesAt, isOccupied, partySlots, type Slot, type Spot } from "./places.ts";
import type { ModelPokemon, SaveModel } from "./save-model.ts";
import {
  colosseumRecordAt,
  FIRST_ENTRY_ID,
  isShadow,
  storyIdOf,
  XD_STATUS,
  xdRecord,
  xdStatus,
} from "./shadows.ts";

/** A record's heart maximum counts in hundreds. */
const HEART_UNIT = 100;

/** Rounded up, so that 0 means open. */
function heartPercent({ plain }: SaveContext, { buffer, at }: Spot, storyId: number): number {
  // With a record maximum of 30, full is 3000: a gauge of 1500 gives 50, and a gauge of 1 gives 1
  // rather than 0. A record that would lie at or past the flags counts as having no maximum; the
  // gauge is then measured against itself and gives 100, as does one above its maximum.
  const gauge = s32(buffer, at + COLOSSEUM.at.heartGauge);
  const maximumAt = colosseumRecordAt(storyId) + COLOSSEUM.record.heartMaximum;
  const full = maximumAt < COLOSSEUM.save.flags ? u16(plain, maximumAt) * HEART_UNIT : 0;
  return gauge && Math.ceil((100 * gauge) / Math.max(full, gauge));
}

/**
 * Without a record the game decides: yes for Colosseum, no for XD. `pokemonIn` asks only about
 * Pokémon that are still Shadows.
 */
function isSnagged(ctx: SaveContext, id: number): boolean {
  const record = xdRecord(ctx, id);
  return record ? xdStatus(record) === XD_STATUS.snagged : ctx.game === "colosseum";
}

const isEgg = ({ game }: SaveContext, { buffer, at }: Spot): boolean =>
  (game === "xd" ? u8(buffer, at + XD.at.flags) & XD.flag.egg : u8(buffer, at + COLOSSEUM.at.egg)) !== 0;

/** The keys of those that a save has more than once, wherever they lie. */
function copiedKeys(ctx: SaveContext): Set<string> {
  // Day care and Purify Chamber count too, so a Pokémon in a box can be marked as copied though
  // its twin isn't in the model.
  const keys = allPlaces(ctx)
    .filter(isOccupied)
    .map((spot) => keyOf(identityOf(ctx.game, bytesAt(ctx, spot))));
  const seen = new Set<string>();
  // The size is read before the key is added, so it stays equal only for a key seen earlier: A, B,
  // A keeps just A.
  return new Set(keys.filter((key) => seen.size === seen.add(key).size));
}

function pokemonIn(ctx: SaveContext, where: Slot, copied: Set<string>): ModelPokemon | null {
  const { buffer, at: start } = where;
  const { at } = layoutOf(ctx.game);
  const species = u16(buffer, start + at.species);
  if (!species) return null;
  const rnd = u32(buffer, start + at.rnd);
  const trainer = u32(buffer, start + at.trainer);
  const shadowId = u16(buffer, start + at.shadowId);
  const storyId = storyIdOf(ctx, shadowId);
  const shadow = isShadow(ctx, buffer, start);
  // Must be built from the same three values as `identityOf` gives, or the lookup in `copied`
  // finds nothing.
  const key = keyOf({ species, rnd, trainer });
  return {
    species,
    rnd,
    trainer,
    key,
    area: where.area,
    box: where.box,
    slot: where.slot,
    nickname: readName(buffer, start + at.nickname),
    level: u8(buffer, start + at.level),
    hp: u16(buffer, start + at.hp),
    maxHp: u16(buffer, start + at.stats),
    friendship: u16(buffer, start + at.friendship),
    item: u16(buffer, start + at.item),
    egg: isEgg(ctx, where),
    shiny: shinyFor(trainer, rnd),
    edited: (u8(buffer, start + at.flagAmari) & EDITED_FLAG) !== 0,
    shadow,
    shadowId,
    storyId,
    snagged: shadow && isSnagged(ctx, shadowId),
    heartPercent: shadow && ctx.game === "colosseum" ? heartPercent(ctx, where, storyId) : null,
    traded: shadowId >= FIRST_ENTRY_ID && storyId !== 0,
    copied: copied.has(key),
  };
}

export const trainerOf = ({ plain, sections }: SaveContext): { trainer: string; trainerId: number } => ({
  trainer: readName(plain, sections.hero + HERO.name),
  trainerId: u32(plain, sections.hero + HERO.trainerId),
});

export function modelOf(ctx: SaveContext, saveCount: number, source: SaveModel["source"]): SaveModel {
  const copied = copiedKeys(ctx);
  const inSlots = (slots: Slot[]) => slots.map((slot) => pokemonIn(ctx, slot, copied));
  // A box whose name reads as empty is numbered from 1, so box 0 becomes "BOX 1".
  return {
    game: ctx.game,
    ...trainerOf(ctx),
    party: inSlots(partySlots(ctx)),
    boxes: boxesOf(ctx).map(({ name, slots }, box) => ({
      name: readName(name.buffer, name.at, BOX_NAME_UNITS) || `BOX ${box + 1}`,
      pokemon: inSlots(slots),
    })),
    saveCount,
    source,
  };
}
