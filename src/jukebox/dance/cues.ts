/** How the hall answers the beat, the song's events and the ring's landing. */
import type { SongEvent } from "../study/profile.ts";
import { DANCERS, SPOTS } from "./hall.ts";
import { wrap } from "./motion.ts";

export type Lights = {
  /** `size` is the radius that it reaches. */
  ripple(x: number, z: number, strength: number, size: number, warm: boolean): void;
  flashEdge(platform: number, amount: number): void;
};

/**
 * Which platforms send the warm ripples when all of them answer, by the parity of their number.
 */
const EVEN = 0;
const ODD = 1;
const LIVELY = 0.65;

export function createCues({ ripple, flashEdge }: Lights) {
  /** From 0 to 1: the camera's kick, push-in and shake, the picture's flash and dimming, the lamps on the star. */
  const now = { kick: 0, dolly: 0, shake: 0, flash: 0, dimmer: 0, solo: 0 };

  function fromPlatform(at: number, strength: number, size: number, warm: boolean, flash: number): void {
    ripple(SPOTS[at]!.x, SPOTS[at]!.z, Math.min(1, strength), size, warm);
    if (flash) flashEdge(at, flash);
  }

  // `but` is a platform to leave out; the default of -1 matches none.
  function fromAll(strength: number, size: number, warm: number, flash: number, but = -1): void {
    for (let at = 0; at < DANCERS; at++)
      if (at !== but) fromPlatform(at, strength, size, at % 2 === warm, flash);
  }

  return {
    now,
    // Each falls in a straight line to 0, whatever the frame rate: a full kick is gone in 0.2 s,
    // the dimmer in 2.5 s and the solo in 6 s. It has to run before the frame's new cues, or they
    // would start already faded.
    fade(step: number): void {
      now.kick = Math.max(0, now.kick - 5 * step);
      now.dolly = Math.max(0, now.dolly - 0.8 * step);
      now.shake = Math.max(0, now.shake - 2.5 * step);
      now.flash = Math.max(0, now.flash - 2.6 * step);
      now.dimmer = Math.max(0, now.dimmer - 0.4 * step);
      now.solo = Math.max(0, now.solo - step / 6);
    },
    // At an energy of 0.5 the strength is 0.375, or 0.51 on a beat that opens a bar. The beat's
    // platform is skipped in the lively answer because it has already rippled.
    beat(beat: number, opensBar: boolean, energy: number): void {
      const strength = 0.15 + 0.45 * energy;
      const at = wrap(beat, DANCERS);
      now.kick = 1;
      fromPlatform(at, strength * (opensBar ? 1.35 : 1), 3.3 + 2.2 * energy, false, 1);
      if (!opensBar) return;
      ripple(0, 0, Math.min(1, strength * 1.5), 5 + 2.5 * energy, true);
      if (energy > LIVELY) fromAll(strength * 0.55, 3, EVEN, 0.7, at);
    },
    // A drop ends the solo that a break began, while a change leaves it to fade.
    moment(kind: SongEvent["kind"]): void {
      if (kind === "drop") {
        now.flash = now.dolly = now.shake = now.kick = 1;
        now.solo = 0;
        fromAll(1, 5.5, EVEN, 1);
        ripple(0, 0, 1, 9, true);
        ripple(0, 0, 0.7, 6, false);
      } else if (kind === "break") {
        now.dimmer = now.solo = 1;
        ripple(0, 0, 0.6, 7, false);
      } else {
        now.flash = 0.45;
        now.dolly = 0.35;
        now.shake = 0.4;
        fromAll(0.7, 4.5, ODD, 0);
      }
    },
    landed(): void {
      fromAll(0.9, 4.5, EVEN, 1);
      ripple(0, 0, 0.8, 8, true);
      // The larger value wins, so a stronger shake that is still dying away is not cut short.
      now.shake = Math.max(now.shake, 0.45);
    },
  };
}
