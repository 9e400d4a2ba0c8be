/** What a frame of a Flash movie shows: bitmaps on quads, placed, tinted and stacked. */
import { allowance, s32, u8, u32 } from "../bytes.ts";
import {
  type Colours,
  DAMAGED_MOVIE,
  FIXED,
  type Flash,
  type Matrix,
  type Placed,
  readMatrix,
  type Tag,
  TWIPS,
} from "./flash-movie.ts";

const UNIT: Matrix = { a: 1, b: 0, c: 0, d: 1, x: 0, y: 0 };
const PLAIN: Colours = [256, 0, 256, 0, 256, 0, 256, 0];

/** What stands on the screen at a frame, the lowest first. */
export function displayList(tags: readonly Tag[], frame: number): Placed[] {
  const byDepth = new Map<number, Placed>();
  for (const tag of tags) {
    if (tag.kind === "frame") {
      if (tag.number > frame) break;
    } else if (tag.kind === "remove") byDepth.delete(tag.depth);
    else {
      const old = byDepth.get(tag.depth) ?? { character: 0, matrix: UNIT, colours: PLAIN };
      byDepth.set(tag.depth, {
        character: tag.character ?? old.character,
        matrix: tag.matrix ?? old.matrix,
        colours: tag.colours ?? old.colours,
      });
    }
  }
  return [...byDepth].sort(([a], [b]) => a - b).map(([, placed]) => placed);
}

export type Point = { x: number; y: number };
/** A bitmap on four corners, in pixels of the shape's own space. */
type ShapeQuad = { bitmap: number; corners: Point[]; fill: Matrix };
/** The same, placed on the screen. */
export type Quad = ShapeQuad & { matrix: Matrix; colours: Colours };

const MOST_NODES = 100_000;
const STYLE = { size: 0x80, isBitmap: 0x40, bitmap: 0x64, matrix: 0x68 };
const CHANGE = 1;
const EDGE = 2;

/** A shape's outline as its records: where each one's data stands. */
function shapeRecords(movie: Uint8Array, shape: number): { type: number; data: number }[] {
  const records: { type: number; data: number }[] = [];
  let node = shape + u32(movie, shape + 0x18);
  while (records.length < MOST_NODES) {
    const next = u32(movie, node + 8);
    // The last node only ends the list.
    if (!next) break;
    records.push({ type: u8(movie, node), data: shape + u32(movie, node + 4) });
    node = shape + next;
  }
  return records;
}

/** The quads that a shape, whose body begins at `shape`, fills with bitmaps. */
function shapeQuads(movie: Uint8Array, shape: number): ShapeQuad[] {
  const quads: ShapeQuad[] = [];
  const records = shapeRecords(movie, shape);
  let styles = shape + u32(movie, shape + 8);
  let first = -1;
  let second = -1;
  let pen = { x: 0, y: 0 };
  const draw = (data: number) => {
    pen = { x: pen.x + s32(movie, data + 4), y: pen.y + s32(movie, data + 8) };
  };
  for (let i = 0; i < records.length; i++) {
    const { type, data } = records[i]!;
    if (type === EDGE) draw(data);
    if (type !== CHANGE) continue;
    const flags = u8(movie, data);
    const moves = flags & 0x01;
    if (moves) pen = { x: s32(movie, data + 4), y: s32(movie, data + 8) };
    if (flags & 0x04) second = u8(movie, data + 0x0d) - 1;
    if (flags & 0x02) first = u8(movie, data + 0x0c) - 1;
    const newStyles = flags & 0x10 ? u32(movie, data + 0x14) : 0;
    if (newStyles) {
      styles = shape + newStyles;
      first = -1;
      second = -1;
      continue;
    }
    for (const index of [first, second]) {
      const style = styles + index * STYLE.size;
      if (index < 0 || !(u8(movie, style) & STYLE.isBitmap)) continue;
      if (!moves) pen = { x: 0, y: 0 };
      const corners: Point[] = [];
      while (corners.length < 4 && records[i + 1]?.type === EDGE) {
        draw(records[++i]!.data);
        corners.push({ x: pen.x / TWIPS, y: pen.y / TWIPS });
      }
      if (corners.length < 4) continue;
      const fill = readMatrix(movie, style + STYLE.matrix, FIXED * TWIPS);
      quads.push({ bitmap: u32(movie, style + STYLE.bitmap), corners, fill });
    }
  }
  return quads;
}

/** The matrix that does what `inner` does, then what `outer` does. */
function combined(inner: Matrix, outer: Matrix): Matrix {
  return {
    a: outer.a * inner.a + outer.c * inner.b,
    b: outer.b * inner.a + outer.d * inner.b,
    c: outer.a * inner.c + outer.c * inner.d,
    d: outer.b * inner.c + outer.d * inner.d,
    x: outer.a * inner.x + outer.c * inner.y + outer.x,
    y: outer.b * inner.x + outer.d * inner.y + outer.y,
  };
}

/** Multipliers multiply and additions add. */
const tinted = (inner: Colours, outer: Colours): Colours =>
  inner.map((value, i) => (i % 2 ? value + outer[i]! : Math.trunc((value * outer[i]!) / 256)));

const DEEPEST = 8;
/** Sprites that hold each other many times over would never end; a true frame has some dozens of pieces. */
const MOST_PIECES = 5000;

/** The quads of a frame, from back to front. */
export function frameQuads(movie: Uint8Array, flash: Flash, tags: readonly Tag[], frame: number): Quad[] {
  const quads: Quad[] = [];
  // A frame may show one shape many times over.
  const shapes = new Map<number, ShapeQuad[]>();
  const affords = allowance(MOST_PIECES);
  const count = () => {
    if (!affords(1)) throw new Error(DAMAGED_MOVIE);
  };
  const add = (list: readonly Tag[], at: number, parent: Omit<Placed, "character">, depth: number) => {
    for (const entry of displayList(list, at)) {
      count();
      const matrix = combined(entry.matrix, parent.matrix);
      const colours = tinted(entry.colours, parent.colours);
      const shape = flash.shapes.get(entry.character);
      const sprite = flash.sprites.get(entry.character);
      if (shape !== undefined) {
        const held = shapes.get(shape) ?? shapeQuads(movie, shape);
        shapes.set(shape, held);
        for (const quad of held) {
          count();
          quads.push({ ...quad, matrix, colours });
        }
      } else if (sprite && depth < DEEPEST) add(sprite, 0, { matrix, colours }, depth + 1);
    }
  };
  add(tags, frame, { matrix: UNIT, colours: PLAIN }, 0);
  return quads;
}
