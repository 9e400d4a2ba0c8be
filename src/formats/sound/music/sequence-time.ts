/** A sequence's ticks as seconds: its length, the part that repeats, and where its beats fall. */
import { damaged } from "../../bytes.ts";
import { lastUpTo } from "../../sorted.ts";
import type { LoopRegion, SongBeats } from "../songs.ts";
import { readPattern, type Sequence } from "./sequence.ts";

export const TICKS_PER_BEAT = 384;
/** The games' songs open with a beat or three faster than this, before their own tempo. */
const COUNT_IN_BPM = 250;
/** Ten minutes at a tempo that only a damaged file has. */
const MOST_BEATS = 100_000;

export type TickClock = (tick: number) => number;
type TempoPoint = { tick: number; seconds: number; tempo: number };

const secondsAt = (point: TempoPoint, tick: number): number =>
  point.seconds + (tick === point.tick ? 0 : ((tick - point.tick) * 60) / (TICKS_PER_BEAT * point.tempo));

export function tickClock(song: Sequence): TickClock {
  const points: TempoPoint[] = [{ tick: 0, seconds: 0, tempo: song.tempo }];
  for (const { tick, tempo } of song.changes) {
    const last = points.at(-1)!;
    if (tick === last.tick) last.tempo = tempo;
    else points.push({ tick, seconds: secondsAt(last, tick), tempo });
  }
  // In a damaged song a change may go back; those after it wait for the latest tick so far.
  let latest = 0;
  const starts = points.map((point) => {
    latest = Math.max(latest, point.tick);
    return latest;
  });
  return (tick) => secondsAt(points[lastUpTo(starts, tick)]!, tick);
}

/** Its length played once, without what rings on after the last note. */
export function songSeconds(song: Sequence): { seconds: number; region: LoopRegion | null } {
  const clock = tickClock(song);
  /** A pattern is read once, however many entries name it. */
  const lengths = new Map<number, number>();
  function lengthOf(pattern: number): number {
    if (!lengths.has(pattern)) {
      let end = 0;
      for (const event of readPattern(song, pattern))
        if (event.kind === "note") end = Math.max(end, event.time + event.length);
      lengths.set(pattern, end);
    }
    return lengths.get(pattern)!;
  }
  let seconds = 0;
  let loopEnd = -1;
  for (const track of song.tracks) {
    for (const { time, pattern } of track.entries) {
      const length = lengthOf(pattern);
      if (length) seconds = Math.max(seconds, clock(time + length));
    }
    if (track.loopEnd === null) continue;
    loopEnd = Math.max(loopEnd, track.loopEnd);
    seconds = Math.max(seconds, clock(track.loopEnd));
  }
  // At a tempo of nothing the song would never end.
  if (!Number.isFinite(seconds)) damaged();
  return {
    seconds,
    region: loopEnd > song.loopPoint ? { start: clock(song.loopPoint), end: clock(loopEnd) } : null,
  };
}

function commonestGap(times: readonly number[]): number {
  const counts = new Map<number, number>();
  for (let i = 1; i < times.length; i++) {
    const gap = Math.round((times[i]! - times[i - 1]!) * 1000) / 1000;
    counts.set(gap, (counts.get(gap) ?? 0) + 1);
  }
  return [...counts].reduce((best, one) => (one[1] > best[1] ? one : best), [0, 0])[0];
}

export function beatTimes(song: Sequence, seconds: number): SongBeats {
  const clock = tickClock(song);
  const ownTempo = song.changes.find(({ tick, tempo }) => tick > 0 && tempo < COUNT_IN_BPM);
  const first = song.tempo >= COUNT_IN_BPM ? (ownTempo?.tick ?? 0) : 0;
  const times: number[] = [];
  for (let tick = first; clock(tick) < seconds && times.length < MOST_BEATS; tick += TICKS_PER_BEAT) {
    times.push(clock(tick));
  }
  return { times: Float64Array.from(times), period: commonestGap(times) };
}
