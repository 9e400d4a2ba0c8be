/*
 * Checks a WAV file's marks, chunks and format before any sound is counted, and returns its
 * measures without the sound itself.
 */
import { dataView, latin1, marked } from "../formats/bytes.ts";

const PCM = 1;
const MOST_SAMPLES = 32000 * 4;

type Cry = { rate: number; channels: number; bits: number; samples: number };

function chunksOf(wav: Uint8Array): Map<string, DataView> {
  const chunks = new Map<string, DataView>();
  // Chunks start after the 12 bytes of the RIFF header; fewer than 8 bytes left can't hold
  // another.
  for (let at = 12; at + 8 <= wav.length; ) {
    const [tag, size] = [latin1(wav, at, at + 4), dataView(wav).getUint32(at + 4, true)];
    if (at + 8 + size > wav.length) throw new Error("is cut short");
    if (!chunks.has(tag)) chunks.set(tag, dataView(wav.subarray(at + 8, at + 8 + size)));
    // Odd chunks are padded to an even length: a size of 5 moves on by 14.
    at += 8 + size + (size % 2);
  }
  return chunks;
}

/** Fails with a short reason unless the game can play this WAV file. */
export function readCry(wav: Uint8Array): Cry {
  if (!marked(wav, "RIFF") || !marked(wav, "WAVE", 8)) throw new Error("isn't a WAV file");
  const chunks = chunksOf(wav);
  const [format, data] = [chunks.get("fmt "), chunks.get("data")];
  if (!format || format.byteLength < 16 || !data) throw new Error("is cut short");
  const [channels, rate, bits] = [
    format.getUint16(2, true),
    format.getUint32(4, true),
    format.getUint16(14, true),
  ];
  if (format.getUint16(0, true) !== PCM || ![8, 16].includes(bits) || ![1, 2].includes(channels))
    throw new Error("must be PCM of 8 or 16 bits, mono or stereo");
  if (rate < 8000 || rate > 48000) throw new Error("must be from 8000 to 48000 Hz");
  // One sample spans all channels: 16-bit stereo takes 4 bytes, so 10 bytes hold 2 samples and the
  // rest is ignored.
  const samples = Math.floor(data.byteLength / ((channels * bits) / 8));
  if (!samples) throw new Error("holds no sound");
  // The limit counts samples, not time: 128000 last 16 seconds at 8000 Hz.
  if (samples > MOST_SAMPLES)
    throw new Error(`is longer than ${MOST_SAMPLES} samples (4 seconds at 32000 Hz)`);
  return { rate, channels, bits, samples };
}
