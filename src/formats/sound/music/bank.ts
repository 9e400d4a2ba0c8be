/** A music project of the disc: the instruments that its songs are played with. */
import { type Allowance, allowance, copy, s8, s16, u8, u16, u32 } from "../../bytes.ts";
import type { Disc } from "../../disc/disc.ts";
import { entries } from "../../disc/fsys.ts";
import { decodeAdpcm, framesSize } from "../dsp-adpcm.ts";
import { ADPCM, type Sample, sampleDirectory } from "../musyx.ts";

export type DecodedSample = {
  samples: Int16Array;
  rate: number;
  rootKey: number;
  /** In samples, the end exclusive. */
  loop: { start: number; end: number } | null;
};

/**
 * By object id, the bytes that follow each object's header.
 */
type Objects = ReadonlyMap<number, Uint8Array>;

/**
 * What `loadBank` reads once for a group. Only `decoded` fills up later, as `samplePcm` is asked
 * for samples.
 */
export type Bank = {
  project: Uint8Array;
  /** Where the project's MIDI setups begin. */
  setups: number;
  /** The object that a program plays, on the drum channel and on the others. */
  drumPages: ReadonlyMap<number, number>;
  pages: ReadonlyMap<number, number>;
  macros: Objects;
  tables: Objects;
  keymaps: Objects;
  layers: Objects;
  directory: ReadonlyMap<number, Sample>;
  sampleData: Uint8Array;
  /**
   * Null is kept for a sample that couldn't be decoded, so it isn't tried again.
   */
  decoded: Map<number, DecodedSample | null>;
  /** Whether so many more samples may be decoded and kept. */
  affords: Allowance;
};

/**
 * Raw bytes of the project, not yet scaled.
 */
export type ChannelSetup = { program: number; volume: number; pan: number; reverb: number };

const END = 0xffffffff;
/**
 * Places within a group's record. The words at `pages`, `drumPages` and `setups` are themselves
 * offsets from the project's start, not from the group's.
 */
const GROUP = { size: 0x28, id: 0x04, pages: 0x1c, drumPages: 0x20, setups: 0x24 };
/**
 * A page holds the object's id in its first two bytes and the program in its fifth; program 0xff
 * ends the table.
 */
const PAGE = { size: 6, program: 4, last: 0xff };
/**
 * Four bytes and then sixteen channels of five make 84, which is 0x54. The id 0xffff ends the
 * list.
 */
const SETUP = { size: 0x54, channels: 4, channelSize: 5, last: 0xffff };
const OBJECT = { id: 4, bytes: 8 };
const PCM_16 = 2;
const PCM_8 = 3;
export const CHANNELS = 16;

/** Records that each begin with the distance to the next; the last has none and runs to the end. */
function* chain(bytes: Uint8Array, from: number, size: number): Generator<[start: number, end: number]> {
  // Stops where a whole record of `size` no longer fits. From 0 in 100 bytes, distances of 32 and
  // then 0 give [0, 32] and [32, 100].
  for (let at = from; at + size <= bytes.length; ) {
    const distance = u32(bytes, at);
    // This value marks the end of the chain and is no record itself, so nothing is yielded for it.
    if (distance === END) return;
    yield [at, distance ? at + distance : bytes.length];
    // A distance of 0 would leave `at` where it is and repeat the last record forever.
    if (!distance) return;
    at += distance;
  }
}

/**
 * The pool opens with one word a kind, giving the offset of its first record: kind 2 reads the
 * word at byte 8. An offset of 0, or a pool too short for the word, gives an empty map.
 */
function poolChain(pool: Uint8Array, kind: number): Objects {
  const first = kind * 4 + 4 <= pool.length ? u32(pool, kind * 4) : 0;
  const records = first ? [...chain(pool, first, OBJECT.bytes)] : [];
  return new Map(
    records.map(([at, end]) => [u16(pool, at + OBJECT.id), pool.subarray(at + OBJECT.bytes, end)]),
  );
}

function pageTable(project: Uint8Array, from: number): Map<number, number> {
  const objects = new Map<number, number>();
  for (let at = from; at + PAGE.size <= project.length; at += PAGE.size) {
    const program = u8(project, at + PAGE.program);
    // Tested before the mask below, which would turn 0xff into an ordinary program 127.
    if (program === PAGE.last) break;
    objects.set(program & 0x7f, u16(project, at));
  }
  return objects;
}

export function loadBank(disc: Pick<Disc, "file">, base: string, sampleFile: string, groupId: number): Bank {
  const common = entries(disc.file("common.fsys"));
  const member = (name: string): Uint8Array => {
    const entry = common.find((one) => one.name === name);
    if (!entry) throw new Error(`The game disc has no ${name}.`);
    return copy(entry.data());
  };
  const project = member(`${base}_proj`);
  const pool = member(`${base}_pool`);
  const directory = member(`${base}_sdir`);
  // Only the start of the group's record is kept, since its tables are reached through offsets.
  const group = [...chain(project, 0, GROUP.size)].find(
    ([at]) => u16(project, at + GROUP.id) === groupId,
  )?.[0];
  // Compared with undefined because the first group starts at 0, which a plain truth test would
  // take for missing.
  if (group === undefined) throw new Error("The game disc has no music group.");
  const sampleData = disc.file(sampleFile);
  // The allowance is 2 ** 24 samples and four more for each byte of the sample file. ADPCM makes
  // 14 samples from 8 bytes, under two a byte, so ordinary decoding stays well within it.
  return {
    project,
    setups: u32(project, group + GROUP.setups),
    pages: pageTable(project, u32(project, group + GROUP.pages)),
    drumPages: pageTable(project, u32(project, group + GROUP.drumPages)),
    macros: poolChain(pool, 0),
    tables: poolChain(pool, 1),
    keymaps: poolChain(pool, 2),
    layers: poolChain(pool, 3),
    directory: sampleDirectory(directory),
    sampleData,
    decoded: new Map(),
    affords: allowance(2 ** 24 + 4 * sampleData.length),
  };
}

/** How a song's sixteen channels begin, or null for a song that the project doesn't know. */
export function midiSetupFor({ project, setups }: Bank, songId: number): ChannelSetup[] | null {
  for (let row = setups; row + SETUP.size <= project.length; row += SETUP.size) {
    const id = u16(project, row);
    if (id === SETUP.last) break;
    if (id !== songId) continue;
    return Array.from({ length: CHANNELS }, (_, channel) => {
      // Channel 3 begins 4 + 3 * 5 = 19 bytes into the row. The fifth byte of each channel is not
      // read.
      const at = row + SETUP.channels + channel * SETUP.channelSize;
      return {
        program: u8(project, at),
        volume: u8(project, at + 1),
        pan: u8(project, at + 2),
        reverb: u8(project, at + 3),
      };
    });
  }
  return null;
}

function samplesOf(
  { sampleData, affords }: Bank,
  { format, offset, count, coefficients }: Sample,
): Int16Array | null {
  // An unknown format finds no size and an empty sample has size 0; both end in null.
  const size = { [ADPCM]: framesSize(count), [PCM_16]: count * 2, [PCM_8]: count }[format];
  if (!size) return null;
  const bytes = sampleData.subarray(offset, offset + size);
  // ADPCM may be cut short by the end of the file, as `decodeAdpcm` leaves the rest silent. The
  // PCM formats below need all their bytes.
  if (format === ADPCM)
    return coefficients && affords(count) ? decodeAdpcm(bytes, count, coefficients) : null;
  if (bytes.length < size || !affords(count)) return null;
  // Eight-bit samples are raised to the 16-bit range: -128 becomes -32768, and 127 becomes 32512.
  return new Int16Array(count).map((_, i) => (format === PCM_16 ? s16(bytes, i * 2) : s8(bytes, i) * 256));
}

function decodeSample(bank: Bank, row: Sample | undefined): DecodedSample | null {
  const samples = row && samplesOf(bank, row);
  if (!row || !samples) return null;
  const { rate, rootKey, count, loopStart, loopLength } = row;
  // A loop that starts past the sample has nothing to repeat: the sample plays once.
  const loops = loopLength > 1 && loopStart < count;
  // The loop's end is held to the sample: with 1000 samples, a loop of 200 from 900 ends at 1000.
  return {
    samples,
    rate,
    rootKey,
    loop: loops ? { start: loopStart, end: Math.min(count, loopStart + loopLength) } : null,
  };
}

/** Each sample is decoded once for a bank. */
export function samplePcm(bank: Bank, id: number): DecodedSample | null {
  const { decoded, directory } = bank;
  // Asks `has` rather than testing the value, since a stored null is an answer too.
  if (!decoded.has(id)) decoded.set(id, decodeSample(bank, directory.get(id)));
  return decoded.get(id) ?? null;
}
