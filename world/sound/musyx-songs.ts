/** MusyX's songs. */
import { block, join } from "../bytes.ts";

export const BEAT = 384;
const END = 0xffffffff;

/** Times are ticks from the pattern's start. */
export type PatternEvent = { tick: number } & (
  | { key: number; velocity?: number; length: number }
  | { controller: number; value: number }
  | { program: number }
);

export type TrackParts = {
  channel: number;
  events: PatternEvent[];
  /** When the track plays its one pattern, and what its entries set and add. */
  starts?: number[];
  program?: number;
  transpose?: number;
  /** Ticks with the bend's value from there on; 8192 is the middle. */
  bends?: [tick: number, value: number][];
  loopEnd?: number;
};

export type SongParts = {
  tempo: number;
  changes?: [tick: number, tempo: number][];
  loopPoint?: number;
  times1024?: boolean;
  tracks: TrackParts[];
};

/**
 * Packs the events and then the bends behind a 12-byte head. `at` is the pattern's place in the
 * whole song file, because the head's pointer to the bends counts from the file's start.
 */
function patternBytes({ events, bends }: TrackParts, at: number): Uint8Array {
  // The sort is stable, so events on one tick keep their given order: a program change listed
  // before a note stays before it.
  const sorted = events.toSorted((a, b) => a.tick - b.tick);
  const steps = sorted.map((event, i) => {
    // Each step stores its gap from the one before in 16 bits, so neighbours can be at most 65535
    // ticks apart, about 170 beats.
    const step = block("key" in event ? 6 : 4).u16(0, event.tick - (sorted[i - 1]?.tick ?? 0));
    if ("key" in event) return step.u8(2, event.key, event.velocity ?? 127).u16(4, event.length).bytes;
    return "program" in event
      ? step.u8(2, 0x80 | event.program, 0).bytes
      : step.u8(2, 0x80 | event.value, 0x80 | event.controller).bytes;
  });
  const notes = join(...steps, [0, 0, 0xff, 0xff]);
  const points = (bends ?? []).map(([tick, value], i) => {
    const [before, was] = bends?.[i - 1] ?? [0, 8192];
    // Gaps below 128 take one byte, longer ones two with the top bit set: 300 is 0x12c and becomes
    // 0x81 0x2c. Values are differences too, so bends must come in tick order; from 8192 to 8000
    // is -192, stored as 0xff40.
    const time = tick - before;
    return join(
      time < 0x80 ? [time] : [0x80 | (time >> 8), time & 255],
      block(2).u16(0, 0x8000 | ((value - was) & 0x7fff)).bytes,
    );
  });
  return join(block(12).u32(4, bends ? at + 12 + notes.length : 0).bytes, notes, ...points, [0x80, 0]);
}

function entryBytes({ starts = [0], program, transpose, loopEnd }: TrackParts, pattern: number): Uint8Array {
  const entries = starts.map(
    (start) =>
      block(12)
        .u32(0, start)
        .u8(4, program ?? 0xff, 0xff)
        .u16(8, pattern)
        .u8(10, transpose ?? 0).bytes,
  );
  // The closing entry either loops or stops the track. A loopEnd of 0 counts as none.
  const last = block(12)
    .u32(0, loopEnd ?? 0)
    .u16(8, loopEnd ? 0xfffe : 0xffff).bytes;
  return join(...entries, last);
}

export function songFile({ tempo, changes = [], loopPoint = 0, times1024, tracks }: SongParts): Uint8Array {
  const stored = (bpm: number) => bpm * (times1024 ? 1024 : 1);
  // These offsets leave room for 64 tracks: 0x100 bytes of pointers, 64 channel bytes and 0x100
  // bytes of pointers again.
  const [trackTable, channels, patternTable, tempos] = [0x18, 0x118, 0x158, 0x258];
  const head = block(tempos + changes.length * 8 + 8)
    .u32(
      0,
      trackTable,
      patternTable,
      channels,
      changes.length ? tempos : 0,
      stored(tempo) + (times1024 ? 2 ** 30 : 0),
      loopPoint,
    )
    .put(channels, new Uint8Array(64).fill(0xff))
    .u32(tempos, ...changes.flatMap(([tick, bpm]) => [tick, stored(bpm)]), END);
  // The loop below still fills in the head's tables, so the parts can be joined only after it.
  const parts: Uint8Array[] = [head.bytes];
  let at = head.bytes.length;
  for (const [i, track] of tracks.entries()) {
    const entries = entryBytes(track, i);
    const pattern = patternBytes(track, at + entries.length);
    head
      .u32(trackTable + i * 4, at)
      .u8(channels + i, track.channel)
      .u32(patternTable + i * 4, at + entries.length);
    parts.push(entries, pattern);
    at += entries.length + pattern.length;
  }
  return join(...parts);
}
