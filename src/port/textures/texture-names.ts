import xxhash, { type XXHashAPI } from "xxhash-wasm";
import { type DiscTexture, GX, isColourIndex, textureSize } from "../../formats/textures/gx-texture.ts";
import { followedFiles } from "../followed-files.ts";

/**
 * HD texture packs name an image after the disc texture it replaces, as Dolphin's custom textures do. The
 * launcher finds and names images in just the game's way, so that both show the same one.
 */

let hasher: Promise<XXHashAPI> | undefined;

export async function xxh64(bytes: Uint8Array, seed = 0n): Promise<bigint> {
  hasher ??= xxhash();
  return (await hasher).h64Raw(bytes, seed);
}

const hexHash = async (bytes: Uint8Array) => (await xxh64(bytes)).toString(16).padStart(16, "0");

/** The names a pack may give a texture, most exact first; none when its data is cut short. */
export async function textureNames(texture: DiscTexture): Promise<string[]> {
  const { format, width, height, palette } = texture;
  const size = textureSize(format, width, height);
  if (!size || texture.data.length < size) return [];
  const level = texture.data.subarray(0, size);
  const data = await hexHash(level);
  const colours =
    palette && isColourIndex(format) ? await hexHash(usedColours(level, format, palette)) : null;
  const endings = colours ? [`_${colours}_${format}`, `_$_${format}`, `_${format}`] : [`_${format}`];
  // A pack's image may come from a dump made while the texture was used with the other mipmap setting.
  return ["", "_m"].flatMap((mark) =>
    endings.map((ending) => `tex1_${width}x${height}${mark}_${data}${ending}`),
  );
}

/** The palette from the lowest to the highest entry that the level's bytes use. */
function usedColours(level: Uint8Array, format: number, palette: Uint8Array): Uint8Array {
  let lowest = Number.POSITIVE_INFINITY;
  let highest = 0;
  const use = (index: number) => {
    if (index < lowest) lowest = index;
    if (index > highest) highest = index;
  };
  if (format === GX.C14X2) {
    for (let at = 0; at + 1 < level.length; at += 2) use(((level[at]! << 8) | level[at + 1]!) & 0x3fff);
  } else if (format === GX.C8) {
    for (const byte of level) use(byte);
  } else {
    for (const byte of level) {
      use(byte & 15);
      use(byte >> 4);
    }
  }
  return palette.subarray(lowest * 2, (highest + 1) * 2);
}

/** The images by name. An earlier folder's image wins, as in the game. */
export function indexFolders(folders: readonly string[]): Map<string, string> {
  const index = new Map<string, string>();
  for (const folder of folders) {
    for (const { name, path } of followedFiles(folder, (child) => child !== "widescreen_stars_fix")) {
      if (!/^tex1_.+\.png$/i.test(name)) continue;
      const key = name.replace(/(?:_arb)?\.png$/i, "");
      if (key.length > "tex1_".length && !/_mip\d+$/.test(key) && !index.has(key)) index.set(key, path);
    }
  }
  return index;
}

/** Lists are read again and again, and hashing is most of a lookup's work. */
const known = new WeakMap<DiscTexture, Promise<string[]>>();

export async function findReplacement(
  index: ReadonlyMap<string, string>,
  texture: DiscTexture | null | undefined,
): Promise<{ name: string; file: string } | null> {
  if (!texture || !index.size) return null;
  let names = known.get(texture);
  if (!names) {
    names = textureNames(texture);
    known.set(texture, names);
  }
  for (const name of await names) {
    const file = index.get(name);
    if (file) return { name, file };
  }
  return null;
}
