/*
 * Plays built songs on built game files and checks the samples that come out. projectFiles and
 * bankOf make a bank, mix renders a song on it at a tempo where seconds are beats, and levels and
 * hertz turn the result into numbers that can be worked out by hand. The limiter and the WAV
 * writer get bare arrays instead. The later tests give files that are cut short, claim too much or
 * are damaged, and look for silence, bounded memory or a known message.
 */
import { describe, expect, test } from "vitest";
import { block, dice } from "../../../../world/bytes.ts";
import { standsDamage } from "../../../../world/damage.ts";
import { archive } from "../../../../world/discs/fsys.ts";
import {
  adsrTable,
  type MusicParts,
  musicProject,
  STEPS,
  type Step,
} from "../../../../world/sound/musyx-projects.ts";
import { BEAT, type PatternEvent, songFile, type TrackParts } from "../../../../world/sound/musyx-songs.ts";
import { ONE_SHOT, plainTones, SINE, STEADY } from "../../../../world/sound/test-music.ts";
import { wavStereo } from "../wav.ts";
import { loadBank, midiSetupFor, samplePcm } from "./bank.ts";
import { limit } from "./limiter.ts";
import { render } from "./mixer.ts";
import { readSong } from "./sequence.ts";
import { songSeconds } from "./sequence-time.ts";

const RATE = 32000;

function projectFiles(parts: Partial<MusicParts>): Record<string, Uint8Array> {
  const { entries, files } = musicProject(plainTones(parts));
  return { ...files, "common.fsys": archive(entries) };
}
const bankOf = (files: Record<string, Uint8Array>) =>
  loadBank({ file: (name) => Uint8Array.from(files[name]!) }, "snd_music", "sound/snd_music.samp", 0);

/** At 60 beats a minute a beat is a second. */
function mix(tracks: TrackParts[], parts: Partial<MusicParts> = {}, reverb = 0) {
  const bank = bankOf(projectFiles(parts));
  return render(bank, readSong(songFile({ tempo: 60, tracks })), midiSetupFor(bank, 0), {
    seconds: 4,
    reverb,
  });
}

const at = (seconds: number) => Math.round(seconds * BEAT);
const note = (start: number, seconds: number, key = 60, velocity = 127): PatternEvent => ({
  tick: at(start),
  length: at(seconds),
  key,
  velocity,
});
const set = (time: number, controller: number, value: number): PatternEvent => ({
  tick: at(time),
  controller,
  value,
});

/**
 * Finds where the wave rises through zero, placing each crossing between two samples by a straight
 * line: -1 followed by 3 crosses a quarter of the way. The first and last crossings are a whole
 * number of periods apart, so the span needs at least two.
 */
function hertz(samples: Float32Array, from: number, to: number): number {
  const rises: number[] = [];
  for (let n = from * RATE; n < to * RATE; n++)
    if (samples[n]! < 0 && samples[n + 1]! >= 0)
      rises.push(n + samples[n]! / (samples[n]! - samples[n + 1]!));
  return ((rises.length - 1) * RATE) / (rises.at(-1)! - rises[0]!);
}

/** The level of a steady tone that is panned to the left, against the loudest it can be. */
function levels(events: PatternEvent[], times: number[], parts: Partial<MusicParts> = {}): number[] {
  const { left } = mix([{ channel: 0, events }], { setups: [{ 0: { program: STEADY, pan: 0 } }], ...parts });
  return times.map((time) => Number((left[Math.round(time * RATE)]! / 0.475).toFixed(3)));
}

test("notes come at their pitch and their sample, with the game's volume curve and pan", () => {
  // SINE sounds at 500 Hz on key 60, so the transposition makes it 250, and a bend of 0 lowers
  // that by two semitones to 222.72. The last note starts right at the 4 seconds that are asked
  // for and has to leave the spare second silent.
  const events = [note(0.5, 0.5), note(1.5, 0.5, 72, 64), note(2.5, 1, 60), note(4, 1)];
  const { left, right } = mix([
    {
      channel: 0,
      program: SINE,
      transpose: -12,
      events,
      bends: [
        [at(2.5), 0],
        [at(3), 16383],
      ],
    },
  ]);
  expect([0.5, 1.5, 2.5, 3].map((time) => hertz(left, time, time + 0.5))).toEqual(
    [250, 500, 222.72, 280.61].map((pitch) => expect.closeTo(pitch, 1)),
  );
  expect(left.findIndex(Boolean)).toBe(0.5 * RATE + 1);
  expect(Math.max(...right.subarray(0.5 * RATE, RATE))).toBeCloseTo(0.475 * 0.7102, 4);
  expect(Math.max(...left.subarray(1.5 * RATE, 2 * RATE))).toBeCloseTo(0.475 * 0.7023 * 0.214179, 4);
  expect(left.subarray(3.6 * RATE).some(Boolean)).toBe(false);
});

// Times in seconds map to levels. A pedal value of 100 still counts as down, so that note lasts
// until the 0 at 3 s.
test.each<[string, PatternEvent[], Record<number, number>]>([
  ["a looped sample fades 50 ms from its release", [note(0, 1)], { 0.999: 1, 1.025: 0.5, 1.051: 0 }],
  [
    "a program set with the note counts, and a one-shot rings out",
    [note(1, 0.1), { tick: at(1), program: ONE_SHOT }],
    { 1.49: 1, 1.501: 0 },
  ],
  ["a program without a page is silent", [{ tick: 0, program: 50 }, note(0, 1)], { 0.5: 0 }],
  [
    "a held note follows volume and expression",
    [note(0, 4), set(2, 7, 64), set(3, 7, 127), set(3, 11, 32)],
    { 1.999: 1, 2.001: 0.214, 3.001: 0.05 },
  ],
  [
    "the pedal holds a note until it is let go",
    [set(0, 64, 127), note(0, 1), set(2, 64, 100), set(3, 64, 0)],
    { 2.9: 1, 3.1: 0 },
  ],
  ["a pedal that stays down holds nothing", [set(0, 64, 127), note(0, 1)], { 1.1: 0 }],
])("%s", (_, events, expected) => {
  expect(levels(events, Object.keys(expected).map(Number))).toEqual(Object.values(expected));
});

describe("an instrument", () => {
  const start = STEPS.startSample(STEADY);
  // An attack of a second in time cents, a decay of two, a quarter as sustain, a release of a second.
  const dls = block(20).u32le(0, 0, 1200 * 65536, 0x0800 + 1000 * 0x10000, 2 ** 31, 2 ** 31).bytes;
  const tables = [adsrTable([0.5, 0.5, 0.5, 1]), dls, new Uint8Array(128).fill(64)];

  // The decibel row follows inSteps: a quarter is step 24, so the decay of 2 s takes 2 × 24 / 193
  // s, and halfway, at step 12, the level is 10^(-12/40), or 0.501. The release runs through 193
  // steps a second, so 16 steps after the note's end it is at step 40, a level of 0.1.
  test.each<[string, Step[], Record<number, number>]>([
    ["a linear envelope", [STEPS.setAdsr(0), start], { 0.25: 0.5, 0.75: 0.75, 1.5: 0.5, 2.5: 0.25, 3.01: 0 }],
    [
      "an envelope in decibels",
      [STEPS.setAdsr(1, true), start],
      { 0.5: 0.5, [1 + 24 / 193]: 0.501, 1.9: 0.251, [2 + 16 / 193]: 0.1, 2.9: 0 },
    ],
    [
      "an envelope from the channel's controllers",
      [[0x16 | (20 << 8) | (22 << 16) | (23 << 24), 24], start],
      { 0.25: 0.5, 1: 0.251, 2.001: 0 },
    ],
    ["a wait before the sample", [STEPS.wait(500), start], { 0.49: 0, 0.5: 1, 2.06: 0 }],
    [
      "a wait that the note's end cuts short",
      [start, STEPS.wait(3000, true), STEPS.keyOff()],
      { 1.99: 1, 2.06: 0 },
    ],
    ["a wait past the note", [start, STEPS.wait(3000)], { 2.99: 1, 3.06: 0 }],
    [
      "an early key-off",
      [start, STEPS.wait(100), STEPS.keyOff(), STEPS.wait(0xffff, true)],
      { 0.09: 1, 0.16: 0 },
    ],
    [
      "a fade-in of a second",
      [start, [0x14 | (127 << 16) | (0xff << 24), (1000 << 16) | 0x1ff]],
      { 0: 0, 0.504: 0.214, 1.001: 1 },
    ],
    [
      "a volume through a curve",
      [start, STEPS.wait(1000), [0x0d | (127 << 8) | (2 << 24), 0]],
      { 0.99: 1, 1.001: 0.214 },
    ],
  ])("with %s", (_, macro, expected) => {
    // For the row that reads controllers: 20 gives the attack and 23 the sustain, where 64 makes
    // (64/128)², a quarter. Controllers 22 and 24 aren't sent and count as 0.
    const events = [set(0, 20, 33), set(0, 23, 64), note(0, 2)];
    // Whole-number keys such as 1 come before 0.25 in an object, but keys and values move
    // together, so times and levels still match.
    expect(levels(events, Object.keys(expected).map(Number), { macros: [[], macro], tables })).toEqual(
      Object.values(expected),
    );
  });

  test("is reached through layers and at most four keymaps", () => {
    const keymaps = [1, 0x4000, 0x4001, 0x4002, 0x4003].map((object) => ({ 60: object }));
    const layers = [
      [
        { object: 1, volume: 64 },
        { object: 1, volume: 32 },
      ],
    ];
    const levelOf = (object: number) =>
      levels([note(0, 1)], [0.5], { keymaps, layers, pages: [0, object] })[0];
    // From 0x4003 the macro is four hops away, from 0x4004 five, which is one too deep. The layer
    // sounds two voices whose velocities 64 and 32 give 0.214 and 0.05, together 0.264. 0xc000 is
    // neither macro, keymap nor layer.
    expect([0x4003, 0x4004, 0x8000, 0xc000].map(levelOf)).toEqual([1, 0, 0.264, 0]);
  });

  test("on the drum channel is another, and may waver", () => {
    const macros = [[STEPS.setKey(72), STEPS.vibrato(100, 2000), STEPS.startSample(SINE)]];
    const { left } = mix([{ channel: 9, events: [note(0, 2, 30)] }], { macros, pages: [], drumPages: [0] });
    // Key 72 is 1000 Hz whatever key was played. A vibrato of 100 cents over 2 s is a semitone up
    // after 0.5 s and a semitone down after 1.5 s.
    expect(hertz(left, 0.49, 0.51)).toBeCloseTo(1059.4, 0);
    expect(hertz(left, 1.49, 1.51)).toBeCloseTo(943.9, 0);
  });
});

test("the reverb answers after its pre-delay, later on the right, and dies 60 dB in its decay time", () => {
  const wet = (setting: number) =>
    mix(
      [{ channel: 0, events: [note(0, 0)] }],
      { setups: [{ 0: { program: STEADY, reverb: 127 } }] },
      setting,
    );
  const { left, right } = wet(13);
  // The note itself has faded 1600 samples after its start, so what comes after 1700 is reverb.
  const firstEcho = (side: Float32Array) => side.findIndex((value, n) => n > 1700 && value !== 0);
  // Setting 13 wraps round to preset 1: 0.02 s of pre-delay is 640 samples, then come the shortest
  // comb and each all-pass stage's length plus one.
  expect([left, right].map(firstEcho)).toEqual([640 + 1789 + 434 + 150 + 48, 640 + 1789 + 434 + 150 + 74]);
  const sumOver = (from: number) =>
    left.subarray(from * RATE, (from + 1) * RATE).reduce((sum, value) => sum + value);
  expect(20 * Math.log10(sumOver(2.8) / sumOver(1))).toBeCloseTo(-60, 0);
});

describe("the limiter", () => {
  // The first two places are too near the start for the full 160 samples of lead, so limit has to
  // begin turned down.
  test.each([0, 50, 1000])(
    "brings a lone peak at sample %i to the ceiling, easing its neighbours",
    (place) => {
      const left = new Float32Array(4000).fill(0.5);
      left[place] = 1.94;
      const right = left.slice();
      limit(left, right);
      expect([left[place], right[place]]).toEqual([Math.fround(0.97), Math.fround(0.97)]);
      expect(left[place + 100]).toBeLessThan(0.45);
      expect(left[3999]).toBe(0.5);
      // 1.94 needs a gain of 0.5. The slope begins 160 samples before the peak; 80 samples into it
      // half the cut is made, and 0.5 × 0.75 is left.
      if (place > 160) expect([left[place - 161], left[place - 81]]).toEqual([0.5, expect.closeTo(0.375)]);
    },
  );

  test("lets nothing of a loud mix pass, and leaves a quiet one as it is", () => {
    const roll = dice(1);
    const noise = (peak: number) => new Float32Array(20000).map(() => peak * (roll(2001) / 1000 - 1) ** 9);
    const [left, right, quiet] = [noise(3), noise(2), noise(0.96)];
    const before = quiet.slice();
    limit(left, right);
    limit(quiet, quiet);
    expect(Math.max(...[...left, ...right].map(Math.abs))).toBeCloseTo(0.97, 6);
    expect(quiet).toEqual(before);
  });
});

test("a mix as a WAV file bends instead of clipping", () => {
  // The last argument keeps one frame, 44 bytes of header and 4 of samples, so the 9s are left
  // out. The samples are 32767 × tanh: 0.5 becomes 15142 and -2 becomes -31588, just short of full
  // scale.
  const file = Buffer.from(wavStereo(Float32Array.of(0.5, 9), Float32Array.of(-2, 9), RATE, 1));
  expect([
    file.length,
    file.readUInt16LE(22),
    file.readUInt32LE(28),
    file.readInt16LE(44),
    file.readInt16LE(46),
  ]).toEqual([48, 2, 128000, 15142, -31588]);
});

test("a sample that isn't on the disc costs only its own notes, and those that claim too much take no memory", () => {
  const files = projectFiles({});
  files["sound/snd_music.samp"] = files["sound/snd_music.samp"]!.subarray(0, 200);
  const bank = bankOf(files);
  const events = [{ tick: 0, program: ONE_SHOT }, note(0, 1), { tick: at(1), program: STEADY }, note(1, 1)];
  const { left } = render(bank, readSong(songFile({ tempo: 60, tracks: [{ channel: 0, events }] })), null);
  expect([0.5, 1.5].map((time) => left[time * RATE] !== 0)).toEqual([false, true]);

  const vast = { ...bank.directory.get(0)!, format: 0, count: 0xffffff, coefficients: new Array(16).fill(0) };
  const greedy = { ...bank, directory: new Map(Array.from({ length: 100 }, (_, id) => [id + 9, vast])) };
  const sizes = [...greedy.directory.keys()].map((id) => samplePcm(greedy, id)?.samples.length ?? 0);
  expect(Math.max(...sizes)).toBe(0xffffff);
  // 2^26 has room for four samples of 0xffffff and no fifth, so the 100 claims can't all be met.
  expect(sizes.reduce((sum, size) => sum + size)).toBeLessThan(2 ** 26);
});

test("a song may sound loud and full, but not take for ever", () => {
  // The limit is 200 voices over a buffer of 5 s, or 1000 voice-seconds. 100 notes of 4 s stay
  // near 400, and 10,000 go far past it.
  const chord = (notes: number) => mix([{ channel: 0, events: new Array(notes).fill(note(0, 4)) }]).left;
  expect(chord(100).some(Boolean)).toBe(true);
  expect(() => chord(10_000)).toThrow("damaged");
});

test("damaged songs and instruments play or are refused", async () => {
  const files = projectFiles({
    tables: [adsrTable([0.1, 0.1, 0.5, 0.1])],
    layers: [[{ object: 0 }, { object: 1 }]],
    pages: [0x8000],
    macros: [[STEPS.setAdsr(0), STEPS.vibrato(20, 100), STEPS.startSample(0)], [STEPS.startSample(1)]],
  });
  const bytes = songFile({
    tempo: 120,
    changes: [[BEAT, 90]],
    tracks: [
      { channel: 0, events: [set(0, 91, 50), note(0, 1), note(1, 1)], bends: [[9, 100]], loopEnd: 3 * BEAT },
    ],
  });
  const play = (song: Uint8Array, common: Uint8Array) => {
    songSeconds(readSong(song));
    render(bankOf({ ...files, "common.fsys": common }), readSong(song), null, { seconds: 1 });
  };
  const sentences = /^(This file of the game disc|The game disc has no|.* appears to be damaged)/;
  // One file is damaged at a time while the other stays whole, so the song and the instruments are
  // tried separately.
  await standsDamage({ bytes, read: (song) => play(song, files["common.fsys"]!) }, sentences);
  await standsDamage(
    { bytes: files["common.fsys"]!, read: (common) => play(bytes, common), runs: 500 },
    sentences,
  );
});
