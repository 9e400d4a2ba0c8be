/*
 * Tests the way from a game disc to a Pokémon's cry as a WAV file, along with the ADPCM decoder
 * and the WAV writer on their own. Discs are assembled from small parts and written to a temporary
 * folder, because the reader opens them by path. Each disc test makes its own reader, so nothing
 * one of them has kept can answer for another.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { assembleDisc } from "../../../world/discs/assemble.ts";
import type { DiscPart } from "../../../world/discs/disc-part.ts";
import { type Cry, colosseumCries, voices } from "../../../world/sound/cries.ts";
import { xdStreams } from "../../../world/sound/streams.ts";
import type { GameId } from "../../settings/games.ts";
import * as images from "../disc/image-file.ts";
import { decodeAdpcm } from "./dsp-adpcm.ts";
import { create } from "./pokemon-cries.ts";
import { wav } from "./wav.ts";

const folder = mkdtempSync(join(tmpdir(), "cries-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The path depends on the game alone: a second disc of the same game overwrites the first, which
 * the last test uses to change a file under its reader.
 */
function discOf(game: GameId, ...parts: DiscPart[]): string {
  const path = join(folder, `${game}.iso`);
  writeFileSync(path, assembleDisc(game, parts));
  return path;
}

/**
 * Skips the 44 bytes of header. It reads the whole underlying buffer, so the file must start at
 * that buffer's first byte.
 */
const samplesOf = (file: Uint8Array) => [...new Int16Array(file.buffer.slice(44))];
const rateOf = (file: Uint8Array) => new DataView(file.buffer).getUint32(24, true);

// In the first case the third sample has no nibble left and is worked out as if it were 0: (1025 +
// 1024) / 2048 rounds down to 1.
test("the decoder rounds down, clamps and fills up", () => {
  const coefficients = [0, 0, -1025, 0, 32767, 32767, ...new Array(10).fill(0)];
  // Predictor 1: a sample of 1, then (-1025 + 1024) / 2048, which is a little below zero.
  expect([...decodeAdpcm(Uint8Array.of(0x10, 0x10), 3, coefficients)]).toEqual([1, -1, 1]);
  // Predictor 2 at the greatest scale passes 32 bits.
  expect([...decodeAdpcm(Uint8Array.of(0x2f, 0x77, 0x88), 4, coefficients)]).toEqual([
    32767, 32767, 32767, 32767,
  ]);
  expect([...decodeAdpcm(Uint8Array.of(0x2f, 0x88, 0x88), 3, coefficients)]).toEqual([
    -32768, -32768, -32768,
  ]);
  // A starting history, as a stream has.
  expect([...decodeAdpcm(Uint8Array.of(0x10), 1, coefficients, 2, 0)]).toEqual([-1]);
  // Predictor 0 at scale 2 turns the nibbles 1 and -1 into 2 and -2. The 18 samples after them
  // have no data, and the last 6 would even need a second frame.
  expect([...decodeAdpcm(Uint8Array.of(0x01, 0x1f), 20, coefficients)]).toEqual([
    2,
    -2,
    ...new Array(18).fill(0),
  ]);
});

test("a WAV file is its header and its samples", () => {
  // Numbers are little-endian: 28000000 is 40, the 36 bytes of header that follow it plus 4 of
  // samples, and feff is -2.
  const file = Buffer.from(wav(Int16Array.of(1, -2), 11025));
  expect(file.toString("hex")).toBe(
    "52494646280000005741564566" + "6d74201000000001000100112b0000225600000200100064617461040000000100feff",
  );
  expect(wav(new Int16Array(), 8000)).toHaveLength(44);
});

test("Colosseum's cries are found through the game's own tables", () => {
  // At 16 samples it is longer than the 14 of one ADPCM frame, so decoding has to cross into a
  // second.
  const wave = [1, 2, 3, -4, 5, 6, 7, -8, 0, 1, 1, 1, 1, 1, 2, 3];
  const cries: Cry[] = [
    { sound: 100, wave, exponent: 4 },
    { sound: 1235, wave: [5], group: 9, key: 72 },
    { sound: 102, wave: [5], format: 1 },
    { sound: 103, wave: [5], count: 330751 },
    // More samples than the sample file holds.
    { sound: 104, wave: [5], count: 5000 },
  ];
  // A later row of the same Pokémon gives no other cry.
  const rows = voices("colosseum", [
    [25, 100],
    [25, 101],
    [251, 1235],
  ]);
  const rom = discOf("colosseum", colosseumCries(cries), rows);
  const reader = create();
  expect([25, 251, 99].map((national) => reader.soundOf(rom, national))).toEqual([100, 1235, null]);
  // Exponent 4 scales each nibble by 2 ** 4.
  expect(samplesOf(reader.wav(rom, 100)!)).toEqual(wave.map((nibble) => nibble * 16));
  expect(rateOf(reader.wav(rom, 100)!)).toBe(11025);
  // Key 72 plays an octave above the sample's root key, which doubles 11025.
  expect(rateOf(reader.wav(rom, 1235)!)).toBe(22050);
  // The tables list 104 although its samples can't be read, since its size is held against the
  // file only when the cry is asked for. 102 has another format and 103 is too long, so both are
  // left out.
  expect([100, 104, 102, 103, 5, -1, 1236, 1.5].map((sound) => reader.tablesOf(rom).has(sound))).toEqual([
    true,
    true,
    ...new Array(6).fill(false),
  ]);
  expect([102, 103, 104, 1236].map((sound) => reader.wav(rom, sound))).toEqual([null, null, null, null]);
});

test("XD's cries are streams, mixed to one channel", () => {
  const file = "stm_se_nakigoe1.fsys";
  // Both pairs add up to -1, and half of that is rounded down to -1, not to 0.
  const channels = [
    [3, -4],
    [-4, 3],
  ];
  const streams = xdStreams([
    {
      file,
      number: 0x900,
      sounds: [
        [3, { channels, rate: 24000 }],
        [4, { channels: [[1, 2, 3]] }],
      ],
    },
    { file: "stm_bgm_title.fsys", number: 0x901, sounds: [[5, { channels: [[1]] }]] },
  ]);
  const rom = discOf("xd", streams, voices("xd", [[7, 4]]));
  const reader = create();
  expect(reader.soundOf(rom, 7)).toBe(4);
  expect(samplesOf(reader.wav(rom, 4)!)).toEqual([1, 2, 3]);
  expect(samplesOf(reader.wav(rom, 3)!)).toEqual([-1, -1]);
  expect(rateOf(reader.wav(rom, 3)!)).toBe(24000);
  // A song is no cry.
  expect([reader.tablesOf(rom).has(5), reader.wav(rom, 5)]).toEqual([false, null]);
});

// Three openings are expected: the one that fails, one for the tables and one for the cry. The
// failure must not be kept, or the tables could never be read afterwards.
test("a disc is opened once for its tables and once for a cry, until the file changes or a reading failed", () => {
  const opened = vi.spyOn(images, "openImageFile");
  const rom = discOf("colosseum", colosseumCries([{ sound: 1, wave: [1] }]));
  const reader = create();
  opened.mockImplementationOnce(() => {
    throw new Error("EIO: i/o error, open");
  });
  expect(() => reader.soundOf(rom, 1)).toThrow("EIO");
  for (let i = 0; i < 3; i++) expect(reader.tablesOf(rom).has(1)).toBe(true);
  // toBe asks for the very same object, so the second call must not decode again.
  expect(reader.wav(rom, 1)).toBe(reader.wav(rom, 1));
  expect(opened).toHaveBeenCalledTimes(3);

  discOf("colosseum");
  // Sets a time far in the past, so the file's time differs even if both writes fall within one
  // tick of the clock.
  utimesSync(rom, 1, 1);
  expect(() => reader.tablesOf(rom)).toThrow("The game disc has no Pokémon cries.");
});
