/** The beat of a song as it sounds, for one whose study has found none. Times are seconds on a clock that goes forward. */
import { normalizePeriod } from "../study/grid.ts";
import { clamp } from "../study/spectrum.ts";

const SPACINGS = 8;
const LONGEST_SPACING = 2;
const TEMPO_PULL = 0.3;

/** How loud a spectrum's low end is, from 0 to 1. */
export function bassEnergy(bins: ArrayLike<number>, sampleRate: number, hertz = 160): number {
  if (!bins.length || !(sampleRate > 0)) return 0;
  const count = clamp(Math.ceil(hertz / (sampleRate / 2 / bins.length)), 1, bins.length);
  let sum = 0;
  for (let i = 0; i < count; i++) sum += bins[i]!;
  return sum / count / 255;
}

/** `tempo` is seconds a beat, 0 until two spacings are known. */
type Reading = { beat: boolean; pulse: number; tempo: number };

/** Hears a beat where the bass rises well above its recent average. */
export function createBeatTracker({ gap = 0.22, rise = 1.3, floor = 0.04, decay = 5.5, follow = 0.9 } = {}) {
  const reading: Reading = { beat: false, pulse: 0, tempo: 0 };
  const spacings: number[] = [];
  let average = 0;
  let previous = 0;
  let lastBeat = -Infinity;
  let lastReading = 0;

  function hearBeat(seconds: number): void {
    if (seconds - lastBeat < LONGEST_SPACING) spacings.push(seconds - lastBeat);
    if (spacings.length > SPACINGS) spacings.shift();
    if (spacings.length > 1) reading.tempo = spacings.toSorted((a, b) => a - b)[spacings.length >> 1]!;
    lastBeat = seconds;
    reading.pulse = 1;
  }

  return {
    /** The next push writes over the answer. */
    push(given: number, seconds: number): Readonly<Reading> {
      reading.pulse = Math.max(0, reading.pulse - clamp(seconds - lastReading, 0, 0.25) * decay);
      lastReading = seconds;
      const energy = Math.max(0, given || 0);
      reading.beat =
        energy > floor && energy > rise * average && energy >= previous && seconds - lastBeat >= gap;
      if (reading.beat) hearBeat(seconds);
      average = average ? average * follow + energy * (1 - follow) : energy;
      previous = energy;
      return reading;
    },
    reset(): void {
      spacings.length = 0;
      average = previous = reading.pulse = reading.tempo = 0;
      lastBeat = -Infinity;
    },
  };
}

/** A steady count that heard beats nudge into step. It runs on through a bar without a drum. */
export function createBeatClock({ period: first = 0.5, gain = 0.3, window = 0.3 } = {}) {
  let anchor: number | null = null;
  let count = 0;

  const clock = {
    period: first,
    synced: false,
    at(seconds: number): number {
      anchor ??= seconds;
      return count + (seconds - anchor) / clock.period;
    },
    setTempo(spacing: number, seconds: number): void {
      if (anchor !== null) {
        count = clock.at(seconds);
        anchor = seconds;
      }
      clock.period += (normalizePeriod(spacing) - clock.period) * TEMPO_PULL;
    },
    onset(seconds: number): void {
      const now = clock.at(seconds);
      const error = now - Math.round(now);
      if (clock.synced) {
        if (Math.abs(error) < window) count -= error * gain;
        return;
      }
      count = Math.round(now);
      anchor = seconds;
      clock.synced = true;
    },
    reset(): void {
      clock.period = first;
      clock.synced = false;
      anchor = null;
      count = 0;
    },
  };
  return clock;
}
