/** When the game blinks: by a chance that grows with the time since the last blink. */
import type { BakedClip } from "../formats/models/model-data.ts";

const BLINK_TICK = 1000 / 60;
/** The blink plays at half its clip's rate. */
const BLINK_RATE = 0.5;
/** Ticks missed for longer than this, in milliseconds, aren't made up. */
const LONGEST_GAP = 500;

export function blinkChance(ticks: number): number {
  if (ticks < 10) return 0;
  if (ticks >= 180) return 1;
  const rise = Math.min(1, (ticks - 10) / 50);
  return (rise * (2 - rise)) / 60;
}

export type Blink = {
  /** The frame of the blink that plays at `now`, or null between blinks. */
  frameAt(now: number): number | null;
  /** Ends a blink that plays; the count toward the next goes on. */
  drop(): void;
};

export function createBlink(clip: Pick<BakedClip, "frames" | "fps">, random = Math.random): Blink {
  let start: number | null = null;
  let ticks = 0;
  let lastTick = Number.NEGATIVE_INFINITY;

  function begins(now: number): boolean {
    if (now - lastTick > LONGEST_GAP) lastTick = now;
    for (; lastTick + BLINK_TICK <= now; lastTick += BLINK_TICK) {
      if (random() < blinkChance(++ticks)) return true;
    }
    return false;
  }

  return {
    frameAt(now) {
      if (start === null) {
        if (!begins(now)) return null;
        start = now;
      }
      const frame = Math.floor(((now - start) / 1000) * clip.fps * BLINK_RATE);
      if (frame < clip.frames) return frame;
      start = null;
      ticks = 0;
      return null;
    },
    drop() {
      start = null;
    },
  };
}
