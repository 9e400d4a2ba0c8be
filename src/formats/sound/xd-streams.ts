/** Pokémon XD's cries and songs are streams, each in an archive of its own, found by sound id. */
import { copy, marked, s16, u8, u16, u32, zeroEnded } from "../bytes.ts";
import type { Disc } from "../disc/disc.ts";
import { entries } from "../disc/fsys.ts";
import { TABLES, table } from "../disc/game-tables.ts";
import { type Coefficients, coefficientsAt, decodeAdpcm, framesSize, sampleAt } from "./dsp-adpcm.ts";

/** The flag, in a sound table row's third byte, of a stream: a song or a cry. */
export const SOUND_STREAM = 0x40;
/** The types of a stream's two entries in its archive. */
export const HEAD = 0x14;
const DATA = 0x15;

/** Disc files by the number by which the game opens an archive. */
export type ArchiveNames = ReadonlyMap<number, string>;
/** common_rel's data section with its two sound tables' row counts. */
export type SoundTables = { data: Uint8Array; sounds: number; files: number };
export type Stream = { archive: number; head: number; data: number };

export function soundTables(data: Uint8Array): SoundTables {
  return { data, sounds: table(data, TABLES.sounds, 8192), files: table(data, TABLES.soundFiles, 8192) };
}

/** The numbers that the disc's own list of archives gives them; a damaged list gives those before the damage. */
function tocNumbers(disc: Disc): Map<string, number> {
  const numbers = new Map<string, number>();
  try {
    if (!disc.files.has("gsfsys.toc")) return numbers;
    const toc = disc.file("gsfsys.toc");
    if (!marked(toc, "GLLA")) return numbers;
    const rows = u32(toc, 0x08);
    const first = u32(toc, 0x10);
    for (let row = first; row < first + rows * 16 && row + 8 <= toc.length; row += 16) {
      const name = zeroEnded(toc, u32(toc, row + 4), 255);
      if (name) numbers.set(name.toLowerCase(), u32(toc, row));
    }
  } catch {
    // Without it the archives are known by their own numbers.
  }
  return numbers;
}

export function archiveNames(disc: Disc, prefix = "stm_"): Map<number, string> {
  const listed = tocNumbers(disc);
  const names = new Map<number, string>();
  for (const [name, { offset, size }] of disc.files) {
    if (!name.startsWith(prefix) || !name.endsWith(".fsys") || size < 0x60) continue;
    const head = disc.read(offset, 0x10);
    if (!marked(head, "FSYS")) continue;
    names.set(u32(head, 8), name);
    // For a few archives the game goes by the list's number instead.
    const number = listed.get(name.slice(0, -".fsys".length));
    if (number && !names.has(number)) names.set(number, name);
  }
  return names;
}

/** Where a sound's stream is, or null for a sound that is none. */
export function streamOf({ data, sounds, files }: SoundTables, sound: number): Stream | null {
  if (!Number.isInteger(sound) || sound < 0 || sound >= sounds) return null;
  const row = TABLES.sounds.offset + sound * TABLES.sounds.size;
  const file = u16(data, row + 6);
  if (!(u8(data, row + 2) & SOUND_STREAM) || file >= files) return null;
  const place = TABLES.soundFiles.offset + file * TABLES.soundFiles.size;
  const archive = u32(data, place);
  return archive ? { archive, head: u32(data, place + 4), data: u32(data, place + 8) } : null;
}

/** Copies of a stream's header and data, or null where the disc lacks them. */
export function streamEntries(disc: Disc, names: ArchiveNames, stream: Stream | null) {
  const name = stream && names.get(stream.archive);
  if (!stream || !name) return null;
  const archive = entries(disc.file(name));
  const find = (id: number, type: number) =>
    archive.find((entry) => (id ? entry.id === id : entry.type === type));
  const head = find(stream.head, HEAD);
  const data = find(stream.data, DATA);
  return head && data ? { name, head: copy(head.data()), data: copy(data.data()) } : null;
}

type DecodedStream = {
  rate: number;
  channels: Int16Array<ArrayBuffer>[];
  /** In samples, the end exclusive. */
  loop: { start: number; end: number } | null;
};

type StreamHead = {
  rate: number;
  count: number;
  block: number;
  channels: { coefficients: Coefficients; yn1: number; yn2: number }[];
  loop: DecodedStream["loop"];
};

const NOT_A_STREAM = "That sound isn't on the disc as it should be.";
/** A stream's data may end early, but not by so much: then the claimed length is damaged and would take all memory. */
const MOST_MISSING = 1 << 20;

export function readHead(head: Uint8Array): StreamHead {
  const channels = head.length < 0x68 || !marked(head, "I_SF") ? 0 : u32(head, 0x14);
  const isWhole = channels === 1 || (channels === 2 && head.length >= 0xa8);
  if (!isWhole || !u32(head, 0x08) || !u32(head, 0x18)) throw new Error(NOT_A_STREAM);
  const start = sampleAt(u32(head, 0x20));
  // The loop ends with the stream. The word after this one lies before the true end: looping there drops a beat.
  const end = sampleAt(u32(head, 0x24)) + 1;
  return {
    rate: u32(head, 0x08),
    count: u32(head, 0x0c),
    block: u32(head, 0x18),
    channels: [0x40, 0x80].slice(0, channels).map((at) => ({
      coefficients: coefficientsAt(head, at),
      yn1: s16(head, at + 0x24),
      yn2: s16(head, at + 0x26),
    })),
    loop: u32(head, 0x1c) === 1 ? { start, end } : null,
  };
}

/** One channel's frames: its blocks take turns with the other's. */
function channelFrames(
  data: Uint8Array,
  size: number,
  block: number,
  first: number,
  step: number,
): Uint8Array {
  const frames = new Uint8Array(size);
  let done = 0;
  for (let at = first * block; done < size && at < data.length; at += step * block) {
    const part = data.subarray(at, at + Math.min(block, size - done));
    frames.set(part, done);
    done += part.length;
  }
  return frames;
}

/** A stream's samples, at most `most` in each channel. */
export function decodeStream(
  head: Uint8Array,
  data: Uint8Array,
  most = Number.POSITIVE_INFINITY,
): DecodedStream {
  const { rate, count: whole, block, channels, loop } = readHead(head);
  const count = Math.min(whole, most);
  const size = framesSize(count);
  if (size * channels.length > data.length + MOST_MISSING) throw new Error(NOT_A_STREAM);
  const end = Math.min(count, loop?.end ?? 0);
  return {
    rate,
    channels: channels.map(({ coefficients, yn1, yn2 }, i) =>
      decodeAdpcm(channelFrames(data, size, block, i, channels.length), count, coefficients, yn1, yn2),
    ),
    loop: loop && end > loop.start ? { start: loop.start, end } : null,
  };
}
