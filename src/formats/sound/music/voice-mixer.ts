/** One voice into the mix, from its first sample to its last. */
import type { DecodedSample } from "./bank.ts";
import { panGains, volumeGain } from "./curves.ts";
import { gainIn, stretchesOf } from "./envelope.ts";
import { type Voice, volumeAt } from "./macro.ts";
import { BEND_CENTRE } from "./sequence.ts";
import type { Level, PlayedNote } from "./timeline.ts";

/** The game's own output rate. */
export const RATE = 32000;
const DEFAULT_GAIN = 0.95;
/** Levels, pan and pitch are worked out anew each millisecond. */
const BLOCK = 32;
/**
 * How far a full bend goes either way: a value of 0 is 2 semitones down, BEND_CENTRE is none.
 */
const BEND_SEMITONES = 2;

/**
 * Voices add to what is there, so the buffers must start at zero. mixVoice takes the length from
 * `left` alone, and the other three should match it.
 */
export type Mix = Record<"left" | "right" | "sendLeft" | "sendRight", Float32Array<ArrayBuffer>>;

/** Reads a level at times that only go forward. */
class Cursor {
  value: number;
  /** When it changes next. */
  until = -Infinity;
  /**
   * The first change not yet taken up; it never goes back.
   */
  private next = 0;

  constructor(private readonly level: Level) {
    this.value = level.initial;
  }

  /**
   * With changes at seconds 1 and 2, moving to 1.5 takes the first value and sets `until` to 2. Of
   * several changes at one time, the last wins.
   */
  moveTo(time: number): void {
    const { changes } = this.level;
    while (this.next < changes.length && changes[this.next]!.time <= time)
      this.value = changes[this.next++]!.value;
    this.until = changes[this.next]?.time ?? Infinity;
  }
}

/**
 * The playing state of one voice. mixVoice sets the gain, `follow` works out loudness and pitch,
 * and `add` writes samples with them. `follow` must come first, since the step and the four gains
 * start at 0.
 */
class Sounding {
  gain = 0;
  /** What the envelope does to the gain from one sample to the next. */
  times = 1;
  plus = 0;
  /**
   * Counts in the sample's own samples, with a fraction; `step` is how far it goes for each output
   * sample.
   */
  private position = 0;
  private step = 0;
  private left = 0;
  private right = 0;
  private sendLeft = 0;
  private sendRight = 0;
  private readonly cursors: Record<
    "volume" | "expression" | "pan" | "reverb" | "bend" | "modulation",
    Cursor
  >;
  private readonly allCursors: Cursor[];
  /**
   * In seconds from the note's start, as the macro counts; 0 without ramps.
   */
  private readonly rampsEnd: number;
  /**
   * In seconds of the song. Starting at -Infinity makes the first `follow` work everything out.
   */
  private levelsHoldUntil = -Infinity;

  constructor(
    private readonly note: PlayedNote,
    private readonly voice: Voice,
    private readonly sample: DecodedSample,
  ) {
    const { volume, expression, pan, reverb, bend, modulation } = note.channel;
    this.cursors = {
      volume: new Cursor(volume),
      expression: new Cursor(expression),
      pan: new Cursor(pan),
      reverb: new Cursor(reverb),
      bend: new Cursor(bend),
      modulation: new Cursor(modulation),
    };
    this.allCursors = Object.values(this.cursors);
    this.rampsEnd = voice.ramps.reduce((end, { to }) => Math.max(end, to), 0);
  }

  /** Takes up the channel's and the macro's changes at `t` seconds of the sample. */
  follow(t: number): void {
    // Three clocks meet here. For a note at second 10 whose voice starts 0.25 later, a `t` of 0.5
    // is macro time 0.75 and song time 10.75.
    const macroTime = this.voice.start + t;
    const songTime = this.note.time + macroTime;
    const changed = songTime >= this.levelsHoldUntil;
    if (changed) {
      for (const cursor of this.allCursors) cursor.moveTo(songTime);
      const nextChange = this.allCursors.reduce((soonest, { until }) => Math.min(soonest, until), Infinity);
      // During a ramp the volume keeps moving, so the hold ends at once and the next block works
      // out the gains again.
      this.levelsHoldUntil = macroTime < this.rampsEnd ? songTime : nextChange;
      this.setGains(macroTime);
    }
    if (changed || this.voice.vibrato) this.setPitch(macroTime);
  }

  private setGains(macroTime: number): void {
    const { volume, expression, pan, reverb } = this.cursors;
    // Each factor of 127 leaves the level as it is: 127 from the macro with volume 100 and
    // expression 127 gives 100.
    const level = (((volumeAt(this.voice, macroTime) * volume.value) / 127) * expression.value) / 127;
    const dry = (volumeGain(level) * DEFAULT_GAIN) / 32768;
    // Reverb scales the level before the volume curve, not the gain after it. At 127 for both, the
    // curve is given 128.
    const send = (volumeGain((((level * reverb.value) / 127) * 128) / 127) * DEFAULT_GAIN) / 32768;
    const [left, right] = panGains(pan.value);
    this.left = dry * left;
    this.right = dry * right;
    this.sendLeft = send * left;
    this.sendRight = send * right;
  }

  private setPitch(macroTime: number): void {
    const { key, detune, vibrato } = this.voice;
    const { bend, modulation } = this.cursors;
    let semitones =
      key + detune / 100 - this.sample.rootKey + ((bend.value - BEND_CENTRE) * BEND_SEMITONES) / BEND_CENTRE;
    if (vibrato) {
      // Modulation runs to 14 bits, of which the upper 7 count: 8192 becomes 64 / 128, half the
      // depth. At 0 a modulated vibrato is still.
      const depth = vibrato.depth * (vibrato.modulated ? (modulation.value >> 7) / 128 : 1);
      semitones +=
        depth * Math.sin((2 * Math.PI * (macroTime - vibrato.time + vibrato.phase)) / vibrato.period);
    }
    // The exponential is 2 to the power of semitones / 12. A sample at 16000 played an octave
    // above its root key steps by 0.5 * 2 = 1.
    this.step = (this.sample.rate / RATE) * Math.exp((semitones / 12) * Math.LN2);
  }

  /** The first sample of a block at which nothing may be as it was. */
  steadyUntil(n: number): number {
    const nextBlock = n - (n % BLOCK) + BLOCK;
    if (this.voice.vibrato) return nextBlock;
    // Turned into output samples from the voice's start, then rounded down to a block, since
    // mixVoice calls `follow` only at multiples of BLOCK. A change at sample 100 stops the run at
    // 96, and `follow` takes it up at 128.
    const change = (this.levelsHoldUntil - this.note.time - this.voice.start) * RATE;
    return Math.max(nextBlock, Math.floor(change / BLOCK) * BLOCK);
  }

  /** Adds the output samples `from` to `to`; false once the sample has run out. */
  add(mix: Mix, from: number, to: number): boolean {
    const { samples, loop } = this.sample;
    const { left, right, sendLeft, sendRight } = mix;
    const {
      step,
      times,
      plus,
      left: toLeft,
      right: toRight,
      sendLeft: toSendLeft,
      sendRight: toSendRight,
    } = this;
    const sends = toSendLeft !== 0 || toSendRight !== 0;
    // From this index on there is no next sample in line to blend with, so a loop wraps and a
    // plain sample ends.
    const last = (loop ? loop.end : samples.length) - 1;
    let { position, gain } = this;
    for (let n = from | 0, end = to | 0; n < end; n++) {
      let i = position | 0;
      let next = i + 1;
      // Written as a negation so that NaN lands here too and ends the voice.
      if (!(position < last)) {
        if (!loop || !Number.isFinite(position)) return false;
        // The remainder serves steps longer than the loop: in a loop from 100 to 150, position 203
        // becomes 103.
        if (position >= loop.end) position = loop.start + ((position - loop.end) % (loop.end - loop.start));
        i = position | 0;
        // The loop's last sample blends into its first, which avoids a jump at the seam.
        next = i < last ? i + 1 : loop.start;
      }
      const point = samples[i]!;
      const value = (point + (samples[next]! - point) * (position - i)) * gain;
      left[n]! += value * toLeft;
      right[n]! += value * toRight;
      if (sends) {
        sendLeft[n]! += value * toSendLeft;
        sendRight[n]! += value * toSendRight;
      }
      position += step;
      // Stepped after use, so the first sample of a stretch has exactly the gain that gainIn gave.
      gain = gain * times + plus;
    }
    this.position = position;
    this.gain = gain;
    return true;
  }
}

/** Says how many output samples it sounded for. */
export function mixVoice(mix: Mix, note: PlayedNote, voice: Voice, sample: DecodedSample): number {
  const first = Math.floor((note.time + voice.start) * RATE);
  // Drum hits and bells ring to their end however short the note.
  const releaseAt = voice.envelope || sample.loop ? voice.release - voice.start : Infinity;
  const sounding = new Sounding(note, voice, sample);
  // Runs on across stretches, so position and blocks carry over when the envelope moves to its
  // next part.
  let n = 0;
  for (const stretch of stretchesOf(voice.envelope, releaseAt)) {
    const end = Math.min(Math.ceil(stretch.to * RATE), mix.left.length - first);
    // A stretch that starts at zero and doesn't rise by a slope stays silent, as growth only
    // multiplies; the voice ends there.
    if (!stretch.gain && !stretch.slope) break;
    sounding.gain = gainIn(stretch, n / RATE);
    // Growth and slope are per second; these turn them into a factor and an addend per output
    // sample.
    sounding.times = Math.exp(stretch.growth / RATE);
    sounding.plus = stretch.slope / RATE;
    while (n < end) {
      if (n % BLOCK === 0) sounding.follow(n / RATE);
      const to = Math.min(end, sounding.steadyUntil(n));
      if (!sounding.add(mix, first + n, first + to)) return n;
      n = to;
    }
  }
  return n;
}
