/*
 * Turns a GBA Pokémon from its stored form into a plain one and back. Both ways go through
 * `reordered`, which works on a copy, so the caller's bytes stay as they were. Offsets from
 * `species` to `ribbons` hold only for the plain form; the header before them reads the same in
 * both.
 */
import { dataView, view } from "../../formats/bytes.ts";
import { blockPlaces } from "./cipher.ts";
import { le16, le32, wordSum } from "./little-endian.ts";

/** A GBA Pokémon. Its four substructures are stored shuffled by its personality and enciphered. */

export const GBA_SIZE = { box: 80, party: 100 };

/** With its substructures in plain and in order: growth, attacks, effort, miscellaneous. */
export const GBA_AT = {
  personality: 0,
  otId: 4,
  nickname: 8,
  language: 0x12,
  flags: 0x13,
  otName: 0x14,
  markings: 0x1b,
  checksum: 0x1c,
  spare: 0x1e,
  species: 0x20,
  item: 0x22,
  exp: 0x24,
  ppUps: 0x28,
  friendship: 0x29,
  growthSpare: 0x2a,
  moves: 0x2c,
  pp: 0x34,
  evs: 0x38,
  contest: 0x3e,
  sheen: 0x43,
  pokerus: 0x44,
  metLocation: 0x45,
  origins: 0x46,
  ivs: 0x48,
  ribbons: 0x4c,
  status: 0x50,
  level: 0x54,
  mail: 0x55,
  hp: 0x56,
  stats: 0x58,
};
export const GBA_FLAG = { badEgg: 1, hasSpecies: 2, egg: 4 };
export const GBA_LETTERS = { nickname: 10, otName: 7 };
export const ENGLISH = 2;

/**
 * Four of 12 bytes fill 0x20 to 0x50, the end of a boxed Pokémon. What follows is kept only in a
 * party and isn't enciphered.
 */
const SUBSTRUCTURES = { at: 0x20, size: 12 };

function reordered(from: Uint8Array, toStored: boolean): Uint8Array {
  const result = new Uint8Array(from);
  const personality = le32(from, GBA_AT.personality);
  // Both numbers lie in the plain header, so the key can be had from either form. Changing one of
  // them in stored bytes would make the rest unreadable.
  const key = personality ^ le32(from, GBA_AT.otId);
  const { at, size } = SUBSTRUCTURES;
  for (const [block, place] of blockPlaces(personality).entries()) {
    // Personality 1 gives the places 0, 1, 3, 2: reading takes block 2 from place 3, and storing
    // puts it back there.
    const [source, target] = toStored ? [block, place] : [place, block];
    for (let word = 0; word < size; word += 4) {
      dataView(result).setUint32(
        at + target * size + word,
        le32(from, at + source * size + word) ^ key,
        true,
      );
    }
  }
  return result;
}

export const checksumOf = (plain: Uint8Array): number =>
  wordSum(view(plain, SUBSTRUCTURES.at, SUBSTRUCTURES.size * 4));

export const plainOf = (stored: Uint8Array): Uint8Array => reordered(stored, false);

/**
 * The checksum is worked out here, so a caller may change plain bytes without updating it.
 */
export function storedOf(plain: Uint8Array): Uint8Array {
  const stored = reordered(plain, true);
  dataView(stored).setUint16(GBA_AT.checksum, checksumOf(plain), true);
  return stored;
}

export const isBlank = (stored: Uint8Array): boolean =>
  le32(stored, GBA_AT.personality) === 0 && le32(stored, GBA_AT.otId) === 0;

/** The GBA games' own number. */
export const speciesOf = (stored: Uint8Array): number => le16(plainOf(stored), GBA_AT.species);
