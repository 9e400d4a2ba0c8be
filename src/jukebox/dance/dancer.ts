/** One dancer in one frame: what it dances, where it stands and how its body moves. */
import type { BakedClip } from "../../formats/models/model-data.ts";
import { ease } from "../../turntable/vectors.ts";
import { clamp } from "../study/spectrum.ts";
import type { Ear } from "./ear.ts";
import { DANCERS, facingOf, ROLES, type Role, SPOTS } from "./hall.ts";
import { type Hop, leapFrame } from "./hop.ts";
import type { Readings } from "./mood.ts";
import { angleLerp, type Bounce, clamp01, move, NO_BOUNCE, type Spot, TURN, wrap } from "./motion.ts";
import { idleFrame, type Leap, type Repertoire } from "./repertoire.ts";
import { chooseStep, type createRingChoices, type Step, type Variant } from "./steps.ts";

/** Frames past its landing that a grooving leap plays. */
const LAST_FRAMES = 8;
/** Seconds between neighbours' leaps in a groove. */
const STAGGER = 0.09;
/**
 * Offset between neighbours in the wave step, multiplied by the index: dancer 3 gets 0.99.
 */
const WAVE = 0.33;
/** How far each role leans, twists, dips and turns. */
const REACH = {
  ring: { calm: 0.5, twist: 0.6, dip: 0.1, turn: 0.8 },
  star: { calm: 0.55, twist: 0.7, dip: 0.12, turn: 0.9 },
};

/** What all dancers go by. */
export type Timing = {
  seconds: number;
  dancing: boolean;
  ear: Pick<Ear, "beat" | "pulse" | "tempo">;
  mood: Readings;
  hop: Hop;
  /** From one song into the next. */
  groove: { start: number; duration: number } | null;
  choices: ReturnType<typeof createRingChoices>;
};

/**
 * A yaw of 0 looks along positive z, toward the camera, and a quarter turn looks along positive x.
 */
const heading = (from: Spot, to: Spot): number => Math.atan2(to.x - from.x, to.z - from.z);

/**
 * Poses itself anew in each call of `dance`: it first takes its stand from the shared hop, then
 * plays a groove, a leap or a step on top. What outlasts the frame is the step, the star's recent
 * variants and the bounce.
 */
export class Dancer {
  readonly role: Role;
  readonly index: number;
  readonly home: Spot;
  readonly repertoire: Repertoire;
  /** `y` is the lift off its floor. */
  readonly place = { x: 0, y: 0, z: 0, yaw: 0, roll: 0, squash: 1 };
  /** The platform that it holds; -1 for the star. */
  platform = -1;
  clip: BakedClip | null;
  frame = 0;
  step: Step | null = null;
  /** The half bar in which it last looked at its step. */
  private slot: number | null = null;
  private readonly recent: Variant[] = [];
  private readonly bounce: Bounce = { ...NO_BOUNCE };
  private readonly moment = { seconds: 0, beat: 0, pulse: 0, tempo: 0, dancer: 0, side: 1, accent: 1 };

  constructor(role: Role, index: number, repertoire: Repertoire) {
    this.role = role;
    this.index = index;
    this.home = ROLES[role].spots[index]!;
    this.repertoire = repertoire;
    this.clip = repertoire.idle;
    this.moment.side = index % 2 ? -1 : 1;
    Object.assign(this.place, this.home);
  }

  /**
   * Clearing the slot makes the next frame choose as if a half bar had just begun.
   */
  lookAgain(): void {
    this.slot = null;
  }

  dropStep(): void {
    this.step = null;
    this.lookAgain();
  }

  /** For a new song. */
  forget(): void {
    this.dropStep();
    this.recent.length = 0;
  }

  dance(timing: Timing): void {
    const { hop, groove, dancing } = timing;
    const { b, period } = timing.ear.beat;
    const { leap } = this.repertoire;
    const star = this.role === "star";
    // The star stays in its leap after the ring has gone over to "back", so its own clip can play
    // out. With one beat of air that is until three beats after the crouch began.
    const leaping = hop.state === "jump" || (star && hop.state === "back" && b - hop.jumpStart < hop.air + 2);
    this.stand(hop);
    if (leap && groove) {
      this.grooveOn(leap, timing.seconds - groove.start, groove.duration, b);
    } else if (leap && leaping) {
      // The star's frame comes from its own clip but the ring's start and air time, so both leave
      // the floor and land together.
      this.show(leap.clip, star ? leapFrame(leap, b - hop.jumpStart, hop.air, period) : hop.frame);
      // The step from before the leap must not resume halfway; the star picks a new one when it is
      // down.
      if (star) this.dropStep();
    } else {
      this.chooseAtHalfBar(timing);
      this.showStep(b, timing.mood.level);
      if (dancing && (star || hop.state === "dance")) this.keepBeat(timing);
    }
  }

  /**
   * The frame is clamped, so a leap that runs past its clip holds the last one.
   */
  private show(clip: BakedClip | null, frame: number): void {
    this.clip = clip;
    this.frame = clip ? clamp(Math.floor(frame), 0, clip.frames - 1) : 0;
  }

  private showIdle(b: number): void {
    this.show(this.repertoire.idle, idleFrame(this.repertoire, b));
  }

  private stand(hop: Hop): void {
    const { place } = this;
    // Later code adds its offsets to these values, so without the reset they would pile up from
    // frame to frame.
    place.x = place.y = place.z = place.yaw = place.roll = 0;
    place.squash = 1;
    if (this.role === "star") return;
    const at = (this.index + hop.shift) % DANCERS;
    const spot = SPOTS[at]!;
    const next = SPOTS[(at + 1) % DANCERS]!;
    const { leap } = this.repertoire;
    // Share of the flight done, with frames before take-off below 0. The divisor is at least 1, so
    // a leap without length cannot divide by zero.
    const way =
      leap && hop.state === "jump" ? ease((hop.frame - leap.take) / Math.max(1, leap.land - leap.take)) : 0;
    // The platform changes hands halfway through the flight.
    this.platform = way > 0.5 ? (at + 1) % DANCERS : at;
    place.x = spot.x + (next.x - spot.x) * way;
    place.z = spot.z + (next.z - spot.z) * way;
    place.yaw = facingOf(spot);
    if (hop.state === "turn") place.yaw = angleLerp(place.yaw, heading(spot, next), ease(hop.u));
    if (hop.state === "jump") place.yaw = heading(spot, next);
    // The shift has already moved on when this state begins, so the ring turns from the direction
    // it flew in, from the platform before, to its usual facing.
    if (hop.state === "back") {
      place.yaw = angleLerp(heading(SPOTS[wrap(at - 1, DANCERS)]!, spot), place.yaw, ease(hop.u));
    }
  }

  /** One leap with a whole spin, the ring's one after another. */
  private grooveOn({ clip, land }: Leap, elapsed: number, duration: number, b: number): void {
    const ring = this.role === "ring";
    const since = elapsed - STAGGER * this.index;
    if (since < 0) {
      this.showIdle(b);
      return;
    }
    // The ring's last dancer starts 0.45 s late, so that time is taken off for all. A groove of
    // 2.6 s leaves 1.9 s a leap, and the last one ends at 2.35 s.
    const u = clamp01(since / Math.max(0.6, duration - 0.25 - (ring ? STAGGER * (DANCERS - 1) : 0)));
    this.show(clip, u * Math.min(clip.frames - 1, land + LAST_FRAMES));
    // Ring neighbours spin opposite ways. The turn is a whole one, so it ends at the yaw where it
    // began.
    this.place.yaw += TURN * ease(u) * (ring && this.index % 2 === 0 ? -1 : 1);
  }

  /** The ring begins its steps only with a bar, so a group begins and ends together. */
  private chooseAtHalfBar({ ear, dancing, mood, choices }: Timing): void {
    const slot = Math.floor(ear.beat.b / 2);
    if (slot === this.slot) return;
    this.slot = slot;
    // Steps end only at a half bar: one that starts on beat 8 and lasts 4 is dropped in slot 6, at
    // beat 12.
    if (!dancing || (this.step && slot * 2 >= this.step.start + this.step.beats)) this.step = null;
    if (!dancing || this.step) return;
    if (this.role === "star") this.step = chooseStep(this.repertoire, this.recent, mood.level, slot);
    else if (slot % 2 === 0) this.step = choices.choose(this.index, this.repertoire, mood.level, slot);
  }

  private showStep(b: number, level: number): void {
    const { step } = this;
    // A step without a clip still moves the body, over the idle motion.
    if (!step?.clip) this.showIdle(b);
    if (!step) return;
    const { variant, clip } = step;
    const u = clamp01((b - step.start) / step.beats);
    if (clip) {
      // The halves split one clip: with 36 frames, "first" runs from 0 to 18 and "second" from
      // there to 35.
      const half = variant === "first" ? u / 2 : variant === "second" ? 0.5 + u / 2 : u;
      this.show(clip, Math.round((variant === "reverse" ? 1 - u : half) * (clip.frames - 1)));
    }
    this.moveBody(step, u, REACH[this.role].calm + 0.9 * level);
  }

  private moveBody({ variant, dir, beats }: Step, u: number, amp: number): void {
    const { place } = this;
    const star = this.role === "star";
    const reach = REACH[this.role];
    // These waves are 0 at both ends of the step, so the body is back in its place when the next
    // step begins.
    const thereAndBack = Math.sin(Math.PI * u);
    const once = Math.sin(TURN * u);
    const twice = Math.sin(2 * TURN * u);
    switch (variant) {
      case "spin":
        place.yaw += TURN * ease(u) * dir;
        break;
      case "slide":
        place.x += 0.8 * dir * thereAndBack;
        break;
      case "sway":
        place.roll += (star ? 0.17 : 0.2 * this.moment.side) * amp * twice;
        if (star) place.x += 0.3 * amp * twice;
        break;
      case "twist":
        place.yaw += reach.twist * amp * twice;
        break;
      case "dip":
        // Squared, the sine dips once a beat and is back at full height on the beat itself.
        place.squash *= 1 - reach.dip * amp * Math.sin(Math.PI * u * beats) ** 2;
        break;
      case "turn":
        place.yaw += reach.turn * dir * thereAndBack;
        break;
      case "step":
        if (star) {
          place.x += 0.7 * amp * once;
          place.yaw += 0.25 * once;
        } else {
          const { x, z } = SPOTS[this.platform]!;
          // Moves the dancer at right angles to its line from the middle, so it steps along the
          // circle and not in or out. Dividing by the distance makes the reach independent of the
          // ring's size.
          const along = (0.3 * amp * once) / Math.hypot(x, z);
          place.x += z * along;
          place.z -= x * along;
        }
    }
  }

  private keepBeat({ seconds, ear, mood }: Timing): void {
    const { moment, place } = this;
    moment.seconds = seconds;
    moment.beat = ear.beat.b;
    moment.pulse = ear.pulse;
    moment.tempo = ear.tempo;
    moment.dancer = this.step?.variant === "wave" ? this.index * WAVE : 0;
    // The bar's first beat weighs half as much again. At a level and energy of 0.5 a ring dancer
    // gets 1.35 there and 0.9 on the others; the star goes by the level alone.
    moment.accent =
      (ear.beat.inBar ? 1 : 1.5) * (0.4 + mood.level) * (this.role === "star" ? 1 : 0.6 + 0.8 * mood.energy);
    const { y, roll, yawOffset, squash } = move(moment, this.bounce);
    // Added to what the step has set, and the squash multiplied, so that bounce and step show
    // together.
    place.y += y;
    place.roll += roll;
    place.yaw += yawOffset;
    place.squash *= squash;
  }
}
