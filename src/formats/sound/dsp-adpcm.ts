/** DSP-ADPCM, the sound coding of both games' cries, songs and effects. */
import { s16 } from "../bytes.ts";

/** A frame is 8 bytes: its header, then 14 samples of four bits. */
const FRAME = 8;
const PER_FRAME = 14;

/** The bytes that so many samples take. */
export const framesSize = (count: number): number => Math.ceil(count / PER_FRAME) * FRAME;

/** Sixteen coefficients: a pair for each of the eight predictors. */
export type Coefficients = readonly number[];

export function coefficientsAt(bytes: Uint8Array, at: number): Coefficients {
  return Array.from({ length: 16 }, (_, i) => s16(bytes, at + i * 2));
}

/**
 * Exactly `count` samples; those past the data's end are silent. `yn1` and `yn2` are the last sample before these and
 * the one before it.
 */
export function decodeAdpcm(
  bytes: Uint8Array,
  count: number,
  coefficients: Coefficients,
  yn1 = 0,
  yn2 = 0,
): Int16Array<ArrayBuffer> {
  const samples = new Int16Array(count);
  let last = yn1;
  let before = yn2;
  let made = 0;
  for (let frame = 0; made < count && frame < bytes.length; frame += FRAME) {
    const header = bytes[frame]!;
    const scale = 2048 * (1 << (header & 15));
    const predictor = (header >> 4) & 7;
    const c1 = coefficients[predictor * 2]!;
    const c2 = coefficients[predictor * 2 + 1]!;
    const end = Math.min(count, made + PER_FRAME);
    for (let k = 0; made < end; k++) {
      const both = bytes[frame + 1 + (k >> 1)] ?? 0;
      // The high half comes first; four bits are from -8 to 7.
      const nibble = (both << (k & 1 ? 28 : 24)) >> 28;
      // The sum passes 32 bits, so no shift may divide it; it rounds down.
      const sample = Math.floor((nibble * scale + c1 * last + c2 * before + 1024) / 2048);
      before = last;
      last = Math.max(-32768, Math.min(32767, sample));
      samples[made++] = last;
    }
  }
  return samples;
}

/** The sample that a nibble address names; the first two of a frame's 16 nibbles are its header. */
export function sampleAt(address: number): number {
  return Math.floor(address / 16) * PER_FRAME + Math.max(0, (address % 16) - 2);
}
