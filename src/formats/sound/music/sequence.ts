/** A MusyX song file: up to 64 tracks of pattern entries on MIDI channels, a tempo track and a loop point. */
import { allowance, damaged, s8, u8, u16, u32 } from "../../bytes.ts";

type TrackEntry = {
  time: number;
  /** What is set on the channel before the pattern plays. */
  program: number | null;
  volume: number | null;
  pattern: number;
  transpose: number;
  velocityAdd: number;
};

type Track = {
  channel: number;
  entries: TrackEntry[];
  /** The tick at which it goes back, for a track that loops. */
  loopEnd: number | null;
};

export type Sequence = {
  bytes: Uint8Array;
  /** Beats a minute at tick 0. */
  tempo: number;
  changes: { tick: number; tempo: number }[];
  /** Those that are played. */
  tracks: Track[];
  patternTable: number;
  loopPoint: number;
  /** Tells how many bytes of patterns are read, and fails once that is past reason. */
  spend(bytes: number): void;
};

export type PatternEvent =
  | { kind: "note"; time: number; key: number; velocity: number; length: number }
  | { kind: "program"; time: number; value: number }
  | { kind: "controller"; time: number; controller: number; value: number };

export type StreamPoint = { time: number; value: number };

const HEADER = { tracks: 0x00, patterns: 0x04, channels: 0x08, tempos: 0x0c, info: 0x10, loop: 0x14 };
const TRACKS = 64;
const ENTRY = { size: 12, last: 0xffff, loop: 0xfffe };
const PATTERN = { bend: 4, modulation: 8, events: 12 };
const NOTE_SIZE = 6;
const NONE = 0xff;
const TEMPO_BITS = 0x0fffffff;
const TIMES_1024 = 1 << 30;
export const BEND_CENTRE = 0x2000;

/** How many bytes of patterns a song may have read, repeats and all: half an hour of sixteen busy channels. */
const MOST_READ = 2 ** 22;

const unlessNone = (byte: number): number | null => (byte === NONE ? null : byte);

function readTrack(bytes: Uint8Array, from: number, channel: number): Track {
  const entries: TrackEntry[] = [];
  for (let at = from; at + ENTRY.size <= bytes.length; at += ENTRY.size) {
    const time = u32(bytes, at);
    const pattern = u16(bytes, at + 8);
    if (pattern === ENTRY.last) break;
    if (pattern === ENTRY.loop) return { channel, entries, loopEnd: time };
    entries.push({
      time,
      program: unlessNone(u8(bytes, at + 4)),
      volume: unlessNone(u8(bytes, at + 5)),
      pattern,
      transpose: s8(bytes, at + 10),
      velocityAdd: s8(bytes, at + 11),
    });
  }
  return { channel, entries, loopEnd: null };
}

export function readSong(bytes: Uint8Array): Sequence {
  const info = u32(bytes, HEADER.info);
  const tempoOf = (stored: number) => (info & TIMES_1024 ? stored >>> 10 : stored);
  const changes: Sequence["changes"] = [];
  for (let at = u32(bytes, HEADER.tempos); at && at + 8 <= bytes.length; at += 8) {
    const tick = u32(bytes, at);
    if (tick === 0xffffffff) break;
    changes.push({ tick, tempo: tempoOf(u32(bytes, at + 4)) });
  }
  const tracks: Track[] = [];
  for (let slot = 0; slot < TRACKS; slot++) {
    const at = u32(bytes, u32(bytes, HEADER.tracks) + slot * 4);
    const channel = at ? u8(bytes, u32(bytes, HEADER.channels) + slot) : NONE;
    if (channel !== NONE) tracks.push(readTrack(bytes, at, channel & 15));
  }
  const affords = allowance(MOST_READ);
  return {
    bytes,
    tempo: tempoOf(info & TEMPO_BITS),
    changes,
    tracks,
    patternTable: u32(bytes, HEADER.patterns),
    loopPoint: u32(bytes, HEADER.loop),
    spend: (more) => affords(more) || damaged(),
  };
}

function patternAt({ bytes, patternTable, spend }: Sequence, index: number): number {
  spend(PATTERN.events);
  const start = u32(bytes, patternTable + index * 4);
  if (start + PATTERN.events > bytes.length) damaged();
  return start;
}

/** Times are ticks from the pattern's start. */
export function readPattern(song: Sequence, index: number): PatternEvent[] {
  const { bytes, spend } = song;
  const events: PatternEvent[] = [];
  let time = 0;
  for (let at = patternAt(song, index) + PATTERN.events; at + 4 <= bytes.length; at += 4) {
    spend(4);
    const key = u8(bytes, at + 2);
    const velocity = u8(bytes, at + 3);
    if (key === 0xff && velocity === 0xff) break;
    if (!key && !velocity) continue;
    time += u16(bytes, at);
    if (key < 0x80) {
      if (at + NOTE_SIZE > bytes.length) break;
      events.push({ kind: "note", time, key, velocity, length: u16(bytes, at + 4) });
      at += 2;
    } else if (velocity) {
      events.push({ kind: "controller", time, controller: velocity & 0x7f, value: key & 0x7f });
    } else {
      events.push({ kind: "program", time, value: key & 0x7f });
    }
  }
  return events;
}

const STREAM_END = 0x8000;

/** Steps of time and value in turn, each of 7 bits, or of 15 when its first bit is set. */
function readStream({ bytes, spend }: Sequence, from: number, initial: number): StreamPoint[] {
  const points: StreamPoint[] = [];
  const width = (at: number) => ((bytes[at] ?? 0) & 0x80 ? 2 : 1);
  let time = 0;
  let value = initial;
  let at = from;
  while (from && at + 2 <= bytes.length && u16(bytes, at) !== STREAM_END) {
    spend(2);
    const valueAt = at + width(at);
    const end = valueAt + width(valueAt);
    if (end > bytes.length) break;
    time += width(at) === 2 ? u16(bytes, at) & 0x7fff : u8(bytes, at);
    value += width(valueAt) === 2 ? (u16(bytes, valueAt) << 17) >> 17 : (u8(bytes, valueAt) << 25) >> 25;
    points.push({ time, value });
    at = end;
  }
  return points;
}

export function readPatternStreams(
  song: Sequence,
  index: number,
): { bend: StreamPoint[]; modulation: StreamPoint[] } {
  const { bytes } = song;
  const start = patternAt(song, index);
  return {
    bend: readStream(song, u32(bytes, start + PATTERN.bend), BEND_CENTRE),
    modulation: readStream(song, u32(bytes, start + PATTERN.modulation), 0),
  };
}
