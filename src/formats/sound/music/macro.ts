/** From a note to its voices: a program's keymaps and layers lead to macros, which are run once, ahead of mixing. */
import { s8, u8, u16, u32 } from "../../bytes.ts";
import type { Bank } from "./bank.ts";
import { between, within } from "./curves.ts";
import { type Envelope, envelopeFromControllers, envelopeOf } from "./envelope.ts";

export type Note = {
  key: number;
  velocity: number;
  seconds: number;
  /** How long a tick of the song lasts at the note. */
  tickSeconds: number;
  controllers: ReadonlyMap<number, number>;
};

/**
 * The volume goes in a straight line from `start` to `end`, then stays at `end` until the next
 * ramp; equal times make a jump.
 */
type Ramp = { from: number; to: number; start: number; end: number };
type Vibrato = { depth: number; period: number; phase: number; modulated: boolean; time: number };

/** Times are seconds from the note's start. */
export type Voice = {
  sample: number | null;
  key: number;
  /** In cents. */
  detune: number;
  envelope: Envelope | null;
  start: number;
  /**
   * Infinity until the macro gives a key-off; runMacro sets a time before it returns.
   */
  release: number;
  vibrato: Vibrato | null;
  /** Its volume before the first ramp. */
  volume: number;
  /**
   * In order of `from`, because a run's time never goes back; volumeAt depends on that.
   */
  ramps: Ramp[];
};

const COMMAND = {
  end: 0x00,
  stop: 0x01,
  wait: 0x04,
  waitMs: 0x07,
  setAdsr: 0x0c,
  scaleVolume: 0x0d,
  envelope: 0x0f,
  startSample: 0x10,
  stopSample: 0x11,
  keyOff: 0x12,
  fadeIn: 0x14,
  adsrFromCtrl: 0x16,
  addKey: 0x18,
  setKey: 0x19,
  vibrato: 0x1c,
};
const STEP = 8;
const NONE = 0xffff;
const KINDS = { macro: 0, keymap: 1, layer: 2 };
const KEYMAP_ENTRY = 8;
const LAYER_ENTRY = 12;
/**
 * The note's own object is at depth 0, so four hops are followed; this also ends a keymap or layer
 * that leads back to itself.
 */
const DEEPEST = 4;
/** Layers of layers multiply: only a damaged pool asks for more objects than this for one note. */
const MOST_OBJECTS = 256;

const byte = (word: number, index: number): number => (word >>> (index * 8)) & 0xff;
const signed = (word: number, index: number): number => (byte(word, index) << 24) >> 24;
const asKey = (key: number): number => within(key, 0, 127);

/**
 * The last ramp begun by `time` decides: halfway from 0.2 to 0.6 it gives 0.4. A jump has `time >=
 * to` as soon as it counts, so nothing is divided by its zero length.
 */
export function volumeAt({ volume, ramps }: Voice, time: number): number {
  let value = volume;
  for (const { from, to, start, end } of ramps) {
    if (time < from) break;
    value = time >= to ? end : start + ((end - start) * (time - from)) / (to - from);
  }
  return value;
}

/** A macro under way; `a` and `b` are the two words of the step in hand. */
type Run = { bank: Bank; note: Note; voice: Voice; time: number; a: number; b: number };

const isReleased = (voice: Voice): boolean => voice.release !== Infinity;
/**
 * The upper half of `b` is in milliseconds if bit 8 is set, otherwise in ticks.
 */
const timeField = ({ b, note }: Run): number => (b >>> 16) * (b & 0x100 ? 0.001 : note.tickSeconds);

/**
 * Bit 8 of `a` lets the note's end cut the wait short: 3 s begun at 0 in a note of 2 s end at 2.
 * The outer max keeps time from going back if the note is already over. A wait without end that
 * nothing can cut short takes no time, since the macro is run ahead and has to finish.
 */
function afterWait({ a, b, note, voice, time }: Run): number {
  const wait = b >>> 16 === NONE ? Infinity : (b >>> 16) / 1000;
  const untilKeyOff = a & 0x100 && !isReleased(voice);
  if (untilKeyOff) return Math.max(time, Math.min(time + wait, note.seconds));
  return wait === Infinity ? time : time + wait;
}

/**
 * A share of `base` plus a fixed part, at most 1, then looked up in a curve if the step names one
 * with 128 values. The curve's id is split over both words, its low byte in `a`. A volume of 1
 * through a curve that holds 64 at its end becomes 64/127, about 0.504.
 */
function scaledVolume({ bank, a, b }: Run, base: number, unit: number): number {
  const volume = Math.min(1, (base * byte(a, 1)) / unit + byte(a, 2) / 127);
  const id = byte(a, 3) | (byte(b, 0) << 8);
  const curve = id === NONE ? undefined : bank.tables.get(id);
  return curve && curve.length >= 128 ? between(curve, within(volume * 127, 0, 127)) / 127 : volume;
}

/**
 * A wave that goes down first gets a positive depth and starts half a period in. The sign of the
 * keys then holds for the cents too: -1 key and 50 cents give 1.5. A period of 0 ends the vibrato.
 */
function vibratoOf(run: Run): Vibrato | null {
  const period = timeField(run);
  if (!period) return null;
  const keys = signed(run.a, 1);
  const cents = signed(run.a, 2);
  const downFirst = keys < 0 || (keys === 0 && cents < 0);
  return {
    depth: downFirst ? -keys + Math.abs(cents) / 100 : keys + cents / 100,
    period,
    phase: downFirst ? period / 2 : 0,
    modulated: (byte(run.a, 3) & 3) !== 0,
    time: run.time,
  };
}

function obey(command: number, run: Run): void {
  const { bank, note, voice, time, a, b } = run;
  switch (command) {
    case COMMAND.wait:
    case COMMAND.waitMs:
      run.time = afterWait(run);
      break;
    case COMMAND.setAdsr:
      voice.envelope = envelopeOf(
        bank.tables.get((a >>> 8) & 0xffff),
        byte(a, 3) !== 0,
        note.velocity,
        note.key,
      );
      break;
    case COMMAND.adsrFromCtrl:
      voice.envelope = envelopeFromControllers(
        [byte(a, 1), byte(a, 2), byte(a, 3), byte(b, 0)].map((number) => note.controllers.get(number) ?? 0),
      );
      break;
    case COMMAND.scaleVolume: {
      // If byte 1 of `b` is set, the starting volume is scaled, otherwise the volume at this
      // moment.
      const end = scaledVolume(run, byte(b, 1) ? voice.volume : volumeAt(voice, time), 127);
      voice.ramps.push({ from: time, to: time, start: end, end });
      break;
    }
    case COMMAND.envelope:
    case COMMAND.fadeIn: {
      const now = volumeAt(voice, time);
      const to = time + Math.max(timeField(run), 0.001);
      voice.ramps.push({
        from: time,
        to,
        start: command === COMMAND.fadeIn ? 0 : now,
        end: scaledVolume(run, now, 128),
      });
      break;
    }
    case COMMAND.startSample:
      voice.sample = (a >>> 8) & 0xffff;
      voice.start = time;
      break;
    case COMMAND.stopSample:
    case COMMAND.keyOff:
      if (!isReleased(voice)) voice.release = time;
      break;
    case COMMAND.addKey:
      // Byte 3 chooses the note's key over the voice's key so far; steps without it add up.
      voice.key = asKey((byte(a, 3) ? note.key : voice.key) + signed(a, 1));
      voice.detune = signed(a, 2);
      break;
    case COMMAND.setKey:
      voice.key = byte(a, 1) & 0x7f;
      voice.detune = signed(a, 2);
      break;
    case COMMAND.vibrato:
      voice.vibrato = vibratoOf(run);
      break;
  }
}

function runMacro(bank: Bank, steps: Uint8Array, note: Note): Voice {
  const voice: Voice = {
    sample: null,
    key: note.key,
    detune: 0,
    envelope: null,
    start: 0,
    release: Infinity,
    vibrato: null,
    volume: note.velocity / 127,
    ramps: [],
  };
  const run: Run = { bank, note, voice, time: 0, a: 0, b: 0 };
  for (let at = 0; at + STEP <= steps.length; at += STEP) {
    run.a = u32(steps, at);
    run.b = u32(steps, at + 4);
    const command = run.a & 0x7f;
    if (command === COMMAND.end || command === COMMAND.stop) break;
    obey(command, run);
  }
  // Without a key-off the voice is held until the note ends or the macro's waits are over,
  // whichever is later: a wait of 3 s in a note of 2 s releases at 3.
  if (!isReleased(voice)) voice.release = Math.max(run.time, note.seconds);
  return voice;
}

/** The objects that a keymap or a layer hands a note on to. */
function* partsOf(bank: Bank, id: number, note: Note): Generator<[id: number, note: Note]> {
  const { key, velocity } = note;
  const keymap = id >> 14 === KINDS.keymap && bank.keymaps.get(id);
  if (keymap && keymap.length >= (key + 1) * KEYMAP_ENTRY) {
    const at = key * KEYMAP_ENTRY;
    yield [u16(keymap, at), { ...note, key: asKey(key + s8(keymap, at + 2)) }];
  }
  const layer = id >> 14 === KINDS.layer && bank.layers.get(id);
  if (!layer || layer.length < 4) return;
  // The count is followed only as far as there are bytes for it.
  const end = Math.min(layer.length, 4 + u32(layer, 0) * LAYER_ENTRY);
  for (let at = 4; at + LAYER_ENTRY <= end; at += LAYER_ENTRY) {
    if (key < u8(layer, at + 2) || key > u8(layer, at + 3)) continue;
    yield [
      u16(layer, at),
      {
        ...note,
        key: asKey(key + s8(layer, at + 4)),
        velocity: Math.floor((velocity * u8(layer, at + 5)) / 127),
      },
    ];
  }
}

export function voicesFor(bank: Bank, object: number, played: Note): Voice[] {
  const voices: Voice[] = [];
  // One count for the whole tree, since depth alone doesn't bound how widely layers branch.
  let met = 0;
  const follow = (id: number, note: Note, depth: number): void => {
    if (id === NONE || depth > DEEPEST || ++met > MOST_OBJECTS) return;
    const steps = id >> 14 === KINDS.macro && bank.macros.get(id);
    if (steps) voices.push(runMacro(bank, steps, note));
    for (const [part, moved] of partsOf(bank, id, note)) follow(part, moved, depth + 1);
  };
  follow(object, played, 0);
  return voices.filter(({ sample }) => sample !== null);
}
