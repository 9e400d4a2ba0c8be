/** Where both games keep their tables in common_rel's data section. */
import { u32 } from "../bytes.ts";
import type { Disc } from "./disc.ts";

export const isXd = (disc: Pick<Disc, "gameId">): boolean => disc.gameId.startsWith("GXX");

/** Colosseum's message tables, in the order in which they are read. */
export const MESSAGES = [0x58044, 0x647b4, 0x76c94] as const;

/** An ability's name is the message of this id plus its number. */
export const ABILITY_MESSAGES = 3100;

/** Colosseum's species table; `voice` and `national` are u16 fields of a row. */
export const SPECIES = { offset: 0x121a04, count: 413, size: 0x11c, voice: 0x0e, national: 0x12 } as const;

/** Colosseum's sounds, and the flag of a row that is no song. */
export const SOUNDS = { offset: 0x13fe08, count: 1236, size: 12 } as const;
export const SOUND_EFFECT = 0x80;

/** XD's tables: `count` is where the u32 number of rows stands. */
export const TABLES = {
  species: { offset: 0x280f8, count: 0xa63ac, size: 0x124 },
  sounds: { offset: 0x45ff0, count: 0xa63cc, size: 12 },
  soundFiles: { offset: 0x4a694, count: 0xa63d0, size: 12 },
  music: { offset: 0x4bffc, count: 0xa63d8, size: 2 },
  messages: 0x4c5c4,
} as const;

/** Fields of XD's species row that cries are read by, both u16. */
export const SP = { voice: 0x0c, national: 0x12 } as const;

type Place = { offset: number; count: number; size: number };

/** The number of rows of one of XD's tables, checked against the data. */
export function table(data: Uint8Array, place: Place, most = 4096): number {
  const count = place.count + 4 <= data.length ? u32(data, place.count) : 0;
  if (!count || count > most || place.offset + count * place.size > data.length) {
    throw new Error("The game data on this disc isn't where it should be.");
  }
  return count;
}
