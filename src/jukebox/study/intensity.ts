/** Rates each moment of a song against the rest of it: how intense it is, and how light or dark. */
import { findEvents } from "./events.ts";
import { pitchTrack } from "./notes.ts";
import type { Profile } from "./profile.ts";
import { clamp, type Sound, smooth } from "./spectrum.ts";
import { type Texture, textureOf } from "./texture.ts";

const FEWEST_STEPS = 8;

/** Each value's place from 0 to 1, equal ones in their order: even a song that is loud throughout has its calm. */
function rank(values: Float64Array): Float64Array {
  const ranks = new Float64Array(values.length);
  for (const [place, i] of [...values.keys()].sort((a, b) => values[a]! - values[b]!).entries())
    ranks[i] = place / (values.length - 1);
  return ranks;
}

function loudAndBusy({ left, right }: Sound, count: number, size: number) {
  const loud = new Float64Array(count);
  const busy = new Float64Array(count);
  for (let step = 0; step < count; step++) {
    let squares = 0;
    let travel = 0;
    let before = 0;
    for (let i = step * size; i < (step + 1) * size; i++) {
      const value = (left[i]! + right[i]!) / 2;
      squares += value * value;
      travel += Math.abs(value - before);
      before = value;
    }
    loud[step] = Math.sqrt(squares / size);
    busy[step] = travel / size;
  }
  return { loud, busy };
}

/** Half as it is and half ranked: a dark song reads dark throughout, and its lightest passage is still marked. */
function toneOf(
  { centroid, bass }: Texture,
  { register, mode }: Pick<Profile, "register" | "mode">,
): Float64Array {
  const lightness = Float64Array.from(centroid, (hertz, i) => {
    const bright = clamp(Math.log2(Math.max(hertz, 180) / 180) / Math.log2(1500 / 180), 0, 1);
    const timbre = 0.75 * bright + 0.25 * (1 - Math.min(1, 1.6 * bass[i]!));
    return 0.4 * timbre + 0.25 * register[i]! + (0.35 * (mode[i]! + 1)) / 2;
  });
  const own = smooth(lightness, 2);
  return smooth(
    rank(own).map((place, i) => 0.5 * own[i]! + 0.5 * place),
    1,
  );
}

/** Null for a song too short to have a shape. */
export function intensity(sound: Sound, { seconds = 600, step = 0.25 } = {}): Profile | null {
  const size = Math.max(1, Math.round(sound.rate * step));
  const count = Math.floor(Math.min(sound.left.length, Math.floor(sound.rate * seconds)) / size);
  if (count < FEWEST_STEPS) return null;
  const { loud, busy } = loudAndBusy(sound, count, size);
  const busyRank = rank(smooth(busy, 1));
  const mixed = rank(smooth(loud, 1)).map((place, i) => 0.6 * place + 0.4 * busyRank[i]!);
  const texture = textureOf(sound, count, size);
  const { register, mode, key } = pitchTrack(sound, count, size);
  return {
    step,
    values: new Float32Array(rank(smooth(mixed, 3))),
    fast: new Float32Array(rank(mixed)),
    tone: new Float32Array(toneOf(texture, { register, mode })),
    mode,
    key,
    register,
    events: findEvents({ shape: rank(smooth(mixed, 1)), loud, busy, novelty: texture.novelty }, step),
  };
}
