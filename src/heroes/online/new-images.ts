/** Puts images into a scene file uncompressed, so that their colours survive exactly. */
import { dataView, u32 } from "../../formats/bytes.ts";
import { align32 } from "../../formats/models/pkx-header.ts";
import { type DiscTexture, GX, type Picture } from "../../formats/textures/gx-texture.ts";

const HEADER = 0x20;
const TILE = 4;
const TILE_BYTES = 64;
/** An image descriptor's fields. After them come its mipmap flag and its limits of detail. */
const IMAGE = { texels: 0, width: 4, height: 6, format: 8, mipmaps: 0x0c, size: 0x18 };

/** A tile holds its texels' alpha and red, then their green and blue. Past the edges it repeats them. */
export function encodeRgba8({ rgba, width, height }: Picture): DiscTexture {
  const columns = Math.ceil(width / TILE);
  const data = new Uint8Array(columns * Math.ceil(height / TILE) * TILE_BYTES);
  for (let tile = 0; tile * TILE_BYTES < data.length; tile++) {
    for (let texel = 0; texel < TILE * TILE; texel++) {
      const x = Math.min(width - 1, (tile % columns) * TILE + (texel % TILE));
      const y = Math.min(height - 1, Math.floor(tile / columns) * TILE + Math.floor(texel / TILE));
      const from = (y * width + x) * 4;
      const to = tile * TILE_BYTES + texel * 2;
      data[to] = rgba[from + 3]!;
      data[to + 1] = rgba[from]!;
      data[to + TILE_BYTES / 2] = rgba[from + 1]!;
      data[to + TILE_BYTES / 2 + 1] = rgba[from + 2]!;
    }
  }
  return { data, format: GX.RGBA8, width, height, palette: null };
}

/** With the offsets of the image descriptors that are to show it. */
export type NewImage = DiscTexture & { descriptors: number[] };

/** The texels go after the data, so no pointer moves and the relocation table holds as it is. */
export function withImages(dat: Uint8Array, images: readonly NewImage[]): Uint8Array {
  const oldSize = u32(dat, 4);
  const size = images.reduce((end, { data }) => align32(end) + data.length, oldSize);
  const out = new Uint8Array(dat.length + size - oldSize);
  out.set(dat.subarray(0, HEADER + oldSize));
  out.set(dat.subarray(HEADER + oldSize), HEADER + size);
  const view = dataView(out);
  view.setUint32(0, out.length);
  view.setUint32(4, size);
  let place = align32(oldSize);
  for (const { data, format, width, height, descriptors } of images) {
    out.set(data, HEADER + place);
    for (const at of descriptors.map((offset) => HEADER + offset)) {
      view.setUint32(at + IMAGE.texels, place);
      view.setUint16(at + IMAGE.width, width);
      view.setUint16(at + IMAGE.height, height);
      view.setUint32(at + IMAGE.format, format);
      out.fill(0, at + IMAGE.mipmaps, at + IMAGE.size);
    }
    place = align32(place + data.length);
  }
  return out;
}
