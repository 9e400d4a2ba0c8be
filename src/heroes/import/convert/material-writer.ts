/** Writes materials: lit, with one texture each. */
import type { Added } from "../../dat/editable-dat.ts";
import type { AlphaMode } from "../character.ts";
import type { GameMaterial } from "./materials.ts";
import { setFloats } from "./mesh-writer.ts";

/**
 * The size of each structure in bytes, and where its fields begin.
 */
const IMAGE = { size: 0x18, texels: 0x00, width: 0x04, height: 0x06, format: 0x08 };
const TOBJ = {
  size: 0x5c,
  source: 0x0c,
  scale: 0x1c,
  wrapS: 0x34,
  wrapT: 0x38,
  repeat: 0x3c,
  flags: 0x40,
  blending: 0x44,
  filter: 0x48,
  image: 0x4c,
};
const COLOURS = { size: 0x14, ambient: 0x00, diffuse: 0x04, specular: 0x08, alpha: 0x0c, shininess: 0x10 };
const MOBJ = { size: 0x18, mode: 0x04, texture: 0x08, colours: 0x0c };

const GX_TG_TEX0 = 4;
const GX_LINEAR = 1;
const ONCE_EACH_WAY = 0x0101;
/** The texture multiplies the colour, and the alpha too. */
const TOBJ_OPAQUE = 0x00040010;
const TOBJ_ALPHA = 0x00340010;
const RENDER_OPAQUE = 0x2015;
const RENDER_XLU = 0x40000000;
const RENDER_NO_ZUPDATE = 0x20000000;
/**
 * Blending adds both flags, 0x60002015 in all. A mask's texels are either there or not, so it
 * still writes depth.
 */
const RENDER: Record<AlphaMode, number> = {
  OPAQUE: RENDER_OPAQUE,
  MASK: RENDER_OPAQUE | RENDER_XLU,
  BLEND: RENDER_OPAQUE | RENDER_XLU | RENDER_NO_ZUPDATE,
};

/**
 * The texels are put down first, since the image's header has to point to them.
 */
function addImage(out: Added, { data, width, height, format }: GameMaterial): number {
  const texels = out.put(data, 32);
  const image = out.alloc(IMAGE.size);
  out.pointer(image, IMAGE.texels, texels);
  image.view.setUint16(IMAGE.width, width);
  image.view.setUint16(IMAGE.height, height);
  image.view.setUint32(IMAGE.format, format);
  return image.at;
}

function addTexture(out: Added, { wrapS, wrapT, alphaMode }: GameMaterial, image: number): number {
  const tobj = out.alloc(TOBJ.size);
  tobj.view.setUint32(TOBJ.source, GX_TG_TEX0);
  setFloats(tobj, TOBJ.scale, [1, 1, 1]);
  tobj.view.setUint32(TOBJ.wrapS, wrapS);
  tobj.view.setUint32(TOBJ.wrapT, wrapT);
  tobj.view.setUint16(TOBJ.repeat, ONCE_EACH_WAY);
  // An opaque material leaves the texture's alpha out of account.
  tobj.view.setUint32(TOBJ.flags, alphaMode === "OPAQUE" ? TOBJ_OPAQUE : TOBJ_ALPHA);
  tobj.view.setFloat32(TOBJ.blending, 1);
  tobj.view.setUint32(TOBJ.filter, GX_LINEAR);
  out.pointer(tobj, TOBJ.image, image);
  return tobj.at;
}

/**
 * The diffuse colour is plain white because the material's tint is already in the texels; a colour
 * here would tint them twice.
 */
function addColours(out: Added): number {
  const { at, view } = out.alloc(COLOURS.size);
  view.setUint32(COLOURS.ambient, 0x808080ff);
  view.setUint32(COLOURS.diffuse, 0xffffffff);
  view.setUint32(COLOURS.specular, 0x000000ff);
  view.setFloat32(COLOURS.alpha, 1);
  view.setFloat32(COLOURS.shininess, 50);
  return at;
}

/**
 * Wrapping and alpha mode don't count, as they are written outside the image. The bytes are
 * compared last, only where format and width agree.
 */
const sameImage = (a: GameMaterial, b: GameMaterial): boolean =>
  a.format === b.format && a.width === b.width && !Buffer.compare(a.data, b.data);

/** Answers where each lies. Like images are written once. */
export function addMaterials(out: Added, materials: readonly GameMaterial[]): number[] {
  // Filled while the map runs, so it holds the images of earlier materials only.
  const images: number[] = [];
  return materials.map((material, i) => {
    // The search ends at the material itself at the latest, where nothing is stored yet and the
    // image is written. For pictures A, B, A the third finds number 0 and shares its image, but
    // still gets a texture of its own.
    images[i] = images[materials.findIndex((other) => sameImage(material, other))] ?? addImage(out, material);
    const texture = addTexture(out, material, images[i]);
    const colours = addColours(out);
    const mobj = out.alloc(MOBJ.size);
    mobj.view.setUint32(MOBJ.mode, RENDER[material.alphaMode]);
    out.pointer(mobj, MOBJ.texture, texture);
    out.pointer(mobj, MOBJ.colours, colours);
    return mobj.at;
  });
}
