/** How a creature moves: for each motion, what a bone of each role does as the time runs from 0 to 1. */
import type { Bone } from "./figure.ts";
import type { Genes } from "./genes.ts";
import type { Mood } from "./paint.ts";
import { ease, plus, times, type Vec } from "./space.ts";

/** Each is added to the bone's rest. */
export type Move = { turn?: Vec; shift?: Vec; swell?: Vec };

/** What the whole creature is about at one moment. */
type Attitude = {
  whole?: Move;
  /** How far it sinks into its knees, bows its head and lifts its arms, wings and ears. */
  crouch?: number;
  bow?: number;
  lift?: number;
  /** How much of its idle swaying goes on. */
  life?: number;
};

type Motion = { frames: number; attitude(t: number): Attitude; moods: [t: number, mood: Mood][] };

/** Rises from `from` to `peak`, and falls again until `to`. */
const bump = (t: number, from: number, peak: number, to: number): number =>
  ease(from, peak, t) - ease(peak, to, t);
const hovers = ({ plan }: Genes): boolean => plan === "finned" || plan === "floating";
const TURN = 2 * Math.PI;

/**
 * The order matters to the battle slots, which name these motions by number, from 0 for `idle` to
 * 5 for `cheer`.
 */
export function motionsOf(genes: Genes) {
  const idle: Motion = { frames: genes.tempo, attitude: () => ({}), moods: [[0, "calm"]] };
  const special: Motion = {
    frames: 54,
    // A crouch at 0.22, a leap highest at 0.5 and a softer landing crouch at 0.8. Hovering plans
    // also spin by a whole turn, which ends in the pose it began with.
    attitude: (t) => ({
      crouch: bump(t, 0, 0.22, 0.36) + bump(t, 0.68, 0.8, 1) * 0.7,
      bow: bump(t, 0, 0.22, 0.4) - bump(t, 0.25, 0.5, 0.85),
      lift: bump(t, 0.2, 0.45, 0.9),
      whole: {
        shift: [0, bump(t, 0.26, 0.5, 0.76) * 0.7, 0],
        turn: [0, hovers(genes) ? ease(0.25, 0.75, t) * TURN : 0, 0],
      },
    }),
    moods: [
      [0, "calm"],
      [0.08, "shut"],
      [0.36, "calm"],
    ],
  };
  const physical: Motion = {
    frames: 42,
    attitude(t) {
      // The two overlap between 0.32 and 0.45, which blends the wind-up into the blow. At 0.3 the
      // body is 0.4 back with its head raised; at 0.48 it is 0.75 forward with its head down.
      const [back, strike] = [bump(t, 0, 0.3, 0.45), bump(t, 0.32, 0.48, 0.95)];
      const hop = bump(t, 0.32, 0.42, 0.54) * 0.3 + bump(t, 0.6, 0.75, 0.92) * 0.25;
      return {
        crouch: back,
        bow: strike - back * 0.5,
        lift: back - strike * 0.4,
        whole: { shift: [0, hop, strike * 0.75 - back * 0.4], turn: [strike * 0.16 - back * 0.1, 0, 0] },
      };
    },
    moods: [
      [0, "calm"],
      [0.4, "shut"],
      [0.62, "calm"],
    ],
  };
  const hit: Motion = {
    frames: 30,
    attitude(t) {
      const blow = bump(t, 0, 0.16, 0.9);
      return {
        crouch: blow * 0.7,
        bow: -blow,
        lift: blow * 0.7,
        whole: {
          shift: [0, blow * 0.1, -blow * 0.55],
          turn: [-blow * 0.2, 0, Math.sin(t * 20) * blow * 0.08],
        },
      };
    },
    moods: [
      [0, "hurt"],
      [0.8, "calm"],
    ],
  };
  const faint: Motion = {
    frames: 66,
    attitude(t) {
      // `down` stays at 1 instead of returning, so the creature remains lying, turned by 1.42
      // radians or about 81 degrees. The bump is a small bounce: at 0.73 `down` dips to 0.93.
      const down = ease(0.4, 0.66, t) - bump(t, 0.66, 0.73, 0.82) * 0.07;
      const totter = Math.sin(t * 24) * bump(t, 0, 0.2, 0.5) * 0.14;
      return {
        life: 1 - ease(0.3, 0.6, t),
        crouch: down,
        bow: down * 0.6,
        lift: -down * 0.6,
        whole: { shift: [down * 1.5, down * 0.95, 0], turn: [0, 0, down * 1.42 + totter] },
      };
    },
    moods: [
      [0, "hurt"],
      [0.3, "drowsy"],
      [0.64, "shut"],
    ],
  };
  const cheer: Motion = {
    frames: 48,
    attitude(t) {
      // The sine's absolute value gives two hops, at about 0.25 and 0.75. The bump's end at 3 lies
      // far outside the motion, so the last factor is what brings the hops to rest by t = 1.
      const hop = Math.abs(Math.sin(t * TURN)) * bump(t, 0, 0.15, 3) * (1 - ease(0.85, 1, t));
      return {
        lift: hop,
        bow: -hop * 0.4,
        whole: { shift: [0, hop * 0.5, 0], turn: [0, Math.sin(t * TURN) * 0.3, Math.sin(t * TURN) * 0.1] },
      };
    },
    moods: [[0, "glad"]],
  };
  return [idle, special, physical, hit, faint, cheer];
}

export function moveOf(
  genes: Genes,
  bone: Bone,
  t: number,
  { whole = {}, crouch = 0, bow = 0, lift = 0, life = 1 }: Attitude,
): Move {
  // Beats must be whole numbers: then t = 1 gives the same value as t = 0 and a looping motion
  // shows no jump. `late` delays the wave, and a `life` of 0 stills it.
  const wave = (beats: number, late = 0) => Math.sin(t * TURN * beats - late) * life;
  // This is -1, 1 or, on the midline, 0, which cancels the sideways terms below.
  const side = Math.sign(bone.at[0]);
  switch (bone.role) {
    case "whole":
      return whole;
    case "body":
      // A body that does not hover idles by dipping up to 0.05 below its rest and does not rise
      // above it, since the wave less `life` runs from -2 to 0.
      return hovers(genes)
        ? { shift: [0, wave(1) * 0.16 - crouch * 0.25, 0], turn: [wave(1, 1.2) * 0.04, 0, 0] }
        : {
            shift: [0, (wave(2) - life) * 0.025 - crouch * 0.13, 0],
            turn: [bow * 0.08, 0, wave(1) * (genes.plan === "coiled" ? 0.07 : 0.025)],
          };
    case "chest":
      return { swell: plus(times([1, 0.2, 1], wave(2, 2) * 0.022), [1, -0.6, 1], crouch * 0.05) };
    case "head":
      return { turn: [wave(2, 1) * 0.03 + bow * 0.26, wave(1, 2) * 0.07, wave(1, 0.9) * 0.06] };
    case "ear":
      return { turn: [-bow * 0.3, 0, side * (wave(2, 1.8) * 0.08 + lift * 0.25)] };
    case "arm":
      return {
        turn: [-bow * 0.5, 0, side * (wave(2, 1 + bone.order) * 0.09 + lift * (bone.order ? 0.4 : 0.9))],
      };
    case "wing":
      return { turn: [0, side * wave(2, 0.6) * 0.22, side * (wave(2) * 0.2 + lift * 0.5)] };
    case "tail":
      // A higher `order` lags more, so the sway passes from bone to bone.
      return {
        turn: [
          wave(1, bone.order + bone.at[0] * 3) * 0.06 + lift * 0.12,
          wave(hovers(genes) ? 1 : 2, bone.order * 0.9) * 0.2,
          0,
        ],
      };
    case "leg":
      return {
        turn: [
          0,
          wave(2, bone.order * 2 + side) * 0.08,
          side * (crouch * 0.14 + Math.max(0, wave(2, bone.order * 2 + side)) * 0.07),
        ],
      };
    case "crown":
      return { turn: [wave(2, 2) * 0.05 - bow * 0.15, 0, wave(1, 1.9) * 0.09] };
    case "flame":
      // At the end of a faint, with `life` 0 and `lift` -0.6, the height changes by -0.9: a tenth
      // is left of a scale of 1.
      return {
        swell: [wave(5) * 0.05 + lift * 0.3, wave(4, 1) * 0.12 + lift * 0.5 + life * 0.6 - 0.6, lift * 0.3],
        turn: [0, wave(3) * 0.3, wave(2) * 0.1],
      };
    case "orbit":
      // The circling ignores `life`, but the scale follows it, down to 0.01 rather than 0 in a
      // faint.
      return { turn: [wave(1) * 0.1, t * TURN, 0], swell: times([1, 1, 1], (life - 1) * 0.99) };
    case "glow":
      return { swell: times([1, 1, 1], wave(2) * 0.12 + lift * 0.6) };
    case "hip":
    case "knee":
    case "still":
      return {};
  }
}
