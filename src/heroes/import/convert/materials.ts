/** Each material becomes one texture of the game's, with its colour multiplied in. */
import { GX, type Picture } from "../../../formats/textures/gx-texture.ts";
import { asError } from "../../../main/tasks/task-error.ts";
import { type AnyRecord, listOf, oneOf, recordOf, textOf } from "../../../rules/values.ts";
import { clamp } from "../../../turntable/vectors.ts";
import { encoded as fromLight, linear } from "../../colours/lab.ts";
import type { AlphaMode } from "../character.ts";
import { entry, type Glb, imageBytes, numbers, tooMany } from "../gltf/glb.ts";
import { decodeImage } from "./images.ts";
import type { Model } from "./mesh.ts";
import { everyColour } from "./painted.ts";
import { encodeCmpr, encodeRgb5a3, fitted } from "./texels.ts";

const MAX_MATERIALS = 256;
/**
 * The limit is larger for opaque pictures because CMPR takes four bits a texel and RGB5A3 sixteen:
 * 1024 by 1024 in the one and 512 by 512 in the other both come to 512 KB.
 */
const MAX_TEXTURE = 1024;
const MAX_ALPHA_TEXTURE = 512;
const GX_CLAMP = 0;
const GX_REPEAT = 1;
const GX_MIRROR = 2;
/**
 * Keyed by the wrap codes of a glTF sampler. Whatever isn't here, a missing code included, becomes
 * GX_REPEAT in `described`, which is glTF's own default.
 */
const WRAP = new Map<unknown, number>([
  [33071, GX_CLAMP],
  [33648, GX_MIRROR],
]);

type Surface = { name: string; alphaMode: AlphaMode; doubleSided: boolean; wrapS: number; wrapT: number };
export type GameMaterial = Surface & { data: Uint8Array; width: number; height: number; format: number };

/** A material's colour and the texture that has it. Older files, such as many of Sketchfab's, say it in an extension. */
function colourOf({ pbrMetallicRoughness, extensions }: AnyRecord) {
  const { diffuseFactor, diffuseTexture } = recordOf(
    recordOf(extensions).KHR_materials_pbrSpecularGlossiness,
  );
  const { baseColorFactor, baseColorTexture } = recordOf(pbrMetallicRoughness);
  // Factor and texture are chosen separately, so a material that has only a texture in the one
  // place and only a factor in the other gets both.
  return { factor: baseColorFactor ?? diffuseFactor, texture: baseColorTexture ?? diffuseTexture };
}

/**
 * Reads all that a material says without decoding its picture, so that `readMaterials` can group
 * the materials by image first.
 */
function described({ file: { json }, warn }: Model, index: number) {
  const material = recordOf(listOf(json.materials)[index]);
  const { factor, texture } = colourOf(material);
  const { index: named, texCoord } = recordOf(texture);
  if (texCoord) warn("A material uses a second set of texture coordinates; the first is used.");
  // A material without a texture, or a texture without a source, ends with `image` undefined and
  // is drawn from a white texel.
  const { source, sampler } = named === undefined ? recordOf(null) : entry(json.textures, named, "a texture");
  const { wrapS, wrapT } = recordOf(typeof sampler === "number" && listOf(json.samplers)[sampler]);
  const surface: Surface = {
    name: textOf(material.name) || `material ${index}`,
    alphaMode: oneOf(["OPAQUE", "MASK", "BLEND"], material.alphaMode, "OPAQUE"),
    doubleSided: material.doubleSided === true,
    wrapS: WRAP.get(wrapS) ?? GX_REPEAT,
    wrapT: WRAP.get(wrapT) ?? GX_REPEAT,
  };
  // The factor is held to 0 to 1 so that no product in `tint` passes 255 and wraps round in its
  // byte. The cutoff isn't held: above 1, no texel of a MASK material stays.
  return {
    surface,
    image: source === undefined ? undefined : entry(json.images, source, "an image"),
    factor: numbers(factor, [1, 1, 1, 1], "a material's colour").map((part) => clamp(part, 0, 1)),
    cutoff: typeof material.alphaCutoff === "number" ? material.alphaCutoff : 0.5,
  };
}
type Described = ReturnType<typeof described>;

/**
 * A picture that fails costs a warning, not the import. The single white texel that stands in for
 * it takes on the colour factor in `encoded`, which gives the plain colour.
 */
function pictureOf(file: Glb, image: Described["image"], warn: Model["warn"]): Picture {
  try {
    if (image) return decodeImage(imageBytes(file, image));
  } catch (error) {
    warn(
      `A texture couldn't be read (${asError(error).message}), so its material is drawn in its plain colour.`,
    );
  }
  return { width: 1, height: 1, rgba: Uint8Array.of(255, 255, 255, 255) };
}

/** What each byte of a channel becomes. A colour factor counts in light, which the bytes of a picture don't; alpha does. */
const tint = (factor: number, channel: number): Uint8Array =>
  Uint8Array.from({ length: 256 }, (_, byte) =>
    channel < 3 ? fromLight(linear(byte) * factor) : Math.round(byte * factor),
  );

/**
 * The order matters: the picture is fitted first, so that fewer texels are tinted, and the alpha
 * is cut only after its factor is in it.
 */
function encoded({ surface, factor, cutoff }: Described, picture: Picture): GameMaterial {
  const opaque = surface.alphaMode === "OPAQUE";
  const { width, height, rgba } = fitted(picture, opaque ? MAX_TEXTURE : MAX_ALPHA_TEXTURE);
  const tints = factor.map(tint);
  // `map` makes a new array, which keeps the picture unchanged for the other materials that share
  // it. The low two bits of `at` are the channel, as each texel has four bytes.
  const tinted = { width, height, rgba: rgba.map((value, at) => tints[at & 3]![value]!) };
  // With an alpha factor of 0.5 a byte of 200 has become 100, which is under 0.5 * 255 = 127.5 and
  // so turns to 0; from 128 up it turns to 255.
  if (surface.alphaMode === "MASK") {
    for (let at = 3; at < rgba.length; at += 4) tinted.rgba[at] = tinted.rgba[at]! >= cutoff * 255 ? 255 : 0;
  }
  const data = opaque ? encodeCmpr(tinted) : encodeRgb5a3(tinted);
  return { ...surface, data, width, height, format: opaque ? GX.CMPR : GX.RGB5A3 };
}

/**
 * Goes by whether a texture is named, not by whether it can be read: a material with a broken
 * picture isn't plain, so painted colours don't replace it.
 */
export const isPlain = ({ file: { json } }: Model, index: number): boolean =>
  colourOf(recordOf(listOf(json.materials)[index])).texture === undefined;

/** In the order of `used`; the `painted` ones show every colour. */
export function readMaterials(
  model: Model,
  used: readonly number[],
  painted: ReadonlySet<number>,
): GameMaterial[] {
  if (used.length > MAX_MATERIALS) tooMany(used.length, "materials", MAX_MATERIALS, "Bake them into fewer");
  const all = used.map((index) => described(model, index));
  const made: GameMaterial[] = [];
  // Image by image, so that each is decoded once and only one is held: the largest takes 256 MB.
  for (const image of new Set(all.map((material) => material.image))) {
    const picture = pictureOf(model.file, image, model.warn);
    // Writing to `made[i]` keeps the order of `used`, whichever image comes first. Painted
    // materials are tinted too, so their colour factor multiplies the patches.
    for (const [i, material] of all.entries())
      if (material.image === image)
        made[i] = encoded(material, painted.has(used[i]!) ? everyColour() : picture);
  }
  return made;
}
