/** Pokémon XD's cries. */
import { u16 } from "../bytes.ts";
import { relOf } from "../disc/common-rel.ts";
import type { Disc } from "../disc/disc.ts";
import { SP, TABLES, table } from "../disc/game-tables.ts";
import {
  type ArchiveNames,
  archiveNames,
  decodeStream,
  type SoundTables,
  type Stream,
  soundTables,
  streamEntries,
  streamOf,
} from "./xd-streams.ts";

/**
 * Counted in samples of each channel, 480000 of them: ten seconds at 48000 a second, twice that at
 * 24000.
 */
const LONGEST_CRY = 48000 * 10;

type CryTables = SoundTables & { voices: Map<number, number>; names: ArchiveNames };

export function readCryTables(disc: Disc): CryTables {
  const data = relOf(disc);
  const { offset, size } = TABLES.species;
  const voices = new Map<number, number>();
  const count = table(data, TABLES.species, 1024);
  for (let row = offset; row < offset + count * size; row += size) {
    const national = u16(data, row + SP.national);
    // Rows with the number 0 are passed over, and the first row of a number keeps its voice when
    // later rows repeat it.
    if (national && !voices.has(national)) voices.set(national, u16(data, row + SP.voice));
  }
  return { voices, ...soundTables(data), names: archiveNames(disc, "stm_se_nakigoe") };
}

export function locateCry(tables: CryTables, sound: number): Stream | null {
  const stream = streamOf(tables, sound);
  // The names hold just the archives with the cries' prefix, so a song's sound id has a stream but
  // still gives null.
  return stream && tables.names.has(stream.archive) ? stream : null;
}

/** A cry in mono. */
export function decodeCry(
  disc: Disc,
  tables: CryTables,
  sound: number,
): { samples: Int16Array; rate: number } | null {
  const found = streamEntries(disc, tables.names, locateCry(tables, sound));
  if (!found) return null;
  const { rate, channels } = decodeStream(found.head, found.data, LONGEST_CRY);
  const [left, right] = channels;
  // Two channels become their mean. The sum is a plain number and can't overflow 16 bits; the
  // shift rounds down, so 3 and -4 give -1.
  return { rate, samples: right ? left!.map((sample, i) => (sample + right[i]!) >> 1) : left! };
}
