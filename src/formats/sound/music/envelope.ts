/** A voice's envelope: attack, decay, sustain and release. */
import { dataView } from "../../bytes.ts";
import { MIDI_TIME, within } from "./curves.ts";

/** Times in seconds. One that isn't linear decays and releases in steps of half a decibel. */
export type Envelope = { linear: boolean; attack: number; decay: number; sustain: number; release: number };

/**
 * A stretch of a voice's life in which its gain follows one rule, so that the mixer needs one multiplication and one
 * addition a sample: from `gain` it goes on by `slope` a second, or is multiplied by e^`growth` a second.
 */
export type Stretch = { from: number; to: number; gain: number; slope: number; growth: number };

const SILENT_STEP = 193;
const GROWTH_PER_STEP = -Math.LN10 / 40;
const NO_SCALE = -0x80000000;
const ADSR_SIZE = 8;
const DLS_SIZE = 20;
/** What keeps a voice without an envelope from ending in a click. */
const PLAIN_RELEASE = 0.05;

const attenuation = (step: number): number => 10 ** (-step / 40);
const attenuationIndex = (gain: number): number =>
  within(Math.round(-40 * Math.log10(Math.max(gain, 1e-6))), 0, SILENT_STEP);
const sustainOf = (level: number): number => (Math.min(128, level) / 128) ** 2;

/** The two kinds of envelope table are the bank's only little-endian data. */
export function envelopeOf(
  curve: Uint8Array | undefined,
  dls: boolean,
  velocity: number,
  key: number,
): Envelope | null {
  if (!curve || curve.length < (dls ? DLS_SIZE : ADSR_SIZE)) return null;
  const table = dataView(curve);
  const word = (at: number) => table.getUint16(at, true);
  if (!dls) {
    const sustain = Math.min(0x7fff, word(4) * 8) / 0x7fff;
    return { linear: true, attack: word(0) / 1000, decay: word(2) / 1000, sustain, release: word(6) / 1000 };
  }
  const timeCents = (at: number, scaleAt: number, by: number) => {
    const scale = table.getInt32(scaleAt, true);
    const cents = table.getInt32(at, true) + (scale === NO_SCALE ? 0 : Math.trunc((by * scale) / 128));
    return 2 ** (cents / 65536 / 1200);
  };
  return {
    linear: false,
    attack: timeCents(0, 12, velocity),
    decay: timeCents(4, 16, key),
    sustain: sustainOf(word(8) >> 5),
    release: word(10) / 1000,
  };
}

export function envelopeFromControllers([
  attack = 0,
  decay = 0,
  sustain = 0,
  release = 0,
]: number[]): Envelope {
  const seconds = (value: number) => (MIDI_TIME[value] ?? 0) / 1000;
  return {
    linear: false,
    attack: seconds(attack),
    decay: seconds(decay),
    sustain: sustainOf(sustain),
    release: seconds(release),
  };
}

const straight = (from: number, span: number, gain: number, target: number): Stretch => ({
  from,
  to: from + span,
  gain,
  slope: (target - gain) / span,
  growth: 0,
});

const inSteps = (from: number, span: number, step: number, target: number): Stretch => ({
  from,
  to: from + span,
  gain: attenuation(step),
  slope: 0,
  growth: (GROWTH_PER_STEP * (target - step)) / span,
});

export const gainIn = ({ from, gain, slope, growth }: Stretch, time: number): number =>
  growth ? gain * Math.exp(growth * (time - from)) : gain + slope * (time - from);

function whileHeld({ linear, attack, decay, sustain }: Envelope): Stretch[] {
  const step = attenuationIndex(sustain);
  const fall = linear
    ? straight(attack, decay, 1, sustain)
    : inSteps(attack, (decay * step) / SILENT_STEP, 0, step);
  const level = linear || !sustain ? sustain : attenuation(step);
  return [straight(0, attack, 0, 1), fall, straight(fall.to, Infinity, level, level)].filter(
    ({ from, to }) => to > from,
  );
}

function afterRelease({ linear, release }: Envelope, at: number, level: number): Stretch {
  if (linear) return straight(at, level > 0 ? release : 0, level, 0);
  const step = attenuationIndex(level);
  return inSteps(at, (release * (SILENT_STEP - step)) / SILENT_STEP, step, SILENT_STEP);
}

/** A voice's whole life from its sample's start; after the last stretch it has died away. */
export function stretchesOf(given: Envelope | null, releaseAt: number): Stretch[] {
  const envelope = given ?? { linear: true, attack: 0, decay: 0, sustain: 1, release: PLAIN_RELEASE };
  const held = whileHeld(envelope);
  const letGo = held.find(({ to }) => releaseAt < to);
  if (!letGo) return held;
  return [
    ...held.map((stretch) => ({ ...stretch, to: Math.min(stretch.to, releaseAt) })),
    afterRelease(envelope, releaseAt, Math.max(0, gainIn(letGo, Math.max(0, releaseAt)))),
  ].filter(({ from, to }) => to > from);
}
