/*
 * Draws a row of button pictures on a new canvas, one square cell for each icon. For every icon
 * the shape of its kind comes first and then its text, if it has one, made smaller until it fits.
 * Shapes are laid out as if their cell began at 0, 0 with its centre at 32, 32; the origin moves
 * one cell to the right after each icon. The helpers rely on the alignment and round line ends set
 * once for the whole strip, and must leave the origin where they found it.
 */
import type { Bindings } from "../../settings/bindings.ts";
import {
  CELL,
  CELLS,
  type Direction,
  type DrawnStyle,
  type Icon,
  icons,
  type PadSymbol,
} from "../../settings/prompts.ts";

const OUTLINE = "#0b0d10";
const BODY = "#3a4049";
const WHITE = "#ffffff";
const INK = "#1b1f24";

type Canvas = CanvasRenderingContext2D;
type Point = readonly [x: number, y: number];
/**
 * `size` is the font size to start from and `width` the most the text may take, both in pixels;
 * `y` is the middle of the line.
 */
type Words = { size: number; width: number; y?: number; color?: string };

/** The text at its size, or as much smaller as it has to be to fit. */
function write(canvas: Canvas, text: string, { size, width, y = 32, color = WHITE }: Words): void {
  const setSize = (pixels: number) => {
    canvas.font = `700 ${pixels}px "Segoe UI", system-ui, sans-serif`;
  };
  setSize(size);
  // Measuring uses the font set last, so each step sets it before the next look. It stops at 9
  // pixels even if the text is still too wide.
  while (size > 9 && canvas.measureText(text).width > width) setSize(--size);
  canvas.fillStyle = color;
  // Capitals stand a little above the middle of their line.
  canvas.fillText(text, CELL / 2, y + size * 0.05);
}

/**
 * Pass null for no outline, as undefined would bring the default back. The line is centred on the
 * edge, so it adds 1.5 pixels outside: a circle of radius 27 reaches 28.5.
 */
function fill(canvas: Canvas, shape: Path2D, color: string, outline: string | null = OUTLINE): void {
  canvas.fillStyle = color;
  canvas.fill(shape);
  if (!outline) return;
  canvas.strokeStyle = outline;
  canvas.lineWidth = 3;
  canvas.stroke(shape);
}

function circle(radius: number): Path2D {
  const path = new Path2D();
  path.arc(32, 32, radius, 0, 2 * Math.PI);
  return path;
}

function rounded(x: number, y: number, width: number, height: number, radius: number): Path2D {
  const path = new Path2D();
  path.roundRect(x, y, width, height, radius);
  return path;
}

function outlineOf(points: readonly Point[]): Path2D {
  const path = new Path2D();
  // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
  for (const [x, y] of points) path.lineTo(x, y);
  path.closePath();
  return path;
}

/**
 * These are stroked, never filled, so the cross can be two open lines.
 */
const SYMBOLS: Record<PadSymbol, () => Path2D> = {
  cross: () => new Path2D("M22 22 42 42M42 22 22 42"),
  circle: () => circle(11),
  square: () => new Path2D("M22 22h20v20h-20z"),
  triangle: () => new Path2D("M32 20 44 41H20z"),
};

function drawSymbol(canvas: Canvas, symbol: PadSymbol, ink: string): void {
  canvas.strokeStyle = ink;
  canvas.lineWidth = 4.5;
  canvas.stroke(SYMBOLS[symbol]());
}

const TRIGGER = "M8 56V20Q8 6 32 6Q56 6 56 20V56z";
const CROSS: readonly Point[] = [
  [24, 6],
  [40, 6],
  [40, 24],
  [58, 24],
  [58, 40],
  [40, 40],
  [40, 58],
  [24, 58],
  [24, 40],
  [6, 40],
  [6, 24],
  [24, 24],
];
/**
 * Centres of the dot on each arm, 17 from the middle of the cell.
 */
const MARKS: Record<Direction, Point> = { UP: [32, 15], DOWN: [32, 49], LEFT: [15, 32], RIGHT: [49, 32] };

function drawDPad(canvas: Canvas, direction: Direction): void {
  fill(canvas, outlineOf(CROSS), BODY);
  const [x, y] = MARKS[direction];
  const dot = new Path2D();
  dot.arc(x, y, 6, 0, 2 * Math.PI);
  fill(canvas, dot, WHITE, null);
}

/**
 * Points up, around an origin of 0, 0, so it can be turned in place.
 */
const ARROW: readonly Point[] = [
  [0, -15],
  [13, 0],
  [5, 0],
  [5, 14],
  [-5, 14],
  [-5, 0],
  [-13, 0],
];
/**
 * Quarter turns clockwise from up: LEFT is 3, which makes 270 degrees.
 */
const QUARTERS: Record<Direction, number> = { UP: 0, RIGHT: 1, DOWN: 2, LEFT: 3 };

function drawArrow(canvas: Canvas, direction: Direction): void {
  // The strip's position is part of the canvas state; without save and restore, the icons that
  // follow would be drawn shifted and turned.
  canvas.save();
  canvas.translate(32, 29);
  canvas.rotate((QUARTERS[direction] * Math.PI) / 2);
  fill(canvas, outlineOf(ARROW), INK, null);
  canvas.restore();
}

function drawShape(canvas: Canvas, icon: Icon): void {
  switch (icon.kind) {
    case "empty":
      break;
    case "face":
      fill(canvas, circle(27), icon.fill);
      if ("symbol" in icon) drawSymbol(canvas, icon.symbol, icon.ink);
      break;
    case "shoulder":
      fill(canvas, rounded(4, 14, 56, 36, 12), icon.fill ?? BODY);
      break;
    case "trigger":
      fill(canvas, new Path2D(TRIGGER), BODY);
      break;
    case "pill":
      fill(canvas, rounded(3, 16, 58, 32, 16), BODY);
      break;
    case "stick":
      fill(canvas, circle(27), icon.fill ?? BODY);
      fill(canvas, circle(17), icon.fill ? "#b8960f" : "#23272d", null);
      break;
    case "dpad":
      drawDPad(canvas, icon.direction);
      break;
    case "key":
      // The dark-edged base goes first, as the lighter top is painted over it.
      fill(canvas, rounded(4, 6, 56, 52, 9), "#f2f4f6", INK);
      fill(canvas, rounded(9, 10, 46, 40, 6), WHITE, null);
      if ("arrow" in icon) drawArrow(canvas, icon.arrow);
      break;
    case "unbound":
      fill(canvas, circle(25), "#7b828c");
      break;
    default:
      // Fails type checking when a new kind of icon has no case above; at run time it does
      // nothing.
      icon satisfies never;
  }
}

type Written = Extract<Icon, { text: string }>;
/**
 * A new kind of icon that carries text won't type-check until it has an entry here.
 */
const WORDS: Record<Written["kind"], Words> = {
  face: { size: 34, width: 40 },
  shoulder: { size: 26, width: 48 },
  trigger: { size: 26, width: 44, y: 34 },
  pill: { size: 22, width: 50 },
  stick: { size: 22, width: 30 },
  key: { size: 30, width: 48, y: 29, color: INK },
  unbound: { size: 30, width: 40 },
};

function drawIcon(canvas: Canvas, icon: Icon): void {
  drawShape(canvas, icon);
  if (!("text" in icon)) return;
  const words = WORDS[icon.kind];
  // Key names of three letters or more start at 22 instead of 30, and may shrink further from
  // there.
  write(canvas, icon.text, icon.kind === "key" && icon.text.length > 2 ? { ...words, size: 22 } : words);
}

/** A new picture of a style's first cells. */
export function drawStrip(
  style: DrawnStyle,
  keyBindings: Bindings,
  padBindings: Bindings,
  count = CELLS.length,
): HTMLCanvasElement {
  const picture = document.createElement("canvas");
  picture.width = count * CELL;
  picture.height = CELL;
  const canvas = picture.getContext("2d", { willReadFrequently: true });
  if (!canvas) throw new Error("The button prompts can't be drawn.");
  // Set after the canvas has its size, since changing the size resets them.
  canvas.textAlign = "center";
  canvas.textBaseline = "middle";
  canvas.lineCap = canvas.lineJoin = "round";
  for (const icon of icons(style, keyBindings, padBindings).slice(0, count)) {
    drawIcon(canvas, icon);
    canvas.translate(CELL, 0);
  }
  return picture;
}
