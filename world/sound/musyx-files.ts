/** MusyX's files: songs, and the projects with the instruments of songs and with sound effects. */
import { block, join, roundUp } from "../bytes.ts";
import type { Entry } from "../discs/fsys.ts";
import { encodeAdpcm, PREDICTORS } from "./adpcm.ts";

export const BEAT = 384;
/**
 * Ends the list of tempo changes, each chain of a pool and the groups of an effect project.
 */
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
  /**
   * The tick at which the track goes back to the song's loop point; 0 counts as no loop.
   */
  loopEnd?: number;
};

export type SongParts = {
  tempo: number;
  changes?: [tick: number, tempo: number][];
  loopPoint?: number;
  /**
   * Tempos are stored times 1024, for fractions of a beat per minute, and bit 30 of the first
   * tempo says so.
   */
  times1024?: boolean;
  tracks: TrackParts[];
};

/**
 * `at` is the pattern's own offset in the song file, needed because the header points to the bends
 * from the file's start.
 */
function patternBytes({ events, bends }: TrackParts, at: number): Uint8Array {
  // Each event stores its gap from the one before, so the order must be by tick or a gap would be
  // negative. Ticks 0, 384, 384 become 0, 384, 0, and a gap has to fit 16 bits.
  const sorted = events.toSorted((a, b) => a.tick - b.tick);
  const steps = sorted.map((event, i) => {
    const step = block("key" in event ? 6 : 4).u16(0, event.tick - (sorted[i - 1]?.tick ?? 0));
    if ("key" in event) return step.u8(2, event.key, event.velocity ?? 127).u16(4, event.length).bytes;
    // The top bits tell the kinds apart: a note has neither set, a program only the first, a
    // controller both. Controller 7 at 100 becomes 0xe4, 0x87.
    return "program" in event
      ? step.u8(2, 0x80 | event.program, 0).bytes
      : step.u8(2, 0x80 | event.value, 0x80 | event.controller).bytes;
  });
  const notes = join(...steps, [0, 0, 0xff, 0xff]);
  // Bends are differences too, in time and in value, but are not sorted here, so they must come in
  // tick order. A gap of 300 takes two bytes, 0x81 0x2c; a drop from 8192 to 8000 is -192 in 15
  // bits, stored as 0xff40.
  const points = (bends ?? []).map(([tick, value], i) => {
    const [before, was] = bends?.[i - 1] ?? [0, 8192];
    const time = tick - before;
    return join(
      time < 0x80 ? [time] : [0x80 | (time >> 8), time & 255],
      block(2).u16(0, 0x8000 | ((value - was) & 0x7fff)).bytes,
    );
  });
  // The closing 0x80, 0 cannot be mistaken for a gap, since a gap of zero is written as one byte.
  return join(block(12).u32(4, bends ? at + 12 + notes.length : 0).bytes, notes, ...points, [0x80, 0]);
}

/**
 * Each start is a row of 12 bytes naming the same pattern. The last row has 0xfffe or 0xffff in
 * the pattern's place, for looping or stopping.
 */
function entryBytes({ starts = [0], program, transpose, loopEnd }: TrackParts, pattern: number): Uint8Array {
  const entries = starts.map(
    (start) =>
      block(12)
        .u32(0, start)
        .u8(4, program ?? 0xff, 0xff)
        .u16(8, pattern)
        .u8(10, transpose ?? 0).bytes,
  );
  const last = block(12)
    .u32(0, loopEnd ?? 0)
    .u16(8, loopEnd ? 0xfffe : 0xffff).bytes;
  return join(...entries, last);
}

export function songFile({ tempo, changes = [], loopPoint = 0, times1024, tracks }: SongParts): Uint8Array {
  const stored = (bpm: number) => bpm * (times1024 ? 1024 : 1);
  // Both tables have room for 64 words and the channels for 64 bytes, so a 65th track would write
  // over what follows its table.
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
  // The head is already in the list while the loop below fills in its tables, so `head.bytes` has
  // to be the block's own memory.
  const parts: Uint8Array[] = [head.bytes];
  let at = head.bytes.length;
  // A track's number is also its pattern's number. With no tempo changes the first track's entries
  // start at 0x260, and with one start its pattern follows at 0x278.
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

export type SampleParts = {
  /** Full scale is 1. */
  wave: Float32Array;
  rate: number;
  rootKey: number;
  /** The loop runs from here to the sample's end. */
  loopStart?: number;
  /** 16-bit samples instead of DSP-ADPCM. */
  plain?: boolean;
};

/** A macro's steps, each two words. */
export type Step = readonly [a: number, b: number];
/**
 * The lowest byte of the first word is the command, with its arguments above it: startSample(5) is
 * 0x510. Milliseconds are multiplied, not shifted, into the upper half, as a shift would turn
 * negative from 0x8000 on.
 */
export const STEPS = {
  startSample: (id: number): Step => [0x10 | (id << 8), 0],
  setAdsr: (table: number, dls = false): Step => [0x0c | (table << 8) | (Number(dls) << 24), 0],
  setKey: (key: number): Step => [0x19 | (key << 8), 0],
  vibrato: (cents: number, ms: number): Step => [0x1c | (cents << 16), ms * 0x10000 + 0x100],
  wait: (ms: number, untilKeyOff = false): Step => [0x07 | (Number(untilKeyOff) << 8), ms * 0x10000],
  keyOff: (): Step => [0x12, 0],
};

export function adsrTable([attack, decay, sustain, release]: readonly [
  number,
  number,
  number,
  number,
]): Uint8Array {
  // Seconds become milliseconds and sustain a share of 0x1000, low byte first: 0.8 gives 3277,
  // stored as 0xcd, 0x0c. Times must stay below 65.536 s to fit two bytes.
  const words = [attack * 1000, decay * 1000, sustain * 0x1000, release * 1000].map(Math.round);
  return Uint8Array.from(words.flatMap((word) => [word & 255, word >> 8]));
}

/** Objects are numbered by their place: macros and tables from 0, keymaps from 0x4000, layers from 0x8000. */
type PoolParts = {
  macros: Step[][];
  tables?: Uint8Array[];
  /** The object of each key. */
  keymaps?: Record<number, number>[];
  layers?: { object: number; transpose?: number; volume?: number }[][];
};

function poolFile({ macros, tables = [], keymaps = [], layers = [] }: PoolParts): Uint8Array {
  // The stored length counts the 8 bytes of the object's own header. An empty list still gets its
  // end mark, so its offset in the pool leads to a valid chain.
  const chain = (firstId: number, objects: Uint8Array[]) =>
    join(
      ...objects.map((bytes, i) =>
        join(
          block(8)
            .u32(0, bytes.length + 8)
            .u16(4, firstId + i).bytes,
          bytes,
        ),
      ),
      block(8).u32(0, END).bytes,
    );
  const keymap = (objects: Record<number, number>) =>
    join(...Array.from({ length: 128 }, (_, key) => block(8).u16(0, objects[key] ?? 0xffff).bytes));
  // The order is that of the four offsets at the pool's start. With nothing in any chain they are
  // 16, 24, 32 and 40.
  const chains = [
    chain(
      0,
      macros.map((steps) => block(steps.length * 8 + 8).u32(0, ...steps.flat()).bytes),
    ),
    chain(0, tables),
    chain(0x4000, keymaps.map(keymap)),
    chain(
      0x8000,
      layers.map((parts) =>
        join(
          block(4).u32(0, parts.length).bytes,
          ...parts.map(
            ({ object, transpose = 0, volume = 127 }) =>
              block(12).u16(0, object).u8(2, 0, 127, transpose, volume).bytes,
          ),
        ),
      ),
    ),
  ];
  return join(
    block(16).u32(0, ...chains.map((_, i) => 16 + join(...chains.slice(0, i)).length)).bytes,
    ...chains,
  );
}

export type Project = { entries: Entry[]; files: Record<string, Uint8Array> };
type Named = { base: string; group: number; samples: SampleParts[] };

/** The project's three entries of common.fsys, and its file of samples. */
function projectFiles({ base, group, samples }: Named, project: Uint8Array, pool: Uint8Array): Project {
  // The directory has a row of 0x20 bytes for each sample, then its end mark, then one table of
  // predictors that the rows share.
  const adpcmAt = roundUp(samples.length * 0x20 + 2, 0x20);
  const directory = block(adpcmAt + 0x28)
    .u16(samples.length * 0x20, 0xffff)
    .u16(adpcmAt + 8, ...PREDICTORS);
  let at = 0;
  const data = samples.map(({ wave, rate, rootKey, loopStart, plain }, id) => {
    const bytes = plain
      ? new Uint8Array(Int16Array.from(wave, (value) => Math.round(value * 32767)).buffer)
      : encodeAdpcm(wave);
    // The numbers are in the machine's byte order, and this swaps them in place, as the Buffer
    // shares their memory.
    if (plain) Buffer.from(bytes.buffer).swap16();
    // The key shares a word with the rate, and the format one with the length, so rate and length
    // must stay below 2^24: key 60 at 32000 Hz is 0x3c007d00. A `loopStart` of 0 is a loop over
    // the whole sample; only undefined means none.
    directory
      .u16(id * 0x20, id)
      .u32(id * 0x20 + 4, at, 0, rootKey * 2 ** 24 + rate, (plain ? 2 : 0) * 2 ** 24 + wave.length)
      .u32(id * 0x20 + 0x14, loopStart ?? 0, loopStart === undefined ? 0 : wave.length - loopStart, adpcmAt);
    at += bytes.length;
    return bytes;
  });
  // The order of these keys sets the ids: group 1 gets 0x02040000, 0x02050000 and 0x02060000.
  const parts = Object.entries({ proj: project, pool, sdir: directory.bytes });
  return {
    entries: parts.map(([part, bytes], i) => ({
      name: `${base}_${part}`,
      id: 0x02000000 + group * 0x40000 + i * 0x10000,
      data: bytes,
    })),
    files: { [`sound/${base}.samp`]: join(...data) },
  };
}

type ChannelParts = { program?: number; volume?: number; pan?: number; reverb?: number };

export type MusicParts = PoolParts & {
  samples: SampleParts[];
  /** The object of each program. */
  pages: number[];
  drumPages?: number[];
  /** Each song's channels, by song id. */
  setups?: Record<number, ChannelParts>[];
};

export function musicProject(parts: MusicParts): Project {
  // A row's program number is its place in the list, and the row with 0xff there ends the table,
  // so programs must stay below 255.
  const pageTable = (objects: number[]) =>
    join(
      ...objects.map((object, program) => block(6).u16(0, object).u8(4, program).bytes),
      [0, 0, 0, 0, 0xff, 0],
    );
  const [pages, drumPages] = [pageTable(parts.pages), pageTable(parts.drumPages ?? [])];
  const setups = (parts.setups ?? []).map((channels, id) => {
    const row = block(0x54).u16(0, id);
    // All 16 channels are written, with defaults for those that the song does not name.
    for (let i = 0; i < 16; i++) {
      const { program = 0, volume = 127, pan = 64, reverb = 0 } = channels[i] ?? {};
      row.u8(4 + i * 5, program, volume, pan, reverb);
    }
    return row.bytes;
  });
  // Offsets of the pages, the drum pages and the setups, in the order they are joined below. Three
  // pages take 24 bytes with their end row, which puts the drum pages at 0x40.
  const group = block(0x28).u32(0x1c, 0x28, 0x28 + pages.length, 0x28 + pages.length + drumPages.length);
  return projectFiles(
    { ...parts, base: "snd_music", group: 0 },
    join(group.bytes, pages, drumPages, ...setups, [0xff, 0xff]),
    poolFile(parts),
  );
}

/** Each sample is the effect of its number, played at `key`. */
export function effectProject(named: Named, key = 60): Project {
  const { group, samples } = named;
  // The effect's number serves for its macro and its sample as well, which holds because poolFile
  // and projectFiles both number from 0 by place.
  const project = block(0x44 + samples.length * 10)
    .u32(0, 0x20)
    .u16(4, group, 1)
    .u32(0x1c, 0x40, END)
    .u16(0x40, samples.length);
  for (const id of samples.keys()) project.u16(0x44 + id * 10, id, id).u8(0x44 + id * 10 + 8, key);
  return projectFiles(
    named,
    project.bytes,
    poolFile({ macros: samples.map((_, id) => [STEPS.startSample(id)]) }),
  );
}
