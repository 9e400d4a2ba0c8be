/** The game's reverb: three combs side by side, a low-pass, and all-pass stages. */
import { RATE } from "./voice-mixer.ts";

/** Decay time and pre-delay in seconds; a song's row of the sound table names one. */
const REVERB_PRESETS = [
  [1.8, 0.02],
  [1.8, 0.02],
  [2.0, 0.02],
  [1.6, 0.06],
  [1.6, 0.1],
  [3.0, 0.1],
  [1.2, 0.04],
  [1.8, 0.06],
  [2.0, 0.1],
  [2.5, 0.04],
  [2.0, 0.04],
  [1.0, 0.1],
] as const;

const COMBS = [1789, 1999, 2333];
/** No preset has any coloration, so each all-pass stage only delays by its length and one sample. */
const ALL_PASSES = { left: [433, 149, 47], right: [433, 149, 73] };
const LOW_PASS = { input: 0.3, kept: 0.91 };
const WET = 0.6;

/** Adds what the room makes of one side's send to that side's output. */
export function addReverb(
  output: Float32Array,
  send: Float32Array,
  setting: number,
  side: "left" | "right",
): void {
  const start = send.findIndex(Boolean);
  if (start < 0) return;
  const [decay, preDelay] = REVERB_PRESETS[setting % REVERB_PRESETS.length]!;
  const delay = ALL_PASSES[side].reduce((sum, length) => sum + length + 1, Math.round(preDelay * RATE));
  // The low-pass is linear, so each comb may have its own and go through the song in one tight loop.
  for (const length of COMBS) {
    const feedback = 10 ** ((-3 * length) / (RATE * decay));
    const line = new Float64Array(length);
    let read = 0;
    let low = 0;
    for (let n = start, at = 0, end = output.length - delay; n < end; n++) {
      const written = feedback * read + send[n]!;
      read = line[at]!;
      line[at] = written;
      if (++at === length) at = 0;
      low = LOW_PASS.kept * low + LOW_PASS.input * read;
      output[n + delay]! += WET * low;
    }
  }
}
