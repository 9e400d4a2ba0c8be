/** A WAV file of 16-bit samples; those of several channels take turns. */
export function wav(samples: Int16Array, rate: number, channels = 1): Uint8Array<ArrayBuffer> {
  const size = samples.length * 2;
  const file = new Uint8Array(44 + size);
  const view = new DataView(file.buffer);
  const text = (at: number, letters: string) => {
    for (let i = 0; i < letters.length; i++) file[at + i] = letters.charCodeAt(i);
  };
  text(0, "RIFF");
  view.setUint32(4, 36 + size, true);
  text(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, channels, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * 2 * channels, true);
  view.setUint16(32, 2 * channels, true);
  view.setUint16(34, 16, true);
  text(36, "data");
  view.setUint32(40, size, true);
  for (let i = 0; i < samples.length; i++) view.setInt16(44 + i * 2, samples[i]!, true);
  return file;
}

/** A mix as a WAV file, clipped softly: voices that add up past full scale bend instead of breaking. */
export function wavStereo(
  left: Float32Array,
  right: Float32Array,
  rate: number,
  length = left.length,
): Uint8Array<ArrayBuffer> {
  const samples = new Int16Array(length * 2);
  for (let i = 0; i < samples.length; i++)
    samples[i] = Math.round(Math.tanh((i % 2 ? right : left)[i >> 1] ?? 0) * 32767);
  return wav(samples, rate, 2);
}
