/** Which notes sound in each step, and from them the key (the Krumhansl–Schmuckler method) and the register. */
import type { Profile } from "./profile.ts";
import { clamp, mean, monoOf, type Sound, smooth, spectrumOf } from "./spectrum.ts";

/** Krumhansl and Kessler's profiles, from the tonic up. */
const KS_MAJOR = [6.35, 2.23, 3.48, 2.33, 4.38, 4.09, 2.52, 5.19, 2.39, 3.66, 2.29, 2.88];
const KS_MINOR = [6.33, 2.68, 3.52, 5.38, 2.6, 3.53, 2.54, 4.75, 3.98, 2.69, 3.34, 3.17];
/** A minor key fits its relative major nearly as well, which would put plain minor music on the major side. */
const MAJOR_BIAS = 0.05;
const BLOCK = 4096;
const NOTES = { lowest: 65, highest: 1600, outOfTune: 0.34 };
const SILENT = 1e-9;

type NotesTrack = Pick<Profile, "register" | "mode" | "key"> & { strength: Float32Array };

function noteBins(rate: number): { bin: number; pitch: number; pitchClass: number }[] {
  return Array.from({ length: BLOCK / 2 }, (_, bin) => bin).flatMap((bin) => {
    const hertz = (bin * rate) / BLOCK;
    const pitch = 69 + 12 * Math.log2(hertz / 440);
    const inTune = Math.abs(pitch - Math.round(pitch)) <= NOTES.outOfTune;
    return hertz >= NOTES.lowest && hertz <= NOTES.highest && inTune
      ? [{ bin, pitch, pitchClass: Math.round(pitch) % 12 }]
      : [];
  });
}

/** The tonic at which a profile has the highest Pearson coefficient with the notes heard. */
function bestFit(heard: number[], profile: number[]): { tonic: number; fit: number } {
  const [heardMean, profileMean] = [mean(heard), mean(profile)];
  const spread = (values: number[], middle: number) =>
    values.reduce((sum, value) => sum + (value - middle) ** 2, 0);
  const even = heard.every((value) => value === heard[0]);
  const scale = even ? 0 : 1 / Math.sqrt(spread(heard, heardMean) * spread(profile, profileMean));
  let best = { tonic: 0, fit: -2 };
  for (let tonic = 0; tonic < 12; tonic++) {
    let sum = 0;
    for (let i = 0; i < 12; i++)
      sum += (heard[i]! - heardMean) * (profile[(i - tonic + 12) % 12]! - profileMean);
    if (sum * scale > best.fit) best = { tonic, fit: sum * scale };
  }
  return best;
}

/** Over `count` steps of `size` samples; the key is that of the `reach` steps to each side. */
export function pitchTrack(sound: Sound, count: number, size: number, reach = 24): NotesTrack {
  const mono = monoOf(sound);
  const spectrum = spectrumOf(mono, BLOCK);
  const bins = noteBins(mono.rate);
  const series = () => new Float32Array(count);
  const track = { register: series(), mode: series(), strength: series(), key: new Uint8Array(count) };
  const chroma = Array.from({ length: 12 }, () => new Float64Array(count));
  for (let step = 0; step < count; step++) {
    const magnitudes = spectrum(((step + 0.5) * size) / mono.factor - BLOCK / 2);
    let heard = 0;
    let high = 0;
    let total = 0;
    for (const { bin, pitch, pitchClass } of bins) {
      const level = magnitudes[bin]!;
      chroma[pitchClass]![step]! += Math.sqrt(level);
      total += Math.sqrt(level);
      heard += level;
      high += level * pitch;
    }
    for (const note of chroma) note[step] = total > SILENT ? note[step]! / total : 1 / 12;
    // From about E2 to about C7.
    track.register[step] = heard > SILENT ? clamp((high / heard - 40) / 56, 0, 1) : 0.5;
  }
  const around = chroma.map((note) => smooth(note, reach));
  for (let step = 0; step < count; step++) {
    const heard = around.map((note) => note[step]!);
    const major = bestFit(heard, KS_MAJOR);
    const minor = bestFit(heard, KS_MINOR);
    const best = major.fit >= minor.fit ? major : minor;
    track.mode[step] = clamp((major.fit - minor.fit - MAJOR_BIAS) / 0.12, -1, 1);
    track.key[step] = best.tonic;
    track.strength[step] = best.fit;
  }
  return track;
}
