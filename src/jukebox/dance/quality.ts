/** How much the chamber asks of the machine, and when that is too much. */

export type Tier = {
  name: string;
  /** The most device pixels for one of the page. */
  pixels: number;
  /** The glow's size as a share of the picture's; 0 is no glow. */
  glow: number;
  /** "full" adds trails to the bloom. */
  mode: "bloom" | "full" | null;
  lamps: number;
  /** 0 is no cap. */
  fps: number;
};

export const TIERS: readonly Tier[] = [
  { name: "minimal", pixels: 0.75, glow: 0, mode: null, lamps: 0, fps: 30 },
  { name: "low", pixels: 1, glow: 0, mode: null, lamps: 3, fps: 0 },
  { name: "medium", pixels: 1.5, glow: 0.35, mode: "bloom", lamps: 6, fps: 0 },
  { name: "high", pixels: 2, glow: 0.5, mode: "full", lamps: 6, fps: 0 },
];

const CALM_TIER = 2;
const SLOW_MS = 26;
const JUDGE_FRAMES = 75;
const SETTLE_FRAMES = 45;
/** A gap this long is a stall, which says nothing of the machine, unless so many come in a row. */
const STALL = { ms: 250, frames: 10, inARow: 8 };
/** Animation frames come a little unevenly. */
const CAP_SLACK_MS = 5;

/** Steps down, and never up again, while frames come too slowly; `slowed` is told each new tier. */
export function createQuality(start: number, reducedMotion: boolean, slowed: (tier: number) => void) {
  let tier = reducedMotion ? Math.min(start, CALM_TIER) : start;
  let settling = SETTLE_FRAMES;
  let judged = 0;
  let total = 0;
  let stalls = 0;

  function stepDown(): void {
    stalls = 0;
    settling = SETTLE_FRAMES;
    slowed(--tier);
  }

  return {
    tier: (): Tier => TIERS[tier]!,
    /** Whether a frame so many milliseconds after the last one is left out. */
    tooSoon(gap: number): boolean {
      const { fps } = TIERS[tier]!;
      return fps > 0 && gap < 1000 / fps - CAP_SLACK_MS;
    },
    judge(gap: number): void {
      if (tier === 0) return;
      if (gap >= STALL.ms) {
        judged = total = 0;
        settling = Math.max(settling, STALL.frames);
        if (++stalls >= STALL.inARow) stepDown();
        return;
      }
      stalls = 0;
      if (settling > 0) {
        settling--;
        return;
      }
      total += gap;
      if (++judged < JUDGE_FRAMES) return;
      const slow = total / judged > SLOW_MS;
      judged = total = 0;
      if (slow) stepDown();
    },
  };
}
