/** Finds the beat in the sound itself, for a song whose sequence doesn't tell it. */
import type { BeatGrid } from "./grid.ts";
import { monoOf, type Sound, smooth, spectrumOf } from "./spectrum.ts";

/** How much the low and middle of the sound rise at each step; a drum hit is a spike. */
type Onsets = { strength: Float64Array; hop: number; start: number };

const WINDOW = 256;
const HIGHEST_HERTZ = 2400;
const FEWEST_STEPS = 200;

function onsets(sound: Sound, seconds: number): Onsets | null {
  const mono = monoOf(sound);
  const length = Math.floor(Math.min(sound.left.length, Math.floor(sound.rate * seconds)) / mono.factor);
  const hop = Math.max(1, Math.round(0.01 * mono.rate));
  const steps = Math.floor((length - WINDOW) / hop);
  if (steps < FEWEST_STEPS) return null;
  const spectrum = spectrumOf(mono, WINDOW);
  const levels = new Float64Array(Math.min(WINDOW / 2, Math.floor(HIGHEST_HERTZ / (mono.rate / WINDOW))));
  const flux = new Float64Array(steps);
  for (let t = 0; t < steps; t++) {
    const magnitudes = spectrum(t * hop);
    for (let bin = 1; bin < levels.length; bin++) {
      const level = Math.log(1 + (1000 * magnitudes[bin]!) / WINDOW);
      if (t) flux[t]! += Math.max(0, level - levels[bin]!);
      levels[bin] = level;
    }
  }
  const usual = smooth(flux, 50);
  return {
    strength: flux.map((value, t) => Math.max(0, value - usual[t]!)),
    hop: hop / mono.rate,
    start: WINDOW / 2 / mono.rate,
  };
}

function strengthAt({ strength, hop, start }: Onsets, time: number): number {
  const place = (time - start) / hop;
  if (place < 0 || place >= strength.length - 1) return 0;
  const i = Math.floor(place);
  return strength[i]! + (strength[i + 1]! - strength[i]!) * (place - i);
}

/** The tempo at which the curve is most like itself, leaning towards 120; null for one without any likeness. */
function roughTempo({ strength, hop }: Onsets, slowest: number, fastest: number): number | null {
  const steps = strength.length;
  const known = new Map<number, number>();
  function likenessAt(lag: number): number {
    if (lag >= steps) return 0;
    if (!known.has(lag)) {
      let sum = 0;
      for (let t = 0; t < steps - lag; t++) sum += strength[t]! * strength[t + lag]!;
      known.set(lag, sum / (steps - lag));
    }
    return known.get(lag)!;
  }
  /** Most beats end between two steps, and their likeness lies on both. */
  const likeness = (lag: number): number => likenessAt(lag - 1) + likenessAt(lag) + likenessAt(lag + 1);
  function repetition(tempo: number): number {
    const lag = Math.round(60 / (tempo * hop));
    return 2 * lag === steps ? 0 : likeness(lag) + 0.5 * likeness(2 * lag);
  }
  function bestFrom(from: number, to: number, score: (tempo: number) => number) {
    let best = { tempo: 0, score: 0 };
    for (let tempo = from; tempo <= to; tempo += 0.5) {
      const own = score(tempo);
      if (own > best.score) best = { tempo, score: own };
    }
    return best;
  }
  const { tempo } = bestFrom(
    slowest,
    fastest,
    (one) => repetition(one) * Math.exp(-0.5 * (Math.log2(one / 120) / 0.8) ** 2),
  );
  if (!tempo) return null;
  // A fast song's beat and a half lies nearer to 120 than its beat, but repeats less.
  const quicker = bestFrom(1.5 * tempo - 4, Math.min(fastest, 1.5 * tempo + 4), repetition);
  return quicker.score > bestFrom(tempo - 2, tempo + 2, repetition).score ? quicker.tempo : tempo;
}

type Comb = { period: number; phase: number; score: number };

/** Coarsely, then finely: a period that is off by a fraction of a percent is half a beat off by the song's end. */
function placeBeats(curve: Onsets, tempo: number, end: number): Comb & { confidence: number } {
  const { hop } = curve;
  let total = 0;
  let tries = 0;
  function bestPhase(period: number, from: number, to: number, step: number): Comb {
    let best = { period, phase: from, score: -1 };
    for (let i = 0, phase = from; phase < to; phase = from + ++i * step) {
      let score = 0;
      for (let time = phase; time < end; time += period) score += strengthAt(curve, time);
      total += score;
      tries++;
      if (score > best.score) best = { period, phase, score };
    }
    return best;
  }
  const around = (period: number, { phase }: Comb, hops: number) =>
    bestPhase(period, Math.max(0, phase - hops * hop), phase + hops * hop, hop / 8);
  const better = (held: Comb, tried: Comb) => (tried.score > held.score ? tried : held);

  let best: Comb = { period: 0, phase: 0, score: -1 };
  for (let k = 0; k <= 24; k++) {
    const period = (60 / tempo) * (0.97 + 0.0025 * k);
    best = better(best, bestPhase(period, 0, period, hop / 2));
  }
  const average = total / tries;
  const rough = best.period;
  for (let k = 0; k <= 40; k++) best = better(best, around(rough * (0.996 + 0.0002 * k), best, 1.5));
  // The games' songs have whole tempos.
  const whole = Math.round(60 / best.period);
  if (Math.abs(60 / best.period - whole) / whole < 0.003) {
    const exact = around(60 / whole, best, 2);
    if (exact.score >= 0.97 * best.score) best = exact;
  }
  return { ...best, confidence: best.score / (average || 1) };
}

export function analyze(sound: Sound, { seconds = 300, slowest = 60, fastest = 190 } = {}): BeatGrid | null {
  const curve = onsets(sound, seconds);
  const tempo = curve && roughTempo(curve, slowest, fastest);
  if (!curve || !tempo) return null;
  const end = Math.min(seconds, curve.strength.length * curve.hop);
  const { period, phase, confidence } = placeBeats(curve, tempo, end);
  const hits = [0, 0, 0, 0];
  for (let k = 0; phase + k * period < end; k++) hits[k % 4]! += strengthAt(curve, phase + k * period);
  return { period, offset: phase, bar: hits.indexOf(Math.max(...hits)), confidence, bpm: 60 / period };
}
