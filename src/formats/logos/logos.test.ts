/*
 * Checks how the title logos are found and drawn, on files built in memory. Colosseum's logo is
 * picked from a scene's textures, while XD's goes from the movie's bytes through the tag reader,
 * the frame's quads and the canvas to a cropped picture. Display lists and nested sprites are also
 * checked without drawing, where order and depth show directly. The last tests feed in movies that
 * are damaged or lead in circles, which must end in an error or an empty list.
 */
import { expect, test } from "vitest";
import { texture } from "../../../world/discs/textures.ts";
import {
  bitmapTag,
  endTag,
  flashMovie,
  frameTag,
  labelTag,
  logoMovie,
  logoTexture,
  type Placing,
  placeTag,
  removeTag,
  shapeTag,
  spriteTag,
  titleScene,
} from "../../../world/discs/title-screen.ts";
import { soon } from "../../../world/test-time.ts";
import { datTextures, pickColosseumLogo } from "./colosseum-logo.ts";
import { displayList, frameQuads } from "./flash-frame.ts";
import { readFlash } from "./flash-movie.ts";
import { xdLogoFromMovie } from "./xd-logo.ts";

const pixel = ({ width, rgba }: { width: number; rgba: Uint8Array }, x: number, y: number) => [
  ...rgba.subarray((y * width + x) * 4, (y * width + x) * 4 + 4),
];

test("Colosseum's logo is the largest wide picture with clear corners, the first of equals", () => {
  const cloud = { width: 64, height: 64, format: 1, data: texture(1, { width: 64, height: 64 }, () => 9) };
  // Only the leftmost column differs from zero, by the faintest alpha, and that is enough to rule
  // out the largest wide picture here.
  const opaque = texture(6, { width: 200, height: 40 }, (x) => (x ? 0 : 0x01000000));
  const textures = datTextures(
    titleScene([
      cloud,
      logoTexture(24, 8),
      { width: 200, height: 40, format: 6, data: opaque },
      logoTexture(80, 20, 0xff010203),
      logoTexture(40, 40),
      logoTexture(100, 16, 0xff040506),
    ]),
  );
  expect(textures.map(({ width }) => width)).toEqual([64, 24, 200, 80, 40, 100]);
  const logo = pickColosseumLogo(textures)!;
  // 80 × 20, 40 × 40 and 100 × 16 all hold 1600 pixels: the square one isn't wide, and the first
  // of the other two wins.
  expect(logo).toMatchObject({ width: 80, height: 20, disc: { format: 6, width: 80, height: 20 } });
  expect([pixel(logo, 0, 0), pixel(logo, 1, 0)]).toEqual([
    [0, 0, 0, 0],
    [1, 2, 3, 255],
  ]);
  expect(pickColosseumLogo(datTextures(titleScene([cloud])))).toBeNull();
  expect(datTextures(titleScene([cloud]).subarray(0, 999))).toEqual([]);
});

test("XD's logo is its title menu, drawn as it stands before the label", () => {
  // Colours are written alpha first, so 0x80204060 comes out as red 32, green 64, blue 96 and
  // alpha 128.
  const logo = xdLogoFromMovie(logoMovie(0x80204060));
  expect(logo).toMatchObject({ width: 160, height: 60, disc: null });
  expect(pixel(logo, 5, 5)).toEqual([32, 64, 96, 128]);
  // The bar across it: half white over the half of the colour that shines through.
  expect(pixel(logo, 80, 30)).toEqual([181, 191, 202, 192]);
});

/** A movie with one 64 × 32 bitmap, placed as told. */
function placed(placing: Placing, texels: number | ((x: number, y: number) => number) = 0xffffffff) {
  // This is exactly the smallest logo that is accepted, so a placing that shrinks it at all makes
  // the drawing fail.
  const size = { width: 64, height: 32 };
  return flashMovie(
    bitmapTag(1, size, texels),
    shapeTag(2, 1, { x: 10, y: 10, ...size }),
    placeTag(1, { character: 2, ...placing }),
    frameTag(1),
    labelTag("back"),
  );
}

test("a picture is turned, scaled, mirrored and tinted as its place says", () => {
  const leftRed = (x: number) => (x < 32 ? 0xffff0000 : 0xff0000ff);
  const [red, blue] = [
    [255, 0, 0, 255],
    [0, 0, 255, 255],
  ];
  // A point (x, y) goes to (300 - 2y, 2x + 10), so the shape's left edge becomes the top, and 64 ×
  // 32 becomes 64 wide and 128 high.
  const turned = xdLogoFromMovie(placed({ matrix: [0, 2, -2, 0, 300, 10] }, leftRed));
  expect(turned).toMatchObject({ width: 64, height: 128 });
  expect([pixel(turned, 9, 9), pixel(turned, 9, 119)]).toEqual([red, blue]);
  const mirrored = xdLogoFromMovie(placed({ matrix: [-1, 0, 0, 1, 300, 10] }, leftRed));
  expect([pixel(mirrored, 9, 9), pixel(mirrored, 55, 9)]).toEqual([blue, red]);
  // On white, alpha is halved to 128, red stays 255, green is 0 + 40 and blue is 255 - 55 = 200.
  const tinted = xdLogoFromMovie(placed({ colours: [128, 0, 256, 0, 0, 40, 256, -55] }));
  expect(pixel(tinted, 9, 9)).toEqual([255, 40, 200, 128]);
  const drewNone = "XD's title menu drew no logo.";
  expect(() => xdLogoFromMovie(placed({ colours: [0, 0, 256, 0, 256, 0, 256, 0] }))).toThrow(drewNone);
  // Half of 64 leaves a width of 32, which is too narrow.
  expect(() => xdLogoFromMovie(placed({ matrix: [0.5, 0, 0, 1, 0, 0] }))).toThrow(drewNone);
});

test("a frame's list: places replace, removes empty, later frames wait", () => {
  const { timeline } = readFlash(
    flashMovie(
      placeTag(7, { character: 3 }),
      placeTag(4, { matrix: [2, 0, 0, 2, 5, 6] }),
      frameTag(1),
      placeTag(7, { matrix: [1, 0, 0, 1, 9, 9] }),
      removeTag(4),
      frameTag(2),
      placeTag(1, { character: 5 }),
    ),
  );
  // The tags before frame tag 1 make up frame 0. Depth 4 comes first though it was placed second,
  // and what a place leaves out falls back to character 0 or the unit matrix.
  expect(displayList(timeline, 0)).toMatchObject([
    { character: 0, matrix: { a: 2, x: 5, y: 6 } },
    { character: 3, matrix: { a: 1, x: 0, y: 0 } },
  ]);
  expect(displayList(timeline, 1)).toMatchObject([{ character: 3, matrix: { a: 1, x: 9, y: 9 } }]);
  expect(displayList(timeline, 2).map(({ character }) => character)).toEqual([5, 3]);
});

test("sprites show eight deep", () => {
  const nested = (depth: number) => {
    // Sprite 10 shows the shape and each later one shows the sprite before it, so 9 + depth is the
    // outermost.
    const sprites = Array.from({ length: depth }, (_, i) =>
      spriteTag(10 + i, [placeTag(1, { character: i ? 9 + i : 2, matrix: [1, 0, 0, 1, 1, 0] })]),
    );
    const shape = shapeTag(2, 1, { x: 0, y: 0, width: 8, height: 8 });
    const movie = flashMovie(shape, ...sprites, placeTag(1, { character: 9 + depth }));
    const flash = readFlash(movie);
    return frameQuads(movie, flash, flash.timeline, 0);
  };
  // Each of the eight sprites moves its content by 1, which adds up to 8. With nine, the innermost
  // sprite isn't entered and its shape never shows.
  expect(nested(8)).toMatchObject([{ bitmap: 1, matrix: { x: 8 } }]);
  expect(nested(9)).toEqual([]);
});

test("a damaged or unlabelled movie says so", () => {
  const noFrame = "XD's title menu has no logo frame.";
  expect(() => xdLogoFromMovie(flashMovie(frameTag(1)))).toThrow(noFrame);
  // A label ahead of the first frame tag counts 0 frames, which is as bad as no label.
  expect(() => xdLogoFromMovie(flashMovie(labelTag("back"), frameTag(1)))).toThrow(noFrame);
  // The first tag stands at 0x30 and its length at 0x34, so this sets the length's low half to
  // 65535, far past the movie's end.
  const long = flashMovie(frameTag(1)).fill(255, 0x36, 0x38);
  expect(() => xdLogoFromMovie(long)).toThrow("XD's title menu file is damaged.");
  // A sprite that shows itself twice over and over ends all the same.
  const loop = flashMovie(
    spriteTag(
      1,
      Array.from({ length: 9 }, (_, i) => placeTag(i, { character: 1 })),
    ),
    placeTag(1, { character: 1 }),
    frameTag(1),
    labelTag("back"),
    endTag,
  );
  // Nine copies on each of eight levels would come to over 43 million pieces, so the limit on
  // depth isn't enough: the allowance of 5000 pieces runs out first.
  expect(() => xdLogoFromMovie(loop)).toThrow("XD's title menu file is damaged.");
});

test("a shape whose outline leads in a circle costs its time once", () => {
  const movie = flashMovie(
    shapeTag(2, 1, { x: 0, y: 0, width: 8, height: 8 }),
    Array.from({ length: 2000 }, (_, depth) => placeTag(depth, { character: 2 })),
  );
  const flash = readFlash(movie);
  const body = flash.shapes.get(2)!;
  const view = new DataView(movie.buffer);
  // This is the offset of the outline's first node, counted from the shape's body. Written into
  // that node's own link, it makes the node follow itself.
  const first = view.getUint32(body + 0x18);
  view.setUint32(body + first + 8, first);
  // One walk of the circle stops at 100,000 records, and 2000 placings share its result. A single
  // record repeated can't be both a change and the four edges after it, so no quad comes of it.
  expect(soon(() => frameQuads(movie, flash, flash.timeline, 0))).toEqual([]);
});
