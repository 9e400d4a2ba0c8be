/** Both games' title screens: Colosseum's scene, whose logo is a texture, and XD's Flash movie. */
import { block, join, roundUp } from "../bytes.ts";
import { archive } from "./fsys.ts";
import { standaloneTexture, texture } from "./textures.ts";

/** A texture of a scene by its GX format; `data` are its texels as stored. */
type SceneTexture = { width: number; height: number; format: number; data: Uint8Array };

/** A scene file with these textures, each with a texture object that points at its image. */
export function titleScene(textures: SceneTexture[]): Uint8Array<ArrayBuffer> {
  const objectSize = 0x60;
  const texelsFrom = roundUp(textures.length * (objectSize + 0x20), 0x20);
  const size = texelsFrom + textures.reduce((sum, { data }) => sum + data.length, 0);
  const data = block(size);
  const pointers: number[] = [];
  let texels = texelsFrom;
  for (const [i, { width, height, format, data: bytes }] of textures.entries()) {
    const object = i * (objectSize + 0x20);
    const image = object + objectSize;
    data
      .u32(object + 0x4c, image)
      .u32(image, texels)
      .u16(image + 4, width, height)
      .u32(image + 8, format);
    data.put(texels, bytes);
    pointers.push(object + 0x4c, image);
    texels += bytes.length;
  }
  const header = block(0x20).u32(0, 0x20 + size + pointers.length * 4, size, pointers.length);
  return join(header.bytes, data.bytes, block(pointers.length * 4).u32(0, ...pointers).bytes);
}

/** A deep-coloured picture of one colour (0xAARRGGBB) with clear corners, as the logo is. */
export function logoTexture(width: number, height: number, colour = 0xffcc2200): SceneTexture {
  const isCorner = (x: number, y: number) => (x === 0 || x === width - 1) && (y === 0 || y === height - 1);
  const data = texture(6, { width, height }, (x, y) => (isCorner(x, y) ? 0 : colour));
  return { width, height, format: 6, data };
}

const FIXED = 65536;
const TWIPS = 20;

/** A tag of a movie, made for the place where it will stand. */
type Tag = (at: number) => Uint8Array;

const tag = (code: number, body: Uint8Array): Tag => {
  const bytes = join(block(8).u32(0, code, body.length).bytes, body);
  return () => bytes;
};

export const endTag = tag(0, new Uint8Array());
/** Ends a frame; the first is number 1. */
export const frameTag = (number: number): Tag => tag(1, block(4).u32(0, number).bytes);
export const removeTag = (depth: number): Tag => tag(28, block(2).u16(0, depth).bytes);
export const labelTag = (name: string): Tag =>
  tag(
    43,
    block(5 + name.length)
      .u32(0, 4)
      .text(4, name).bytes,
  );
/** A sprite with its own tags. */
export const spriteTag = (id: number, tags: Tag[]): Tag[] => [
  tag(39, block(2).u16(0, id).bytes),
  ...tags,
  endTag,
];

export type Placing = {
  character?: number;
  /** a, b, c, d and the translation in pixels. */
  matrix?: [number, number, number, number, number, number];
  /** Multiplier (256 is 1) and addition of alpha, red, green and blue. */
  colours?: number[];
};

export function placeTag(depth: number, { character, matrix, colours }: Placing): Tag {
  const flags = (character === undefined ? 0 : 2) | (matrix ? 4 : 0) | (colours ? 8 : 0);
  const body = block(0x34)
    .u8(0, flags)
    .u32(4, character ?? 0, depth);
  if (matrix) body.u32(0x0c, ...matrix.map((value, i) => value * (i < 4 ? FIXED : TWIPS)));
  if (colours) body.u16(0x24, ...colours);
  return tag(26, body.bytes);
}

/** A bitmap of one colour (0xAARRGGBB), or of one for each texel. */
export function bitmapTag(
  id: number,
  size: { width: number; height: number },
  colour: number | ((x: number, y: number) => number),
): Tag {
  const texel = typeof colour === "number" ? () => colour : colour;
  const file = standaloneTexture(size, 0x45, texture(6, size, texel));
  return (at) => {
    // The body's own fields begin at the next multiple of 32 in the movie.
    const gap = roundUp(at + 8, 32) - (at + 8);
    const head = block(gap + 0x20)
      .u16(gap + 2, id)
      .u32(gap + 0x10, 0x20);
    return tag(20, join(head.bytes, file))(at);
  };
}

/** A shape that shows a bitmap at its own size, its top-left corner at (x, y). */
export function shapeTag(
  id: number,
  bitmap: number,
  box: { x: number; y: number; width: number; height: number },
): Tag {
  const [x, y, width, height] = [box.x, box.y, box.width, box.height].map((value) => value * TWIPS) as [
    number,
    number,
    number,
    number,
  ];
  const styles = 0x20;
  const nodes = styles + 0x80;
  const body = block(nodes + 6 * 0x30)
    .u32(0, id)
    .u32(0x08, styles)
    .u32(0x18, nodes)
    .u8(styles, 0x40)
    .u32(styles + 0x64, bitmap, FIXED * TWIPS, 0, 0, FIXED * TWIPS, x, y);
  const node = (index: number, type: number) => {
    const at = nodes + index * 0x30;
    body.u8(at, type).u32(at + 4, at + 0x10, at + 0x30);
    return at + 0x10;
  };
  // Move to the corner and choose the first style, then go round.
  const change = node(0, 1);
  body
    .u8(change, 0x03)
    .u32(change + 4, x, y)
    .u8(change + 0x0c, 1);
  const edges = [
    [width, 0],
    [0, height],
    [-width, 0],
    [0, -height],
  ] as const;
  for (const [i, [dx, dy]] of edges.entries()) body.u32(node(i + 1, 2) + 4, dx, dy);
  return tag(2, body.bytes);
}

export function flashMovie(...tags: (Tag | Tag[])[]): Uint8Array<ArrayBuffer> {
  let movie: Uint8Array<ArrayBuffer> = block(0x30).bytes;
  for (const one of [...tags.flat(), endTag]) movie = join(movie, one(movie.length));
  return movie;
}

/** A movie whose logo, a bar of one colour with another across it, stands before the label "back". */
export function logoMovie(colour = 0xff2244cc): Uint8Array<ArrayBuffer> {
  const size = { width: 160, height: 60 };
  return flashMovie(
    bitmapTag(1, size, colour),
    shapeTag(2, 1, { x: 0, y: 0, ...size }),
    placeTag(1, { character: 2, matrix: [1, 0, 0, 1, 240, 100] }),
    frameTag(1),
    placeTag(2, {
      character: 2,
      matrix: [1, 0, 0, 0.2, 240, 124],
      colours: [256, 0, 0, 255, 0, 255, 0, 255],
    }),
    frameTag(2),
    labelTag("back"),
    placeTag(3, { character: 2, matrix: [4, 0, 0, 4, 0, 0] }),
    frameTag(3),
  );
}

/** title.fsys of either game, with its logo. */
export function titleArchive(game: "colosseum" | "xd"): Uint8Array<ArrayBuffer> {
  return game === "xd"
    ? archive([{ name: "title_start_00", data: logoMovie(), packed: true }])
    : archive([{ name: "logo_demo", data: titleScene([logoTexture(160, 60)]), packed: true }]);
}
