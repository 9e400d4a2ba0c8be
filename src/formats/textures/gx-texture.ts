/** The GameCube's texture formats as RGBA pixels, and the games' standalone texture files. */
import { u16, u32 } from "../bytes.ts";
import { I4, I8, IA4, IA8, PALETTE, PALETTE_COLOURS, paletteColours, RGB5A3, RGB565 } from "./gx-colours.ts";

export { PALETTE } from "./gx-colours.ts";

/** Four bytes a pixel (red, green, blue, alpha), rows from the top, straight alpha. */
export type Picture = { width: number; height: number; rgba: Uint8Array };

/** A texture as the disc holds it. HD texture packs name their pictures by these very bytes. */
export type DiscTexture = {
  data: Uint8Array;
  format: number;
  width: number;
  height: number;
  /** The palette's entries as stored; only colour-index formats have one. */
  palette?: Uint8Array | null;
};

export const GX = {
  I4: 0,
  I8: 1,
  IA4: 2,
  IA8: 3,
  RGB565: 4,
  RGB5A3: 5,
  RGBA8: 6,
  C4: 8,
  C8: 9,
  C14X2: 10,
  CMPR: 14,
} as const;

type Tile = { across: number; down: number; bytes: number };
const SQUARE8: Tile = { across: 8, down: 8, bytes: 32 };
const WIDE: Tile = { across: 8, down: 4, bytes: 32 };
const SQUARE4: Tile = { across: 4, down: 4, bytes: 32 };

const TILES: Readonly<Record<number, Tile>> = {
  [GX.I4]: SQUARE8,
  [GX.I8]: WIDE,
  [GX.IA4]: WIDE,
  [GX.IA8]: SQUARE4,
  [GX.RGB565]: SQUARE4,
  [GX.RGB5A3]: SQUARE4,
  [GX.RGBA8]: { across: 4, down: 4, bytes: 64 },
  [GX.C4]: SQUARE8,
  [GX.C8]: WIDE,
  [GX.C14X2]: SQUARE4,
  [GX.CMPR]: SQUARE8,
};

export function isColourIndex(format: number): boolean {
  return format === GX.C4 || format === GX.C8 || format === GX.C14X2;
}

/** A texture's size in bytes: whole tiles. 0 for an unrecognised format. */
export function textureSize(format: number, width: number, height: number): number {
  const tile = TILES[format];
  return tile ? Math.ceil(width / tile.across) * Math.ceil(height / tile.down) * tile.bytes : 0;
}

/**
 * What the tile loops share. They write whole tiles, so `out` is as wide and high as the tiles are, and no loop asks
 * whether a texel lies outside the image. Each writes a tile's row texel by texel: an inner loop takes twice as long.
 */
type Job = { source: Uint8Array; out: Uint32Array; width: number; height: number };

function nibbles({ source, out, width, height }: Job, colours: Uint32Array): void {
  let at = 0;
  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8) {
      for (let y = 0; y < 8; y++, at += 4) {
        const to = (top + y) * width + left;
        out[to] = colours[source[at]! >> 4]!;
        out[to + 1] = colours[source[at]! & 15]!;
        out[to + 2] = colours[source[at + 1]! >> 4]!;
        out[to + 3] = colours[source[at + 1]! & 15]!;
        out[to + 4] = colours[source[at + 2]! >> 4]!;
        out[to + 5] = colours[source[at + 2]! & 15]!;
        out[to + 6] = colours[source[at + 3]! >> 4]!;
        out[to + 7] = colours[source[at + 3]! & 15]!;
      }
    }
  }
}

function octets({ source, out, width, height }: Job, colours: Uint32Array): void {
  let at = 0;
  for (let top = 0; top < height; top += 4) {
    for (let left = 0; left < width; left += 8) {
      for (let y = 0; y < 4; y++, at += 8) {
        const to = (top + y) * width + left;
        out[to] = colours[source[at]!]!;
        out[to + 1] = colours[source[at + 1]!]!;
        out[to + 2] = colours[source[at + 2]!]!;
        out[to + 3] = colours[source[at + 3]!]!;
        out[to + 4] = colours[source[at + 4]!]!;
        out[to + 5] = colours[source[at + 5]!]!;
        out[to + 6] = colours[source[at + 6]!]!;
        out[to + 7] = colours[source[at + 7]!]!;
      }
    }
  }
}

function words({ source, out, width, height }: Job, colours: Uint32Array): void {
  // Only a colour index is shorter than its word: its two highest bits say nothing.
  const mask = colours.length - 1;
  let at = 0;
  for (let top = 0; top < height; top += 4) {
    for (let left = 0; left < width; left += 4) {
      for (let y = 0; y < 4; y++, at += 8) {
        const to = (top + y) * width + left;
        out[to] = colours[((source[at]! << 8) | source[at + 1]!) & mask]!;
        out[to + 1] = colours[((source[at + 2]! << 8) | source[at + 3]!) & mask]!;
        out[to + 2] = colours[((source[at + 4]! << 8) | source[at + 5]!) & mask]!;
        out[to + 3] = colours[((source[at + 6]! << 8) | source[at + 7]!) & mask]!;
      }
    }
  }
}

/** A texel whose alpha and red stand at `at`, and its green and blue 32 bytes on. */
function deepTexel(source: Uint8Array, at: number): number {
  return source[at + 1]! | (source[at + 32]! << 8) | (source[at + 33]! << 16) | (source[at]! << 24);
}

function rgba8({ source, out, width, height }: Job): void {
  let at = 0;
  for (let top = 0; top < height; top += 4) {
    for (let left = 0; left < width; left += 4, at += 32) {
      for (let y = 0; y < 4; y++, at += 8) {
        const to = (top + y) * width + left;
        out[to] = deepTexel(source, at);
        out[to + 1] = deepTexel(source, at + 2);
        out[to + 2] = deepTexel(source, at + 4);
        out[to + 3] = deepTexel(source, at + 6);
      }
    }
  }
}

/** `share` parts of one colour and the rest of another, channel by channel, rounded down; always opaque. */
function mix(a: number, b: number, share: number, parts: number): number {
  const rest = parts - share;
  const red = ((a & 255) * share + (b & 255) * rest) / parts;
  const green = (((a >> 8) & 255) * share + ((b >> 8) & 255) * rest) / parts;
  const blue = (((a >> 16) & 255) * share + ((b >> 16) & 255) * rest) / parts;
  return red | (green << 8) | (blue << 16) | 0xff000000;
}

function compressed({ source, out, width, height }: Job): void {
  const full = RGB565();
  const colours = new Uint32Array(4);
  let at = 0;
  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8) {
      for (let quarter = 0; quarter < 4; quarter++) {
        const first = (source[at]! << 8) | source[at + 1]!;
        const second = (source[at + 2]! << 8) | source[at + 3]!;
        const a = full[first]!;
        const b = full[second]!;
        colours[0] = a;
        colours[1] = b;
        colours[2] = first > second ? mix(a, b, 2, 3) : mix(a, b, 1, 2);
        colours[3] = first > second ? mix(a, b, 1, 3) : 0;
        at += 4;
        const corner = (top + (quarter >> 1) * 4) * width + left + (quarter & 1) * 4;
        for (let y = 0; y < 4; y++) {
          const indices = source[at++]!;
          const row = corner + y * width;
          out[row] = colours[indices >> 6]!;
          out[row + 1] = colours[(indices >> 4) & 3]!;
          out[row + 2] = colours[(indices >> 2) & 3]!;
          out[row + 3] = colours[indices & 3]!;
        }
      }
    }
  }
}

/** The image without what its edge tiles hold beyond it. */
function cut({ out, width: stride }: Job, width: number, height: number): Uint32Array<ArrayBuffer> {
  const image = new Uint32Array(width * height);
  for (let y = 0; y < height; y++) image.set(out.subarray(y * stride, y * stride + width), y * width);
  return image;
}

/** A texture's pixels, or null for an unrecognised format or too few bytes. */
export function decode(
  format: number,
  width: number,
  height: number,
  source: Uint8Array,
  palette: Uint8Array | null = null,
  paletteFormat: number = PALETTE.IA8,
): Uint8Array<ArrayBuffer> | null {
  const tile = TILES[format];
  if (!tile || source.length < textureSize(format, width, height)) return null;
  const tiled = {
    width: Math.ceil(width / tile.across) * tile.across,
    height: Math.ceil(height / tile.down) * tile.down,
  };
  const out = new Uint32Array(tiled.width * tiled.height);
  const job = { source, out, ...tiled };
  if (format === GX.I4) nibbles(job, I4());
  else if (format === GX.I8) octets(job, I8());
  else if (format === GX.IA4) octets(job, IA4());
  else if (format === GX.IA8) words(job, IA8());
  else if (format === GX.RGB565) words(job, RGB565());
  else if (format === GX.RGB5A3) words(job, RGB5A3());
  else if (format === GX.RGBA8) rgba8(job);
  else if (format === GX.C4) nibbles(job, paletteColours(16, palette, paletteFormat));
  else if (format === GX.C8) octets(job, paletteColours(256, palette, paletteFormat));
  else if (format === GX.C14X2) words(job, paletteColours(16384, palette, paletteFormat));
  else compressed(job);
  const isWhole = width === tiled.width && height === tiled.height;
  return new Uint8Array((isWhole ? out : cut(job, width, height)).buffer);
}

/** The games' own numbering of formats in standalone files, with the palette's size for colour-index ones. */
const STANDALONE = new Map<number, { format: number; colours?: number }>([
  [0x40, { format: GX.I4 }],
  [0x41, { format: GX.IA4 }],
  [0x42, { format: GX.I8 }],
  [0x43, { format: GX.IA8 }],
  [0x44, { format: GX.RGB565 }],
  [0x45, { format: GX.RGBA8 }],
  [0x90, { format: GX.RGB5A3 }],
  [0xb0, { format: GX.CMPR }],
  [0x00, { format: GX.C4, colours: 16 }],
  [0x01, { format: GX.C8, colours: 256 }],
  [0x30, { format: GX.C14X2, colours: 16384 }],
]);

/** The GX format that a standalone or particle file's format code means, without the colour-index ones. */
export function plainFormat(code: number): number | null {
  const kind = STANDALONE.get(code);
  return kind && !kind.colours ? kind.format : null;
}

/** A standalone texture file (a menu picture, a sprite) before it is decoded, or null where it isn't a whole one. */
export function standaloneTexture(file: Uint8Array): { disc: DiscTexture; paletteFormat: number } | null {
  if (file.length < 0x80) return null;
  const width = u16(file, 0);
  const height = u16(file, 2);
  const kind = STANDALONE.get(file[0x0b]!);
  if (!kind || !width || !height) return null;
  const disc: DiscTexture = { data: file.subarray(0x80), format: kind.format, width, height };
  let paletteFormat = 0;
  if (kind.colours) {
    const at = u32(file, 0x48);
    paletteFormat = file[0x0f]! - 1;
    if (!(paletteFormat in PALETTE_COLOURS) || !at || at >= file.length) return null;
    disc.palette = file.subarray(at, at + kind.colours * 2);
  }
  return disc.data.length < textureSize(kind.format, width, height) ? null : { disc, paletteFormat };
}

export function decodeStandalone(file: Uint8Array): (Picture & { disc: DiscTexture }) | null {
  const texture = standaloneTexture(file);
  if (!texture) return null;
  const { disc, paletteFormat } = texture;
  const { format, width, height, data, palette } = disc;
  const rgba = decode(format, width, height, data, palette, paletteFormat);
  return rgba && { width, height, rgba, disc };
}
