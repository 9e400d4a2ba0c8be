/** Reads the PNG files that players bring. Its failures are short reasons: the caller puts the image's name in front. */
import { constants, inflateSync } from "node:zlib";
import { latin1, marked, u32 } from "../bytes.ts";
import type { Picture } from "./gx-texture.ts";

const SIGNATURE = "\x89PNG\r\n\x1a\n";
const HEADER_END = 33;
const [GREY, RGB, PALETTE, GREY_ALPHA, RGBA] = [0, 2, 3, 4, 6];
const CHANNELS: Readonly<Record<number, number>> = {
  [GREY]: 1,
  [RGB]: 3,
  [PALETTE]: 1,
  [GREY_ALPHA]: 2,
  [RGBA]: 4,
};

const cutShort = () => new Error("is cut short");
const otherKind = () => new Error("is a kind of PNG this can't read: save it as 8-bit RGBA, not interlaced");

const beginsAsPng = (bytes: Uint8Array): boolean => marked(bytes, SIGNATURE);

function chunksOf(bytes: Uint8Array): (type: string) => Buffer {
  const chunks: [type: string, body: Uint8Array][] = [];
  for (let at = SIGNATURE.length; at + 8 <= bytes.length; ) {
    const [type, end] = [latin1(bytes, at + 4, at + 8), at + 8 + u32(bytes, at)];
    if (type === "IEND") break;
    if (end > bytes.length) throw cutShort();
    chunks.push([type, bytes.subarray(at + 8, end)]);
    at = end + 4;
  }
  return (wanted) => Buffer.concat(chunks.filter(([type]) => type === wanted).map(([, body]) => body));
}

/** Never more than the header's size calls for: a few bytes can unpack to gigabytes. */
function inflate(packed: Buffer, size: number): Buffer {
  let rows: Buffer;
  try {
    rows = inflateSync(packed, {
      maxOutputLength: size,
      chunkSize: Math.max(size + 1, constants.Z_MIN_CHUNK),
    });
  } catch (error) {
    throw error instanceof RangeError ? otherKind() : cutShort();
  }
  if (rows.length < size) throw cutShort();
  return rows;
}

function paeth(left: number, above: number, corner: number): number {
  const toLeft = Math.abs(above - corner);
  const toAbove = Math.abs(left - corner);
  const toCorner = Math.abs(left + above - 2 * corner);
  if (toLeft <= toAbove && toLeft <= toCorner) return left;
  return toAbove <= toCorner ? above : corner;
}

/**
 * By a row's filter, what undoes it in place; `step` is the bytes of a pixel. Each is a function of its own because
 * the engine, when it meets a branch for the first time, gives up the quick code of the whole function.
 */
const UNFILTER: readonly ((row: Uint8Array, above: Uint8Array, step: number) => void)[] = [
  () => {},
  (row, _, step) => {
    for (let i = step; i < row.length; i++) row[i]! += row[i - step]!;
  },
  (row, above) => {
    for (let i = 0; i < row.length; i++) row[i]! += above[i]!;
  },
  (row, above, step) => {
    for (let i = 0; i < step; i++) row[i]! += above[i]! >> 1;
    for (let i = step; i < row.length; i++) row[i]! += (row[i - step]! + above[i]!) >> 1;
  },
  (row, above, step) => {
    for (let i = 0; i < step; i++) row[i]! += above[i]!;
    for (let i = step; i < row.length; i++) row[i]! += paeth(row[i - step]!, above[i]!, above[i - step]!);
  },
];

type RowWriter = (row: Uint8Array, pixels: Uint8Array) => void;

function fromPalette(depth: number, colours: Uint8Array, alphas: Uint8Array): RowWriter {
  if (!colours.length) throw cutShort();
  return (row, pixels) => {
    for (let at = 0, bit = 0; at < pixels.length; at += 4, bit += depth) {
      const index = (row[bit >> 3]! >> (8 - depth - (bit & 7))) & ((1 << depth) - 1);
      for (let channel = 0; channel < 3; channel++) pixels[at + channel] = colours[index * 3 + channel] ?? 0;
      pixels[at + 3] = alphas[index] ?? 255;
    }
  };
}

/** `key` names the one colour that is transparent, 16 bits a channel. */
function fromChannels(kind: number, key: Uint8Array): RowWriter {
  if (kind === RGBA) return (row, pixels) => pixels.set(row);
  const [channels, next] = [CHANNELS[kind]!, kind === RGB ? 1 : 0];
  const [red, green, blue] = [key[1] ?? -1, key[1 + next * 2], key[1 + next * 4]];
  return (row, pixels) => {
    for (let at = 0, from = 0; at < pixels.length; at += 4, from += channels) {
      const r = row[from]!;
      const g = row[from + next]!;
      const b = row[from + next * 2]!;
      if (kind !== GREY_ALPHA && r === red && g === green && b === blue) continue;
      pixels[at] = r;
      pixels[at + 1] = g;
      pixels[at + 2] = b;
      pixels[at + 3] = kind === GREY_ALPHA ? row[from + 1]! : 255;
    }
  };
}

export function decodePng(bytes: Uint8Array, { maxSide = 1024 } = {}): Picture {
  if (!beginsAsPng(bytes)) throw new Error("isn't a PNG image");
  if (bytes.length < HEADER_END) throw cutShort();
  const [width, height] = marked(bytes, "IHDR", 12) ? [u32(bytes, 16), u32(bytes, 20)] : [0, 0];
  if (!width || !height || Math.max(width, height) > maxSide)
    throw new Error(`has no size, or is over ${maxSide} pixels on a side`);
  const [depth, kind, interlaced] = [bytes[24]!, bytes[25]!, bytes[28]];
  const channels = CHANNELS[kind];
  if (!channels || interlaced || !(kind === PALETTE ? [1, 2, 4, 8] : [8]).includes(depth)) throw otherKind();

  const chunk = chunksOf(bytes);
  const length = Math.ceil((width * channels * depth) / 8);
  const { buffer, byteOffset } = inflate(chunk("IDAT"), height * (length + 1));
  const rows = new Uint8Array(buffer, byteOffset, height * (length + 1));
  const write =
    kind === PALETTE ? fromPalette(depth, chunk("PLTE"), chunk("tRNS")) : fromChannels(kind, chunk("tRNS"));
  const size = width * height * 4;
  // RGBA's rows are pixels already, and only close up where they lie: a large picture's memory isn't taken twice.
  const rgba = kind === RGBA ? rows.subarray(0, size) : new Uint8Array(size);
  let above: Uint8Array = new Uint8Array(length);
  for (let y = 0, at = 0; y < height; y++, at += length + 1) {
    const row = rows.subarray(at + 1, at + 1 + length);
    const undo = UNFILTER[rows[at]!];
    if (!undo) throw otherKind();
    undo(row, above, channels);
    const pixels = rgba.subarray(y * width * 4, (y + 1) * width * 4);
    write(row, pixels);
    above = kind === RGBA ? pixels : row;
  }
  return { width, height, rgba };
}
