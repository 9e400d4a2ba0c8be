/** A battle model's materials and images for the renderer, so that it looks as the game draws it. */
import * as THREE from "three";
import type { Material, ShinyFilter } from "../../formats/models/model-data.ts";
import type { ShownTexture } from "../shown-model.ts";
import type { Surface } from "../surfaces.ts";
import { BLEND_TYPE, type DrawnLayer, LIGHTS, type MeshFacts, shaderOf } from "./hsd-shader.ts";

/** The renderer's names for the console's codes, each list by code. */
const WRAP = [THREE.ClampToEdgeWrapping, THREE.RepeatWrapping, THREE.MirroredRepeatWrapping];
/**
 * Codes 4 to 7 in both factor lists, so each list has to put exactly four entries before these.
 */
const ALPHA_FACTORS = [
  THREE.SrcAlphaFactor,
  THREE.OneMinusSrcAlphaFactor,
  THREE.DstAlphaFactor,
  THREE.OneMinusDstAlphaFactor,
];
const PLAIN_FACTORS = [THREE.ZeroFactor, THREE.OneFactor];
/**
 * Only codes 2 and 3 differ between the lists: a source is multiplied by the destination's colour,
 * a destination by the source's.
 */
const SOURCE_FACTOR = [
  ...PLAIN_FACTORS,
  THREE.DstColorFactor,
  THREE.OneMinusDstColorFactor,
  ...ALPHA_FACTORS,
];
const DEST_FACTOR = [...PLAIN_FACTORS, THREE.SrcColorFactor, THREE.OneMinusSrcColorFactor, ...ALPHA_FACTORS];
const DEPTH = [
  THREE.NeverDepth,
  THREE.LessDepth,
  THREE.EqualDepth,
  THREE.LessEqualDepth,
  THREE.GreaterDepth,
  THREE.NotEqualDepth,
  THREE.GreaterEqualDepth,
  THREE.AlwaysDepth,
];
const DEPTH_TEST = 0x10;
const DEPTH_WRITE = 0x20;

type Settings = THREE.ShaderMaterialParameters;

/** Shared by all materials of a scene. Directions point toward the light, in the camera's space. */
export type Lighting = {
  ambientLight: { value: THREE.Vector3 };
  lightDir: { value: THREE.Vector3[] };
  lightColor: { value: THREE.Vector3[] };
};

/**
 * Until the caller sets them, the ambient light is full and the other lights are black.
 */
export const createLighting = (): Lighting => ({
  ambientLight: { value: new THREE.Vector3(1, 1, 1) },
  lightDir: { value: Array.from({ length: LIGHTS }, () => new THREE.Vector3(0, 0, 1)) },
  lightColor: { value: Array.from({ length: LIGHTS }, () => new THREE.Vector3()) },
});

/**
 * Prefers the decoded bitmap and falls back to the texels. No colour space is set, so samples
 * reach the shader as they are stored.
 */
export function createTexture({
  bitmap,
  rgba,
  width,
  height,
  wrapS,
  wrapT,
  mipmap,
}: ShownTexture): THREE.Texture {
  const texture = bitmap ? new THREE.Texture(bitmap) : new THREE.DataTexture(rgba, width, height);
  texture.flipY = false;
  texture.wrapS = WRAP[wrapS] ?? THREE.ClampToEdgeWrapping;
  texture.wrapT = WRAP[wrapT] ?? THREE.ClampToEdgeWrapping;
  texture.magFilter = THREE.LinearFilter;
  // Mip levels of a strip of eyes would bleed the neighbours into the one shown.
  texture.minFilter = mipmap ? THREE.LinearMipmapLinearFilter : THREE.LinearFilter;
  texture.generateMipmaps = mipmap;
  texture.needsUpdate = true;
  return texture;
}

export const UNBLENDED: Settings = { blending: THREE.NoBlending };

/** Light that is added or taken away keeps the canvas's alpha: else it would be a dark square over the page. */
export function blended(source: THREE.BlendingSrcFactor, destination: THREE.BlendingDstFactor): Settings {
  // The canvas's alpha then becomes 0 times the source's plus 1 times its own: at 204 it stays
  // 204.
  const light = destination === THREE.OneFactor;
  return {
    transparent: true,
    blending: THREE.CustomBlending,
    blendSrc: source,
    blendDst: destination,
    blendSrcAlpha: light ? THREE.ZeroFactor : source,
    blendDstAlpha: destination,
  };
}

/**
 * The reversed equation takes the source from the destination. It holds for alpha too, but there
 * the source's factor is zero, so nothing is taken.
 */
export const SUBTRACTED: Settings = {
  ...blended(THREE.OneFactor, THREE.OneFactor),
  blendEquation: THREE.ReverseSubtractEquation,
};

/**
 * A pixel engine's settings replace `xlu` altogether; a blend type other than blend and subtract
 * overwrites what lies below.
 */
function blendingOf({ pe, xlu }: Material): Settings {
  if (!pe) return xlu ? blended(THREE.SrcAlphaFactor, THREE.OneMinusSrcAlphaFactor) : UNBLENDED;
  if (pe.blendType === BLEND_TYPE.subtract) return SUBTRACTED;
  if (pe.blendType !== BLEND_TYPE.blend) return UNBLENDED;
  return blended(
    SOURCE_FACTOR[pe.srcFactor] ?? THREE.SrcAlphaFactor,
    DEST_FACTOR[pe.dstFactor] ?? THREE.OneMinusSrcAlphaFactor,
  );
}

function depthOf({ pe, xlu, zUpdate, zAlways }: Material): Settings {
  // An opaque material writes depth whatever `zUpdate` says. `zAlways` loosens the comparison and
  // leaves the test on: in WebGL, turning the test off would stop the depth writes too.
  if (!pe)
    return { depthWrite: !xlu || zUpdate, depthFunc: zAlways ? THREE.AlwaysDepth : THREE.LessEqualDepth };
  return {
    depthTest: (pe.flags & DEPTH_TEST) !== 0,
    depthWrite: (pe.flags & DEPTH_WRITE) !== 0,
    depthFunc: DEPTH[pe.zCompare] ?? THREE.LessEqualDepth,
  };
}

type Variant = {
  shape: MeshFacts;
  shiny?: ShinyFilter | null;
  /** Where the material reads its alpha and placements from; without one the caller writes them. */
  surface?: Surface;
};

/**
 * Fills uniforms under the names that `shaderOf` writes into its program, so the two have to
 * change together.
 */
export function createMaterial(
  source: Material,
  textures: readonly THREE.Texture[],
  lighting: Lighting,
  { shape, shiny, surface }: Variant,
): THREE.ShaderMaterial {
  // `i` is the place in the source's own list, taken before layers without an image drop out: if
  // layer 0 goes, layer 1 is still `map1` and still reads `placements[1]`.
  const layers = source.layers.flatMap((layer, i): DrawnLayer[] =>
    textures[layer.texture] ? [{ ...layer, i }] : [],
  );
  // The holders in `lighting` and `surface` go in as they are, not copied: a new `value` in one
  // reaches the materials that share it.
  const uniforms: Record<string, THREE.IUniform> = {
    ...lighting,
    diffuse: { value: source.diffuse },
    ambient: { value: source.ambient },
    specular: { value: source.specularColor },
    alpha: surface?.alpha ?? { value: source.alpha },
    shininess: { value: source.shininess },
    shinyScale: { value: shiny?.scale ?? [1, 1, 1] },
  };
  for (const { i, texture, blending, tev } of layers) {
    uniforms[`map${i}`] = { value: textures[texture] };
    // Scale in x and y, shift in z and w; the fallback leaves the coordinates unchanged.
    uniforms[`xform${i}`] = surface?.placements[i] ?? { value: [1, 1, 0, 0] };
    uniforms[`blend${i}`] = { value: blending };
    if (!tev) continue;
    uniforms[`k${i}`] = { value: tev.konst };
    uniforms[`r${i}a`] = { value: tev.tev0 };
    uniforms[`r${i}b`] = { value: tev.tev1 };
  }
  return new THREE.ShaderMaterial({
    uniforms,
    side: shape.doubleSided ? THREE.DoubleSide : shape.farSide ? THREE.BackSide : THREE.FrontSide,
    ...shaderOf(source, layers, shape, shiny?.route ?? null),
    ...blendingOf(source),
    ...depthOf(source),
  });
}
