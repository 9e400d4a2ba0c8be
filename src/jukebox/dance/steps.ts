/** Which step a dancer takes next. A choice depends on the half bar alone, so a song is danced alike each time. */
import type { BakedClip } from "../../formats/models/model-data.ts";
import { clamp } from "../study/spectrum.ts";
import { pickMove } from "./motion.ts";
import type { Repertoire } from "./repertoire.ts";

/** A motion takes as many beats as it would at this many seconds a beat. */
const NOMINAL = 0.5;
/** The levels from which the star strikes, and from which he makes slight movements. */
const INTENSE = 0.6;
const EASY = 0.3;
const BAR = 4;
const REMEMBERED = { halfBars: 8, starSteps: 2 };

/** By the level; repeats weight the draw. */
const RING_POOLS = [
  { below: 0.25, groups: 1, pool: ["idle", "idle", "idle", "sway"] },
  { below: 0.5, groups: 1, pool: ["sway", "twist", "dip", "turn", "idle", "sway"] },
  { below: 0.75, groups: 2, pool: ["sway", "twist", "dip", "turn", "step", "wave", "move", "twist"] },
  { below: Infinity, groups: 3, pool: ["spin", "wave", "move", "move", "dip", "turn", "twist", "step"] },
] as const;

const STRIKE_HIGH = ["normal", "double", "spin", "slide", "reverse", "first", "second"] as const;
const STRIKE_MID = ["normal", "first", "second", "reverse", "slide", "double"] as const;
const BODY = ["sway", "twist", "step", "dip", "turn"] as const;

export type Variant = (typeof RING_POOLS)[number]["pool"][number] | (typeof STRIKE_HIGH)[number];

/** Without a clip it is danced on the idle. */
export type Step = { variant: Variant; clip: BakedClip | null; beats: number; start: number; dir: 1 | -1 };

function hashOf(a: number, b: number): number {
  const mixed = Math.imul(a + 1, 2654435761) ^ Math.imul(b + 7, 40503);
  const h = Math.imul(mixed ^ (mixed >>> 13), 0x5bd1e995);
  return (h ^ (h >>> 15)) >>> 0;
}

/** Draws something that wasn't just danced, if there is such a thing. */
function drawFrom(pool: readonly Variant[], recent: readonly (Variant | undefined)[], seed: number): Variant {
  const fresh = pool.filter((variant) => !recent.includes(variant));
  const from = fresh.length ? fresh : pool;
  return from[seed % from.length]!;
}

const clipFrom = (clips: readonly BakedClip[], seed: number): BakedClip | null =>
  clips[(seed >>> 5) % clips.length] ?? null;

function stepOf(variant: Variant, clip: BakedClip | null, slot: number, seed: number): Step {
  const bars = clip ? clamp(Math.round(clip.frames / clip.fps / NOMINAL / BAR), 1, 2) : 1;
  const halved = variant === "double" || variant === "first" || variant === "second";
  return { variant, clip, beats: (bars * BAR) / (halved ? 2 : 1), start: slot * 2, dir: seed & 8 ? 1 : -1 };
}

/** The ring dances in unison when the song is calm, then in two groups, then in three. */
export function createRingChoices() {
  let choices: { slot: number; group: number; below: number; variant: Variant }[] = [];
  let last: Variant[] = [];
  return {
    choose(index: number, { moves }: Pick<Repertoire, "moves">, level: number, slot: number): Step | null {
      const { below, groups, pool } = RING_POOLS.find((row) => level < row.below) ?? RING_POOLS[0];
      const group = index % groups;
      const seed = hashOf(slot, group + 11);
      let variant = choices.find(
        (one) => one.slot === slot && one.group === group && one.below === below,
      )?.variant;
      if (!variant) {
        variant = last[group] = drawFrom(pool, [last[group]], seed);
        choices = choices.filter((one) => slot - one.slot <= REMEMBERED.halfBars);
        choices.push({ slot, group, below, variant });
      }
      if (variant === "idle") return null;
      const clip = variant === "move" ? clipFrom(moves, seed) : null;
      return stepOf(variant === "move" && !clip ? "dip" : variant, clip, slot, seed);
    },
    forget(): void {
      choices = [];
      last = [];
    },
  };
}

/**
 * The star has few motions, so he dances them in many ways. Short of the song's peaks he takes his slight ones in
 * turn, with a bar of rest between them; when it is calm he rests a bar in four.
 */
export function chooseStep(
  { strikes, slights }: Pick<Repertoire, "strikes" | "slights">,
  recent: Variant[],
  level: number,
  slot: number,
): Step | null {
  const seed = hashOf(slot, 3);
  const intense = level >= INTENSE;
  let clip = intense ? clipFrom(strikes.length ? strikes : slights, seed) : null;
  if (!intense && level >= EASY && slights.length) {
    clip = slights[pickMove({ beats: slot * 2, moves: slights.length })] ?? null;
    if (!clip) return null;
  } else if (!intense && hashOf(Math.floor(slot / 2), 5) % 4 === 0) {
    return null;
  }
  const variant = drawFrom(clip ? (intense ? STRIKE_HIGH : STRIKE_MID) : BODY, recent, seed);
  if (recent.push(variant) > REMEMBERED.starSteps) recent.shift();
  return stepOf(variant, clip, slot, seed);
}
