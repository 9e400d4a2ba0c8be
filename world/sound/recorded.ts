/** XD's music: scores recorded by a little studio of the world's own, as streams. */
import type { DiscPart } from "../discs/disc-part.ts";
import { drumKit, type Instrument, TUNED_INSTRUMENTS, TURN } from "./instruments.ts";
import type { Score } from "./score.ts";
import { type StreamParts, xdStreams } from "./streams.ts";

const RATE = 32000;
/** The silence before a stream's first beat. */
export const LEAD_IN = 0.2;
const FIRST_ARCHIVE = 700;

/** One note at full strength. */
function sounded(
  { wave, rate, rootKey, loopStart, adsr, vibrato = 0 }: Instrument,
  note: { seconds: number; key: number },
): Float32Array {
  // Without an adsr the level stays full for the note's length, and the 9 makes a slow fade after
  // it.
  const [attack, decay, sustain, release] = adsr ?? [0, 0, 1, 9];
  // Wave samples per output sample: a 16000 Hz wave played an octave above its root key moves on
  // by 0.5 * 2 = 1.
  const step = (rate / RATE) * (adsr ? 2 ** ((note.key - rootKey) / 12) : 1);
  const count = Math.ceil((note.seconds + (adsr ? release : wave.length / rate)) * RATE);
  const sound = new Float32Array(count);
  for (let n = 0, place = 0; n < count; n++) {
    // A wave without a loop ends the note early here. One with a loop first blends its last sample
    // into the loop's first, then jumps back and keeps the fraction: with 1000 samples and a loop
    // from 200, place 1000.5 becomes 200.5.
    if (place >= wave.length - 1) {
      if (loopStart === undefined) return sound.subarray(0, n);
      if (place >= wave.length) place -= wave.length - loopStart;
    }
    const time = n / RATE;
    // `held` stops at the note's end, which freezes the level there for the release to fade out.
    // With attack 0.1, decay 0.4 and sustain 0.5, the level after 0.3 seconds is 1 - 0.5 * 0.2 /
    // 0.4 = 0.75.
    const held = Math.min(time, note.seconds);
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
  // What would run past the track's end is dropped; a `first` beyond the end gives a negative
  // count and adds nothing.
  const count = Math.min(sound.length, track.length - first);
  for (let n = 0; n < count; n++) track[first + n]! += sound[n]! * gain;
}

function record(score: Score): Float32Array[] {
  const secondsOf = (beats: number) => (beats * 60) / score.bpm;
  // A looping song stops right at its last beat, where it goes back; one that plays once gets
  // another second to ring out.
  const length = Math.round((LEAD_IN + secondsOf(score.beats) + (score.loopBeat === null ? 1 : 0)) * RATE);
  const sides = [new Float32Array(length), new Float32Array(length)];
  const kit = drumKit();
  for (const { instrument, volume, pan, reverb, notes } of score.players) {
    const tuned = instrument === "drums" ? null : TUNED_INSTRUMENTS[instrument]();
    const track = new Float32Array(length);
    const sounds = new Map<string, Float32Array>();
    for (const { beat, length: beats, key, velocity } of notes) {
      // Velocity is left out of the name because mixIn applies it, so notes alike in key and
      // length share one rendering.
      const name = `${key} ${beats}`;
      const sound = sounds.get(name) ?? sounded(tuned ?? kit.get(key)!, { seconds: secondsOf(beats), key });
      sounds.set(name, sound);
      const first = Math.round((LEAD_IN + secondsOf(beat)) * RATE);
      mixIn(track, sound, first, ((velocity * volume) / 127 ** 2) ** 2);
    }
    for (const [right, side] of sides.entries()) {
      mixIn(side, track, 0, Math.sqrt(right ? pan / 127 : 1 - pan / 127));
      // An echo in time with the music, later on the right.
      mixIn(side, track, Math.round(secondsOf(right ? 1 : 0.5) * RATE), reverb / 250);
    }
  }
  // The players' sum can pass full scale; tanh bends it softly back between -1 and 1.
  for (const side of sides) for (let n = 0; n < length; n++) side[n] = Math.tanh(side[n]!);
  return sides;
}

/**
 * A frame of 14 samples fills 16 nibbles, the first two being its header. Sample 30 is the third
 * of frame 2, so its nibble is 2 * 16 + 2 + 2 = 36.
 */
const nibbleOf = (sample: number): number => Math.floor(sample / 14) * 16 + (sample % 14) + 2;

function recorded(score: Score): StreamParts {
  const channels = record(score);
  const nibbleAt = (seconds: number) => nibbleOf(Math.round((LEAD_IN + seconds) * RATE));
  const loop =
    score.loopBeat === null
      ? undefined
      : { start: nibbleAt((score.loopBeat * 60) / score.bpm), end: nibbleOf(channels[0]!.length - 1) };
  return { channels, rate: RATE, blockSize: 0x2000, loop };
}

/** The songs get the sound ids from 1 on. */
export const streamedMusic = (songs: { name: string; score: Score }[]): DiscPart =>
  xdStreams(
    songs.map(({ name, score }, i) => ({
      file: `stm_${name.startsWith("me_") ? "me" : "bgm"}_${name}.fsys`,
      number: FIRST_ARCHIVE + i,
      sounds: [[i + 1, recorded(score)]],
    })),
    { songs: songs.map((_, i) => i + 1) },
  );
