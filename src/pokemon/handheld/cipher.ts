import { le16, le32, wordSum } from "./little-endian.ts";

/** What the handheld games share from the third generation on: their generator, and four shuffled blocks. */

/** The games' generator: each draw is the top half of its next state. */
export function rng(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 0x41c64e6d) + 0x6073) | 0;
    return state >>> 16;
  };
}

/** For the 24 orders of the blocks A to D, counted alphabetically: the place of A, of B, of C and of D. */
const ORDERS =
  "0123 0132 0213 0312 0231 0321 1023 1032 2013 3012 2031 3021 1203 1302 2103 3102 2301 3201 1230 1320 2130 3120 2310 3210";

export const blockPlaces = (order: number): number[] =>
  [0, 1, 2, 3].map((block) => Number(ORDERS[(order % 24) * 5 + block]));

/** Enciphers and deciphers. */
function cipher(bytes: Uint8Array, seed: number): Uint8Array {
  const result = new Uint8Array(bytes);
  const draw = rng(seed);
  for (let at = 0; at + 1 < result.length; at += 2) {
    const key = draw();
    result[at]! ^= key;
    result[at + 1]! ^= key >> 8;
  }
  return result;
}

/** CRC-16/CCITT-FALSE, a byte at a time. */
export function crc16(bytes: Uint8Array): number {
  let crc = 0xffff;
  for (let at = 0; at < bytes.length; at++) {
    let mixed = (crc >> 8) ^ bytes[at]!;
    mixed ^= mixed >> 4;
    crc = ((crc << 8) ^ (mixed << 12) ^ (mixed << 5) ^ mixed) & 0xffff;
  }
  return crc;
}

/** `whole`: its checksum holds, and its game hasn't marked it a bad egg. */
export type DecipheredPokemon = { data: Uint8Array; whole: boolean };

const AT = { flags: 4, checksum: 6, blocks: 8, species: 8 };
const BAD_EGG = 4;

function decipher(stored: Uint8Array, seed: number): DecipheredPokemon | null {
  if (stored.every((byte) => byte === 0)) return null;
  const shuffled = cipher(stored.subarray(AT.blocks), seed);
  const size = shuffled.length / 4;
  const data = new Uint8Array(stored);
  for (const [block, place] of blockPlaces((le32(stored, 0) >>> 13) & 31).entries()) {
    data.set(shuffled.subarray(place * size, (place + 1) * size), AT.blocks + block * size);
  }
  const whole = wordSum(shuffled) === le16(data, AT.checksum) && !(le16(data, AT.flags) & BAD_EGG);
  // The games clear a slot by enciphering zeros.
  return whole && le16(data, AT.species) === 0 ? null : { data, whole };
}

/** A generation's Pokémon. What follows it in a party, its battle stats, is worked out afresh and never read. */
export type PokemonForm = {
  size: number;
  /** Null for an empty slot. */
  read(bytes: Uint8Array, at: number): DecipheredPokemon | null;
};

const formOf = (size: number, seedOf: (bytes: Uint8Array, at: number) => number): PokemonForm => ({
  size,
  read: (bytes, at) => decipher(bytes.subarray(at, at + size), seedOf(bytes, at)),
});

export const DS_POKEMON = formOf(136, (bytes, at) => le16(bytes, at + AT.checksum));
export const THREE_DS_POKEMON = formOf(232, le32);
