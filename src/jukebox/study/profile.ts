/** How a song goes, a value for each step of a quarter second, and the look-ups that a frame makes in it. */
import { clamp } from "./spectrum.ts";

export type SongEvent = {
  time: number;
  /** Much more intense than before, much less, or a new section as intense as the last. */
  kind: "drop" | "break" | "change";
  strength: number;
  /** Once it is put on a grid: its beat there, and the time at which it was found. */
  beat?: number;
  found?: number;
};

export type Profile = {
  step: number;
  /** From 0 for the song's calmest to 1 for its most intense: smoothed for decisions, and quick for what is shown. */
  values: Float32Array;
  fast: Float32Array;
  /** From 0 for dark to 1 for light. */
  tone: Float32Array;
  /** From -1 for minor to 1 for major. */
  mode: Float32Array;
  /** The tonic, from 0 for C to 11 for B. */
  key: Uint8Array;
  /** From 0 for low to 1 for high. */
  register: Float32Array;
  events: SongEvent[];
};

const NEUTRAL = 0.5;

function valueAt(series: Float32Array, step: number, seconds: number): number {
  if (!series.length) return NEUTRAL;
  const place = clamp(seconds / step, 0, series.length - 1);
  const i = Math.floor(place);
  return series[i]! + (series[Math.min(series.length - 1, i + 1)]! - series[i]!) * (place - i);
}

export const intensityAt = (profile: Profile | null, seconds: number, fast = false): number =>
  profile ? valueAt(fast ? profile.fast : profile.values, profile.step, seconds) : NEUTRAL;

export const toneAt = (profile: Profile | null, seconds: number): number =>
  profile ? valueAt(profile.tone, profile.step, seconds) : NEUTRAL;

/** Fills `into`, which a caller that asks in every frame keeps. */
export function keyAt(
  profile: Profile | null,
  seconds: number,
  into = { tonic: 0, mode: 0 },
): typeof into | null {
  if (!profile?.key.length) return null;
  const i = clamp(Math.round(seconds / profile.step), 0, profile.key.length - 1);
  into.tonic = profile.key[i]!;
  into.mode = profile.mode[i]!;
  return into;
}
