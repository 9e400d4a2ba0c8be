/** The colours that the GameCube's texels and palettes mean, as RGBA pixels. */
import { u16 } from "../bytes.ts";

export const PALETTE = { IA8: 0, RGB565: 1, RGB5A3: 2 } as const;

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

export const I4 = table(16, (v) => wide4(v) * 0x01010101);
export const I8 = table(256, (v) => v * 0x01010101);
export const IA4 = table(256, (v) => pixel(wide4(v & 15), wide4(v & 15), wide4(v & 15), wide4(v >> 4)));
export const IA8 = table(65536, ia8);
export const RGB565 = table(65536, rgb565);
export const RGB5A3 = table(65536, rgb5a3);

export const PALETTE_COLOURS: Readonly<Record<number, (value: number) => number>> = {
  [PALETTE.IA8]: ia8,
  [PALETTE.RGB565]: rgb565,
  [PALETTE.RGB5A3]: rgb5a3,
};

/** A palette's `size` colours; an entry it lacks reads as the value 0. */
export function paletteColours(
  size: number,
  palette: Uint8Array | null | undefined,
  format: number,
): Uint32Array {
  const colour = PALETTE_COLOURS[format] ?? ia8;
  const colours = new Uint32Array(size).fill(colour(0));
  const entries = Math.min(size, (palette?.length ?? 0) >> 1);
  for (let i = 0; i < entries; i++) colours[i] = colour(u16(palette!, i * 2));
  return colours;
}
