/**
 * What reading a battle model gives: plain records and typed arrays that pass whole to a worker or the page. Joints
 * are numbered in the pre-order of their tree, materials in the order the drawn meshes first name them.
 */
import type { DiscTexture, Picture } from "../textures/gx-texture.ts";

export type Triple = [number, number, number];
export type Quad = [number, number, number, number];
type Pair = [number, number];

export type Constraint = {
  /** 0 none, 1 a limb's first joint, 2 its second joint, 3 its effector. */
  limb: number;
  /** Type 1 takes the other joint's place; type 3 lets it set the way the limb bends. */
  refs: { type: number; joint: number }[];
  hint: { length: number; turn: number; flip: boolean } | null;
};

export type ModelJoint = {
  parent: number;
  classicalScale: boolean;
  scale: Triple;
  rotation: Triple;
  translation: Triple;
  constraint?: Constraint;
  /** 0 none, 1 facing the camera from every side, 2 upright, 3 level, 4 turning only in the view. */
  billboard: number;
  perspective: boolean;
};

export type DrawPart = { joint: number; weight: number; inverse: boolean };
export type DrawNode = { owner: number; skeleton: number; kind: "bind" | "root" | "skeleton" };
/** One way of skinning: its matrix is worked out once a pose, however many vertices use it. */
export type DrawEntry = { parts: DrawPart[]; node: DrawNode | null };

export type Shape = {
  position: Float32Array;
  normal: Float32Array;
  /** Two floats a vertex for each texture coordinate set that the material reads. */
  uv: Record<number, Float32Array>;
  binormal: Float32Array | null;
  tangent: Float32Array | null;
  color: Float32Array | null;
  index: Uint16Array | Uint32Array;
  /** One entry of the draw table a vertex. */
  drawIndex: Uint16Array;
  material: number;
  doubleSided: boolean;
  /** Only the side away from the viewer is drawn. */
  farSide: boolean;
};

export type ColourStage = {
  colorOp: number;
  alphaOp: number;
  colorBias: number;
  alphaBias: number;
  colorScale: number;
  alphaScale: number;
  colorClamp: number;
  alphaClamp: number;
  colorIn: Quad;
  alphaIn: Quad;
  konst: Quad;
  tev0: Quad;
  tev1: Quad;
  active: number;
};

export type PixelEngine = {
  flags: number;
  ref0: number;
  ref1: number;
  blendType: number;
  srcFactor: number;
  dstFactor: number;
  zCompare: number;
  alphaCompare0: number;
  alphaOp: number;
  alphaCompare1: number;
};

export type Layer = {
  /** The texture's place in the model's list, or -1 for one that can't be decoded. */
  texture: number;
  id: number;
  source: number;
  coord: number;
  lightmap: number;
  colorOp: number;
  alphaOp: number;
  bump: boolean;
  blending: number;
  translate: Pair;
  scale: Pair;
  repeat: Pair;
  mirrorT: boolean;
  tev: ColourStage | null;
};

export type Material = {
  lit: boolean;
  specular: boolean;
  xlu: boolean;
  zAlways: boolean;
  zUpdate: boolean;
  /** Where colour and alpha come from: 1 the material, 2 the vertices, 3 both. */
  diffuseSource: number;
  alphaSource: number;
  ambient: Triple;
  diffuse: Triple;
  specularColor: Triple;
  alpha: number;
  shininess: number;
  pe: PixelEngine | null;
  layers: Layer[];
};

export type ModelTexture = Picture & {
  wrapS: number;
  wrapT: number;
  mipmap: boolean;
  /** Only a texture animation shows it. */
  animated?: boolean;
  /** The texture as the file holds it, and the offsets in the file's data of what describes and holds it. */
  disc: DiscTexture & { image: number; pixels: number; also?: number[] };
};

export type MotionKind = "idle" | "special" | "physical" | "hit" | "extra" | "faint";

export type ShinyFilter = {
  /** The channel that red, green, blue and alpha each take: 0 red, 1 green, 2 blue, 3 alpha. */
  route: Quad;
  scale: Triple;
};

export type Particles = {
  section: Uint8Array;
  nodes: { joint: number; file: number }[];
  /** `at` is the texture header's offset in the section, by which the effects name it. */
  textures: (Picture & { at: number })[];
};

export type ModelHeader = {
  motions: { index: number; kind: MotionKind }[];
  /** Animations of the eyes, or -1. */
  sleep: number;
  wake: number;
  blink: number;
  shiny: ShinyFilter | null;
};

export type ModelData = ModelHeader & {
  joints: ModelJoint[];
  /** For each joint a matrix of 16 numbers column by column, or null. */
  inverseBind: (number[] | null)[];
  draw: DrawEntry[];
  shapes: Shape[];
  materials: Material[];
  textures: ModelTexture[];
  /** Each animation's length in frames. */
  animations: number[];
  particles: Particles | null;
};

export type BakedClip = {
  frames: number;
  fps: number;
  /** For each frame and joint nine values: scale, rotation in radians, translation. */
  values: Float32Array;
  /** What an effect on a joint does: 1 start, 2 stop, 4 hide, 8 show. */
  particleKeys: { frame: number; joint: number; what: number }[];
  /** For each frame a layer's translation U, V and scale U, V. */
  materials: { material: number; layer: number; values: Float32Array }[];
  /** For each frame a material's alpha. */
  alphas: { material: number; values: Float32Array }[];
};
