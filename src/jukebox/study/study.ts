/** A whole song is at hand before it plays, so its beats and its turns can be known ahead instead of heard late. */
import type { SongBeats } from "../../formats/sound/songs.ts";
import { refineEvents } from "./events.ts";
import { type BeatGrid, gridFromBeats } from "./grid.ts";
import { intensity } from "./intensity.ts";
import type { Profile } from "./profile.ts";
import type { Sound } from "./spectrum.ts";
import { analyze } from "./tempo.ts";

/** The seconds at which a song is first and last heard. */
export type Heard = { lead: number; end: number };
export type Study = { heard: Heard; grid: BeatGrid | null; intensity: Profile | null };

const CONFIDENT = 3;
const WINDOW = 0.05;
const FEWEST_WINDOWS = 40;
const LONGEST_LEAD = 1.5;

/** Silence at the start shouldn't delay a song, nor a reverb's tail hold back the next. */
export function audible({ left, right, rate }: Sound): Heard {
  const seconds = left.length / rate;
  const size = Math.max(1, Math.round(WINDOW * rate));
  const levels = new Float64Array(Math.floor(left.length / size)).map((_, window) => {
    let squares = 0;
    for (let i = window * size; i < (window + 1) * size; i++) {
      const value = (left[i]! + right[i]!) / 2;
      squares += value * value;
    }
    return Math.sqrt(squares / size);
  });
  if (levels.length < FEWEST_WINDOWS) return { lead: 0, end: seconds };
  const floor = 0.2 * levels.toSorted()[Math.floor(0.6 * levels.length)]!;
  const isHeard = (level: number) => !(level < floor);
  return {
    lead: Math.min(LONGEST_LEAD, levels.findIndex(isHeard) * WINDOW),
    end: Math.min(seconds, (levels.findLastIndex(isHeard) + 1) * WINDOW),
  };
}

function gridInSound(sound: Sound): BeatGrid | null {
  const grid = analyze(sound);
  return grid && grid.confidence >= CONFIDENT ? grid : null;
}

/** Without `visual`, only where the song is heard: nothing is worked out for a chamber that is off. */
export function study(sound: Sound, visual = true, beats: SongBeats | null = null): Study {
  const heard = audible(sound);
  if (!visual) return { heard, grid: null, intensity: null };
  const grid = gridFromBeats(beats) ?? gridInSound(sound);
  const profile = intensity(sound);
  return {
    heard,
    grid,
    intensity: profile && { ...profile, events: refineEvents(profile.events, grid, sound) },
  };
}
