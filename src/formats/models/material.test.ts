/*
 * Checks how `parseModel` turns a material's settings, layers and images into plain records. Each
 * test describes a scene, writes it as a file through `sceneFile` and `bareModel`, and compares
 * the records that come back. Inputs are chosen so that a value read from the wrong place shows,
 * and some lie outside the allowed range to show the clamping. The later tests follow the texture
 * list, which layers refer to by index and which animated images can extend.
 */
import { expect, test } from "vitest";
import { oneTriangle, smallPicture } from "../../../world/models/bodies.ts";
import { bareModel } from "../../../world/models/model.ts";
import {
  type ImageSpec,
  type JointSpec,
  type LayerSpec,
  type MaterialSpec,
  type SceneSpec,
  sceneFile,
} from "../../../world/models/scene.ts";
import { parseModel } from "./hsd-model.ts";

const read = (scene: SceneSpec, options = {}) => parseModel(bareModel(sceneFile(scene)), options);
/**
 * The mesh is needed even though only the material matters, because a model without shapes is
 * refused.
 */
const materialOf = (material: MaterialSpec) =>
  read({ joints: [{ drawn: [{ material, meshes: [oneTriangle] }] }] });

// The alpha source has its own field from bit 13 up. While that is 0 alpha follows the colour
// source, so mode 2 gives 2 and 2; with 1 there, alpha takes 1 and colour keeps 2.
test.each([
  [0, 1, 1],
  [2, 2, 2],
  [2 | (1 << 13), 2, 1],
  [3 << 13, 1, 3],
])("render mode %i takes colour and alpha from their sources", (mode, diffuseSource, alphaSource) => {
  expect(materialOf({ mode }).materials[0]).toMatchObject({ diffuseSource, alphaSource });
});

test("a material's colours and settings", () => {
  const colours = {
    ambient: [51, 0, 0],
    diffuse: [0, 102, 0],
    specular: [0, 0, 153],
    alpha: 1.5,
    shininess: 0,
  };
  // The 99s mark the bytes at 3 and 7, which belong to none of the fields below.
  const engine = [1, 2, 3, 99, 4, 5, 6, 99, 7, 8, 9, 10];
  // Colour bytes are divided by 255, so 51 becomes 0.2, and the alpha of 1.5 is cut to 1.
  expect(materialOf({ mode: 0x68000000, colours, engine }).materials[0]).toMatchObject({
    xlu: true,
    zUpdate: false,
    zAlways: true,
    ambient: [0.2, 0, 0],
    diffuse: [0, 0.4, 0],
    specularColor: [0, 0, 0.6],
    alpha: 1,
    shininess: 0,
    pe: {
      flags: 1,
      ref0: 2,
      ref1: 3,
      blendType: 4,
      srcFactor: 5,
      dstFactor: 6,
      zCompare: 7,
      alphaCompare0: 8,
      alphaOp: 9,
      alphaCompare1: 10,
    },
  });
});

test("a layer's own settings, and which texture objects count as layers", () => {
  // Each byte holds its own position, so a result names the byte it came from: `konst` starts at
  // 16, and `active` is the big-endian word at 28.
  const stage = Uint8Array.from({ length: 32 }, (_, i) => i);
  const flags = 1 | 0x1a0 | (5 << 16) | (3 << 20);
  const layer: LayerSpec = {
    image: { ...smallPicture(), mipmap: true },
    id: 7,
    source: 6,
    flags,
    wrap: [0, 2],
    repeat: [0, 3],
    scale: [2, 3],
    translate: [0.5, 0.25],
    blending: 5,
    stage,
  };
  const shadow: LayerSpec = { image: smallPicture(), flags: 3 };
  const { materials, textures } = materialOf({
    layers: [shadow, { image: null }, layer, { ...layer, blending: -0.5 }],
  });
  // The layer with flags 3 and the one without an image are left out, so the first one kept is the
  // third described. Its repeat of 0 becomes 1 and its blending of 5 becomes 1.
  expect(materials[0]!.layers).toHaveLength(2);
  expect(materials[0]!.layers[1]!.blending).toBe(0);
  expect(materials[0]!.layers[0]).toEqual({
    texture: 0,
    id: 7,
    source: 2,
    coord: 1,
    lightmap: 0x1a0,
    colorOp: 5,
    alphaOp: 3,
    bump: false,
    blending: 1,
    translate: [0.5, 0.25],
    scale: [2, 3],
    repeat: [1, 3],
    mirrorT: true,
    tev: {
      colorOp: 0,
      alphaOp: 1,
      colorBias: 2,
      alphaBias: 3,
      colorScale: 4,
      alphaScale: 5,
      colorClamp: 6,
      alphaClamp: 7,
      colorIn: [8, 9, 10, 11],
      alphaIn: [12, 13, 14, 15],
      konst: [16 / 255, 17 / 255, 18 / 255, 19 / 255],
      tev0: [20 / 255, 21 / 255, 22 / 255, 23 / 255],
      tev1: [24 / 255, 25 / 255, 26 / 255, 27 / 255],
      active: 0x1c1d1e1f,
    },
  });
  expect(textures).toHaveLength(1);
  expect(textures[0]).toMatchObject({ wrapS: 0, wrapT: 2, mipmap: true });
});

test("layers share a texture when image, palette and wrapping are the same", () => {
  const image = smallPicture();
  const indexed: ImageSpec = { ...smallPicture(9), palette: { format: 1, colours: Array(129).fill(0xf800) } };
  const cut: ImageSpec = { format: 6, width: 1024, height: 1024, texels: new Uint8Array(64) };
  const { materials, textures } = materialOf({
    layers: [
      { image },
      { image: smallPicture(77) },
      { image },
      { image, wrap: [1, 0] },
      { image: indexed },
      { image: cut },
    ],
  });
  // An image that can't be read, of format 77 or with 64 bytes for 1024 by 1024 texels, leaves its
  // layer in place with texture -1. Other wrapping makes a new texture of equal pixels.
  expect(materials[0]!.layers.map(({ texture }) => texture)).toEqual([0, -1, 0, 1, 2, -1]);
  expect(textures[1]!.rgba).toEqual(textures[0]!.rgba);
  expect(textures[0]!.disc).toMatchObject({
    data: image.texels,
    format: 1,
    width: 8,
    height: 4,
    palette: null,
  });
  expect(textures[2]!.rgba.subarray(0, 4)).toEqual(Uint8Array.of(255, 0, 0, 255));
  // 129 colours of two bytes each.
  expect(textures[2]!.disc.palette).toHaveLength(258);
});

test("images that only animations show are read when asked for", () => {
  const face = smallPicture();
  const sameTexels = { ...face };
  const other = { ...smallPicture(), texels: new Uint8Array(32) };
  const root: JointSpec = { drawn: [{ material: { layers: [{ image: face }] }, meshes: [oneTriangle] }] };
  const textures = [
    { id: 0, images: [face, sameTexels, other, other] },
    { id: 1, images: [smallPicture()], swapsPalettes: true },
  ];
  const scene = { joints: [root], clips: [{ end: 1, materials: new Map([[root, [{ textures }]]]) }] };
  expect(read(scene).textures).toHaveLength(1);
  const found = read(scene, { animated: true }).textures;
  // `other` is listed twice but adds one texture. `sameTexels` is a separate image over the face's
  // texels, so it is noted in the first texture's `also` instead of becoming another. The
  // palette-swapping animation adds no third texture.
  expect(found).toHaveLength(2);
  expect(found[0]!.disc.also).toHaveLength(1);
  expect(found[1]).toMatchObject({ animated: true, wrapS: 0, wrapT: 0, disc: { data: other.texels } });
});
