/*
 * Gives the save readers one result shape and the steps they share for names, party and boxes. A
 * reader passes the bytes with its own offsets, and the PokemonForm reads each single Pokémon.
 * Empty slots are dropped from a party but stay in a box as null, so an index in a box is still
 * the slot number.
 */
import type { DecipheredPokemon, PokemonForm } from "./cipher.ts";
import { le16, listOf } from "./little-endian.ts";

/** What the readers of DS and 3DS saves give. Names are the save's own 16-bit codes. */

export type HandheldBox = { name: number[]; pokemon: (DecipheredPokemon | null)[] };

export type HandheldSave = {
  game: string;
  gameName: string;
  trainer: number[];
  trainerId: number;
  secretId: number;
  /** Without its empty slots. */
  party: DecipheredPokemon[];
  boxes: HandheldBox[];
};

export const PARTY_SLOTS = 6;
export const BOX_SLOTS = 30;

/** The codes that end a name, by generation. */
export const NAME_ENDS = { 4: [0xffff], 5: [0xffff, 0], 6: [0], 7: [0] } as const;

/**
 * Cuts at the first ending code, or keeps every letter when there is none: 0x41, 0x62, 0xffff,
 * 0x43 gives 0x41, 0x62.
 */
export function codes(bytes: Uint8Array, at: number, most: number, ends: readonly number[]): number[] {
  const all = listOf(most, (i) => le16(bytes, at + i * 2));
  const end = all.findIndex((code) => ends.includes(code));
  return end < 0 ? all : all.slice(0, end);
}

/**
 * The count comes from the save, so it is capped at the six slots. The step is the caller's, since
 * the same form is stored 236 bytes apart in one DS reader and 220 in the other.
 */
export const partyAt = (
  bytes: Uint8Array,
  form: PokemonForm,
  { at, count, step }: { at: number; count: number; step: number },
): DecipheredPokemon[] =>
  listOf(Math.min(count, PARTY_SLOTS), (slot) => form.read(bytes, at + slot * step)).filter(
    (one) => one !== null,
  );

export const boxAt = (bytes: Uint8Array, form: PokemonForm, at: number): HandheldBox["pokemon"] =>
  listOf(BOX_SLOTS, (slot) => form.read(bytes, at + slot * form.size));

export const trainerDamaged = (game: string) => new Error(`This ${game} save's trainer or party is damaged.`);
export const boxesDamaged = (game: string) => new Error(`This ${game} save's PC boxes are damaged.`);
