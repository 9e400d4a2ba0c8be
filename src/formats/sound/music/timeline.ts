/** A sequence's tracks gathered into one run of notes, and what changes on each channel while they sound. */
import { CHANNELS, type ChannelSetup } from "./bank.ts";
import { within } from "./curves.ts";
import type { Note } from "./macro.ts";
import { BEND_CENTRE, readPattern, readPatternStreams, type Sequence } from "./sequence.ts";
import { TICKS_PER_BEAT, tickClock } from "./sequence-time.ts";

/** A value over the song's seconds. */
export type Level = { initial: number; changes: { time: number; value: number }[] };

/**
 * Every note of a channel carries the same object, so the levels must be complete and sorted
 * before the first note is handed out.
 */
type Channel = Record<"volume" | "expression" | "pan" | "reverb" | "bend" | "modulation" | "pedal", Level>;

export type PlayedNote = Note & { time: number; program: number; drums: boolean; channel: Channel };

/**
 * `time` is in seconds of the song. A note also keeps its tick, since its length in seconds
 * depends on the tempos it passes through.
 */
type Cue = { time: number; channel: number } & (
  | { kind: "program"; value: number }
  | { kind: "controller"; controller: number; value: number }
  | { kind: "note"; tick: number; key: number; velocity: number; length: number }
);

/**
 * A controller that is neither here nor among the envelope's is dropped by gather.
 */
const LEVELS: Partial<Record<number, keyof Channel>> = {
  7: "volume",
  10: "pan",
  11: "expression",
  64: "pedal",
  91: "reverb",
};
/** Attack, decay, sustain and release, for the macros that take their envelope from the channel. */
const ENVELOPE_CONTROLLERS = new Set([20, 22, 23, 24]);
const PEDAL_DOWN = 64;
/**
 * Counted from 0, so this is MIDI's channel 10.
 */
const DRUM_CHANNEL = 9;

/**
 * The lists of changes are made afresh for each channel because gather pushes into them.
 */
function newChannel(setup: ChannelSetup | undefined): Channel {
  const from = (initial: number): Level => ({ initial, changes: [] });
  return {
    volume: from(setup?.volume ?? 100),
    expression: from(127),
    pan: from(setup?.pan ?? 64),
    reverb: from(setup?.reverb ?? 0),
    bend: from(BEND_CENTRE),
    modulation: from(0),
    pedal: from(0),
  };
}

/** Fills the channels' levels, and gives the rest in the order it is played: what is set before the notes. */
function gather(song: Sequence, channels: Channel[]): Cue[] {
  const clock = tickClock(song);
  const cues: Cue[] = [];
  for (const { channel, entries } of song.tracks) {
    const change = (name: keyof Channel, tick: number, value: number) =>
      channels[channel]![name].changes.push({ time: clock(tick), value });
    for (const { time: base, program, volume, pattern, transpose, velocityAdd } of entries) {
      // Pushed before the pattern's own events. As sorting is stable, a program change at the
      // pattern's first tick comes later and wins over the entry's.
      if (program !== null) cues.push({ kind: "program", time: clock(base), channel, value: program });
      if (volume !== null) change("volume", base, volume);
      const { bend, modulation } = readPatternStreams(song, pattern);
      for (const { time, value } of bend) change("bend", base + time, value);
      for (const { time, value } of modulation) change("modulation", base + time, value);
      for (const event of readPattern(song, pattern)) {
        const tick = base + event.time;
        const time = clock(tick);
        if (event.kind === "note") {
          // Transposing may leave MIDI's range: key 120 raised by 12 is held at 127.
          const key = within(event.key + transpose, 0, 127);
          const velocity = within(event.velocity + velocityAdd, 0, 127);
          cues.push({ kind: "note", time, channel, tick, key, velocity, length: event.length });
        } else if (event.kind === "program" || ENVELOPE_CONTROLLERS.has(event.controller)) {
          cues.push({ ...event, time, channel });
        } else {
          const level = LEVELS[event.controller];
          if (level) change(level, tick, event.value);
        }
      }
    }
  }
  // Tracks are read one after another and may share a channel, so its changes can be out of order
  // here. Cursor and heldUntil both rely on rising times.
  for (const { changes } of channels.flatMap((channel) => Object.values(channel)))
    changes.sort((a, b) => a.time - b.time);
  // At equal times a note goes last, so a program set at that moment by another track already
  // counts for it.
  return cues.sort((a, b) => a.time - b.time || Number(a.kind === "note") - Number(b.kind === "note"));
}

/** A note that ends under the pedal lasts until that is let go, if it ever is. */
function heldUntil({ changes }: Level, end: number): number {
  // The last change up to the note's end decides, and without one the pedal is up. With 127 at
  // second 1 and 0 at second 3, a note ending at 2 lasts until 3; if no release follows, it still
  // ends at 2.
  const down = (changes.findLast(({ time }) => time <= end)?.value ?? 0) >= PEDAL_DOWN;
  return down ? (changes.find(({ time, value }) => time > end && value < PEDAL_DOWN)?.time ?? end) : end;
}

/** The notes that start before `seconds`, played once through. */
export function* notesOf(
  song: Sequence,
  setup: ChannelSetup[] | null,
  seconds: number,
): Generator<PlayedNote> {
  const clock = tickClock(song);
  const channels = Array.from({ length: CHANNELS }, (_, i) => newChannel(setup?.[i]));
  const states = channels.map((_, i) => ({
    program: setup?.[i]?.program ?? 0,
    controllers: new Map<number, number>(),
  }));
  // gather reads the whole song before the first note is yielded, whatever `seconds` is, so damage
  // in a late pattern fails at once.
  for (const cue of gather(song, channels)) {
    const state = states[cue.channel]!;
    // A controller change replaces the map instead of altering it, because notes already yielded
    // hold the old one and must keep the values they started with.
    if (cue.kind === "program") state.program = cue.value;
    else if (cue.kind === "controller")
      state.controllers = new Map(state.controllers).set(cue.controller, cue.value);
    else if (cue.time >= 0 && cue.time < seconds) {
      // The end is looked up from its own tick, so changes of tempo within the note count.
      // `tickSeconds` is an average over the beat that follows the note's start.
      const { time, tick, key, velocity, length } = cue;
      const channel = channels[cue.channel]!;
      yield {
        time,
        key,
        velocity,
        seconds: heldUntil(channel.pedal, clock(tick + length)) - time,
        tickSeconds: (clock(tick + TICKS_PER_BEAT) - time) / TICKS_PER_BEAT,
        controllers: state.controllers,
        program: state.program & 0x7f,
        drums: cue.channel === DRUM_CHANNEL,
        channel,
      };
    }
  }
}
