/** A model's materials: colours, how they reach the screen, and the texture layers over them. */
import { decode, textureSize } from "../textures/gx-texture.ts";
import type { Dat } from "./hsd-file.ts";
import type { ColourStage, Layer, Material, ModelTexture, PixelEngine, Quad, Triple } from "./model-data.ts";

const RENDER_DIFFUSE_BITS = 3;
const RENDER_LIT = 0x4;
const RENDER_SPECULAR = 0x8;
const RENDER_ALPHA_SHIFT = 13;
const RENDER_ZMODE_ALWAYS = 0x8000000;
const RENDER_NO_ZUPDATE = 0x20000000;
const RENDER_XLU = 0x40000000;

const COORD_MASK = 0x0f;
export const COORD_UV = 0;
const COORD_HILIGHT = 2;
const LIGHTMAP_MASK = 0x1f0;
const TEX_BUMP = 1 << 24;
const GX_MIRROR = 2;
/** The number of the first texture coordinate set among a layer's coordinate sources. */
const FIRST_SET = 4;

/** The model's one list of textures, and the index each was given under its image, palette and wrapping. */
export type TextureList = { textures: ModelTexture[]; indices: Map<string, number> };

const limited = (value: number) => Math.min(Math.max(value, 0), 1);

function bytes(dat: Dat, at: number): Quad {
  return [dat.u8(at), dat.u8(at + 1), dat.u8(at + 2), dat.u8(at + 3)];
}

function rgb(dat: Dat, at: number): Triple {
  return [dat.u8(at) / 255, dat.u8(at + 1) / 255, dat.u8(at + 2) / 255];
}

function rgba(dat: Dat, at: number): Quad {
  return [...rgb(dat, at), dat.u8(at + 3) / 255];
}

/** An image as the file holds it, with its pixels, or null where it can't be decoded. */
export function readImage(
  dat: Dat,
  image: number,
  palette: { data: Uint8Array; format: number } | null,
): Pick<ModelTexture, "width" | "height" | "rgba" | "mipmap" | "disc"> | null {
  const pixels = dat.pointer(image);
  const width = dat.u16(image + 4);
  const height = dat.u16(image + 6);
  const format = dat.u32(image + 8);
  const data = dat.data.subarray(pixels, pixels + textureSize(format, width, height));
  const texels = decode(format, width, height, data, palette?.data, palette?.format);
  if (!texels) return null;
  dat.spend(texels.length);
  return {
    width,
    height,
    rgba: texels,
    mipmap: dat.u32(image + 0x0c) !== 0,
    disc: { data, format, width, height, palette: palette?.data ?? null, image, pixels },
  };
}

function readPalette(dat: Dat, at: number): { data: Uint8Array; format: number } {
  const entries = dat.pointer(at);
  return { data: dat.data.subarray(entries, entries + dat.u16(at + 0x0c) * 2), format: dat.u32(at + 4) };
}

/** The texture of the layer at `at`: its index in the list, which gains it when it is new, or -1. */
function readTexture(dat: Dat, at: number, { textures, indices }: TextureList): number {
  const image = dat.pointer(at + 0x4c);
  if (!image) return -1;
  const palette = dat.pointer(at + 0x50);
  const wrapS = dat.u32(at + 0x34);
  const wrapT = dat.u32(at + 0x38);
  const key = `${image} ${palette} ${wrapS} ${wrapT}`;
  const known = indices.get(key);
  if (known !== undefined) return known;
  const read = readImage(dat, image, palette ? readPalette(dat, palette) : null);
  const index = read ? textures.push({ ...read, wrapS, wrapT }) - 1 : -1;
  indices.set(key, index);
  return index;
}

function readTev(dat: Dat, at: number): ColourStage {
  return {
    colorOp: dat.u8(at),
    alphaOp: dat.u8(at + 1),
    colorBias: dat.u8(at + 2),
    alphaBias: dat.u8(at + 3),
    colorScale: dat.u8(at + 4),
    alphaScale: dat.u8(at + 5),
    colorClamp: dat.u8(at + 6),
    alphaClamp: dat.u8(at + 7),
    colorIn: bytes(dat, at + 8),
    alphaIn: bytes(dat, at + 12),
    konst: rgba(dat, at + 16),
    tev0: rgba(dat, at + 20),
    tev1: rgba(dat, at + 24),
    active: dat.u32(at + 28),
  };
}

function readPixelEngine(dat: Dat, at: number): PixelEngine | null {
  if (!at) return null;
  return {
    flags: dat.u8(at),
    ref0: dat.u8(at + 1),
    ref1: dat.u8(at + 2),
    blendType: dat.u8(at + 4),
    srcFactor: dat.u8(at + 5),
    dstFactor: dat.u8(at + 6),
    zCompare: dat.u8(at + 8),
    alphaCompare0: dat.u8(at + 9),
    alphaOp: dat.u8(at + 10),
    alphaCompare1: dat.u8(at + 11),
  };
}

/**
 * The texture objects of a material that count as layers, in order: those with an image, on coordinates that are
 * read. A layer's place in this list is its index, for the materials and the texture animations alike.
 */
export function layerObjects(dat: Dat, material: number): number[] {
  if (!material) return [];
  return dat
    .chain(dat.pointer(material + 0x08), 0x04)
    .filter((at) => (dat.u32(at + 0x40) & COORD_MASK) <= COORD_HILIGHT && dat.pointer(at + 0x4c) !== 0);
}

function readLayer(dat: Dat, at: number, list: TextureList): Layer {
  const flags = dat.u32(at + 0x40);
  const tev = dat.pointer(at + 0x58);
  return {
    texture: readTexture(dat, at, list),
    id: dat.u32(at + 0x08),
    source: Math.max(dat.u32(at + 0x0c) - FIRST_SET, 0),
    coord: flags & COORD_MASK,
    lightmap: flags & LIGHTMAP_MASK,
    colorOp: (flags >> 16) & 0x0f,
    alphaOp: (flags >> 20) & 0x0f,
    bump: (flags & TEX_BUMP) !== 0,
    // Eye textures of several models hold factors up to 5, which the game takes as 1.
    blending: limited(dat.f32(at + 0x44)),
    translate: [dat.f32(at + 0x28), dat.f32(at + 0x2c)],
    scale: [dat.f32(at + 0x1c), dat.f32(at + 0x20)],
    repeat: [dat.u8(at + 0x3c) || 1, dat.u8(at + 0x3d) || 1],
    mirrorT: dat.u32(at + 0x38) === GX_MIRROR,
    tev: tev ? readTev(dat, tev) : null,
  };
}

/** The material at `at`, or the default one for 0. Its textures join the list. */
export function readMaterial(dat: Dat, at: number, list: TextureList): Material {
  const mode = at && dat.u32(at + 0x04);
  const diffuseSource = mode & RENDER_DIFFUSE_BITS || 1;
  const material: Material = {
    lit: (mode & RENDER_LIT) !== 0,
    specular: (mode & RENDER_SPECULAR) !== 0,
    xlu: (mode & RENDER_XLU) !== 0,
    zAlways: (mode & RENDER_ZMODE_ALWAYS) !== 0,
    zUpdate: (mode & RENDER_NO_ZUPDATE) === 0,
    diffuseSource,
    alphaSource: (mode >> RENDER_ALPHA_SHIFT) & 3 || diffuseSource,
    ambient: [0.5, 0.5, 0.5],
    diffuse: [1, 1, 1],
    specularColor: [1, 1, 1],
    alpha: 1,
    shininess: 50,
    pe: at ? readPixelEngine(dat, dat.pointer(at + 0x14)) : null,
    layers: layerObjects(dat, at).map((layer) => readLayer(dat, layer, list)),
  };
  const colours = at && dat.pointer(at + 0x0c);
  if (colours) {
    material.ambient = rgb(dat, colours);
    material.diffuse = rgb(dat, colours + 4);
    material.specularColor = rgb(dat, colours + 8);
    material.alpha = limited(dat.f32(colours + 0x0c));
    material.shininess = dat.f32(colours + 0x10);
  }
  return material;
}
