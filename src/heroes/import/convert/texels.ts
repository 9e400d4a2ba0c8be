/** Pictures in the sizes and the two formats that a character's textures have in the game. */
import { dataView } from "../../../formats/bytes.ts";
import type { Picture } from "../../../formats/textures/gx-texture.ts";
import { addScaled, clamp, dot, length, scaled, type Vector } from "../../../turntable/vectors.ts";

/**
 * A tile in `encodeCmpr` is eight texels a side, so a smaller side would leave it without a whole
 * tile.
 */
const SMALLEST_SIDE = 8;
/**
 * Below this a length counts as zero, so that `mainAxis` never divides by it.
 */
const NO_SPREAD = 1e-9;
const AXIS_STEPS = 8;
/**
 * From 224 on, `a >> 5` is 7, the highest step that three bits of alpha hold. Such texels lose
 * little by going without alpha, and gain a bit for each colour.
 */
const OPAQUE_FROM = 0xe0;

/**
 * 300 has its highest bit at 8, so it becomes 256. The limit must be a power of two itself, since
 * a clamped side takes its value as it is.
 */
const sideFor = (side: number, limit: number): number =>
  clamp(2 ** (31 - Math.clz32(side)), SMALLEST_SIDE, limit);

/** Each side becomes the power of two below it, and each texel the average of those it covers. */
export function fitted(picture: Picture, limit: number): Picture {
  const [width, height] = [sideFor(picture.width, limit), sideFor(picture.height, limit)];
  // The caller gets the very same object here, not a copy.
  if (width === picture.width && height === picture.height) return picture;
  const rgba = new Uint8Array(width * height * 4);
  const [across, down] = [picture.width / width, picture.height / height];
  for (let y = 0; y < height; y++) {
    const top = Math.floor(y * down);
    // At least one row is covered, or the average would divide by zero when a small picture grows.
    // From 4 rows to 8, `down` is 0.5, and row 0 would otherwise run from 0 to 0.
    const bottom = Math.max(top + 1, Math.floor((y + 1) * down));
    for (let x = 0; x < width; x++) {
      const left = Math.floor(x * across);
      const right = Math.max(left + 1, Math.floor((x + 1) * across));
      for (let channel = 0; channel < 4; channel++) {
        let sum = 0;
        for (let row = top; row < bottom; row++) {
          for (let column = left; column < right; column++)
            sum += picture.rgba[(row * picture.width + column) * 4 + channel]!;
        }
        rgba[(y * width + x) * 4 + channel] = Math.round(sum / ((right - left) * (bottom - top)));
      }
    }
  }
  return { width, height, rgba };
}

/**
 * The clamp matters for end colours, which lie on a line through the mean and may leave the range
 * of a byte.
 */
const bits = (channel: number, most: number): number => Math.round((clamp(channel, 0, 255) * most) / 255);
const to565 = ([r, g, b]: Vector): number => (bits(r, 31) << 11) | (bits(g, 63) << 5) | bits(b, 31);
const from565 = (c: number): Vector => [
  ((c >> 11) * 255) / 31,
  (((c >> 5) & 63) * 255) / 63,
  ((c & 31) * 255) / 31,
];

/** The direction in which colours differ most from their mean. */
function mainAxis(differences: readonly Vector[]): Vector {
  // The matrix of products is symmetric, so six sums fill its nine places.
  let [xx, xy, xz, yy, yz, zz] = [0, 0, 0, 0, 0, 0];
  for (const [x, y, z] of differences) {
    xx += x * x;
    xy += x * y;
    xz += x * z;
    yy += y * y;
    yz += y * z;
    zz += z * z;
  }
  // biome-ignore format: the columns
  const spread: [Vector, Vector, Vector] = [[xx, xy, xz], [xy, yy, yz], [xz, yz, zz]];
  // A fixed start could lie at right angles to the spread and come out as zero: [1, 1, 1] does
  // when red rises as much as green falls. A column of the matrix avoids that.
  let axis = spread.reduce((longest, column) => (length(column) > length(longest) ? column : longest));
  if (length(axis) < NO_SPREAD) return [1, 1, 1];
  // Each multiplication turns the axis further towards the greatest spread. Scaling it back to
  // length 1 keeps the numbers from growing.
  for (let step = 0; step < AXIS_STEPS; step++) {
    const next: Vector = [dot(spread[0], axis), dot(spread[1], axis), dot(spread[2], axis)];
    if (length(next) < NO_SPREAD) break;
    axis = scaled(next, 1 / length(next));
  }
  return axis;
}

/** The greater first, which tells the hardware that a block has four colours and no holes. */
function endColours(texels: readonly Vector[]): [number, number] {
  const mean = scaled(
    texels.reduce((sum, texel) => addScaled(sum, texel, 1)),
    1 / texels.length,
  );
  const differences = texels.map((texel) => addScaled(texel, mean, -1));
  const axis = mainAxis(differences);
  const along = differences.map((difference) => dot(difference, axis));
  const [low, high] = [Math.min(...along), Math.max(...along)];
  // Both ends move in by a 32nd of the range: from -64 and 64 to -60 and 60.
  const inset = (high - low) / 32;
  const [one, other] = [
    to565(addScaled(mean, axis, high - inset)),
    to565(addScaled(mean, axis, low + inset)),
  ];
  if (one !== other) return [Math.max(one, other), Math.min(one, other)];
  // Equal ends would break the order, so the second becomes one less. Black has nothing below it
  // and goes second instead, after 1.
  return one ? [one, one - 1] : [1, 0];
}

/**
 * On a tie the lower entry wins.
 */
function nearest(palette: readonly Vector[], [r, g, b]: Vector): number {
  let best = 0;
  let least = Infinity;
  for (let entry = 0; entry < palette.length; entry++) {
    const colour = palette[entry]!;
    const away = (colour[0] - r) ** 2 + (colour[1] - g) ** 2 + (colour[2] - b) ** 2;
    if (away < least) {
      best = entry;
      least = away;
    }
  }
  return best;
}

/** Where the texels of the square of four a side at `left`, `top` begin, row by row. */
function square(width: number, left: number, top: number): number[] {
  const places: number[] = [];
  // `i >> 2` is the row and `i & 3` the column; the factor 4 turns texels into bytes.
  for (let i = 0; i < 16; i++) places.push(((top + (i >> 2)) * width + left + (i & 3)) * 4);
  return places;
}

/** Tiles of eight a side, each four blocks. Alpha is dropped. */
export function encodeCmpr({ width, height, rgba }: Picture): Uint8Array {
  const bytes = new Uint8Array((width * height) / 2);
  const view = dataView(bytes);
  for (let block = 0; block < bytes.length / 8; block++) {
    const tile = (block >> 2) * 8;
    // `tile` counts texels as if all tiles lay in one row, which is then wrapped at the width. At
    // width 16, block 13 is in tile 3, so 24 wraps to left 8 and top 8; its lowest bit adds 4 to
    // the left.
    const [left, top] = [(tile % width) + (block & 1) * 4, Math.floor(tile / width) * 8 + (block & 2) * 2];
    const texels = square(width, left, top).map((at): Vector => [rgba[at]!, rgba[at + 1]!, rgba[at + 2]!]);
    const [first, second] = endColours(texels);
    const [a, b] = [from565(first), from565(second)];
    // The palette is built from the rounded and ordered ends, as a decoder sees them, so the
    // indices fit what is stored.
    const palette = [a, b, scaled(addScaled(b, a, 2), 1 / 3), scaled(addScaled(a, b, 2), 1 / 3)];
    view.setUint16(block * 8, first);
    view.setUint16(block * 8 + 2, second);
    // Sixteen indices of two bits fill the word, with the first texel in the highest bits. The
    // shifts may make it negative, but `setUint32` stores the same 32 bits.
    view.setUint32(
      block * 8 + 4,
      texels.reduce((word, texel) => (word << 2) | nearest(palette, texel), 0),
    );
  }
  return bytes;
}

/** Tiles of four a side. */
export function encodeRgb5a3({ width, height, rgba }: Picture): Uint8Array {
  const bytes = new Uint8Array(width * height * 2);
  const view = dataView(bytes);
  for (let tile = 0; tile < bytes.length / 32; tile++) {
    for (const [i, at] of square(width, (tile * 4) % width, Math.floor((tile * 4) / width) * 4).entries()) {
      const [r, g, b, a] = [rgba[at]!, rgba[at + 1]!, rgba[at + 2]!, rgba[at + 3]!];
      view.setUint16(
        tile * 32 + i * 2,
        a >= OPAQUE_FROM
          ? 0x8000 | ((r >> 3) << 10) | ((g >> 3) << 5) | (b >> 3)
          : ((a >> 5) << 12) | ((r >> 4) << 8) | ((g >> 4) << 4) | (b >> 4),
      );
    }
  }
  return bytes;
}
