/** The sample side of MusyX, the sound system that Colosseum's cries and sound effects are made for. */
import { u8, u16, u32 } from "../bytes.ts";
import type { Disc } from "../disc/disc.ts";
import { type Coefficients, coefficientsAt, decodeAdpcm, framesSize } from "./dsp-adpcm.ts";

const END = 0xffffffff;

export type SoundEffect = { macro: number; key: number };

const GROUP = { size: 0x20, id: 0x04, type: 0x06, table: 0x1c, effects: 1 };
const EFFECT_ROW = 10;

/** A project's sound effects by their id, from the group of that number. */
export function fxTable(project: Uint8Array, group: number): Map<number, SoundEffect> {
  const effects = new Map<number, SoundEffect>();
  let at = 0;
  while (at + GROUP.size <= project.length) {
    const next = u32(project, at);
    // A chain that doesn't lead on is damaged, and would never end.
    if (next === END || next <= at) break;
    if (u16(project, at + GROUP.id) === group && u16(project, at + GROUP.type) === GROUP.effects) {
      const table = u32(project, at + GROUP.table);
      const rows = u16(project, table);
      for (let row = table + 4; row < table + 4 + rows * EFFECT_ROW; row += EFFECT_ROW) {
        effects.set(u16(project, row), { macro: u16(project, row + 2), key: u8(project, row + 8) });
      }
      break;
    }
    at = next;
  }
  return effects;
}

/** A pool's macros by their id: each is a run of steps of 8 bytes. */
export function macros(pool: Uint8Array): Map<number, Uint8Array> {
  const found = new Map<number, Uint8Array>();
  let at = u32(pool, 0);
  while (at + 8 <= pool.length) {
    const length = u32(pool, at);
    if (length === END || length < 8) break;
    found.set(u16(pool, at + 4), pool.subarray(at + 8, at + length));
    at += length;
  }
  return found;
}

const MACRO = { end: 0x00, stop: 0x01, startSample: 0x10 };

/** The sample that a macro starts, or null. */
function macroSample(steps: Uint8Array): number | null {
  for (let at = 0; at + 8 <= steps.length; at += 8) {
    const word = u32(steps, at);
    const command = word & 0x7f;
    if (command === MACRO.startSample) return (word >>> 8) & 0xffff;
    if (command === MACRO.end || command === MACRO.stop) return null;
  }
  return null;
}

export type Sample = {
  /** Where its frames lie in the sample file. */
  offset: number;
  rootKey: number;
  rate: number;
  format: number;
  count: number;
  loopStart: number;
  loopLength: number;
  coefficients: Coefficients | null;
};

const SAMPLE_ROW = 0x20;
const LAST_SAMPLE = 0xffff;
const ADPCM_RECORD = { size: 0x28, coefficients: 8 };

export function sampleDirectory(directory: Uint8Array): Map<number, Sample> {
  const samples = new Map<number, Sample>();
  for (let row = 0; row + SAMPLE_ROW <= directory.length; row += SAMPLE_ROW) {
    const id = u16(directory, row);
    if (id === LAST_SAMPLE) break;
    const keyAndRate = u32(directory, row + 0x0c);
    const formatAndCount = u32(directory, row + 0x10);
    const record = u32(directory, row + 0x1c);
    const isWhole = record > 0 && record + ADPCM_RECORD.size <= directory.length;
    samples.set(id, {
      offset: u32(directory, row + 0x04),
      rootKey: keyAndRate >>> 24,
      rate: keyAndRate & 0xffffff,
      format: formatAndCount >>> 24,
      count: formatAndCount & 0xffffff,
      loopStart: u32(directory, row + 0x14),
      loopLength: u32(directory, row + 0x18),
      coefficients: isWhole ? coefficientsAt(directory, record + ADPCM_RECORD.coefficients) : null,
    });
  }
  return samples;
}

/** A group of sound effects: its project's three tables, and the disc file with its samples. */
export type EffectGroup = {
  fx: Map<number, SoundEffect>;
  macros: Map<number, Uint8Array>;
  samples: Map<number, Sample>;
  file: string;
};

export type LocatedEffect<Group> = { group: Group; sample: Sample; rate: number };

export const ADPCM = 0;

/** The game's road to an effect: it names a macro and a key, the macro a sample. A longer one is damage. */
export function locateEffect<Group extends EffectGroup>(
  group: Group,
  id: number,
  longest: number,
): LocatedEffect<Group> | null {
  const effect = group.fx.get(id);
  if (!effect) return null;
  const steps = group.macros.get(effect.macro);
  const sample = steps && group.samples.get(macroSample(steps) ?? -1);
  if (!sample?.coefficients || sample.format !== ADPCM) return null;
  if (sample.count < 1 || sample.count > longest) return null;
  return { group, sample, rate: Math.round(sample.rate * 2 ** ((effect.key - sample.rootKey) / 12)) };
}

/** Reads only the sample's own bytes; null when they aren't on the disc. */
export function effectSamples(disc: Disc, { group, sample }: LocatedEffect<EffectGroup>): Int16Array | null {
  const file = disc.files.get(group.file);
  const size = framesSize(sample.count);
  if (!file || !sample.coefficients || sample.offset + size > file.size) return null;
  return decodeAdpcm(disc.read(file.offset + sample.offset, size), sample.count, sample.coefficients);
}
