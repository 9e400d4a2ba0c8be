/** The dance without its picture: listens, keeps time, and tells dancers and lights what to do. */
import { clamp } from "../study/spectrum.ts";
import { createCues, type Lights } from "./cues.ts";
import { Dancer, type Timing } from "./dancer.ts";
import { Ear, type ListeningSource } from "./ear.ts";
import { ROLES, type Role } from "./hall.ts";
import { Hop } from "./hop.ts";
import { createMood } from "./mood.ts";
import type { Repertoire } from "./repertoire.ts";
import { createRingChoices } from "./steps.ts";

/** How long the dancers go on after the sound has stopped. */
export const SETTLE_MS = 3000;
/** Seconds: the crossfade that brings a groove, and a groove's bounds. */
const GROOVE = { from: 0.5, least: 2.6, most: 3.2 };
const NOTE_HEIGHT = { beat: 2.6, groove: 2.4 };

type Stage = Lights & {
  note(x: number, y: number, z: number): void;
  newSong(): void;
};

/** `now` is the page's clock in milliseconds, `step` the seconds since the last frame. A still frame hears nothing. */
export type Frame = { now: number; step: number; still: boolean };

export function createConductor(stage: Stage) {
  const ear = new Ear();
  const mood = createMood(ear);
  const cues = createCues(stage);
  const timing: Timing = {
    seconds: 0,
    dancing: false,
    ear,
    mood: mood.now,
    hop: new Hop(),
    groove: null,
    choices: createRingChoices(),
  };
  /** The ring first, then the star. */
  let dancers: Dancer[] = [];
  let lastBeat = -1;

  const news = {
    song(fade: number): void {
      timing.hop.end();
      timing.choices.forget();
      for (const dancer of dancers) dancer.forget();
      stage.newSong();
      if (fade < GROOVE.from || !dancers.length) return;
      timing.groove = { start: timing.seconds, duration: clamp(fade, GROOVE.least, GROOVE.most) };
      for (const { place } of dancers) stage.note(place.x, NOTE_HEIGHT.groove, place.z);
    },
    beat(count: number): void {
      const home = dancers[count % dancers.length]?.home;
      if (home) stage.note(home.x, NOTE_HEIGHT.beat, home.z);
    },
    moment: cues.moment,
    landed(): void {
      cues.landed();
      for (const dancer of dancers) if (dancer.role === "ring") dancer.lookAgain();
    },
  };

  function endGroove(): void {
    if (!timing.groove || timing.seconds - timing.groove.start < timing.groove.duration) return;
    timing.groove = null;
    for (const dancer of dancers) dancer.dropStep();
  }

  const conductor = {
    ear,
    mood: mood.now,
    effects: cues.now,
    /** Whether a song sounded in the last frame, and the page's clock when one last did. */
    sounding: false,
    lastSound: 0,
    hasDancers: (): boolean => dancers.length > 0,

    /** Fills a role anew. */
    cast(role: Role, repertoire: Repertoire): Dancer[] {
      const added = ROLES[role].spots.map((_, index) => new Dancer(role, index, repertoire));
      const others = dancers.filter((dancer) => dancer.role !== role);
      dancers = role === "ring" ? [...added, ...others] : [...others, ...added];
      if (role === "ring") timing.hop = new Hop();
      return added;
    },

    advance(source: ListeningSource | null, { now, step, still }: Frame): void {
      timing.seconds = now / 1000;
      const sounding = !still && ear.listen(source, timing.seconds, news);
      conductor.sounding = sounding;
      if (sounding) conductor.lastSound = now;
      timing.dancing = !still && now - conductor.lastSound < SETTLE_MS;
      mood.follow(sounding ? source : null, step);
      endGroove();
      cues.fade(step);

      ear.beatNow(source, timing.seconds);
      const { b, inBar } = ear.beat;
      // A beat that a seek or a loop skipped to brings nothing.
      if (sounding && Math.floor(b) === lastBeat + 1) cues.beat(lastBeat + 1, inBar === 0, mood.now.energy);
      lastBeat = Math.floor(b);

      const leap = dancers[0]?.role === "ring" && dancers[0].repertoire.leap;
      if (leap) {
        if (timing.dancing) timing.hop.watch(source?.intensity() ?? null, ear.beat);
        timing.hop.step(b, leap, ear.clock.period, news);
      }
      for (const dancer of dancers) dancer.dance(timing);
    },
  };
  return conductor;
}

export type Conductor = ReturnType<typeof createConductor>;
