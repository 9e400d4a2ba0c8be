/** The sounds of both games: DSP-ADPCM samples, Colosseum's MusyX groups of cries, XD's streams and their tables. */
import { block, join, roundUp } from "../bytes.ts";
import { archiveList } from "../discs/archive-list.ts";
import type { Places } from "../discs/common-rel.ts";
import { archive, type Entry } from "../discs/fsys.ts";
import { encodeAdpcm, PREDICTORS } from "./adpcm.ts";

/** Whole numbers from -8 to 7, kept as they are, or a wave whose full scale is 1. */
type Samples = number[] | Float32Array;

/** Frames of 14 samples. Predictor 0 adds nothing: a number is played times 2 to the power of `exponent`. */
function adpcm(nibbles: Samples, exponent = 0): Uint8Array<ArrayBuffer> {
  if (nibbles instanceof Float32Array) return encodeAdpcm(nibbles);
  const frames = block(Math.ceil(nibbles.length / 14) * 8);
  for (const [i, nibble] of nibbles.entries()) {
    const frame = Math.floor(i / 14) * 8;
    frames.bytes[frame] = exponent;
    frames.bytes[frame + 1 + ((i % 14) >> 1)]! |= (nibble & 15) << (i % 2 ? 0 : 4);
  }
  return frames.bytes;
}

export type Cry = {
  sound: number;
  national: number;
  nibbles: Samples;
  exponent?: number;
  rate?: number;
  key?: number;
  rootKey?: number;
  group?: 4 | 9;
  /** Bits 24 to 31 of its length word; 0 is DSP-ADPCM. */
  format?: number;
  /** The number of samples it claims. */
  count?: number;
};

const GROUPS = {
  4: { pool: 0x01b90000, project: 0x01ba0000, directory: 0x01bc0000, file: "sound/snd_se_nakigoe.samp" },
  9: { pool: 0x01bd0000, project: 0x01be0000, directory: 0x01c00000, file: "sound/snd_se_nakigoe2.samp" },
};

/** The three MusyX files and the sample file of one group; each cry's effect, macro and sample are numbered alike. */
function cryGroup(group: 4 | 9, cries: Cry[]): { entries: Entry[]; samples: Uint8Array } {
  const ids = GROUPS[group];
  const number = (cry: Cry) => cries.indexOf(cry) + 1;

  // A song group (type 0) first, then the effects, then the record that ends the chain.
  const project = block(0x64 + cries.length * 10)
    .u32(0, 0x20)
    .u16(4, group, 0)
    .u32(0x20, 0x40)
    .u16(0x24, group, 1)
    .u32(0x3c, 0x60)
    .u32(0x40, 0xffffffff)
    .u16(0x60, cries.length);
  const pool = block(0x10 + cries.length * 0x18 + 4).u32(0, 0x10);
  const adpcmAt = roundUp(cries.length * 0x20 + 2, 0x20);
  const directory = block(adpcmAt + 0x28)
    .u16(cries.length * 0x20, 0xffff)
    .u16(adpcmAt + 8, ...PREDICTORS);
  const samples: Uint8Array[] = [new Uint8Array(0x20)];
  let sampleAt = 0x20;
  for (const [i, cry] of cries.entries()) {
    const {
      key = 60,
      rootKey = 60,
      rate = 11025,
      format = 0,
      nibbles,
      exponent,
      count = nibbles.length,
    } = cry;
    const id = number(cry);
    project.u16(0x64 + i * 10, id, 0x100 + id).u8(0x64 + i * 10 + 8, key);
    // A step that starts no sample, then StartSample.
    pool
      .u32(0x10 + i * 0x18, 0x18)
      .u16(0x14 + i * 0x18, 0x100 + id)
      .u32(0x18 + i * 0x18, 0x07, 0, ((0x200 + id) << 8) | 0x10);
    const data = adpcm(nibbles, exponent);
    directory
      .u16(i * 0x20, 0x200 + id)
      .u32(i * 0x20 + 4, sampleAt)
      .u32(i * 0x20 + 0x0c, rootKey * 2 ** 24 + rate, format * 2 ** 24 + count)
      .u32(i * 0x20 + 0x1c, adpcmAt);
    samples.push(data);
    sampleAt += data.length;
  }
  pool.u32(0x10 + cries.length * 0x18, 0xffffffff);
  return {
    entries: [
      { id: ids.pool, data: pool.bytes, packed: true },
      { id: ids.project, data: project.bytes },
      { id: ids.directory, data: directory.bytes, packed: true },
    ],
    samples: join(...samples),
  };
}

/**
 * Everything a Colosseum disc needs for these cries: tables for common_rel, entries for common.fsys and sample files.
 * Each cry is a species row of its own, in the order given.
 */
export function colosseumCries(cries: Cry[]): {
  places: Places;
  entries: Entry[];
  files: Record<string, Uint8Array>;
} {
  const sounds = block(1236 * 12);
  const species = block(413 * 0x11c);
  const groups = ([4, 9] as const).map((group) => {
    const members = cries.filter((cry) => (cry.group ?? 4) === group);
    for (const [i, { sound }] of members.entries())
      sounds.u8(sound * 12, 0x80, group).u16(sound * 12 + 4, i + 1);
    return { ...cryGroup(group, members), file: GROUPS[group].file };
  });
  for (const [i, { sound, national }] of cries.entries()) {
    species.u16((i + 1) * 0x11c + 0x0e, sound).u16((i + 1) * 0x11c + 0x12, national);
  }
  return {
    places: [
      [0x121a04, species.bytes],
      [0x13fe08, sounds.bytes],
    ],
    entries: groups.flatMap((group) => group.entries),
    files: Object.fromEntries(groups.map((group) => [group.file, group.samples])),
  };
}

export type StreamParts = {
  /** Four-bit samples of each channel. */
  channels: Samples[];
  rate?: number;
  count?: number;
  /** The number of channels it claims. */
  claimed?: number;
  /** Bytes of one channel's turn. */
  blockSize?: number;
  loop?: { flag?: number; start: number; end?: number };
};

/** A stream's two entries: its header and its data. */
export function stream(parts: StreamParts): { head: Uint8Array; data: Uint8Array } {
  const { channels, rate = 32000, blockSize = 0x20, loop } = parts;
  const frames = channels.map((nibbles) => adpcm(nibbles));
  const longest = Math.max(...frames.map(({ length }) => length));
  const head = block(0xc0)
    .text(0, "I_SF")
    .u32(0x08, rate, parts.count ?? channels[0]!.length)
    .u16(0x40, ...PREDICTORS)
    .u16(0x80, ...PREDICTORS)
    .u32(0x14, parts.claimed ?? channels.length, blockSize)
    .u32(0x1c, loop ? (loop.flag ?? 1) : 0, loop?.start ?? 0, loop?.end ?? longest * 2 - 1);
  const blocks: Uint8Array[] = [];
  for (let at = 0; at < longest; at += blockSize) {
    for (const bytes of frames)
      blocks.push(block(blockSize).put(0, bytes.subarray(at, at + blockSize)).bytes);
  }
  return { head: head.bytes, data: join(...blocks) };
}

type StreamArchive = {
  /** The disc file, "stm_bgm_title.fsys". */
  file: string;
  number: number;
  /** The number in the disc's list of archives, when it has another there. */
  listed?: number;
  /** Sound ids with their streams. One stream alone is found by type, several by entry id. */
  sounds: [sound: number, parts: StreamParts][];
};

/** Everything an XD disc needs for these streams: tables for common_rel and files of the disc. */
export function xdStreams(
  archives: StreamArchive[],
  { songs = [], cries = [] }: { songs?: number[]; cries?: { national: number; sound: number }[] } = {},
): { places: Places; files: Record<string, Uint8Array> } {
  const all = archives.flatMap(({ sounds }) => sounds);
  const rows = Math.max(1, ...all.map(([sound]) => sound + 1), ...songs.map((sound) => sound + 1));
  const sounds = block(rows * 12);
  const soundFiles = block((all.length + 1) * 12);
  const files: Record<string, Uint8Array> = {};
  let row = 1;
  for (const { file, number, listed, sounds: own } of archives) {
    const entries: Entry[] = [];
    for (const [sound, parts] of own) {
      const { head, data } = stream(parts);
      const ids = own.length > 1 ? [0x5000 + row * 2, 0x5001 + row * 2] : [0, 0];
      entries.push({ id: ids[0] || 1, type: 0x14, data: head }, { id: ids[1] || 2, type: 0x15, data });
      sounds.u8(sound * 12 + 2, 0x40).u16(sound * 12 + 6, row);
      soundFiles.u32(row * 12, listed ?? number, ...ids);
      row++;
    }
    files[file] = archive(entries, { number });
  }
  files["gsfsys.toc"] = archiveList(
    archives.flatMap(({ file, listed }) => (listed ? [[file, listed] as const] : [])),
  );
  const species = block((cries.length + 1) * 0x124);
  for (const [i, { national, sound }] of cries.entries()) {
    species.u16((i + 1) * 0x124 + 0x0c, sound).u16((i + 1) * 0x124 + 0x12, national);
  }
  const count = (value: number) => block(4).u32(0, value).bytes;
  return {
    places: [
      [0x280f8, species.bytes],
      [0xa63ac, count(cries.length + 1)],
      [0x45ff0, sounds.bytes],
      [0xa63cc, count(rows)],
      [0x4a694, soundFiles.bytes],
      [0xa63d0, count(all.length + 1)],
      [0x4bffc, block(songs.length * 2).u16(0, ...songs).bytes],
      [0xa63d8, count(songs.length)],
    ],
    files,
  };
}
