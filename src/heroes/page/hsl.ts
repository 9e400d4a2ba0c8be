/** Colours as the sliders have them: hue in degrees, saturation and lightness in percent. */
import { hex, rgbOf } from "../colours/lab.ts";

export type Hsl = { hue: number; saturation: number; lightness: number };

export function hslOf(colour: string): Hsl {
  const [r, g, b] = rgbOf(colour);
  const [most, least] = [Math.max(r, g, b), Math.min(r, g, b)];
  const range = most - least;
  const lightness = (most + least) / 510;
  if (!range) return { hue: 0, saturation: 0, lightness: lightness * 100 };
  const sixths = most === r ? (g - b) / range : most === g ? 2 + (b - r) / range : 4 + (r - g) / range;
  const saturation = range / 255 / (1 - Math.abs(2 * lightness - 1));
  return { hue: ((sixths + 6) % 6) * 60, saturation: saturation * 100, lightness: lightness * 100 };
}

export function colourOf({ hue, saturation, lightness }: Hsl): string {
  const reach = (saturation / 100) * Math.min(lightness, 100 - lightness);
  function channel(start: number): number {
    const k = (start + hue / 30) % 12;
    return 2.55 * (lightness - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1)));
  }
  return hex([channel(0), channel(8), channel(4)]);
}
