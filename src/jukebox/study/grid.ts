/** Where a song's beats fall, and the way from its seconds to a dancer's beats and back. */
import { lastUpTo } from "../../formats/sorted.ts";
import type { SongBeats } from "../../formats/sound/songs.ts";
import { clamp } from "./spectrum.ts";

export type BeatGrid = {
  /** Seconds from one beat to the next, and the time of one of them. */
  period: number;
  offset: number;
  /** Which of every four beats, counted from the one at `offset`, opens a bar. */
  bar: number;
  /** How far it stands above an average placement: a clear beat has 5, noise 1.6. */
  confidence: number;
  /** Of a grid found in the sound. */
  bpm?: number;
  /** Of a grid from the song's sequence: every beat's time. */
  beats?: ArrayLike<number>;
};

export type GridMap = {
  beatAt(seconds: number): number;
  timeAt(beat: number): number;
  periodAt(seconds: number): number;
  /** The dancer's beat is not the grid's own. */
  folded: boolean;
};

const FEWEST_BEATS = 8;

/** Very fast music is danced at half its speed, very slow music at twice. */
export function normalizePeriod(seconds: number, low = 0.3, high = 0.76): number {
  if (!(seconds > 0 && Number.isFinite(seconds))) return 0.5;
  let period = seconds;
  while (period < low) period *= 2;
  while (period > high) period /= 2;
  return period;
}

export function gridFromBeats(beats: SongBeats | null): BeatGrid | null {
  if (!beats || beats.times.length < FEWEST_BEATS || !(beats.period > 0)) return null;
  return { period: beats.period, offset: beats.times[0]!, bar: 0, confidence: Infinity, beats: beats.times };
}

function mapOf({ period, offset, beats }: BeatGrid): GridMap {
  const danced = normalizePeriod(period);
  const scale = danced / period;
  const folded = scale !== 1;
  if (!beats || beats.length < 2) {
    return {
      beatAt: (time) => (time - offset) / danced,
      timeAt: (beat) => offset + beat * danced,
      periodAt: () => danced,
      folded,
    };
  }
  // Before the first beat and after the last, the map goes on at the pace of the nearest gap.
  const lastGap = beats.length - 2;
  const gap = (i: number) => beats[i + 1]! - beats[i]! || period;
  const gapAt = (time: number): number => Math.min(lastUpTo(beats, time), lastGap);
  return {
    beatAt(time) {
      const i = gapAt(time);
      return (i + (time - beats[i]!) / gap(i)) / scale;
    },
    timeAt(beat) {
      const i = clamp(Math.floor(beat * scale), 0, lastGap);
      return beats[i]! + (beat * scale - i) * gap(i);
    },
    periodAt: (time) => gap(gapAt(time)) * scale,
    folded,
  };
}

const maps = new WeakMap<BeatGrid, GridMap>();

/** Made once for a grid: it is asked for in every frame. */
export function gridMap(grid: BeatGrid): GridMap {
  if (!maps.has(grid)) maps.set(grid, mapOf(grid));
  return maps.get(grid)!;
}
