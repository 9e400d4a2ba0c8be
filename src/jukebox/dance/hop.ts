/** The ring's hop to the next platform: a beat to turn, a beat to crouch, and off the floor on the song's event itself. */
import { gridMap } from "../study/grid.ts";
import type { Profile, SongEvent } from "../study/profile.ts";
import type { BeatInfo } from "./ear.ts";
import { DANCERS } from "./hall.ts";
import type { Leap } from "./repertoire.ts";

const LEAD_BEATS = 2;
/** Seconds that a hop may begin late. */
const EVENT_WINDOW = 0.6;
/** Frames after the landing until the hop is over. */
const LAND_FRAMES = 10;

type Kind = SongEvent["kind"];
type Signals = { moment(kind: Kind): void; landed(): void };

/** A leap's frame, `u` beats after its crouch began: a beat of crouch, `air` beats of flight, then at its own pace. */
export function leapFrame({ clip, take, land }: Leap, u: number, air: number, period: number): number {
  if (u < 1) return take * Math.max(0, u);
  if (u < 1 + air) return take + ((land - take) * (u - 1)) / air;
  return land + (u - 1 - air) * period * clip.fps;
}

export class Hop {
  state: "dance" | "turn" | "jump" | "back" = "dance";
  /** How far through a turn the ring is. */
  u = 0;
  /** How many platforms it has moved round. */
  shift = 0;
  frame = 0;
  /** Whole beats in the air, and the beat on which the crouch began. */
  air = 1;
  jumpStart = 0;
  private start = 0;
  /** The event that the ring has not yet left the floor for. */
  private coming: Kind | null = null;
  private watched: Profile | null = null;
  private readonly handled = new Set<SongEvent>();
  private lastHeard = 0;

  /** Begins a hop when one of the song's events is due. One that is noticed too late is let pass. */
  watch(profile: Profile | null, { b, period, grid, wraps, heard }: BeatInfo): void {
    if (this.state !== "dance" || !profile) return;
    if (profile !== this.watched || heard < this.lastHeard - 1) this.handled.clear();
    this.watched = profile;
    this.lastHeard = heard;
    const map = grid && gridMap(grid);
    for (const event of profile.events) {
      if (this.handled.has(event)) continue;
      const beat = map ? Math.round(map.beatAt(event.time)) : 0;
      const moment = map ? map.timeAt(beat) : event.time;
      const late = heard - (moment - LEAD_BEATS * (map ? map.periodAt(moment) : period));
      if (late < 0) continue;
      this.handled.add(event);
      if (late >= EVENT_WINDOW) continue;
      this.state = "turn";
      this.start = map ? beat - LEAD_BEATS + wraps : Math.floor(b);
      this.coming = event.kind;
      return;
    }
  }

  /** A state that ends gives way within the same frame, which would else show the hop before for a moment. */
  step(b: number, leap: Leap, period: number, signals: Signals): void {
    if (this.state === "turn" || this.state === "back") {
      this.u = Math.min(1, b - this.start);
      if (this.u < 1) return;
      this.state = this.state === "turn" ? "jump" : "dance";
      this.start++;
    }
    if (this.state !== "jump") return;
    this.air = Math.max(1, Math.round((leap.land - leap.take) / leap.clip.fps / period));
    this.jumpStart = this.start;
    this.frame = leapFrame(leap, b - this.start, this.air, period);
    if (this.coming && this.frame >= leap.take) {
      signals.moment(this.coming);
      this.coming = null;
    }
    if (this.frame <= leap.land + LAND_FRAMES) return;
    this.end();
    this.state = "back";
    this.start = b;
    signals.landed();
  }

  /** Whoever is in the air has landed. */
  end(): void {
    if (this.state === "jump") this.shift = (this.shift + 1) % DANCERS;
    this.state = "dance";
    this.u = this.frame = 0;
  }
}
