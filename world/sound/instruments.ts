/** The world's band. Every instrument is made from sine waves and noise. */
import { dice } from "../bytes.ts";
import type { SampleParts } from "./musyx-projects.ts";

export type Instrument = SampleParts & {
  /** Attack, decay, sustain and release; a drum has none and rings to its end. */
  adsr?: readonly [number, number, number, number];
  /** In cents. */
  vibrato?: number;
};

export const TURN = 2 * Math.PI;
/** 128 samples are one wave of the A below middle C, so that a loop closes. */
const TUNED = { rate: 28160, rootKey: 57 };
const CYCLE = 128;

/** A tone whose upper partials fade from `bright` to `held` over its first tenths of a second, and then loops. */
function tone(bright: number[], held: number[], adsr: Instrument["adsr"], vibrato?: number): Instrument {
  const loopStart = CYCLE * 56;
  const wave = new Float32Array(loopStart + CYCLE * 7).map((_, i) => {
    const fresh = Math.max(0, 1 - i / loopStart) ** 2;
    return bright.reduce(
      (sum, level, k) =>
        sum + (level * fresh + (held[k] ?? 0) * (1 - fresh)) * Math.sin((TURN * (k + 1) * i) / CYCLE),
      0,
    );
  });
  return { ...TUNED, wave: normalised(wave), loopStart, adsr, vibrato };
}

function normalised(wave: Float32Array): Float32Array {
  const peak = wave.reduce((most, value) => Math.max(most, Math.abs(value)), 0);
  return wave.map((value) => (0.9 * value) / peak);
}

/** A sound that plays once: `at` gives its value at a time, from white and from hissing noise. */
export function oneShot(
  seconds: number,
  at: (time: number, noise: number, hiss: number) => number,
): SampleParts {
  const rate = 32000;
  const roll = dice(Math.round(seconds * rate));
  let before = 0;
  const wave = new Float32Array(Math.round(seconds * rate)).map((_, i) => {
    const noise = roll(2001) / 1000 - 1;
    const hiss = (noise - before) / 2;
    before = noise;
    return at(i / rate, noise, hiss) * Math.min(1, (seconds - i / rate) / 0.02);
  });
  return { wave: normalised(wave), rate, rootKey: 60 };
}

/** The phase of a tone that glides from one pitch to another, most of the way in `seconds`. */
export const glide = (time: number, from: number, to: number, seconds: number): number =>
  TURN * (to * time + (from - to) * seconds * (1 - Math.exp(-time / seconds)));

export const TUNED_INSTRUMENTS = {
  flute: () => tone([1, 0.4, 0.2, 0.1], [1, 0.25, 0.08], [0.02, 0.2, 0.8, 0.12], 14),
  brass: () =>
    tone([1, 0.8, 0.55, 0.45, 0.25, 0.2], [1, 0.55, 0.3, 0.2, 0.08, 0.05], [0.008, 0.25, 0.7, 0.09], 9),
  reed: () => tone([1, 0.1, 0.45, 0.1, 0.22], [1, 0.1, 0.3, 0, 0.1], [0.006, 0.3, 0.65, 0.08], 12),
  pluck: () => tone([1, 0.7, 0.4, 0.35, 0.15, 0.12], [1, 0.2, 0.04], [0.002, 0.4, 0.15, 0.14]),
  bell: () => tone([1, 0.1, 0, 0.5, 0, 0, 0, 0.2], [1, 0.05, 0, 0.08], [0.002, 0.7, 0.15, 0.4]),
  pad: () => tone([1, 0.45, 0.15, 0.14], [1, 0.4, 0.12, 0.1], [0.12, 0.5, 0.8, 0.3], 5),
  bass: () => tone([1, 0.9, 0.5, 0.45, 0.2, 0.18, 0, 0.1], [1, 0.55, 0.15, 0.1], [0.004, 0.2, 0.7, 0.05]),
} satisfies Record<string, () => Instrument>;
export type TunedName = keyof typeof TUNED_INSTRUMENTS;

export const [KICK, SNARE, HAT, CRASH] = [36, 38, 42, 49];

/** By key. */
export const drumKit = (): Map<number, Instrument> =>
  new Map([
    [
      KICK,
      oneShot(
        0.2,
        (t, noise) =>
          Math.sin(glide(t, 190, 44, 0.022)) * Math.exp(-t * 15) + 0.35 * noise * Math.exp(-t * 160),
      ),
    ],
    [
      SNARE,
      oneShot(
        0.2,
        (t, noise, hiss) =>
          0.5 * Math.sin(glide(t, 330, 150, 0.03)) * Math.exp(-t * 38) +
          (0.12 * noise + hiss) * Math.exp(-t * 24),
      ),
    ],
    [HAT, oneShot(0.07, (t, _, hiss) => hiss * Math.exp(-t * 60))],
    [CRASH, oneShot(1.5, (t, _, hiss) => hiss * Math.exp(-t * 3))],
  ]);
