/** XD's music: scores recorded by a little studio of the world's own, as streams with the tables that lead to them. */
import { block, join, roundUp } from "../bytes.ts";
import type { DiscPart } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { encodeAdpcm, PREDICTORS } from "./adpcm.ts";
import { drumKit, type Instrument, TUNED_INSTRUMENTS, TURN } from "./instruments.ts";
import type { Score } from "./score.ts";

const RATE = 32000;
/** The silence before a stream's first beat. */
export const LEAD_IN = 0.2;
const BLOCK = 0x2000;
const FIRST_ARCHIVE = 700;

/** One note at full strength. */
function sounded(
  { wave, rate, rootKey, loopStart, adsr, vibrato = 0 }: Instrument,
  note: { seconds: number; key: number },
): Float32Array {
  const [attack, decay, sustain, release] = adsr ?? [0, 0, 1, 9];
  // The key changes the speed only for instruments with an adsr; the others play at their own
  // pitch.
  const step = (rate / RATE) * (adsr ? 2 ** ((note.key - rootKey) / 12) : 1);
  // Room for the note and its release, or for the note and one run of the wave. A wave without a
  // loop may end sooner and return a shorter view.
  const count = Math.ceil((note.seconds + (adsr ? release : wave.length / rate)) * RATE);
  const sound = new Float32Array(count);
  for (let n = 0, place = 0; n < count; n++) {
    if (place >= wave.length - 1) {
      if (loopStart === undefined) return sound.subarray(0, n);
      // Subtracting the loop's length instead of setting `place` to loopStart keeps the fraction,
      // and so the pitch. One subtraction is enough while a step is shorter than the loop.
      if (place >= wave.length) place -= wave.length - loopStart;
    }
    const time = n / RATE;
    const held = Math.min(time, note.seconds);
    // Dividing by 1 when decay is 0 avoids 0 / 0 as the attack ends, which would put NaN into the
    // sound.
    const level =
      held < attack ? held / attack : Math.max(sustain, 1 - ((1 - sustain) * (held - attack)) / (decay || 1));
    const i = Math.floor(place);
    const value = wave[i]! + ((wave[i + 1] ?? wave[loopStart!]!) - wave[i]!) * (place - i);
    sound[n] = value * level * (1 - (time - held) / release);
    place += vibrato ? step * (1 + (vibrato / 1731) * Math.sin(TURN * 5.5 * time)) : step;
  }
  return sound;
}

function mixIn(track: Float32Array, sound: Float32Array, first: number, gain: number): void {
  const count = Math.min(sound.length, track.length - first);
  for (let n = 0; n < count; n++) track[first + n]! += sound[n]! * gain;
}

function record(score: Score): Float32Array[] {
  const secondsOf = (beats: number) => (beats * 60) / score.bpm;
  // 128 beats at 120 bpm make 0.2 + 64 seconds, or 2054400 samples. Both sides have this length,
  // and `streamArchive` counts on that.
  const length = Math.round((LEAD_IN + secondsOf(score.beats) + (score.loopBeat === null ? 1 : 0)) * RATE);
  const sides = [new Float32Array(length), new Float32Array(length)];
  const kit = drumKit();
  for (const { instrument, volume, pan, reverb, notes } of score.players) {
    const tuned = instrument === "drums" ? null : TUNED_INSTRUMENTS[instrument]();
    const track = new Float32Array(length);
    // Holds renderings for this player alone, since the same key sounds different on another
    // instrument.
    const sounds = new Map<string, Float32Array>();
    for (const { beat, length: beats, key, velocity } of notes) {
      const name = `${key} ${beats}`;
      const sound = sounds.get(name) ?? sounded(tuned ?? kit.get(key)!, { seconds: secondsOf(beats), key });
      sounds.set(name, sound);
      const first = Math.round((LEAD_IN + secondsOf(beat)) * RATE);
      // Velocity and volume of 127 give a gain of 1; half the velocity gives a quarter of the
      // gain.
      mixIn(track, sound, first, ((velocity * volume) / 127 ** 2) ** 2);
    }
    for (const [right, side] of sides.entries()) {
      // The squares of the two sides' gains add up to 1, so pan moves a player without changing
      // its total power: 64 gives about 0.70 on the left and 0.71 on the right.
      mixIn(side, track, 0, Math.sqrt(right ? pan / 127 : 1 - pan / 127));
      // An echo in time with the music, later on the right.
      mixIn(side, track, Math.round(secondsOf(right ? 1 : 0.5) * RATE), reverb / 250);
    }
  }
  // This has to come after the last player, because it limits the whole mix and not its parts.
  for (const side of sides) for (let n = 0; n < length; n++) side[n] = Math.tanh(side[n]!);
  return sides;
}

/**
 * Counts in nibbles of one channel's frames, stepping over the two header nibbles of each: sample
 * 0 is nibble 2, and sample 14 opens the next frame at 18.
 */
const nibbleOf = (sample: number): number => Math.floor(sample / 14) * 16 + (sample % 14) + 2;

/**
 * Records the score and packs it as an archive of two entries, the header and the sound data with
 * the two sides taking turns.
 */
function streamArchive(score: Score, number: number): Uint8Array {
  const sides = record(score);
  const { length } = sides[0]!;
  const head = block(0xc0)
    .text(0, "I_SF")
    .u32(0x08, RATE, length)
    .u32(0x14, 2, BLOCK)
    .u16(0x40, ...PREDICTORS)
    .u16(0x80, ...PREDICTORS);
  // The lead-in is part of the recording, so the loop's start includes it: beat 16 at 120 bpm is
  // 8.2 seconds in, sample 262400, nibble 299886. A score without a loop leaves these words
  // unwritten.
  if (score.loopBeat !== null)
    head.u32(
      0x1c,
      1,
      nibbleOf(Math.round((LEAD_IN + (score.loopBeat * 60) / score.bpm) * RATE)),
      nibbleOf(length - 1),
    );
  // Each side is filled up to whole blocks so that its last turn is as long as the others: 20000
  // bytes become 24576, three turns.
  const frames = sides
    .map(encodeAdpcm)
    .map((bytes) => block(roundUp(bytes.length, BLOCK)).put(0, bytes).bytes);
  // The order is left, right, left, right, one block each. The left side's length sets the number
  // of turns for both.
  const turns = Array.from({ length: frames[0]!.length / BLOCK }, (_, i) =>
    frames.map((bytes) => bytes.subarray(i * BLOCK, (i + 1) * BLOCK)),
  );
  return archive(
    [
      { type: 0x14, data: head.bytes },
      { type: 0x15, data: join(...turns.flat()) },
    ],
    { number },
  );
}

/** The songs get the sound ids and the sound files from 1 on. */
export function streamedMusic(songs: { name: string; score: Score }[]): DiscPart {
  // Row 0 stays empty in both tables, so they need one row more than there are songs.
  const rows = songs.length + 1;
  const [sounds, soundFiles] = [block(rows * 12), block(rows * 12)];
  const files: Record<string, Uint8Array> = {};
  for (const [i, { name, score }] of songs.entries()) {
    // The sound's row names a row of the file table, and that one names the archive. The third
    // song has sound id 3, file row 3 and archive 702, the number that its archive is also given.
    sounds.u8((i + 1) * 12 + 2, 0x40).u16((i + 1) * 12 + 6, i + 1);
    soundFiles.u32((i + 1) * 12, FIRST_ARCHIVE + i);
    files[`stm_${name.startsWith("me_") ? "me" : "bgm"}_${name}.fsys`] = streamArchive(
      score,
      FIRST_ARCHIVE + i,
    );
  }
  // The counts must match the tables: the first two include the empty row, while the song list has
  // none.
  return {
    files,
    places: [
      [0x45ff0, sounds.bytes],
      [0x4a694, soundFiles.bytes],
      [0x4bffc, block(songs.length * 2).u16(0, ...songs.map((_, i) => i + 1)).bytes],
    ],
    counts: [
      [0xa63cc, rows],
      [0xa63d0, rows],
      [0xa63d8, songs.length],
    ],
  };
}
