/*
 * Draws small models in a browser window and compares the one pixel that results, so that shading,
 * blending, alpha tests and depth are checked through the real renderer. One window and one WebGL
 * renderer, made before the first test, serve all cases. A table row becomes a model of one
 * square, or of two where depth matters; the page draws it and hands the pixel back for
 * comparison. The ground is painted anew before each drawing, so a row doesn't depend on the one
 * before it.
 */
import type { JSHandle } from "playwright-core";
import type { WebGLRenderer } from "three";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  atEachCorner,
  engine,
  layer,
  material,
  plainModel,
  square,
  texture,
} from "../../../world/models/read-models.ts";
import type { PageWindow } from "../../../world/page/page-window.ts";
import type { Kit } from "../../../world/page/turntable-kit.ts";
import { turntableWindows } from "../../../world/page/turntable-window.ts";
import type { ColourStage, Layer, Material, Shape, ShinyFilter } from "../../formats/models/model-data.ts";
import type { ShownModel } from "../shown-model.ts";

/**
 * Exists only in the page. Functions given to `evaluate` run there and can't see this module's
 * values, which is why `middleOf` passes the model and the ground as arguments.
 */
declare const kit: Kit;

let windows: Awaited<ReturnType<typeof turntableWindows>>;
let window: PageWindow;
let renderer: JSHandle<WebGLRenderer>;
beforeAll(async () => {
  windows = await turntableWindows();
  window = await windows.open();
  renderer = await window.page.evaluateHandle(() => new kit.THREE.WebGLRenderer({ alpha: true }));
});
afterAll(() => windows.close());

/** What the canvas holds before the model is drawn. */
const GROUND = [102, 102, 102, 204];
/** Texture 0 is 0.2, 0.4, 0.8 with alpha 0.6; texture 1 goes from black to white; 2 from red above to blue below. */
const TEXTURES = [
  texture([[51, 102, 204, 153]]),
  texture([
    [0, 0, 0, 255],
    [255, 255, 255, 255],
  ]),
  texture(
    [
      [255, 0, 0, 255],
      [0, 0, 255, 255],
    ],
    1,
  ),
];

/** The middle pixel of a model seen from the front, in an ambient light of 0.4 and one light of 0.5 from the eye. */
const middleOf = (model: ShownModel) =>
  renderer.evaluate(
    (renderer, [shown, ground]) => {
      const { THREE } = kit;
      const gl = renderer.getContext();
      // The canvas is a single pixel, so the one that is read at 0, 0 is also the middle of the
      // view.
      renderer.setSize(1, 1);
      // Otherwise `render` would begin by clearing the ground away. Depth is still cleared.
      renderer.autoClearColor = false;
      const lighting = kit.createLighting();
      lighting.ambientLight.value.setScalar(0.4);
      lighting.lightColor.value[0]!.setScalar(0.5);
      // The second light is the brighter one but shines from behind, so a front that picks up any
      // of it gives a wrong pixel.
      lighting.lightColor.value[1]!.setScalar(1);
      lighting.lightDir.value[1]!.set(0, 0, -1);
      const meshes = kit.createModelMeshes(shown, lighting, shown.shiny);
      meshes.rig.pose();
      gl.clearColor(ground[0]! / 255, ground[1]! / 255, ground[2]! / 255, ground[3]! / 255);
      gl.clear(gl.COLOR_BUFFER_BIT);
      renderer.render(meshes.group, new THREE.OrthographicCamera(-1, 1, 1, -1, -5, 5));
      const pixel = new Uint8Array(4);
      // Has to follow `render` within the same call: by default the drawing buffer isn't kept once
      // the browser has shown the frame.
      gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
      meshes.dispose();
      return [...pixel];
    },
    [model, GROUND] as const,
  );

type Case = [
  name: string,
  own: Partial<Material>,
  pixel: number[],
  shape?: Partial<Shape>,
  shiny?: ShinyFilter,
];

async function expectPixel(model: Partial<ShownModel>, pixel: number[]) {
  const found = await middleOf(plainModel({ textures: TEXTURES, ...model }));
  // A channel within 1.5 steps is swapped for the expected value, so rounding passes and a failure
  // shows the channels that are really off. Expected values may be fractions, such as 127.5 for
  // `grey(0.5)`.
  expect(found.map((value, i) => (Math.abs(value - pixel[i]!) <= 1.5 ? pixel[i] : value))).toEqual(pixel);
  expect(window.faults).toEqual([]);
}

const drawsAs = (cases: Case[]) =>
  test.for(cases)("%s", ([, own, pixel, shape, shiny]) =>
    expectPixel({ materials: [material(own)], shapes: [square(shape)], shiny }, pixel),
  );

/**
 * Half grey leaves room for a layer to make the pixel lighter or darker.
 */
const GREY: Partial<Material> = { diffuse: [0.5, 0.5, 0.5] };
const mixing = (own: Partial<Layer>): Partial<Material> => ({ ...GREY, layers: [layer(own)] });
/** Shows the alpha as a grey: white times its alpha, over nothing. */
const alphaOf = (own: Partial<Layer>, more: Partial<Material> = {}): Partial<Material> => ({
  alpha: 0.5,
  pe: engine({ blendType: 1, srcFactor: 4, dstFactor: 0 }),
  layers: [layer({ colorOp: 0, ...own })],
  ...more,
});
/**
 * The colour is white times `a`, and the alpha is multiplied by itself in the same way: 0.6 gives
 * 153 for the colours and 91.8 for the alpha.
 */
const alpha = (a: number) => [a * 255, a * 255, a * 255, a * a * 255];
const grey = (level: number) => [level * 255, level * 255, level * 255, 255];
/**
 * Input codes 15 and 7 read as zero, so a row names just the inputs it is about and the others add
 * nothing. Only the colour half is switched on.
 */
const stage = (own: Partial<ColourStage>): ColourStage => ({
  ...{
    colorOp: 0,
    alphaOp: 0,
    colorBias: 0,
    alphaBias: 0,
    colorScale: 0,
    alphaScale: 0,
    colorClamp: 1,
    alphaClamp: 1,
  },
  colorIn: [15, 15, 15, 15],
  alphaIn: [7, 7, 7, 7],
  konst: [0.1, 0.2, 0.3, 0.4],
  tev0: [1, 0, 0, 0.25],
  tev1: [0, 1, 0, 0.75],
  active: 0x40000000,
  ...own,
});
/**
 * The layer replaces the colour, so the pixel shows the stage's output alone.
 */
const staged = (own: Partial<ColourStage>) => mixing({ colorOp: 5, tev: stage(own) });
const PAINTED = { color: atEachCorner(1, 0.5, 0, 0.5) };
/**
 * Winding and normals are both reversed: the winding decides whether the square is drawn, the
 * normals how it is lit.
 */
const TURNED_AWAY = { index: Uint16Array.of(0, 2, 1, 0, 3, 2), normal: atEachCorner(0, 0, -1) };

// Some rows worked out. Mixing stage, red: from 1 to 0 by the sample's alpha of 0.6 is 0.4, plus
// 0.1 is 0.5, or 128. Highlight: 0.5 + 0.5 * 0.28 looks up 0.64, which is 0.78 of the way between
// the texel centres at 0.25 and 0.75. Shine, red: 0.5 of light times 0.6 is 0.3; 0.3 of the
// sample's 0.2, added to 0.1, is 0.16, or 41. Bump: a shift of 0.125 finds 0.75 instead of 0.5,
// and that difference of -0.25 is scaled by the light's 0.7.
drawsAs([
  ["colours are written as they are stored", GREY, grey(0.5)],
  ["a layer masks by its alpha", mixing({ colorOp: 1 }), [82, 112, 173, 255]],
  ["a layer masks by its colour", mixing({ colorOp: 2 }), [112, 117, 189, 255]],
  ["a layer blends", mixing({ colorOp: 3, blending: 0.25 }), [108, 121, 147, 255]],
  ["a layer modulates", mixing({ colorOp: 4 }), [26, 51, 102, 255]],
  ["a layer replaces", mixing({ colorOp: 5 }), [51, 102, 204, 255]],
  ["a layer adds", mixing({ colorOp: 7 }), [179, 230, 255, 255]],
  ["a layer subtracts", mixing({ colorOp: 8 }), [77, 26, 0, 255]],
  ["a layer without an image is left out", mixing({ texture: -1 }), grey(0.5)],
  ["a layer of no pass changes nothing", mixing({ lightmap: 0 }), grey(0.5)],
  ["alpha is masked", alphaOf({ alphaOp: 1 }), alpha(0.56)],
  ["alpha is blended", alphaOf({ alphaOp: 2, blending: 0.5 }), alpha(0.55)],
  ["alpha is replaced", alphaOf({ alphaOp: 4 }), alpha(0.6)],
  ["alpha is added", alphaOf({ alphaOp: 6 }, { alpha: 0.2 }), alpha(0.8)],
  ["alpha is subtracted", alphaOf({ alphaOp: 7 }, { alpha: 1 }), alpha(0.4)],
  ["a layer of two passes changes the alpha once", alphaOf({ alphaOp: 3, lightmap: 0x90 }), alpha(0.3)],
  [
    "a specular layer never changes the alpha in the extra pass",
    alphaOf({ alphaOp: 3, lightmap: 0xa0 }),
    alpha(0.5),
  ],
  ["a stage mixes its inputs", staged({ colorIn: [0x85, 0x87, 9, 0x81] }), [128, 179, 26, 255]],
  [
    "a stage subtracts, then biases, then scales",
    staged({ colorIn: [15, 8, 12, 13], colorOp: 1, colorBias: 1, colorScale: 3 }),
    [102, 77, 26, 255],
  ],
  ["a stage that is off leaves the sample", staged({ active: 0 }), [51, 102, 204, 255]],
  [
    "a stage may go beyond 1",
    mixing({ tev: stage({ colorIn: [15, 15, 15, 0x84], colorScale: 2, colorClamp: 0 }) }),
    grey(0.8),
  ],
  [
    "a stage works out alpha",
    alphaOf({ alphaOp: 4, tev: stage({ active: 0x80000000, alphaIn: [0x44, 0x45, 4, 0x40] }) }),
    alpha(0.65),
  ],
  ["a layer is placed", mixing({ texture: 1, colorOp: 5, translate: [-0.125, 0] }), grey(0.75)],
  ["rows lie top first", mixing({ texture: 2, colorOp: 5, translate: [0, 0.4] }), [255, 0, 0, 255]],
  [
    "a reflection is looked up by the normal",
    mixing({ texture: 2, colorOp: 5, coord: 1 }),
    [255, 0, 0, 255],
    { normal: atEachCorner(0, 0.8, 0.6) },
  ],
  [
    "a highlight is looked up by the first light",
    mixing({ texture: 1, colorOp: 5, coord: 2 }),
    grey(0.78),
    { normal: atEachCorner(0.96, 0, 0.28) },
  ],
  ["light is the ambient and what faces the surface", { lit: true }, grey(0.7)],
  [
    "the extra pass comes after the light",
    { lit: true, layers: [layer({ lightmap: 0x80, colorOp: 5 })] },
    [51, 102, 204, 255],
  ],
  ["lit vertex colours", { ...GREY, lit: true, diffuseSource: 2 }, [179, 89, 0, 255], PAINTED],
  ["unlit vertex and material colours", { ...GREY, diffuseSource: 3 }, [128, 64, 0, 255], PAINTED],
  [
    "vertex alpha, after the layers when lit",
    alphaOf({ alphaOp: 4 }, { lit: true, alphaSource: 3, ambient: [2, 2, 2] }),
    alpha(0.3),
    PAINTED,
  ],
  [
    "vertex alpha, before the layers when unlit",
    alphaOf({ alphaOp: 4 }, { alphaSource: 3 }),
    alpha(0.6),
    PAINTED,
  ],
  [
    "shine takes its colour from the specular layers",
    { diffuse: [0.1, 0.1, 0.1], specular: true, shininess: 0, layers: [layer({ lightmap: 0x20 })] },
    [41, 56, 87, 255],
    { normal: atEachCorner(0.8, 0, 0.6) },
  ],
  [
    "a bump is the image less itself shifted toward the light",
    mixing({ texture: 1, lightmap: 0, bump: true }),
    grey(0.5 - 0.25 * 0.7),
    { tangent: atEachCorner(1, 0, 0.125), binormal: atEachCorner(0, 1, 0) },
  ],
  [
    "shiny routes the samples but not the material's colour",
    { diffuse: [1, 0.5, 1], layers: [layer()] },
    [102, 26, 102, 255],
    {},
    { route: [1, 0, 2, 3], scale: [1, 1, 0.5] },
  ],
  ["a back isn't drawn", {}, GROUND, TURNED_AWAY],
  [
    "the back of two sides is lit as a front",
    { lit: true },
    grey(0.7),
    { ...TURNED_AWAY, doubleSided: true },
  ],
  ["a far side is lit as a front", { lit: true }, grey(0.7), { ...TURNED_AWAY, farSide: true }],
  ["a far side's front isn't drawn", {}, GROUND, { farSide: true }],
  ["a solid material covers the page whatever its alpha", { alpha: 0 }, grey(1)],
  ["so does one that blends by one and zero", { alpha: 0.2, pe: engine({ blendType: 1 }) }, grey(1)],
  ["a see-through material blends", { xlu: true, alpha: 0.5 }, [179, 179, 179, 166]],
  [
    "added light leaves the canvas's alpha",
    { ...GREY, alpha: 0.4, pe: engine({ blendType: 1, srcFactor: 4, dstFactor: 1 }) },
    [153, 153, 153, 204],
  ],
  ["so does light taken away", { diffuse: [0.2, 0.2, 1], pe: engine({ blendType: 3 }) }, [51, 51, 0, 204]],
  [
    "alpha below half a step fails a test against 0",
    { alpha: 0.4 / 255, pe: engine({ alphaCompare0: 4 }) },
    GROUND,
  ],
  ["one step passes it", { alpha: 1 / 255, pe: engine({ alphaCompare0: 4 }) }, grey(1)],
  [
    "either test may pass",
    { pe: engine({ alphaCompare0: 0, alphaCompare1: 2, ref1: 255, alphaOp: 1 }) },
    grey(1),
  ],
  ["exactly one test must pass", { pe: engine({ alphaOp: 2 }) }, GROUND],
]);

const RED: Partial<Material> = { diffuse: [1, 0, 0] };
const BLUE: Partial<Material> = { diffuse: [0, 0, 1] };
/**
 * Without depth writes, two such meshes can't hide each other by distance; the one drawn last
 * shows.
 */
const GLASS = { xlu: true, zUpdate: false };

// The near square comes first in the model, so blue means that the far one was painted after it
// and no depth kept it out. In the third row the far mesh writes depth and is therefore drawn
// first, and the near red then covers it. In the fourth, an alpha of 0 discards the near pixel
// before it can leave a depth. In the last, code 4 asks for a greater depth, which the far square
// has.
test.for<[string, near: Partial<Material>, far: Partial<Material>, number[]]>([
  ["the nearer solid wins", RED, BLUE, [255, 0, 0, 255]],
  [
    "see-through meshes keep the model's order",
    { ...RED, ...GLASS },
    { ...BLUE, ...GLASS },
    [0, 0, 255, 255],
  ],
  ["those that write depth come first", { ...RED, ...GLASS }, { ...BLUE, xlu: true }, [255, 0, 0, 255]],
  ["a clear pixel writes no depth", { xlu: true, alpha: 0 }, { ...BLUE, xlu: true }, [0, 0, 255, 255]],
  ["a material may ignore depth", RED, { ...BLUE, zAlways: true }, [0, 0, 255, 255]],
  ["a pixel engine has its own depth rule", RED, { ...BLUE, pe: engine({ zCompare: 4 }) }, [0, 0, 255, 255]],
])("of a near mesh and a far one after it, %s", ([, near, far, pixel]) =>
  expectPixel(
    { materials: [material(near), material(far)], shapes: [square({}, 1), square({ material: 1 })] },
    pixel,
  ),
);
