/** Pokémon XD's cries and songs: streams, each in an archive of its own, found by sound id. */
import { copy, marked, s16, u8, u16, u32, zeroEnded } from "./bytes.ts";
import { relOf } from "./common-rel.ts";
import type { Disc } from "./disc.ts";
import { type Coefficients, coefficientsAt, decodeAdpcm, framesSize, sampleAt } from "./dsp-adpcm.ts";
import { type ArchiveEntry, entries } from "./fsys.ts";
import { SP, TABLES, table } from "./game-tables.ts";
import { songFile, songTitle } from "./song-names.ts";

export { decodeAdpcm as decodeChannel } from "./dsp-adpcm.ts";
export { songFile, songTitle } from "./song-names.ts";

/** The flag, in a sound table row's third byte, of a stream: a song or a cry. */
export const SOUND_STREAM = 0x40;
const HEAD = 0x14;
const DATA = 0x15;
const SHORTEST_SONG = 2;
const LONGEST_SONG = 600;
const LONGEST_CRY = 48000 * 10;
const MOST_SONGS = 1024;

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

function streamEntries(disc: Disc, names: ArchiveNames, stream: Stream | null) {
  const name = stream && names.get(stream.archive);
  if (!stream || !name) return null;
  const archive = entries(disc.file(name));
  const find = (id: number, type: number) =>
    archive.find((entry) => (id ? entry.id === id : entry.type === type));
  const head = find(stream.head, HEAD);
  const data = find(stream.data, DATA);
  return head && data ? { name, head: copy(head.data()), data: copy(data.data()) } : null;
}

export type DecodedStream = {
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

function readHead(head: Uint8Array): StreamHead {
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

export type CryTables = SoundTables & { voices: Map<number, number>; names: ArchiveNames };

export function readCryTables(disc: Disc): CryTables {
  const data = relOf(disc);
  const { offset, size } = TABLES.species;
  const voices = new Map<number, number>();
  const count = table(data, TABLES.species, 1024);
  for (let row = offset; row < offset + count * size; row += size) {
    const national = u16(data, row + SP.national);
    if (national && !voices.has(national)) voices.set(national, u16(data, row + SP.voice));
  }
  return { voices, ...soundTables(data), names: archiveNames(disc, "stm_se_nakigoe") };
}

export function locateCry(tables: CryTables, sound: number): Stream | null {
  const stream = streamOf(tables, sound);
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
  return { rate, samples: right ? left!.map((sample, i) => (sample + right[i]!) >> 1) : left! };
}

export type Song = {
  id: string;
  sound: number;
  name: string;
  /** What a file that replaces the song is called. */
  file: string;
  seconds: number;
};

/** Enough of an archive to reach a song's header, which stands before its long data. */
const ARCHIVE_START = 0x4000;

/** A song archive's stream header, without reading the song when the header stands near the archive's start. */
function songHead(disc: Disc, name: string): Uint8Array | null {
  const headOf = (archive: ArchiveEntry[]) => archive.find(({ type }) => type === HEAD)?.data() ?? null;
  const { offset, size } = disc.files.get(name)!;
  try {
    const head = headOf(entries(disc.read(offset, Math.min(size, ARCHIVE_START))));
    if (head && head.length >= 0x10) return head;
  } catch {
    // The archive's list lies further on.
  }
  return headOf(entries(disc.file(name)));
}

/** The songs of the game's own sound test, in its order, each once. */
export function readSongs(disc: Disc): Song[] {
  const data = relOf(disc);
  const tables = soundTables(data);
  const names = archiveNames(disc);
  const { music } = TABLES;
  const count = music.count + 4 <= data.length ? u32(data, music.count) : 0;
  if (!count || count > MOST_SONGS) throw new Error("The game disc has no song list.");
  const songs: Song[] = [];
  const met = new Set<string>();
  for (let i = 0; i < count; i++) {
    const sound = u16(data, music.offset + i * music.size);
    const stream = streamOf(tables, sound);
    const name = stream && names.get(stream.archive);
    if (!name || met.has(name)) continue;
    met.add(name);
    const head = songHead(disc, name);
    if (!head || head.length < 0x10 || !marked(head, "I_SF")) continue;
    const rate = u32(head, 0x08);
    const samples = u32(head, 0x0c);
    // Silent fillers stand where licensed songs were taken off the disc.
    if (samples < SHORTEST_SONG * rate) continue;
    songs.push({
      id: String(sound),
      sound,
      name: songTitle(name),
      file: songFile(name),
      seconds: rate ? samples / rate : 0,
    });
  }
  return songs;
}

export type RenderedSong = {
  left: Float32Array<ArrayBuffer>;
  right: Float32Array<ArrayBuffer>;
  rate: number;
  /** In seconds. */
  loop: { start: number; end: number } | null;
};

/** Renders songs of an open disc, whose tables are read once. The disc stays its caller's to close. */
export function songRenderer(disc: Disc) {
  const tables = soundTables(relOf(disc));
  const names = archiveNames(disc);
  return {
    render(sound: number, { most: seconds = LONGEST_SONG }: { most?: number } = {}): RenderedSong {
      const found = streamEntries(disc, names, streamOf(tables, sound));
      if (!found) throw new Error("That song is not on the disc.");
      const most = Math.round(seconds * readHead(found.head).rate);
      const { rate, channels, loop } = decodeStream(found.head, found.data, most);
      const [left, right] = channels.map((samples) => Float32Array.from(samples, (sample) => sample / 32768));
      return {
        left: left!,
        right: right ?? left!,
        rate,
        loop: loop && { start: loop.start / rate, end: loop.end / rate },
      };
    },
  };
}
