/** Colours in CIE Lab, from sRGB with the D65 white. */
import type { Triple } from "../../formats/models/model-data.ts";

export type Lab = Triple;
/** Red, green and blue bytes. */
export type Rgb = Triple;
/** The Lab colour of 0xrrggbb. */
export type LabOf = (packed: number) => Lab;

/** A lightness byte for each step of Lab's 0 to 100. */
export const BYTES_A_STEP = 2.55;

const WHITE = { x: 0.95047, z: 1.08883 };
const KNEE = 0.008856;

const byte = (value: number): number => Math.min(255, Math.max(0, Math.round(value)));

export function linear(channel: number): number {
  const c = byte(channel) / 255;
  return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
}

export const encoded = (c: number): number =>
  byte(255 * (c <= 0.0031308 ? 12.92 * c : 1.055 * c ** (1 / 2.4) - 0.055));

const bent = (t: number): number => (t > KNEE ? Math.cbrt(t) : 7.787 * t + 16 / 116);
const unbent = (t: number): number => (t * t * t > KNEE ? t * t * t : (t - 16 / 116) / 7.787);

export function lab([red, green, blue]: Rgb): Lab {
  const [r, g, b] = [linear(red), linear(green), linear(blue)];
  const x = bent((0.4124 * r + 0.3576 * g + 0.1805 * b) / WHITE.x);
  const y = bent(0.2126 * r + 0.7152 * g + 0.0722 * b);
  const z = bent((0.0193 * r + 0.1192 * g + 0.9505 * b) / WHITE.z);
  return [116 * y - 16, 500 * (x - y), 200 * (y - z)];
}

export function rgbFromLab([lightness, a, b]: Lab): Rgb {
  const fy = (lightness + 16) / 116;
  const [x, y, z] = [WHITE.x * unbent(fy + a / 500), unbent(fy), WHITE.z * unbent(fy - b / 200)];
  return [
    encoded(3.2406 * x - 1.5372 * y - 0.4986 * z),
    encoded(-0.9689 * x + 1.8758 * y + 0.0415 * z),
    encoded(0.0557 * x - 0.204 * y + 1.057 * z),
  ];
}

/** Squared. Lightness counts half, so that light and shadow weigh less than a change of hue. */
export const distance = (p: Lab, q: Lab): number =>
  (0.5 * (p[0] - q[0])) ** 2 + (p[1] - q[1]) ** 2 + (p[2] - q[2]) ** 2;

export const unpacked = (packed: number): Rgb => [packed >> 16, (packed >> 8) & 255, packed & 255];

/** Works each distinct colour out once: a million texels use only some thousands. */
export function onceAColour<Result>(work: (packed: number) => Result): (packed: number) => Result {
  const known = new Map<number, Result>();
  return (packed) => {
    let result = known.get(packed);
    if (result === undefined) {
      result = work(packed);
      known.set(packed, result);
    }
    return result;
  };
}

export const labCache = (): LabOf => onceAColour((packed) => lab(unpacked(packed)));

export const isColour = (text: string | undefined): text is string => /^#[0-9a-f]{6}$/i.test(text ?? "");

/** Of "#rrggbb" or "rrggbb". */
export const rgbOf = (colour: string): Rgb => unpacked(Number.parseInt(colour.slice(-6), 16));

export const hex = (values: Rgb): string =>
  `#${values.map((value) => byte(value).toString(16).padStart(2, "0")).join("")}`;
