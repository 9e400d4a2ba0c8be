/*
 * Plays made-up songs to the conductor frame by frame and checks where the dancers stand, which
 * frames they show and which ripples the hall gets. A helper wires a fake player, a recording
 * stage, a ring and a star together. Tests steer it by changing the shared `song` object, which
 * the player reads live, and then running some beats. Step choice, motion picking and pose
 * blending are tested directly, without a conductor.
 */
import { describe, expect, test } from "vitest";
import type { BakedClip } from "../../formats/models/model-data.ts";
import type { BeatGrid } from "../study/grid.ts";
import type { Profile, SongEvent } from "../study/profile.ts";
import { createConductor } from "./conductor.ts";
import type { ListeningSource } from "./ear.ts";
import { SPOTS } from "./hall.ts";
import { createPoseBlend } from "./pose-blend.ts";
import { motionsToDance, repertoireOf } from "./repertoire.ts";
import { chooseStep, createRingChoices, type Variant } from "./steps.ts";

/** Of one joint, which rises and turns. */
function clip(frames: number, height: (frame: number) => number, turn = (_frame: number) => 0): BakedClip {
  // Nine numbers a frame: the turn sits at index 3 and the height at index 7, where the pose blend
  // test reads them back.
  const values = Array.from({ length: frames }, (_, i) => [1, 1, 1, turn(i), 0, 0, 0, height(i), 0]);
  return {
    frames,
    fps: 30,
    values: Float32Array.from(values.flat()),
    particleKeys: [],
    materials: [],
    alphas: [],
  };
}
const IDLE = clip(30, (i) => Math.abs(Math.sin(((i - 5) / 15) * Math.PI)));
/**
 * Up from frame 10 to 25: 15 frames at 30 a second are half a second, one beat of the test song.
 * The hop tests expect these two frames at take-off and landing.
 */
const LEAP = clip(50, (i) => (i >= 10 && i <= 25 ? 20 : 0));
/**
 * Turns a lot but never rises, so it can serve as a strong move and not as a leap.
 */
const STRIKE = clip(
  36,
  () => 0,
  (i) => i,
);
const SLIGHT = clip(
  90,
  () => 0,
  (i) => i / 100,
);

/** A song of two beats a second, whose level is steady. */
function chamber({
  level = 0.5,
  events = [] as [SongEvent["kind"], number][],
  studied = true,
  hop = LEAP,
} = {}) {
  const steady = (value: number) => Float32Array.of(value);
  // Beat n falls at n / 2 seconds, and beat 0 opens a bar.
  const grid: BeatGrid = { period: 0.5, offset: 0, bar: 0, confidence: 5 };
  // Events lie 0.05 s after their beat, so the hop has to round them: beat 16 gives 8.05 s, which
  // the grid counts as 16.1.
  const profile: Profile = {
    ...{ step: 0.25, values: steady(level), fast: steady(level), tone: steady(0.7), mode: steady(1) },
    ...{ key: Uint8Array.of(5), register: steady(0) },
    events: events.map(([kind, beat]) => ({ kind, time: beat / 2 + 0.05, strength: 1 })),
  };
  const song = { id: "1", position: 0, playing: true, fade: 0.12 };
  const source: ListeningSource = {
    analyser: {
      ...{ context: { sampleRate: 48000 }, fftSize: 1024, frequencyBinCount: 512 },
      // A drum for the live tracker: the lowest four bins are loud for the first 0.05 s of each
      // period.
      getByteFrequencyData: (bins) =>
        void bins.fill(song.position % (studied ? 0.5 : 0.55) < 0.05 ? 200 : 20, 0, 4),
      getByteTimeDomainData() {},
    },
    playing: () => song.playing,
    position: () => song.position,
    id: () => song.id,
    fade: () => song.fade,
    grid: () => (studied ? grid : null),
    intensity: () => (studied ? profile : null),
    latency: () => 0,
  };
  const ripples: { beat: number; from: number; size: number }[] = [];
  const conductor = createConductor({
    // The middle is none of the spots, so `findIndex` records a ripple from there as -1.
    ripple: (x, z, _, size) =>
      void ripples.push({
        beat: song.position * 2,
        from: SPOTS.findIndex((at) => at.x === x && at.z === z),
        size,
      }),
    ...{ flashEdge() {}, note() {}, newSong() {} },
  });
  const ring = conductor.cast("ring", repertoireOf("ring", { idle: IDLE, moves: [STRIKE], hop }));
  const star = conductor.cast(
    "star",
    repertoireOf("star", { idle: IDLE, moves: [SLIGHT, LEAP, STRIKE] }),
  )[0]!;
  let now = 1000;
  // A beat is 32 frames of 1/64 s, a fraction that is exact in binary, so 16 beats bring the
  // position to 8 without rounding. While the song is paused the clock goes on and the position
  // does not.
  function run(beats: number, each = () => {}): void {
    for (let i = 0; i < beats * 32; i++) {
      now += 1000 / 64;
      if (song.playing) song.position += 1 / 64;
      conductor.advance(source, { now, step: 1 / 64, still: false });
      each();
    }
  }
  const platforms = () => ring.map(({ platform }) => platform);
  return { conductor, song, ring, star, ripples, run, platforms };
}

describe("the hop", () => {
  test("leaves the floor on the event's beat, the star with the ring, and lands a beat later on the next platform", () => {
    // The turn begins on beat 14 and the crouch on 15, so that the feet leave the floor on 16.
    const { conductor, ring, star, ripples, run, platforms } = chamber({ events: [["drop", 16]] });
    run(16);
    expect([ring[0], star]).toMatchObject([
      { clip: LEAP, frame: 10, place: { x: SPOTS[0]!.x } },
      { clip: LEAP, frame: 10 },
    ]);
    // The lights fade before the hop sets them in the same frame, so the flash is still whole.
    expect(conductor.effects.flash).toBe(1);
    expect(conductor.mood).toMatchObject({ buildup: expect.closeTo(0.87, 1), keyShift: expect.closeTo(18) });
    run(1);
    expect([ring[0], star]).toMatchObject([
      { frame: 25, place: { x: expect.closeTo(SPOTS[1]!.x) } },
      { frame: 25 },
    ]);
    run(4);
    expect(platforms()).toEqual([1, 2, 3, 4, 5, 0]);
    // Size 9 is the drop's ripple at take-off, size 8 the landing's. The latter comes once 10
    // frames past frame 25 have played, which is 0.67 beats after beat 17.
    const middle = (size: number) =>
      ripples.filter((one) => one.from < 0 && one.size === size).map(({ beat }) => beat);
    expect([middle(9), middle(8)]).toEqual([[16], [expect.closeTo(17.7, 1)]]);
  });

  test("never moves a dancer by a jerk, from one hop to the next", () => {
    const { ring, run } = chamber({
      level: 0.1,
      events: [
        ["change", 8],
        ["break", 16],
      ],
    });
    const { place } = ring[0]!;
    let [x, z, most] = [place.x, place.z, 0];
    run(24, () => {
      // Neighbouring platforms are 3.6 apart and a flight takes 32 frames, so the average is about
      // 0.11 a frame. Skipping to the next platform at once would show as 3.6.
      most = Math.max(most, Math.hypot(place.x - x, place.z - z));
      ({ x, z } = place);
    });
    expect([ring[0]!.platform, most < 0.2]).toEqual([2, true]);
  });

  test("comes again when the song goes round, whose count goes on; one sought past is let pass", () => {
    const { conductor, song, run, platforms } = chamber({
      events: [
        ["drop", 8],
        ["drop", 40],
      ],
    });
    run(16);
    song.position = 1;
    run(14);
    // Going back from beat 16 to just past 2 adds 13 to the count, so 14 beats later it stands at
    // 16 + 13 = 29.
    expect([platforms()[0], conductor.ear.beat.b]).toEqual([2, 29]);
    // The drop on beat 40 falls at 20 s, so its hop was due at 19. Being 0.7 s late exceeds the
    // window of 0.6.
    song.position = 19.7;
    run(8);
    expect(platforms()[0]).toBe(2);
  });

  test("needs a motion that leaves the floor", () => {
    const { conductor, run, platforms } = chamber({ events: [["break", 4]], hop: STRIKE });
    run(8);
    // A break sets `solo` to 1, which takes six seconds to fade, so 0 after two seconds shows that
    // the event was not answered.
    expect([platforms()[0], conductor.effects.solo]).toEqual([0, 0]);
  });
});

test.each([
  [0.7, 5],
  [0.12, 0],
])(
  "a song that crosses in over %f s lands whoever is in the air, and grooves for %i beats",
  (fade, beats) => {
    const { song, ring, run, platforms } = chamber({ events: [["drop", 16]] });
    run(16.25);
    // Changed a quarter beat into the flight, which still counts as reaching platform 1. A fade of
    // 0.7 s is raised to the least groove of 2.6 s, or 5.2 beats; 0.12 s brings none.
    Object.assign(song, { id: "2", position: 0, fade });
    let leaping = 0;
    run(8, () => {
      if (ring[0]!.clip === LEAP) leaping += 1 / 32;
    });
    expect([Math.floor(leaping), platforms()[0]]).toEqual([beats, 1]);
  },
);

test("each beat runs from the next platform, a bar's first also from the middle; three seconds after the music all stand", () => {
  const { ring, song, ripples, run } = chamber();
  run(7.5);
  expect(ripples.map(({ from }) => from)).toEqual([0, -1, 1, 2, 3, 4, -1, 5, 0, 1]);
  song.playing = false;
  // 5.5 beats are 2.75 s, just inside the three seconds; the next beat makes it 3.25.
  run(5.5);
  expect(ring[0]!.place.y).toBeGreaterThan(0);
  run(1);
  expect([ring[0]!.place.y, ripples.length]).toEqual([0, 10]);
});

test("a song without a study is danced to its drum", () => {
  const { conductor, run } = chamber({ studied: false });
  // These are 11 s, or twenty strikes of a drum that beats every 0.55 s, so the run ends on a
  // strike. The count is then ahead by the detection delay, 0.03 / 0.55 of a beat.
  run(22);
  const { b, period } = conductor.ear.beat;
  expect([period, b - Math.round(b)]).toEqual([expect.closeTo(0.55, 1), expect.closeTo(0.05, 1)]);
});

describe("steps", () => {
  const moves = { moves: [STRIKE, SLIGHT] };
  test.each([
    [0.2, 1],
    [0.6, 2],
    [0.8, 3],
  ])("at a level of %f the ring dances in %i groups, none the same twice running", (level, groups) => {
    const choices = createRingChoices();
    const bars = Array.from({ length: 40 }, (_, bar) =>
      SPOTS.map((_, i) => choices.choose(i, moves, level, bar * 2)),
    );
    for (const [bar, steps] of bars.entries()) {
      // With two groups, dancers 0, 2 and 4 share one step and 1, 3 and 5 the other.
      expect(steps).toEqual(steps.map((_, i) => steps[i % groups]));
      if (bar) expect(steps[0]?.variant).not.toBe(bars[bar - 1]![0]?.variant);
      for (const step of steps) if (step) expect(step.beats).toBe(step.clip === SLIGHT ? 8 : 4);
    }
    expect(Math.max(...bars.map((steps) => new Set(steps.map((step) => step?.variant)).size))).toBe(groups);
  });

  test.each([
    [0.29, null],
    [0.3, SLIGHT],
    [0.6, STRIKE],
  ])("at a level of %f the star keeps to one kind of motion, in many ways", (level, motion) => {
    const repertoire = repertoireOf("star", { idle: IDLE, moves: [SLIGHT, LEAP, STRIKE] });
    const recent: Variant[] = [];
    // A slot that yields no step becomes an empty list, which `flat` drops. The count of variants
    // below keeps `every` from passing on nothing.
    const steps = Array.from(
      { length: 80 },
      (_, slot) => chooseStep(repertoire, recent, level, slot) ?? [],
    ).flat();
    expect(steps.every((step) => step.clip === motion)).toBe(true);
    expect(new Set(steps.map(({ variant }) => variant)).size).toBeGreaterThanOrEqual(5);
  });
});

test("a model's motions are picked by their kinds, or by their lengths where it names none", () => {
  const kinds = ["idle", "special", "physical", "hit", "extra", "faint", "extra", "extra"] as const;
  const named = { motions: kinds.map((kind, index) => ({ kind, index })), animations: [] };
  // The ring hops with the special motion and takes one extra; the star has no hop, and takes the
  // hit and a second extra as well. The faint and the third extra go to neither.
  expect(motionsToDance("ring", named)).toEqual({ idle: 0, moves: [2, 4], hop: 1 });
  expect(motionsToDance("star", named)).toEqual({ idle: 0, moves: [1, 2, 3, 4, 6] });
  expect(motionsToDance("ring", { motions: [], animations: [30, 10, 25] })).toEqual({ idle: 0, moves: [2] });
});

test("a new motion settles in from the last pose, its turns going the short way", () => {
  const pose = createPoseBlend(1);
  expect(pose(null, 0, 0.05)).toBeNull();
  pose(
    clip(
      1,
      () => 0,
      () => 3.1,
    ),
    0,
    0.05,
  );
  const next = clip(
    1,
    () => 1,
    () => -3.1,
  );
  // Each result is copied, so the five stay apart even if the blend reuses its array.
  const shown = Array.from({ length: 5 }, () => pose(next, 0, 0.05)!.slice());
  expect(shown.map((values) => values[7]!.toFixed(2))).toEqual(["0.00", "0.23", "0.68", "0.99", "1.00"]);
  // The short way from 3.1 to -3.1 leads up past pi to 3.18, not back through 0.
  expect(shown[3]![3]).toBeCloseTo(3.18);
});
