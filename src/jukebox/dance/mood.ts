/** How the music feels, smoothed so that choices hold and colours drift. From the song's study, else from its sound. */
import { intensityAt, keyAt, type Profile, toneAt } from "../study/profile.ts";
import type { Ear, ListeningSource } from "./ear.ts";
import { clamp01, toward } from "./motion.ts";

export type Readings = {
  /** The intensity that dancers decide by, and the quicker one that is shown. */
  level: number;
  energy: number;
  /** From 0 for dark to 1 for light. */
  tone: number;
  /** Degrees of hue, by the key's place on the circle of fifths. */
  keyShift: number;
  /** How near a drop is. */
  buildup: number;
  /** How lit the hall is. */
  power: number;
};

const AT_REST: Readonly<Readings> = {
  level: 0.3,
  energy: 0.15,
  tone: 0.4,
  keyShift: 0,
  buildup: 0,
  power: 0.25,
};
/** Seconds that the profile is read ahead, which makes up for the smoothing. */
const AHEAD = { level: 0.4, energy: 0.1, tone: 0.15, key: 0.15 };
const BUILD_UP = 6;
const CENTROID = { dark: 180, light: 1500 };

function liveTone(bins: Uint8Array, sampleRate: number): number {
  let sum = 0;
  let weight = 0;
  for (let i = 1; i < bins.length; i++) {
    sum += bins[i]!;
    weight += bins[i]! * i;
  }
  if (sum < 20) return AT_REST.tone;
  const centroid = ((weight / sum) * sampleRate) / 2 / bins.length;
  return 0.8 * clamp01(Math.log2(centroid / CENTROID.dark) / Math.log2(CENTROID.light / CENTROID.dark));
}

function buildupAt(profile: Profile | null, position: number): number {
  if (!profile) return 0;
  let near = 0;
  for (const { kind, time } of profile.events) {
    if (kind === "drop" && time > position) near = Math.max(near, 1 - (time - position) / BUILD_UP);
  }
  return near * near;
}

export function createMood(ear: Pick<Ear, "bins" | "pulse">) {
  const now: Readings = { ...AT_REST };
  const heard: Readings = { ...AT_REST, power: 1 };
  const key = { tonic: 0, mode: 0 };
  let fast = 0;
  let slow = 0;

  function liveIntensity(): void {
    let loud = 0;
    for (let i = 0; i < ear.bins.length; i++) loud += ear.bins[i]! / 255 / ear.bins.length;
    fast = toward(fast, loud, 0.05);
    slow = toward(slow, loud, 0.004);
    heard.level = clamp01(0.5 + (1.5 * (fast - slow)) / (slow + 0.03));
    heard.energy = clamp01(0.6 * heard.level + 0.4 * ear.pulse);
  }

  function read(source: ListeningSource): Readings {
    const profile = source.intensity();
    const position = source.position();
    if (profile) {
      heard.level = intensityAt(profile, position + AHEAD.level);
      heard.energy = intensityAt(profile, position + AHEAD.energy, true);
    } else {
      liveIntensity();
    }
    heard.tone = profile?.tone.length
      ? toneAt(profile, position + AHEAD.tone)
      : liveTone(ear.bins, source.analyser.context.sampleRate);
    heard.keyShift = keyAt(profile, position + AHEAD.key, key) ? (((key.tonic * 7) % 12) / 11 - 0.5) * 36 : 0;
    heard.buildup = buildupAt(profile, position);
    return heard;
  }

  return {
    now,
    /** Without a song that sounds, everything settles to rest. */
    follow(sounding: ListeningSource | null, step: number): void {
      const goal = sounding ? read(sounding) : AT_REST;
      now.level = toward(now.level, goal.level, 4 * step);
      now.energy = toward(now.energy, goal.energy, 10 * step);
      now.tone = toward(now.tone, goal.tone, 2.5 * step);
      now.keyShift = toward(now.keyShift, goal.keyShift, 1.2 * step);
      now.buildup = toward(now.buildup, goal.buildup, 3 * step);
      now.power = toward(now.power, goal.power, 2 * step);
    },
  };
}
