/*
 * Checks the song study against known answers. Songs from each game's disc go through the track
 * list and the renderer into `study`, with their own beats passed along, and must match the
 * songbook's tempo, key and drop. Computed sounds cover the edge cases, such as silence, noise and
 * clips too short to profile. The grid's mapping is tested on a hand-made list of beats.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { dice } from "../../../world/bytes.ts";
import { fullDisc } from "../../../world/index.ts";
import { LEAD_IN } from "../../../world/sound/recorded.ts";
import { DROP_BEAT } from "../../../world/sound/score.ts";
import { COUNT_IN_BPM } from "../../../world/sound/sequenced.ts";
import { SONGBOOK } from "../../../world/sound/songbook.ts";
import { Disc } from "../../formats/disc/disc.ts";
import { createRenderer } from "../renderer.ts";
import { readTracks } from "../tracks.ts";
import { gridFromBeats, gridMap, normalizePeriod } from "./grid.ts";
import { intensityAt, keyAt, toneAt } from "./profile.ts";
import { audible, study } from "./study.ts";

/**
 * At this rate `monoOf` has a factor of 1, so the study works on these samples unreduced.
 */
const RATE = 8000;
function sound(seconds: number, at: (time: number) => number) {
  const left = new Float32Array(seconds * RATE).map((_, i) => at(i / RATE));
  return { left, right: left, rate: RATE };
}

describe.each(["colosseum", "xd"] as const)("the songs of %s", (game) => {
  let disc: Disc;
  beforeAll(async () => {
    disc = Disc(await fullDisc(game));
  }, 120_000);
  afterAll(() => disc.close());

  test.each(SONGBOOK[game])("$file is found as it was written", ({ file, bpm, tonic, minor }) => {
    const track = readTracks(disc).find((one) => one.file === file)!;
    const song = createRenderer(disc)(track.sound);
    const { grid, intensity, heard } = study(song, true, song.beats);
    expect(60 / grid!.period).toBeCloseTo(bpm, 0);
    expect(grid!.offset).toBeCloseTo(game === "xd" ? LEAD_IN : 60 / COUNT_IN_BPM, 2);
    expect(grid!.bar).toBe(0);
    const { key, mode, events } = intensity!;
    // The bound is about -0.417, the mode that silence gets further down; only values below it
    // count as minor.
    const inKey = key.filter((found, i) => found === tonic && mode[i]! < -0.05 / 0.12 === minor);
    expect(inKey.length / key.length).toBeGreaterThan(0.5);
    // Jingles, under 20 seconds, are checked for tempo and key alone.
    if (track.short) return;
    expect(Math.abs(heard.end - track.seconds)).toBeLessThan(1);
    const { timeAt } = gridMap(grid!);
    expect(
      intensityAt(intensity, timeAt(DROP_BEAT + 8)) - intensityAt(intensity, timeAt(DROP_BEAT - 8)),
    ).toBeGreaterThan(0.4);
    expect(events).toContainEqual(expect.objectContaining({ kind: "drop", beat: DROP_BEAT }));
    // The equality is exact, so an event's time has to be its beat's time on the grid, not a
    // nearby measurement.
    expect(events.map(({ beat }) => timeAt(beat!))).toEqual(events.map(({ time }) => time));
  });
});

test("a drop and a break are found on their beats", () => {
  const roll = dice(5);
  // Beat 30 falls at 0.1 + 15 = 15.1 s and beat 70 at 35.1 s, just where the noise starts and
  // stops.
  const beats = { times: Float64Array.from({ length: 100 }, (_, i) => 0.1 + i / 2), period: 0.5 };
  const song = sound(
    50,
    (time) => 0.1 * Math.sin(time * 1382) + (time >= 15.1 && time < 35.1 ? roll(100) / 200 - 0.25 : 0),
  );
  expect(study(song, true, beats).intensity?.events.filter(({ kind }) => kind !== "change")).toMatchObject([
    { kind: "drop", beat: 30 },
    { kind: "break", beat: 70 },
  ]);
});

test("noise has no grid, silence neutral values, and a blip no profile", () => {
  const roll = dice(1);
  expect(study(sound(30, () => roll(100) / 100 - 0.5)).grid).toBeNull();
  const { grid, heard, intensity } = study(sound(5, () => 0));
  expect([grid, heard]).toEqual([null, { lead: 0, end: 5 }]);
  expect([-1, 2.375, 9].map((time) => intensityAt(intensity, time, true))).toEqual([
    0,
    expect.closeTo(0.5),
    1,
  ]);
  expect(keyAt(intensity, 1)).toEqual({ tonic: 0, mode: expect.closeTo(-0.417) });
  // 1.5 s makes 30 loudness windows, fewer than the 40 `audible` needs, so the whole clip counts
  // as heard.
  expect(study(sound(1.5, Math.sin))).toEqual({ heard: { lead: 0, end: 1.5 }, grid: null, intensity: null });
  expect([intensityAt(null, 1), toneAt(null, 1), keyAt(null, 1)]).toEqual([0.5, 0.5, null]);
});

test("a song is heard from its first sound to its last, and studied no further without a visualizer", () => {
  const from = (start: number) =>
    sound(20, (time) => (time >= start && time < 17 ? Math.sin(time * 2000) : 0));
  // The first loud window is at 3 s, but the lead is capped at 1.5 s.
  expect(audible(from(3))).toEqual({ lead: 1.5, end: 17 });
  expect(study(from(0.5), false)).toEqual({ heard: { lead: 0.5, end: 17 }, grid: null, intensity: null });
});

test("a grid is mapped in a dancer's beats, through changes of tempo and past its ends", () => {
  // Periods are doubled or halved into a dancer's range: 0.29 becomes 0.58 and 0.8 becomes 0.4,
  // while 0.3 and 0.76 stay. Zero and NaN fall back to 0.5.
  expect([0, Number.NaN, 0.25, 1, 0.8, 0.29, 0.3, 0.76].map((period) => normalizePeriod(period))).toEqual([
    0.5, 0.5, 0.5, 0.5, 0.4, 0.58, 0.3, 0.76,
  ]);
  const times = Float64Array.of(1, 1.25, 1.5, 1.75, 2, 2.25, 2.75, 3.25);
  // Seven beats are too few for a grid; all eight are enough.
  expect(gridFromBeats({ times: times.subarray(1), period: 0.25 })).toBeNull();
  const grid = gridFromBeats({ times, period: 0.25 })!;
  const map = gridMap(grid);
  // Two written beats make one of the dancer's. 2.5 s lies halfway between written beats 5 and 6,
  // so 5.5 / 2 = 2.75. Outside the list the nearest gap carries on: 4.25 s is two gaps of 0.5 past
  // beat 7, so 9 / 2 = 4.5.
  expect([0.5, 1.75, 2.5, 4.25].map(map.beatAt)).toEqual([-1, 1.5, 2.75, 4.5]);
  expect([-1, 1.5, 2.75, 4.5].map(map.timeAt)).toEqual([0.5, 1.75, 2.5, 4.25]);
  expect([map.periodAt(1.75), map.periodAt(9), map.folded, gridMap(grid) === map]).toEqual([
    0.5,
    1,
    true,
    true,
  ]);
});
