/**
 * Builds a whole WAV file in memory: a 44-byte header, then `data` unchanged; options left out
 * describe 16-bit mono PCM at 16000 Hz.
 */
type Sound = { rate?: number; channels?: number; bits?: number; format?: number };

export function wavFile(
  data: Uint8Array,
  { rate = 16000, channels = 1, bits = 16, format = 1 }: Sound = {},
): Buffer {
  const head = Buffer.alloc(44);
  head.write("RIFF....WAVEfmt ");
  // This size leaves out the first 8 bytes of the file, hence 44 - 8 = 36.
  head.writeUInt32LE(36 + data.length, 4);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(format, 20);
  head.writeUInt16LE(channels, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE((rate * channels * bits) / 8, 28);
  head.writeUInt16LE((channels * bits) / 8, 32);
  head.writeUInt16LE(bits, 34);
  head.write("data", 36);
  head.writeUInt32LE(data.length, 40);
  return Buffer.concat([head, data]);
}
