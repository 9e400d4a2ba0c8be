/** MusyX's projects: the instruments of songs, and sound effects. */
import type { GameId } from "../../src/settings/games.ts";
import { block, join, roundUp } from "../bytes.ts";
import type { DiscPart } from "../discs/disc-part.ts";
import type { Entry } from "../discs/fsys.ts";
import { adpcm, PREDICTORS, type Samples } from "./adpcm.ts";

const END = 0xffffffff;

export type SampleParts = {
  wave: Samples;
  rate: number;
  rootKey: number;
  /** The loop runs from here to the sample's end. */
  loopStart?: number;
  /** 16-bit samples instead of DSP-ADPCM. */
  plain?: boolean;
  exponent?: number;
  /** What the directory claims of it, right or wrong. */
  format?: number;
  count?: number;
};

/** A macro's steps, each two words. */
export type Step = readonly [a: number, b: number];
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
  const words = [attack * 1000, decay * 1000, sustain * 0x1000, release * 1000].map(Math.round);
  return Uint8Array.from(words.flatMap((word) => [word & 255, word >> 8]));
}

/** Objects are numbered by their place: macros and tables from 0, keymaps from 0x4000, layers from 0x8000. */
type PoolParts = {
  macros: Step[][];
  firstMacro?: number;
  tables?: Uint8Array[];
  /** The object of each key. */
  keymaps?: Record<number, number>[];
  layers?: { object: number; transpose?: number; volume?: number }[][];
};

function poolFile({ macros, firstMacro = 0, tables = [], keymaps = [], layers = [] }: PoolParts): Uint8Array {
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
  const chains = [
    chain(
      firstMacro,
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

type Project = { entries: Entry[]; files: Record<string, Uint8Array> };
type ProjectParts = {
  base: string;
  group: number;
  samples: SampleParts[];
  firstSample?: number;
  /** The entries' ids, where they are not the usual ones. */
  ids?: Record<string, number>;
};

/** The project's three entries of common.fsys, and its file of samples. */
function projectFiles(
  { base, group, samples, firstSample = 0, ids = {} }: ProjectParts,
  project: Uint8Array,
  pool: Uint8Array,
): Project {
  const adpcmAt = roundUp(samples.length * 0x20 + 2, 0x20);
  const directory = block(adpcmAt + 0x28)
    .u16(samples.length * 0x20, 0xffff)
    .u16(adpcmAt + 8, ...PREDICTORS);
  let at = 0;
  const data = samples.map((sample, i) => {
    const { wave, rate, rootKey, loopStart, plain, format = plain ? 2 : 0, count = wave.length } = sample;
    const bytes = plain
      ? new Uint8Array(Int16Array.from(wave, (value) => Math.round(value * 32767)).buffer)
      : adpcm(wave, sample.exponent);
    if (plain) Buffer.from(bytes.buffer).swap16();
    directory
      .u16(i * 0x20, firstSample + i)
      .u32(i * 0x20 + 4, at, 0, rootKey * 2 ** 24 + rate, format * 2 ** 24 + count)
      .u32(i * 0x20 + 0x14, loopStart ?? 0, loopStart === undefined ? 0 : wave.length - loopStart, adpcmAt);
    at += bytes.length;
    return bytes;
  });
  const parts = Object.entries({ proj: project, pool, sdir: directory.bytes });
  return {
    entries: parts.map(([part, bytes], i) => ({
      name: `${base}_${part}`,
      id: ids[part] ?? 0x02000000 + group * 0x40000 + i * 0x10000,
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
  const pageTable = (objects: number[]) =>
    join(
      ...objects.map((object, program) => block(6).u16(0, object).u8(4, program).bytes),
      [0, 0, 0, 0, 0xff, 0],
    );
  const [pages, drumPages] = [pageTable(parts.pages), pageTable(parts.drumPages ?? [])];
  const setups = (parts.setups ?? []).map((channels, id) => {
    const row = block(0x54).u16(0, id);
    for (let i = 0; i < 16; i++) {
      const { program = 0, volume = 127, pan = 64, reverb = 0 } = channels[i] ?? {};
      row.u8(4 + i * 5, program, volume, pan, reverb);
    }
    return row.bytes;
  });
  const group = block(0x28).u32(0x1c, 0x28, 0x28 + pages.length, 0x28 + pages.length + drumPages.length);
  return projectFiles(
    { ...parts, base: "snd_music", group: 0 },
    join(group.bytes, pages, drumPages, ...setups, [0xff, 0xff]),
    poolFile(parts),
  );
}

/** `sound` is the game's own number of it, and `key` the one that it is played at. */
export type EffectParts = SampleParts & { sound: number; key?: number };
type EffectGroup = Omit<ProjectParts, "firstSample" | "samples"> & { samples: EffectParts[] };

/** An effect, its macro and its sample have numbers of their own. */
const [FIRST_MACRO, FIRST_SAMPLE] = [0x100, 0x200];

function effectProject(parts: EffectGroup): Project {
  const { group, samples } = parts;
  // A group of songs first, then the effects, then the record that ends the chain.
  const project = block(0x64 + samples.length * 10)
    .u32(0, 0x20)
    .u16(4, group, 0)
    .u32(0x20, 0x40)
    .u16(0x24, group, 1)
    .u32(0x3c, 0x60, END)
    .u16(0x60, samples.length);
  for (const [id, { key = 60 }] of samples.entries())
    project.u16(0x64 + id * 10, id, FIRST_MACRO + id).u8(0x6c + id * 10, key);
  const macros = samples.map((_, id) => [STEPS.wait(0), STEPS.startSample(FIRST_SAMPLE + id)]);
  return projectFiles(
    { ...parts, firstSample: FIRST_SAMPLE },
    project.bytes,
    poolFile({ macros, firstMacro: FIRST_MACRO }),
  );
}

/** Groups of sound effects, with the rows of the game's table of sounds that lead to them. */
export function effectGroups(game: GameId, groups: EffectGroup[]): DiscPart {
  const made = groups.map(effectProject);
  const xd = game === "xd";
  return {
    files: Object.assign({}, ...made.map(({ files }) => files)),
    entries: { "common.fsys": made.flatMap(({ entries }) => entries) },
    places: groups.flatMap(({ group, samples }) =>
      samples.map(({ sound }, id) => [
        (xd ? 0x45ff0 : 0x13fe08) + sound * 12,
        block(12)
          .u8(0, ...(xd ? [group << 4] : [0x80, group]))
          .u16(4, id).bytes,
      ]),
    ),
    counts: xd ? groups.map(({ samples }) => [0xa63cc, samples.at(-1)!.sound + 1]) : [],
  };
}
