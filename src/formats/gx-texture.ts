/** The GameCube's texture formats as RGBA pixels, and the games' standalone texture files. */
import { u16, u32 } from "./bytes.ts";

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

export const PALETTE = { IA8: 0, RGB565: 1, RGB5A3: 2 } as const;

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

// Pixels are written as whole words. Every machine the launcher runs on is little-endian: red is the lowest byte.
function pixel(red: number, green: number, blue: number, alpha: number): number {
  return (red | (green << 8) | (blue << 16) | (alpha << 24)) >>> 0;
}

const wide3 = (v: number) => (v << 5) | (v << 2) | (v >> 1);
const wide4 = (v: number) => v * 17;
const wide5 = (v: number) => (v << 3) | (v >> 2);
const wide6 = (v: number) => (v << 2) | (v >> 4);

function ia8(v: number): number {
  const intensity = v & 255;
  return pixel(intensity, intensity, intensity, v >> 8);
}

function rgb565(v: number): number {
  return pixel(wide5(v >> 11), wide6((v >> 5) & 63), wide5(v & 31), 255);
}

function rgb5a3(v: number): number {
  return v & 0x8000
    ? pixel(wide5((v >> 10) & 31), wide5((v >> 5) & 31), wide5(v & 31), 255)
    : pixel(wide4((v >> 8) & 15), wide4((v >> 4) & 15), wide4(v & 15), wide3((v >> 12) & 7));
}

/** The colours of every value a texel can have: looking one up is faster than working it out. */
function table(size: number, colour: (value: number) => number): () => Uint32Array {
  let made: Uint32Array | undefined;
  return () => {
    made ??= Uint32Array.from({ length: size }, (_, value) => colour(value));
    return made;
  };
}

const I4 = table(16, (v) => wide4(v) * 0x01010101);
const I8 = table(256, (v) => v * 0x01010101);
const IA4 = table(256, (v) => pixel(wide4(v & 15), wide4(v & 15), wide4(v & 15), wide4(v >> 4)));
const IA8 = table(65536, ia8);
const RGB565 = table(65536, rgb565);
const RGB5A3 = table(65536, rgb5a3);

const PALETTE_COLOURS: Readonly<Record<number, (value: number) => number>> = {
  [PALETTE.IA8]: ia8,
  [PALETTE.RGB565]: rgb565,
  [PALETTE.RGB5A3]: rgb5a3,
};

/** A palette's `size` colours; an entry it lacks reads as the value 0. */
function paletteColours(size: number, palette: Uint8Array | null | undefined, format: number): Uint32Array {
  const colour = PALETTE_COLOURS[format] ?? ia8;
  const colours = new Uint32Array(size).fill(colour(0));
  const entries = Math.min(size, (palette?.length ?? 0) >> 1);
  for (let i = 0; i < entries; i++) colours[i] = colour(u16(palette!, i * 2));
  return colours;
}

/** What the tile loops share: where they read, where they write and the image's size. */
type Job = { source: Uint8Array; out: Uint32Array; width: number; height: number };

function nibbles({ source, out, width, height }: Job, colours: Uint32Array): void {
  let at = 0;
  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8, at += 32) {
      const columns = Math.min(8, width - left);
      const rows = Math.min(8, height - top);
      for (let y = 0; y < rows; y++) {
        const row = (top + y) * width + left;
        for (let x = 0; x < columns; x++) {
          const both = source[at + y * 4 + (x >> 1)]!;
          out[row + x] = colours[x & 1 ? both & 15 : both >> 4]!;
        }
      }
    }
  }
}

function octets({ source, out, width, height }: Job, colours: Uint32Array): void {
  let at = 0;
  for (let top = 0; top < height; top += 4) {
    for (let left = 0; left < width; left += 8, at += 32) {
      const columns = Math.min(8, width - left);
      const rows = Math.min(4, height - top);
      for (let y = 0; y < rows; y++) {
        const row = (top + y) * width + left;
        for (let x = 0; x < columns; x++) out[row + x] = colours[source[at + y * 8 + x]!]!;
      }
    }
  }
}

function words({ source, out, width, height }: Job, colours: Uint32Array): void {
  const mask = colours.length - 1;
  let at = 0;
  for (let top = 0; top < height; top += 4) {
    for (let left = 0; left < width; left += 4, at += 32) {
      const columns = Math.min(4, width - left);
      const rows = Math.min(4, height - top);
      for (let y = 0; y < rows; y++) {
        const row = (top + y) * width + left;
        for (let x = 0; x < columns; x++) {
          const texel = at + y * 8 + x * 2;
          out[row + x] = colours[((source[texel]! << 8) | source[texel + 1]!) & mask]!;
        }
      }
    }
  }
}

function rgba8({ source, out, width, height }: Job): void {
  let at = 0;
  for (let top = 0; top < height; top += 4) {
    for (let left = 0; left < width; left += 4, at += 64) {
      const columns = Math.min(4, width - left);
      const rows = Math.min(4, height - top);
      for (let y = 0; y < rows; y++) {
        const row = (top + y) * width + left;
        for (let x = 0; x < columns; x++) {
          const texel = at + y * 8 + x * 2;
          out[row + x] =
            source[texel + 1]! |
            (source[texel + 32]! << 8) |
            (source[texel + 33]! << 16) |
            (source[texel]! << 24);
        }
      }
    }
  }
}

/** A block's four colours. The third and fourth lie between the first two, or are their middle and nothing. */
function blockColours(first: number, second: number, colours: Uint32Array): void {
  const a = rgb565(first);
  const b = rgb565(second);
  const mix = (share: number, parts: number) => {
    let mixed = 0xff000000;
    for (let shift = 0; shift < 24; shift += 8) {
      const sum = share * ((a >> shift) & 255) + (parts - share) * ((b >> shift) & 255);
      mixed |= ((sum / parts) | 0) << shift;
    }
    return mixed >>> 0;
  };
  colours[0] = a;
  colours[1] = b;
  colours[2] = first > second ? mix(2, 3) : mix(1, 2);
  colours[3] = first > second ? mix(1, 3) : 0;
}

function cmpr({ source, out, width, height }: Job): void {
  const colours = new Uint32Array(4);
  let at = 0;
  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8) {
      for (let quarter = 0; quarter < 4; quarter++, at += 8) {
        const x0 = left + (quarter & 1) * 4;
        const y0 = top + (quarter >> 1) * 4;
        const columns = Math.min(4, width - x0);
        const rows = Math.min(4, height - y0);
        if (columns <= 0 || rows <= 0) continue;
        blockColours((source[at]! << 8) | source[at + 1]!, (source[at + 2]! << 8) | source[at + 3]!, colours);
        for (let y = 0; y < rows; y++) {
          const indices = source[at + 4 + y]!;
          const row = (y0 + y) * width + x0;
          for (let x = 0; x < columns; x++) out[row + x] = colours[(indices >> (6 - x * 2)) & 3]!;
        }
      }
    }
  }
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
  if (!TILES[format] || source.length < textureSize(format, width, height)) return null;
  const out = new Uint32Array(width * height);
  const job = { source, out, width, height };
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
  else cmpr(job);
  return new Uint8Array(out.buffer);
}

/** The games' own numbering of formats in standalone files, with the palette's size for colour-index ones. */
const STANDALONE: Readonly<Record<number, { format: number; colours?: number }>> = {
  [0x40]: { format: GX.I4 },
  [0x41]: { format: GX.IA4 },
  [0x42]: { format: GX.I8 },
  [0x43]: { format: GX.IA8 },
  [0x44]: { format: GX.RGB565 },
  [0x45]: { format: GX.RGBA8 },
  [0x90]: { format: GX.RGB5A3 },
  [0xb0]: { format: GX.CMPR },
  [0x00]: { format: GX.C4, colours: 16 },
  [0x01]: { format: GX.C8, colours: 256 },
  [0x30]: { format: GX.C14X2, colours: 16384 },
};

/** The GX format that a standalone or particle file's format code means, without the colour-index ones. */
export function plainFormat(code: number): number | null {
  const kind = STANDALONE[code];
  return kind && !kind.colours ? kind.format : null;
}

/** A standalone texture file (a menu picture, a sprite), or null where it isn't a whole one. */
export function decodeStandalone(file: Uint8Array): (Picture & { disc: DiscTexture }) | null {
  if (file.length < 0x80) return null;
  const width = u16(file, 0);
  const height = u16(file, 2);
  const kind = STANDALONE[file[0x0b]!];
  if (!kind || !width || !height) return null;
  const disc: DiscTexture = { data: file.subarray(0x80), format: kind.format, width, height };
  let paletteFormat = 0;
  if (kind.colours) {
    const at = u32(file, 0x48);
    paletteFormat = file[0x0f]! - 1;
    if (!(paletteFormat in PALETTE_COLOURS) || !at || at >= file.length) return null;
    disc.palette = file.subarray(at, at + kind.colours * 2);
  }
  const rgba = decode(kind.format, width, height, disc.data, disc.palette, paletteFormat);
  return rgba && { width, height, rgba, disc };
}
