/** Draws a Flash movie's quads as the game does, onto premultiplied floating-point RGBA from 0 to 255. */
import type { Picture } from "../textures/gx-texture.ts";
import type { Point, Quad } from "./flash-frame.ts";
import type { Colours } from "./flash-movie.ts";

type Box = { left: number; top: number; right: number; bottom: number };

function boxOf(points: readonly Point[]): Box {
  const xs = points.map(({ x }) => x);
  const ys = points.map(({ y }) => y);
  return { left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) };
}

/**
 * The straight colour at a place measured from the bitmap's top-left corner, between its four nearest texels. Clear
 * texels have no say in the colour, so a picture's edge doesn't darken.
 */
function sampleBitmap({ width, height, rgba }: Picture, u: number, v: number, colour: Float64Array): void {
  const x = Math.floor(u - 0.5);
  const y = Math.floor(v - 0.5);
  const left = Math.max(0, x);
  const right = Math.min(width - 1, x + 1);
  const top = Math.max(0, y) * width;
  const bottom = Math.min(height - 1, y + 1) * width;
  const [a, b, c, d] = [(top + left) * 4, (top + right) * 4, (bottom + left) * 4, (bottom + right) * 4];
  const across = u - 0.5 - x;
  const down = v - 0.5 - y;
  const shareA = rgba[a + 3]! * (1 - across) * (1 - down);
  const shareB = rgba[b + 3]! * across * (1 - down);
  const shareC = rgba[c + 3]! * (1 - across) * down;
  const shareD = rgba[d + 3]! * across * down;
  const alpha = shareA + shareB + shareC + shareD;
  for (let i = 0; i < 3; i++) {
    const sum = rgba[a + i]! * shareA + rgba[b + i]! * shareB + rgba[c + i]! * shareC + rgba[d + i]! * shareD;
    colour[i] = alpha && sum / alpha;
  }
  colour[3] = alpha;
}

const transformed = (value: number, colours: Colours, at: number) =>
  Math.max(0, Math.min(255, (value * colours[at]!) / 256 + colours[at + 1]!));

export function drawQuad(
  canvas: Float32Array,
  width: number,
  height: number,
  quad: Quad,
  image: Picture,
): void {
  const { matrix, fill, colours, corners } = quad;
  const determinant = matrix.a * matrix.d - matrix.b * matrix.c;
  const across = Math.hypot(fill.a, fill.b);
  const down = Math.hypot(fill.c, fill.d);
  if (colours[0]! <= 0 && colours[1]! <= 0) return;
  if (Math.abs(determinant) < 1e-9 || !across || !down) return;

  const shape = boxOf(corners);
  const screen = boxOf(
    corners.map(({ x, y }) => ({
      x: matrix.a * x + matrix.c * y + matrix.x,
      y: matrix.b * x + matrix.d * y + matrix.y,
    })),
  );
  const colour = new Float64Array(4);
  for (let y = Math.max(0, Math.floor(screen.top)); y < Math.min(height, Math.ceil(screen.bottom)); y++) {
    for (let x = Math.max(0, Math.floor(screen.left)); x < Math.min(width, Math.ceil(screen.right)); x++) {
      // The pixel's centre, back in the shape's own space.
      const dx = x + 0.5 - matrix.x;
      const dy = y + 0.5 - matrix.y;
      const px = (matrix.d * dx - matrix.c * dy) / determinant;
      const py = (matrix.a * dy - matrix.b * dx) / determinant;
      if (px < shape.left || px > shape.right || py < shape.top || py > shape.bottom) continue;
      const u = Math.min(image.width, Math.abs(px - fill.x) / across);
      const v = Math.min(image.height, Math.abs(py - fill.y) / down);
      sampleBitmap(image, u, v, colour);
      const alpha = transformed(colour[3]!, colours, 0) / 255;
      if (alpha <= 0) continue;
      const at = (y * width + x) * 4;
      for (let channel = 0; channel < 3; channel++) {
        const value = transformed(colour[channel]!, colours, 2 + channel * 2);
        canvas[at + channel] = value * alpha + canvas[at + channel]! * (1 - alpha);
      }
      canvas[at + 3] = alpha * 255 + canvas[at + 3]! * (1 - alpha);
    }
  }
}

/** What was drawn, cut to its own size, with straight alpha; null for an empty canvas. */
export function crop(canvas: Float32Array, width: number, height: number): Picture | null {
  const box = { left: width, top: height, right: -1, bottom: -1 };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (canvas[(y * width + x) * 4 + 3]! < 1) continue;
      box.left = Math.min(box.left, x);
      box.right = Math.max(box.right, x);
      box.top = Math.min(box.top, y);
      box.bottom = y;
    }
  }
  if (box.right < 0) return null;
  const size = { width: box.right - box.left + 1, height: box.bottom - box.top + 1 };
  const rgba = new Uint8Array(size.width * size.height * 4);
  for (let to = 0; to < rgba.length; to += 4) {
    const x = box.left + ((to / 4) % size.width);
    const y = box.top + Math.floor(to / 4 / size.width);
    const from = (y * width + x) * 4;
    const alpha = canvas[from + 3]!;
    if (alpha < 1) continue;
    for (let channel = 0; channel < 3; channel++) {
      rgba[to + channel] = Math.round(Math.min(255, (canvas[from + channel]! * 255) / alpha));
    }
    rgba[to + 3] = Math.round(alpha);
  }
  return { ...size, rgba };
}
