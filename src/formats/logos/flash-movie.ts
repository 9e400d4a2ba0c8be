/** XD's menus: Flash movies laid out for the GameCube, read into lists of tags. */
import { s16, s32, u8, u16, u32, zeroEnded } from "../bytes.ts";
import { decodeStandalone, type Picture } from "../textures/gx-texture.ts";

export const DAMAGED_MOVIE = "XD's title menu file is damaged.";

/** A point (x, y) goes to (a·x + c·y + x, b·x + d·y + y). */
export type Matrix = { a: number; b: number; c: number; d: number; x: number; y: number };
/** Alpha, red, green and blue: each a multiplier (256 is 1) and an addition. */
export type Colours = readonly number[];

export type Placed = { character: number; matrix: Matrix; colours: Colours };

export type Tag =
  | { kind: "frame"; number: number }
  | ({ kind: "place"; depth: number } & Partial<Placed>)
  | { kind: "remove"; depth: number };

export type Flash = {
  timeline: Tag[];
  sprites: Map<number, Tag[]>;
  /** Where each shape's body begins. */
  shapes: Map<number, number>;
  bitmaps: Map<number, Picture>;
  /** Labels with the number of frames before them. */
  labels: { name: string; frames: number }[];
};

const FIRST_TAG = 0x30;
const TAG = { end: 0, frame: 1, place: 26, remove: 28, sprite: 39, label: 43 };
const SHAPES = [2, 22, 32];
const BITMAPS = [20, 36];

export const FIXED = 65536;
/** Lengths are stored in twentieths of a pixel. */
export const TWIPS = 20;

export function readMatrix(movie: Uint8Array, at: number, scale = FIXED): Matrix {
  const field = (index: number) => s32(movie, at + index * 4);
  return {
    a: field(0) / scale,
    b: field(1) / scale,
    c: field(2) / scale,
    d: field(3) / scale,
    x: field(4) / TWIPS,
    y: field(5) / TWIPS,
  };
}

function readPlace(movie: Uint8Array, body: number): Tag {
  const flags = u8(movie, body);
  const tag: Tag = { kind: "place", depth: u32(movie, body + 8) };
  if (flags & 0x02) tag.character = u32(movie, body + 4);
  if (flags & 0x04) tag.matrix = readMatrix(movie, body + 0x0c);
  if (flags & 0x08) tag.colours = Array.from({ length: 8 }, (_, i) => s16(movie, body + 0x24 + i * 2));
  return tag;
}

/** Offsets in the movie fail the reading when they lead out of it. */
function inside(movie: Uint8Array, at: number): number {
  u8(movie, at);
  return at;
}

function readBitmap(movie: Uint8Array, body: number, end: number): [id: number, picture: Picture | null] {
  const start = Math.ceil(body / 32) * 32;
  const texture = inside(movie, start + u32(movie, start + 0x10));
  return [u16(movie, start + 2), decodeStandalone(movie.subarray(texture, end))];
}

export function readFlash(movie: Uint8Array): Flash {
  const flash: Flash = {
    timeline: [],
    sprites: new Map(),
    shapes: new Map(),
    bitmaps: new Map(),
    labels: [],
  };
  let tags = flash.timeline;
  let frames = 0;
  let depth = 0;
  let body = 0;
  for (let at = FIRST_TAG; at + 8 <= movie.length; at = body + u32(movie, at + 4)) {
    const code = u32(movie, at);
    body = at + 8;
    if (code === TAG.end) {
      if (--depth < 0) break;
      tags = flash.timeline;
      continue;
    }
    const end = body + u32(movie, at + 4);
    if (end > movie.length) throw new Error(DAMAGED_MOVIE);
    if (code === TAG.frame) {
      tags.push({ kind: "frame", number: s32(movie, body) });
      if (!depth) frames++;
    } else if (code === TAG.place) tags.push(readPlace(movie, body));
    else if (code === TAG.remove) tags.push({ kind: "remove", depth: u16(movie, body) });
    else if (code === TAG.sprite) {
      tags = [];
      flash.sprites.set(u16(movie, body), tags);
      depth++;
    } else if (code === TAG.label) {
      flash.labels.push({ name: zeroEnded(movie, inside(movie, body + u32(movie, body))), frames });
    } else if (SHAPES.includes(code)) flash.shapes.set(u32(movie, body), body);
    else if (BITMAPS.includes(code)) {
      const [id, picture] = readBitmap(movie, body, end);
      if (picture) flash.bitmaps.set(id, picture);
    }
  }
  return flash;
}
