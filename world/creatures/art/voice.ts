import { dice } from "../../bytes.ts";
import type { Kin } from "./genes.ts";
import { curve, ease } from "./space.ts";

export const CRY_RATE = 16000;
/** Samples from one step of the pitch to the next: a millisecond, which no ear follows. */
const PITCH_HELD = 16;

/** Two to four sung syllables. A family shares the tune; the grown sing it lower, longer and rougher. */
export function cryOf({ national, form, family, growth, types }: Kin): Float32Array {
  const roll = dice(family * 7919 + 13);
  roll(1);
  const pitch = (520 + roll(420)) * 2 ** (-growth * 1.25 + (((national + form) % 5) - 2) / 24);
  const trill = types.some((type) => ["Flying", "Bug", "Electric", "Water"].includes(type))
    ? 18 + roll(16)
    : 6;
  const overtone = [1, 2, 1.5, 3][roll(4)]!;
  const count = 2 + roll(3);
  const samples: number[] = [];
  let phase = 0;
  for (let syllable = 0; syllable < count; syllable++) {
    const length = Math.round(
      (syllable === count - 1 ? 0.32 + growth * 0.25 : 0.08 + roll(8) / 100) * CRY_RATE,
    );
    const semitones = [roll(9) - 4, roll(14), roll(12) - 7];
    let turn = 0;
    for (let i = 0; i < length; i++) {
      const t = i / length;
      const seconds = i / CRY_RATE;
      if (i % PITCH_HELD === 0) {
        const above = curve(semitones, t) + Math.sin(seconds * trill * 2 * Math.PI) * t;
        turn = (2 * Math.PI * pitch * 2 ** (above / 12)) / CRY_RATE;
      }
      phase += turn;
      const mouth = Math.sin(t * Math.PI) * (0.8 + growth * 1.4);
      const growl = 1 - growth * 0.25 * (1 + Math.sin(seconds * 260));
      const loud = ease(0, 0.012, seconds) * ease(1, 0.55, t) * growl;
      samples.push(Math.sin(phase + Math.sin(phase * overtone) * mouth) * loud * 0.45);
    }
  }
  return new Float32Array(samples);
}
