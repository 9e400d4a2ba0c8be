/** Which squares of the Substitute doll's still become its two pictures. */
const DRAWN_ALPHA = 8;
const BODY_MARGIN = 0.06;
const FACE_SPAN = 0.62;
const FACE_ABOVE = 0.02;

export type Square = { x: number; y: number; side: number };

export function dollCrops(rgba: ArrayLike<number>, size: number): { body: Square; face: Square } {
  let [left, top, right, bottom] = [size, size, 0, 0];
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      // The fourth byte of a pixel is its alpha.
      if (rgba[(y * size + x) * 4 + 3]! < DRAWN_ALPHA) continue;
      [left, right] = [Math.min(left, x), Math.max(right, x + 1)];
      // Rows are read downwards, so the latest drawn one is the lowest. `right` and `bottom` lie
      // one past the last drawn pixel, which is why `right` is 0 only if nothing was drawn.
      [top, bottom] = [Math.min(top, y), y + 1];
    }
  }
  if (!right) throw new Error("the doll drew nothing");
  const span = Math.max(right - left, bottom - top);
  // The margin is a share of the finished square, on both sides: a span of 88 gives 88 / 0.88 =
  // 100.
  const [body, face] = [span / (1 - 2 * BODY_MARGIN), span * FACE_SPAN];
  return {
    body: { x: (left + right - body) / 2, y: (top + bottom - body) / 2, side: body },
    face: { x: (left + right - face) / 2, y: top - face * FACE_ABOVE, side: face },
  };
}
