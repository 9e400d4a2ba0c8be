/** Models and clips as the readers give them, for tests of what poses and draws them. */
import type {
  BakedClip,
  Layer,
  Material,
  ModelJoint,
  PixelEngine,
  Shape,
} from "../../src/formats/models/model-data.ts";
import type { ShownModel, ShownTexture } from "../../src/turntable/shown-model.ts";

export const joint = (parent: number, own: Partial<ModelJoint> = {}): ModelJoint => ({
  parent,
  classicalScale: false,
  scale: [1, 1, 1],
  rotation: [0, 0, 0],
  translation: [0, 0, 0],
  billboard: 0,
  perspective: false,
  ...own,
});

/** Multiplies the colour by the first texture. */
export const layer = (own: Partial<Layer> = {}): Layer => ({
  texture: 0,
  id: 0,
  source: 0,
  coord: 0,
  lightmap: 0x10,
  colorOp: 4,
  alphaOp: 0,
  bump: false,
  blending: 1,
  translate: [0, 0],
  scale: [1, 1],
  repeat: [1, 1],
  mirrorT: false,
  tev: null,
  ...own,
});

/** White, solid and unlit. */
export const material = (own: Partial<Material> = {}): Material => ({
  lit: false,
  specular: false,
  xlu: false,
  zAlways: false,
  zUpdate: true,
  diffuseSource: 1,
  alphaSource: 1,
  ambient: [0.5, 0.5, 0.5],
  diffuse: [1, 1, 1],
  specularColor: [1, 1, 1],
  alpha: 1,
  shininess: 50,
  pe: null,
  layers: [],
  ...own,
});

/** Tests and writes depth, blends nothing and lets every alpha pass. */
export const engine = (own: Partial<PixelEngine> = {}): PixelEngine => ({
  flags: 0x30,
  ref0: 0,
  ref1: 0,
  blendType: 0,
  srcFactor: 1,
  dstFactor: 0,
  zCompare: 3,
  alphaCompare0: 7,
  alphaOp: 0,
  alphaCompare1: 7,
  ...own,
});

/** Texels of four bytes each, in rows of `width`. */
export const texture = (texels: number[][], width = texels.length): ShownTexture => ({
  width,
  height: texels.length / width,
  rgba: Uint8Array.from(texels.flat()),
  wrapS: 0,
  wrapT: 0,
  mipmap: false,
});

export const atEachCorner = (...values: number[]) =>
  Float32Array.from([values, values, values, values].flat());

/** From -1 to 1 across and up, facing along Z, with its texture upright. */
export const square = (own: Partial<Shape> = {}, z = 0): Shape => ({
  position: Float32Array.of(-1, -1, z, 1, -1, z, 1, 1, z, -1, 1, z),
  normal: atEachCorner(0, 0, 1),
  uv: { 0: Float32Array.of(0, 1, 1, 1, 1, 0, 0, 0) },
  binormal: null,
  tangent: null,
  color: null,
  index: Uint16Array.of(0, 1, 2, 0, 2, 3),
  drawIndex: new Uint16Array(4),
  material: 0,
  doubleSided: false,
  farSide: false,
  ...own,
});

/** One square on one joint. */
export const plainModel = (own: Partial<ShownModel> = {}): ShownModel => ({
  joints: [joint(-1)],
  inverseBind: [null],
  draw: [{ parts: [{ joint: 0, weight: 1, inverse: false }], node: null }],
  shapes: [square()],
  materials: [material()],
  textures: [],
  animations: [],
  motions: [],
  sleep: -1,
  wake: -1,
  blink: -1,
  shiny: null,
  particles: null,
  ...own,
});

/** For a model of one joint, which stands `step` further along X at each frame. */
export const plainClip = (frames: number, own: Partial<BakedClip> = {}, step = 0): BakedClip => ({
  frames,
  fps: 30,
  values: Float32Array.from(
    Array.from({ length: frames }, (_, f) => [1, 1, 1, 0, 0, 0, f * step, 0, 0]).flat(),
  ),
  particleKeys: [],
  materials: [],
  alphas: [],
  ...own,
});
