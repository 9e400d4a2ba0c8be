/** What every measure of a song's study stands on: one channel at about 8 kHz, and its spectra. */

export type Sound = { readonly left: Float32Array; readonly right: Float32Array; readonly rate: number };
export type Mono = { samples: Float32Array; rate: number; factor: number };

export const clamp = (value: number, low: number, high: number): number =>
  Math.max(low, Math.min(high, value));

const monos = new WeakMap<Sound, Mono>();

/** Made once for a sound. */
export function monoOf(sound: Sound): Mono {
  const known = monos.get(sound);
  if (known) return known;
  const { left, right, rate } = sound;
  const factor = Math.max(1, Math.floor(rate / 8000));
  const samples = new Float32Array(Math.floor(left.length / factor));
  for (let i = 0; i < samples.length; i++) {
    let sum = 0;
    for (let k = i * factor; k < (i + 1) * factor; k++) sum += left[k]! + right[k]!;
    samples[i] = sum / (2 * factor);
  }
  const mono = { samples, rate: rate / factor, factor };
  monos.set(sound, mono);
  return mono;
}

const twiddles = new Map<number, { cos: Float64Array; sin: Float64Array }>();

function twiddlesOf(size: number) {
  const table = (of: (angle: number) => number) =>
    new Float64Array(size / 2).map((_, k) => of((2 * Math.PI * k) / size));
  if (!twiddles.has(size)) twiddles.set(size, { cos: table(Math.cos), sin: table(Math.sin) });
  return twiddles.get(size)!;
}

/** The forward transform in place, not normalised; the length is a power of two. */
function fft(re: Float64Array, im: Float64Array): void {
  const n = re.length;
  for (let i = 1, j = 0; i < n; i++) {
    let bit = n >> 1;
    for (; j & bit; bit >>= 1) j ^= bit;
    j ^= bit;
    if (i >= j) continue;
    const real = re[i]!;
    const imaginary = im[i]!;
    re[i] = re[j]!;
    im[i] = im[j]!;
    re[j] = real;
    im[j] = imaginary;
  }
  const { cos, sin } = twiddlesOf(n);
  for (let half = 1, stride = n >> 1; half < n; half <<= 1, stride >>= 1) {
    for (let start = 0; start < n; start += half * 2) {
      for (let a = start, k = 0; a < start + half; a++, k += stride) {
        const b = a + half;
        const real = re[b]! * cos[k]! + im[b]! * sin[k]!;
        const imaginary = im[b]! * cos[k]! - re[b]! * sin[k]!;
        re[b] = re[a]! - real;
        im[b] = im[a]! - imaginary;
        re[a]! += real;
        im[a]! += imaginary;
      }
    }
  }
}

/**
 * Gives the magnitudes of the block that starts at a sample, under a Hann window. A block that would reach outside
 * the song is moved in. Every call fills the same array.
 */
export function spectrumOf({ samples }: Mono, size: number): (start: number) => Float64Array {
  const hann = new Float64Array(size).map((_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / (size - 1)));
  const re = new Float64Array(size);
  const im = new Float64Array(size);
  const magnitudes = new Float64Array(size);
  return (start) => {
    const from = clamp(Math.round(start), 0, samples.length - size);
    const length = Math.min(size, samples.length - from);
    for (let i = 0; i < length; i++) re[i] = samples[from + i]! * hann[i]!;
    re.fill(0, length);
    im.fill(0);
    fft(re, im);
    for (let k = 0; k < size; k++) magnitudes[k] = Math.sqrt(re[k]! * re[k]! + im[k]! * im[k]!);
    return magnitudes;
  };
}

const BANDS = { block: 1024, low: 80, high: 3800 };

/** The hertz at a band's lower edge; the bands are even in pitch. */
export const bandEdge = (band: number, count: number): number =>
  BANDS.low * (BANDS.high / BANDS.low) ** (band / count);

/** Gives each band's mean magnitude around a sample. */
export function bandsOf(mono: Mono, count: number): (centre: number) => Float64Array {
  const spectrum = spectrumOf(mono, BANDS.block);
  const edges = Array.from({ length: count + 1 }, (_, band) =>
    Math.round(bandEdge(band, count) / (mono.rate / BANDS.block)),
  );
  return (centre) => {
    const magnitudes = spectrum(centre - BANDS.block / 2);
    return new Float64Array(count).map((_, band) =>
      mean(magnitudes, edges[band]!, Math.max(edges[band]! + 1, edges[band + 1]!)),
    );
  };
}

/** A band's level as it is heard. */
export const loudness = (level: number): number => Math.log(1 + 50 * level);

/** Of the values from `from` up to `to` that there are. */
export function mean(values: ArrayLike<number>, from = 0, to = values.length): number {
  const first = Math.max(0, from);
  const end = Math.min(values.length, to);
  let sum = 0;
  for (let i = first; i < end; i++) sum += values[i]!;
  return end > first ? sum / (end - first) : 0;
}

export const smooth = (values: Float64Array, reach: number): Float64Array =>
  values.map((_, i) => mean(values, i - reach, i + reach + 1));
