/** Whether a file holds the kind of music that its name promises, as far as its beginning tells. */

const LAYER_3 = { bits: 0x06, is: 0x02 };
/** Kilobits a second by MPEG-1 and by its later versions, then samples a second. */
const BITRATES = [
  [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
] as const;
const RATES = [44100, 48000, 32000];
const RATE_DIVIDED: Readonly<Record<number, number>> = { 3: 1, 2: 2, 0: 4 };
/** Fewer could be found in anything. */
const FRAMES = 3;

/** The length of the MP3 frame that begins here, or 0 where none does. */
function frameLength(bytes: Uint8Array, at: number): number {
  const [sync = 0, second = 0, third = 0] = bytes.subarray(at, at + 3);
  const version = (second >> 3) & 3;
  const divided = RATE_DIVIDED[version];
  if (sync !== 0xff || second < 0xe0 || (second & LAYER_3.bits) !== LAYER_3.is || !divided) return 0;
  const bitrate = BITRATES[version === 3 ? 0 : 1][third >> 4];
  const rate = RATES[(third >> 2) & 3];
  if (!bitrate || !rate) return 0;
  const samplesInBytes = version === 3 ? 144 : 72;
  return Math.floor((samplesInBytes * bitrate * 1000 * divided) / rate) + ((third >> 1) & 1);
}

function beginFrames(bytes: Uint8Array, at: number, count = FRAMES): boolean {
  const length = count && frameLength(bytes, at);
  return !count || (length > 0 && beginFrames(bytes, at + length, count - 1));
}

const textAt = (bytes: Uint8Array, at: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(at, at + length));

/** How long the tag before the music is, which may hold a whole picture. */
export function tagLength(head: Uint8Array): number {
  if (textAt(head, 0, 3) !== "ID3") return 0;
  return 10 + head.subarray(6, 10).reduce((length, byte) => length * 128 + (byte & 0x7f), 0);
}

const KINDS: Readonly<Record<string, (bytes: Uint8Array) => boolean>> = {
  ".mp3": (bytes) => bytes.some((byte, at) => byte === 0xff && beginFrames(bytes, at)),
  ".flac": (bytes) => textAt(bytes, 0, 4) === "fLaC",
  ".wav": (bytes) => /^(RIFF|RF64)/.test(textAt(bytes, 0, 4)) && textAt(bytes, 8, 4) === "WAVE",
  ".ogg": (bytes) => textAt(bytes, 0, 4) === "OggS" && textAt(bytes, 0, 4096).includes("\x01vorbis"),
};

/** `bytes` begin behind the tag. */
export const holdsMusic = (extension: string, bytes: Uint8Array): boolean =>
  KINDS[extension]?.(bytes) ?? false;
