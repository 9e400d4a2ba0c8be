/** Pictures of a creature, drawn from the same surfaces as its model. */
import type { Creature } from "./creature.ts";
import type { Look, Surface, Vertex } from "./figure.ts";
import type { Genes } from "./genes.ts";
import { clamp, dot, ease, type Picture, unit, type Vec } from "./space.ts";

/** Each pixel is the mean of this many by this many samples. */
const FINE = 2;
/**
 * Measured in the view's directions, since normals are turned before they meet it: the light comes
 * from the upper left and front whatever the yaw.
 */
const LIGHT = unit([-0.45, 0.7, 0.65]);
export const SHEER_ALPHA = 0.68;

type View = { yaw: number; pitch: number };
/** The square that is pictured, in the view's own directions. */
type Frame = { x: number; y: number; half: number };
/**
 * Colours are held already multiplied by their alpha, four floats a sample. A greater depth is
 * nearer to the eye.
 */
type Canvas = { size: number; colour: Float32Array; depth: Float32Array };
/** A vertex on the canvas: x, y and depth, then red, green, blue, u, v and how much light falls on it. */
type Corner = number[];

/**
 * Turns about the upright axis first and then tips the result, so a creature's yaw never makes it
 * lean.
 */
function turned({ yaw, pitch }: View): (point: Vec) => Vec {
  const [cy, sy, cp, sp] = [Math.cos(yaw), Math.sin(yaw), Math.cos(pitch), Math.sin(pitch)];
  return ([x, y, z]) => [x * cy + z * sy, y * cp - (z * cy - x * sy) * sp, y * sp + (z * cy - x * sy) * cp];
}

/**
 * Shared by every `sample` call, so its values must be used before the next call overwrites them.
 */
const texel = new Float32Array(4);

function sample({ width, height, rgba }: Picture, u: number, v: number): void {
  // The limits keep u or v of exactly 1 on the last column or row, where the product alone would
  // be one past it.
  const at = (Math.min(height - 1, (v * height) | 0) * width + Math.min(width - 1, (u * width) | 0)) * 4;
  for (let c = 0; c < 4; c++) texel[c] = rgba[at + c]! / 255;
}

/** Shade is a little blue, and light a little warm. */
const SHADE = [0.66, 0.64, 0.78];
const LIT = [1.06, 1.05, 1.02];

function triangle(
  { size, colour, depth }: Canvas,
  { kind, picture }: Look,
  a: Corner,
  b: Corner,
  c: Corner,
): void {
  const [ax, ay, bx, by, cx, cy] = [a[0]!, a[1]!, b[0]!, b[1]!, c[0]!, c[1]!];
  const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
  // Canvas y runs downwards, so a triangle facing the eye has a negative area. This skips those
  // facing away, and also flat ones, which would divide by zero below.
  if (area >= 0) return;
  const [right, foot] = [Math.min(size - 1, Math.max(ax, bx, cx)), Math.min(size - 1, Math.max(ay, by, cy))];
  for (let y = Math.max(0, Math.ceil(Math.min(ay, by, cy))); y <= foot; y++) {
    for (let x = Math.max(0, Math.ceil(Math.min(ax, bx, cx))); x <= right; x++) {
      // q and r are the weights of b and c, and p the rest for a. A point is inside when none is
      // negative.
      const q = ((x - ax) * (cy - ay) - (cx - ax) * (y - ay)) / area;
      const r = ((bx - ax) * (y - ay) - (x - ax) * (by - ay)) / area;
      const p = 1 - q - r;
      if (p < 0 || q < 0 || r < 0) continue;
      const at = y * size + x;
      const z = a[2]! * p + b[2]! * q + c[2]! * r;
      // Equal depth passes, so a face drawn later on the same skin still shows.
      if (z < depth[at]!) continue;
      // Clearing the alpha makes a look without a picture keep its vertex colours, as a stale
      // value from another surface would tint it.
      texel[3] = 0;
      if (picture) sample(picture, a[6]! * p + b[6]! * q + c[6]! * r, a[7]! * p + b[7]! * q + c[7]! * r);
      // A face's picture decides how much of the skin beneath is covered; on other kinds the
      // picture's alpha mixes it with the vertex colour instead.
      const alpha = kind === "face" ? texel[3]! : kind === "sheer" ? SHEER_ALPHA : 1;
      const painted = kind === "face" ? 1 : texel[3]!;
      const light = kind === "bright" || kind === "face" ? 0.85 : a[8]! * p + b[8]! * q + c[8]! * r;
      for (let i = 0; i < 3; i++) {
        const own = a[3 + i]! * p + b[3 + i]! * q + c[3 + i]! * r;
        const shaded = (own + (texel[i]! - own) * painted) * (SHADE[i]! + (LIT[i]! - SHADE[i]!) * light);
        colour[at * 4 + i]! += (shaded - colour[at * 4 + i]!) * alpha;
      }
      colour[at * 4 + 3]! += (1 - colour[at * 4 + 3]!) * alpha;
      // A face leaves the depth of the skin under it, so `outline` sees no edge there.
      if (kind !== "face") depth[at] = z;
    }
  }
}

/**
 * The depth of an empty sample, far below that of any creature, so the background always loses the
 * depth test.
 */
const FAR = -1000;

/** Draws a line around whatever stands well before what is beside it, in a dark tone of its own colour. */
function outline({ size, colour, depth }: Canvas, gap: number): void {
  // Tones are read from this copy, so lines already drawn do not darken the ones that follow.
  const plain = colour.slice();
  const around = [-2, 2, -2 * size, 2 * size, -size - 1, -size + 1, size - 1, size + 1];
  for (let at = 0; at < size * size; at++) {
    let nearest = at;
    for (const step of around) {
      const other = at + step;
      // The column test stops a step from wrapping round the canvas edge to the far side of a
      // neighbouring row.
      if (
        other >= 0 &&
        other < size * size &&
        depth[other]! > depth[nearest]! &&
        Math.abs((other % size) - (at % size)) < 3
      )
        nearest = other;
    }
    if (depth[nearest]! - depth[at]! < gap) continue;
    const strength = depth[at] === FAR ? 1 : 0.6;
    for (let i = 0; i < 4; i++) {
      // Dividing by alpha recovers the neighbour's true colour before it is darkened. The
      // neighbour has been drawn on, so its alpha is above zero.
      const ink = i < 3 ? (plain[nearest * 4 + i]! / plain[nearest * 4 + 3]!) * 0.36 + 0.04 : 1;
      colour[at * 4 + i]! += (ink - colour[at * 4 + i]!) * strength;
    }
  }
}

function reduced({ size, colour }: Canvas): Picture {
  const width = size / FINE;
  const sum = new Float32Array(4);
  const rgba = new Uint8Array(width * width * 4);
  for (let i = 0; i < width * width; i++) {
    // The sums take exactly two by two samples from here, so this step relies on `FINE` being 2.
    const first = (Math.floor(i / width) * size + (i % width)) * FINE * 4;
    const below = first + size * 4;
    for (let c = 0; c < 4; c++)
      sum[c] = colour[first + c]! + colour[first + 4 + c]! + colour[below + c]! + colour[below + 4 + c]!;
    const alpha = sum[3]!;
    if (!alpha) continue;
    // Dividing by the summed alpha keeps edges from darkening: one sample of 0.8 among three empty
    // ones gives 204, with alpha round(63.75) = 64.
    for (let c = 0; c < 3; c++) rgba[i * 4 + c] = clamp(sum[c]! / alpha) * 255;
    rgba[i * 4 + 3] = Math.round((alpha / 4) * 255);
  }
  return { width, height: width, rgba };
}

/**
 * Equal ranks keep the order they were built in, as `toSorted` is stable.
 */
const ORDER = { skin: 0, bright: 0, face: 1, sheer: 2, halo: 3 };
/** What is seen through comes after what is behind it. */
export const inDrawingOrder = (surfaces: Surface[]): Surface[] =>
  surfaces.toSorted((a, b) => ORDER[a.look.kind] - ORDER[b.look.kind]);
/**
 * Halos are left out of pictures, and so do not widen the frame that `bodyPicture` measures.
 */
const solid = ({ figure }: Creature): Surface[] =>
  inDrawingOrder(figure.surfaces).filter(({ look }) => look.kind !== "halo");

function draw(creature: Creature, pixels: number, view: View, frame: Frame): Picture {
  const size = pixels * FINE;
  const canvas = {
    size,
    colour: new Float32Array(size * size * 4),
    depth: new Float32Array(size * size).fill(FAR),
  };
  const turn = turned(view);
  const scale = size / 2 / frame.half;
  const corner = ({ at, normal, colour, uv }: Vertex): Corner => {
    const [x, y, z] = turn(at);
    const light = ease(-0.35, 0.95, dot(turn(normal), LIGHT));
    return [
      size / 2 + (x - frame.x) * scale,
      size / 2 - (y - frame.y) * scale,
      z,
      colour[0],
      colour[1],
      colour[2],
      uv[0],
      uv[1],
      light,
    ];
  };
  for (const { look, rows, closed } of solid(creature)) {
    const grid = rows.map(({ vertices }) => vertices.map(corner));
    for (let r = 1; r < grid.length; r++) {
      const [above, below] = [grid[r - 1]!, grid[r]!];
      // A closed row joins its last vertex to its first, so 12 vertices make 12 quads; an open one
      // makes 11. Neighbouring rows need equally many vertices.
      for (let c = 0; c < above.length - (closed ? 0 : 1); c++) {
        const next = (c + 1) % above.length;
        triangle(canvas, look, above[c]!, below[c]!, above[next]!);
        triangle(canvas, look, above[next]!, below[c]!, below[next]!);
      }
    }
  }
  // The gap widens by the size of six samples, so a steep slope in a coarse picture is not taken
  // for an edge. At scale 32 it is 0.22 + 0.19 = 0.41.
  outline(canvas, 0.22 + 6 / scale);
  return reduced(canvas);
}

/** The whole creature; the young fill less of their picture. */
export function bodyPicture(creature: Creature, size: number): Picture {
  const view = { yaw: -0.52, pitch: 0.16 };
  const points = solid(creature)
    .flatMap(({ rows }) => rows.flatMap(({ vertices }) => vertices.map(({ at }) => at)))
    .map(turned(view));
  const [[left, right], [foot, top]] = [0, 1].map((axis) => {
    const values = points.map((point) => point[axis]!);
    return [Math.min(...values), Math.max(...values)];
  }) as [[number, number], [number, number]];
  // The longer side fills 78% of the picture at growth 0 and 95% from growth 1 on.
  const half = Math.max(right - left, top - foot) / 2 / (0.78 + 0.17 * Math.min(1, creature.genes.growth));
  return draw(creature, size, view, { x: (left + right) / 2, y: (foot + top) / 2, half });
}

export function portrait(creature: Creature, size: number): Picture {
  const view = { yaw: -0.3, pitch: 0.06 };
  const [x, y] = turned(view)(creature.head.at);
  // The frame is centred 0.22 above the head and scaled by its width, leaving room for what stands
  // on top.
  return draw(creature, size, view, { x, y: y + 0.22, half: creature.head.size[0] * 1.36 });
}

/** A colour as the shiny filter turns it. */
export function shinyColour(
  colour: ArrayLike<number>,
  { route, red, green, blue }: Genes["shiny"],
  most: number,
): Vec {
  // `route` says which channel feeds each output. The gain is doubled, so about 128 leaves a
  // channel unchanged; 100 with a gain of 191 gives about 150.
  return [
    Math.min(most, (colour[route[0]!]! * red * 2) / 255),
    Math.min(most, (colour[route[1]!]! * green * 2) / 255),
    Math.min(most, (colour[route[2]!]! * blue * 2) / 255),
  ];
}

export function shinyPicture(picture: Picture, filter: Genes["shiny"]): Picture {
  // Works on a copy, so the ordinary picture stays as it was. Clear pixels are skipped and alpha
  // is kept.
  const rgba = picture.rgba.slice();
  for (let at = 0; at < rgba.length; at += 4)
    if (rgba[at + 3]) rgba.set(shinyColour(rgba.subarray(at, at + 3), filter, 255), at);
  return { ...picture, rgba };
}
