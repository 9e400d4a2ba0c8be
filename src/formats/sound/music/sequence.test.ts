/*
 * Checks how the bytes of a song become events, seconds, notes and beats. `song` has songFile
 * write a file from a few parts and readSong read it back. Where odd or damaged patterns are
 * wanted, bytes laid out by hand replace those of a song already read, with patternTable at 0.
 * Expected seconds follow from 120 beats a minute, half a second a beat, unless a case sets its
 * own tempo.
 */
import { expect, test } from "vitest";
import { join } from "../../../../world/bytes.ts";
import { BEAT, type SongParts, songFile } from "../../../../world/sound/musyx-songs.ts";
import { readPattern, readPatternStreams, readSong } from "./sequence.ts";
import { beatTimes, songSeconds } from "./sequence-time.ts";
import { notesOf } from "./timeline.ts";

const song = (parts: Partial<SongParts>) => readSong(songFile({ tempo: 120, tracks: [], ...parts }));
const note = (beat: number, beats: number) => ({ tick: beat * BEAT, key: 60, length: beats * BEAT });

test("a pattern has notes, program changes, controllers and a bend stream", () => {
  const events = [note(0, 1), { tick: 5, program: 3 }, { tick: 9, controller: 7, value: 99 }];
  const read = song({
    tracks: [
      {
        channel: 0,
        events,
        bends: [
          [10, 12288],
          [400, 100],
        ],
      },
    ],
  });
  expect(readPattern(read, 0)).toEqual([
    { kind: "note", time: 0, key: 60, velocity: 127, length: BEAT },
    { kind: "program", time: 5, value: 3 },
    { kind: "controller", time: 9, controller: 7, value: 99 },
  ]);
  expect(readPatternStreams(read, 0)).toEqual({
    bend: [
      { time: 10, value: 12288 },
      { time: 400, value: 100 },
    ],
    modulation: [],
  });
});

test("an empty event's time doesn't count, and a stream's short steps are signed", () => {
  const table = [0, 0, 0, 4];
  // The table puts the pattern at byte 4, so its header ends at 16. The 30 in the header's last
  // field points the modulation stream just past the end mark in bytes 26 to 29.
  const head = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 30];
  // Were the empty event's 50 ticks counted, the note would be at 57. In the stream, 0x7f is -1 in
  // 7 bits and takes 63 to 62; the last step's value needs two bytes but has one, so it gives no
  // point.
  const bytes = join(
    table,
    head,
    [0, 50, 0, 0],
    [0, 7, 60, 1, 0, 2],
    [0, 0, 255, 255],
    [3, 63, 4, 0x7f, 5, 0x80],
  );
  const read = { ...song({}), bytes, patternTable: 0 };
  expect(readPattern(read, 0)).toMatchObject([{ time: 7 }]);
  expect(readPatternStreams(read, 0).modulation).toEqual([
    { time: 3, value: 63 },
    { time: 7, value: 62 },
  ]);
});

test("a pattern ends where its file does, also within a note, but needs its whole header", () => {
  const bytes = join([0, 0, 0, 4], new Uint8Array(12), [0, 7, 60, 1, 0, 2], [0, 7, 62, 1, 0]);
  // Whole, the bytes end one short of the second note's length, so only key 60 comes back. Cut at
  // 15, the header itself lacks its last byte.
  const cutAt = (length: number) => ({ ...song({}), bytes: bytes.subarray(0, length), patternTable: 0 });
  expect(readPattern(cutAt(bytes.length), 0)).toMatchObject([{ key: 60 }]);
  expect(() => readPattern(cutAt(15), 0)).toThrow("damaged");
});

// Across the change of tempo, one beat at 60 takes 1 second and two at 240 take 0.25 each, hence
// 1.5.
test.each<[string, Partial<SongParts>, number, object | null]>([
  ["no notes", {}, 0, null],
  ["tempos stored times 1024", { times1024: true, tracks: [{ channel: 0, events: [note(1, 3)] }] }, 2, null],
  [
    "a note across a change of tempo",
    {
      changes: [
        [0, 60],
        [BEAT, 240],
      ],
      tracks: [{ channel: 0, events: [note(0, 3)] }],
    },
    1.5,
    null,
  ],
  [
    "a track that isn't played",
    { tracks: [{ channel: 0xff, events: [note(0, 4)], loopEnd: 9 * BEAT }] },
    0,
    null,
  ],
  [
    "a loop",
    { loopPoint: BEAT, tracks: [{ channel: 0, events: [note(0, 1)], loopEnd: 8 * BEAT }] },
    4,
    { start: 0.5, end: 4 },
  ],
  [
    "a loop that ends at its start",
    { loopPoint: BEAT, tracks: [{ channel: 0, events: [], loopEnd: BEAT }] },
    0.5,
    null,
  ],
])("the length of a song with %s", (_, parts, seconds, region) => {
  expect(songSeconds(song(parts))).toEqual({ seconds, region });
});

test("a pattern may be played again and again, but not without end", () => {
  // One reading of this pattern spends at least 56 bytes: two headers of 12 and 4 for each of 8
  // notes. Over 64 tracks, 20 repeats stay far below the 2 ** 22 allowed, while 2000 come to over
  // 7 million.
  const drums = (times: number) => {
    const starts = Array.from({ length: times }, (_, i) => i * BEAT);
    const events = Array.from({ length: 8 }, (_, i) => note(i / 8, 1 / 8));
    return song({ tracks: Array.from({ length: 64 }, (_, i) => ({ channel: i & 15, events, starts })) });
  };
  expect([...notesOf(drums(20), null, 60)]).toHaveLength(64 * 8 * 20);
  expect(() => [...notesOf(drums(2000), null, 60)]).toThrow("damaged");
});

test("beats begin after a count-in, and of two equally common gaps the first is the period", () => {
  // Two beats of 0.15 seconds lead up to 0.3, where the steady half seconds begin.
  expect(beatTimes(song({ tempo: 400, changes: [[2 * BEAT, 120]] }), 1.5).times).toEqual(
    Float64Array.of(0.3, 0.8, 1.3),
  );
  expect(beatTimes(song({ tempo: 200, changes: [[2 * BEAT, 120]] }), 1).times[0]).toBe(0);
  // The gaps are 0.5 twice, then 0.4 twice.
  expect(beatTimes(song({ changes: [[2 * BEAT, 150]] }), 1.9).period).toBe(0.5);
  expect(beatTimes(song({}), 0.4).period).toBe(0);
});
