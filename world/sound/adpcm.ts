/** DSP-ADPCM: frames of 14 samples. */

/** A wave whose full scale is 1, or whole numbers from -8 to 7, which are kept as they are. */
export type Samples = Float32Array | number[];

/** Eight pairs, in 2048ths: from none at all to the one that carries a low note on. */
export const PREDICTORS = [
  0, 0, 1920, 0, 3680, -1664, 3136, -1760, 3904, -1920, 4032, -2000, 2600, -900, -800, 0,
];

/** Predictor 0 adds nothing: a number is played times 2 to the power of `exponent`. */
function keptAdpcm(nibbles: number[], exponent: number): Uint8Array<ArrayBuffer> {
  const frames = new Uint8Array(Math.ceil(nibbles.length / 14) * 8);
  for (const [i, nibble] of nibbles.entries()) {
    const frame = Math.floor(i / 14) * 8;
    frames[frame] = exponent;
    frames[frame + 1 + ((i % 14) >> 1)]! |= (nibble & 15) << (i % 2 ? 0 : 4);
  }
  return frames;
}

/** Each frame takes the predictor and the scale that suit it best. */
function codedAdpcm(wave: Float32Array): Uint8Array<ArrayBuffer> {
  const frames = new Uint8Array(Math.ceil(wave.length / 14) * 8);
  const wanted = new Float64Array(16);
  let [last, before] = [0, 0];
  for (let frame = 0; frame * 14 < wave.length; frame++) {
    wanted[0] = before;
    wanted[1] = last;
    for (let i = 0; i < 14; i++) wanted[i + 2] = (wave[frame * 14 + i] ?? 0) * 32767;
    let predictor = 0;
    let least = Infinity;
    for (let tried = 0; tried < 8; tried++) {
      const c1 = PREDICTORS[tried * 2]! / 2048;
      const c2 = PREDICTORS[tried * 2 + 1]! / 2048;
      let worst = 0;
      for (let i = 2; i < 16 && worst < least; i++) {
        const missed = Math.abs(wanted[i]! - c1 * wanted[i - 1]! - c2 * wanted[i - 2]!);
        if (missed > worst) worst = missed;
      }
      if (worst >= least) continue;
      predictor = tried;
      least = worst;
    }
    const exponent = Math.max(0, Math.min(12, Math.ceil(Math.log2(least / 6.5))));
    const scale = 1 << exponent;
    frames[frame * 8] = (predictor << 4) | exponent;
    for (let i = 0; i < 14; i++) {
      const guess = (PREDICTORS[predictor * 2]! * last + PREDICTORS[predictor * 2 + 1]! * before) / 2048;
      const nibble = Math.max(-8, Math.min(7, Math.round((wanted[i + 2]! - guess) / scale)));
      before = last;
      last = Math.max(-32768, Math.min(32767, Math.round(guess + nibble * scale)));
      frames[frame * 8 + 1 + (i >> 1)]! |= (nibble & 15) << (i % 2 ? 0 : 4);
    }
  }
  return frames;
}

export const adpcm = (samples: Samples, exponent = 0): Uint8Array<ArrayBuffer> =>
  samples instanceof Float32Array ? codedAdpcm(samples) : keptAdpcm(samples, exponent);
