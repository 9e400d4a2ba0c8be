/** Textures in the GameCube's formats, by GX number, and the games' standalone texture files. */
import { block, join } from "../bytes.ts";

/** Bits of a texel, and a tile's width and height. */
const LAYOUT: Record<number, [bits: number, across: number, down: number]> = {
  0: [4, 8, 8],
  1: [8, 8, 4],
  2: [8, 8, 4],
  3: [16, 4, 4],
  4: [16, 4, 4],
  5: [16, 4, 4],
  6: [32, 4, 4],
  8: [4, 8, 8],
  9: [8, 8, 4],
  10: [16, 4, 4],
};

type Size = { width: number; height: number };

/**
 * A texture from each texel's stored value (RGBA8: 0xAARRGGBB). Texels of the edge tiles outside the image are
 * asked for too; `texel` may answer anything there.
 */
export function texture(
  format: number,
  { width, height }: Size,
  texel: (x: number, y: number) => number,
): Uint8Array<ArrayBuffer> {
  const [bits, across, down] = LAYOUT[format]!;
  const size = (across * down * bits) / 8;
  const data = new DataView(new ArrayBuffer(Math.ceil(width / across) * Math.ceil(height / down) * size));
  for (let top = 0, tile = 0; top < height; top += down) {
    for (let left = 0; left < width; left += across, tile += size) {
      for (let i = 0; i < across * down; i++) {
        const value = texel(left + (i % across), top + Math.floor(i / across));
        if (bits === 4)
          data.setUint8(tile + (i >> 1), data.getUint8(tile + (i >> 1)) | (i % 2 ? value : value << 4));
        else if (bits === 8) data.setUint8(tile + i, value);
        else data.setUint16(tile + i * 2, bits === 16 ? value : value >>> 16);
        if (bits === 32) data.setUint16(tile + 32 + i * 2, value);
      }
    }
  }
  return new Uint8Array(data.buffer);
}

/** One 4 × 4 block of a compressed texture: two RGB565 colours and a byte of four indices for each row. */
type CompressedBlock = { colours: [number, number]; rows: [number, number, number, number] };

export function compressedTexture(
  { width, height }: Size,
  blockAt: (x: number, y: number) => CompressedBlock,
): Uint8Array<ArrayBuffer> {
  const blocks = block(Math.ceil(width / 8) * Math.ceil(height / 8) * 32);
  let at = 0;
  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8) {
      for (const [x, y] of [
        [0, 0],
        [4, 0],
        [0, 4],
        [4, 4],
      ] as const) {
        const { colours, rows } = blockAt(left + x, top + y);
        blocks.u16(at, ...colours).u8(at + 4, ...rows);
        at += 8;
      }
    }
  }
  return blocks.bytes;
}

/** A standalone texture file. `code` is the games' own number of the format (0x45 is RGBA8). */
export function standaloneTexture(
  { width, height }: Size,
  code: number,
  data: Uint8Array,
  palette?: { format: number; bytes: Uint8Array },
): Uint8Array<ArrayBuffer> {
  const head = block(0x80).u16(0, width, height).u8(0x0b, code);
  if (!palette) return join(head.bytes, data);
  head.u8(0x0f, palette.format).u32(0x48, 0x80 + data.length);
  return join(head.bytes, data, palette.bytes);
}
