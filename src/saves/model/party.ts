/*
 * Reads the trainer and the party out of one save copy for a battle. Empty party slots are dropped
 * before any record is read, so a position in the list need not be the slot's number.
 */
import { u8, u16 } from "../../formats/bytes.ts";
import { layoutOf, MOVE_SLOTS } from "../layouts.ts";
import { read } from "../pokemon/record.ts";
import { variantOf } from "../pokemon/variant.ts";
import type { SaveContext } from "./context.ts";
import { bytesAt, isOccupied, partySlots } from "./places.ts";
import { trainerOf } from "./read-model.ts";
import { isShadow } from "./shadows.ts";

function memberOf(ctx: SaveContext, bytes: Uint8Array) {
  const { at } = layoutOf(ctx.game);
  const { friendship, ball, level, otId, rnd, nickname, evs, ivs, egg, ...fields } = read(ctx.game, bytes);
  // A move takes four bytes: its number in the first two, its PP Ups in the last. Slot 2 is
  // therefore read at offsets 8 and 11. The byte at offset 2 of each move isn't read.
  const moves = Array.from({ length: MOVE_SLOTS }, (_, slot): [move: number, ppUps: number] => [
    u16(bytes, at.moves + slot * 4),
    u8(bytes, at.moves + slot * 4 + 3),
  ]);
  return {
    species: u16(bytes, at.species),
    item: u16(bytes, at.item),
    friendship,
    ball,
    level,
    trainer: otId,
    rnd,
    nickname: fields.nicknameText,
    nicknameUnits: nickname.filter(Boolean),
    moves,
    evs,
    ivs,
    ability: fields.abilitySlot,
    egg,
    shadow: isShadow(ctx, bytes),
    variant: variantOf(ctx.game, bytes),
  };
}

/** A save's trainer and party with all that a battle needs, in its game's own numbers. */
export const party = (ctx: SaveContext) => ({
  ...trainerOf(ctx),
  party: partySlots(ctx)
    .filter(isOccupied)
    .map((slot) => memberOf(ctx, bytesAt(ctx, slot))),
});
