/** The moments where a song turns, and the beats they fall on. */
import { type BeatGrid, gridMap } from "./grid.ts";
import type { SongEvent } from "./profile.ts";
import { bandsOf, loudness, mean, monoOf, type Sound } from "./spectrum.ts";

/** What a clear change of sound and of texture typically measure. */
const EVENT_SOUND = 0.45;
const EVENT_TEXTURE = 0.22;
const EVENT_SCORE = 0.9;
/** In seconds. */
const EVENT_APART = 10;
const SWING = 0.12;
/** How many beats an event may be moved. */
const REACH = 1;
const BANDS = 32;

export type Cues = { shape: Float64Array; loud: Float64Array; busy: Float64Array; novelty: Float32Array };

/** One cue alone can raise an event; both together raise its score. */
export function findEvents({ shape, loud, busy, novelty }: Cues, step: number): SongEvent[] {
  const span = Math.round(2 / step);
  const inside = (i: number) => i >= span && i <= shape.length - span;
  const growth = (series: Float64Array, i: number) => {
    const [before, after] = [mean(series, i - span, i), mean(series, i, i + span)];
    return Math.abs(after - before) / (Math.max(before, after) || 1);
  };
  const swings = shape.map((_, i) => (inside(i) ? mean(shape, i, i + span) - mean(shape, i - span, i) : 0));
  const scores = swings.map((swing, i) => {
    // Ranks alone move with the noise of a flat stretch: the sound itself must grow or fall by a fifth.
    const sound =
      (Math.abs(swing) * Math.min(1, Math.max(growth(loud, i), growth(busy, i)) / 0.2)) / EVENT_SOUND;
    const texture = novelty[i]! / EVENT_TEXTURE;
    return Math.max(sound, texture) + 0.25 * Math.min(1, sound, texture);
  });
  const isPeak = (i: number) =>
    scores.subarray(Math.max(0, i - 4), i + 5).every((score) => score <= scores[i]!);
  const candidates = [...scores.keys()].filter((i) => inside(i) && scores[i]! >= EVENT_SCORE && isPeak(i));
  const accepted: number[] = [];
  for (const i of candidates.sort((a, b) => scores[b]! - scores[a]!)) {
    if (accepted.every((other) => Math.abs(i - other) * step >= EVENT_APART)) accepted.push(i);
  }
  return accepted
    .sort((a, b) => a - b)
    .map((i) => ({
      time: i * step,
      kind: swings[i]! >= SWING ? "drop" : swings[i]! <= -SWING ? "break" : "change",
      strength: scores[i]!,
    }));
}

/** Moves each event to the nearby beat whose two sides differ most in sound. */
export function refineEvents(events: SongEvent[], grid: BeatGrid | null, sound: Sound): SongEvent[] {
  if (!grid || !events.length) return events;
  const { beatAt, timeAt } = gridMap(grid);
  const mono = monoOf(sound);
  const bands = bandsOf(mono, BANDS);
  const moved = events.map((event) => {
    const found = beatAt(event.time);
    const first = Math.round(found) - REACH;
    // A look at every quarter of a beat, from two beats before the first candidate to two after the last.
    const looks = Array.from({ length: 8 * REACH + 16 }, (_, quarter) =>
      bands(timeAt(first - 2 + quarter / 4) * mono.rate).map(loudness),
    );
    const overTime = Array.from({ length: BANDS }, (_, band) => looks.map((look) => look[band]!));
    const distances = Array.from({ length: 2 * REACH + 1 }, (_, k) => {
      const at = 4 * k + 8;
      const apart = overTime.reduce(
        (sum, band) => sum + (mean(band, at, at + 8) - mean(band, at - 8, at)) ** 2,
        0,
      );
      return apart * (1 - 0.04 * Math.abs(first + k - found));
    });
    const beat = first + distances.indexOf(Math.max(...distances));
    return { ...event, time: timeAt(beat), beat, found: event.time };
  });
  return moved.filter(({ time }) => time > 0 && time < sound.left.length / sound.rate);
}
