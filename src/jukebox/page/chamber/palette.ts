/** The hall's colours, from how light the music sounds and from its key. */
import { Color } from "three";
import type { GameId } from "../../../settings/games.ts";
import { clamp01, wrap } from "../../dance/motion.ts";

const TEAL = 0x2ee6c8;
export const DEEP = 0x07262c;

export const createPalette = () => ({
  tone: 0.35,
  /** Of the glow, in turns. */
  hue: 0.5,
  /** Of the ribbons and rays. */
  lightness: 0.5,
  glow: new Color(TEAL),
  warm: new Color(0xffd45a),
  bg: new Color(DEEP),
  floor: new Color(0x0a2a30),
  dais: new Color(0x0f3d44),
  /** The pedestals. */
  base: new Color(0x0d3840),
});

export type Palette = ReturnType<typeof createPalette>;

/** XD's hall runs from indigo to aqua. Colosseum's light runs from wine to gold over a floor that stays earth. */
export function tint(palette: Palette, game: GameId, tone: number, keyShift: number): void {
  // Songs sit round the middle of the study's range, so the middle is steepened.
  const t = clamp01(0.5 + (tone - 0.45) * 1.9);
  const pale = clamp01((t - 0.4) / 0.6);
  const hue = wrap((game === "xd" ? 258 - 86 * t : 338 + 78 * t) + keyShift, 360) / 360;
  palette.tone = t;
  palette.hue = hue;
  if (game === "xd") {
    palette.lightness = 0.36 + 0.36 * t;
    palette.glow.setHSL(hue, 0.78 - 0.28 * pale, 0.38 + 0.4 * t);
    palette.warm.setHSL((300 + 108 * t) / 360, 0.85, 0.46 + 0.3 * t);
    palette.bg.setHSL(hue, 0.62, 0.035 + 0.15 * t);
    palette.floor.setHSL(hue, 0.62, 0.06 + 0.17 * t);
    palette.dais.setHSL(hue, 0.62, 0.09 + 0.18 * t);
    palette.base.setHSL(hue, 0.62, 0.085 + 0.18 * t);
    return;
  }
  const earth = (26 + 10 * t) / 360;
  palette.lightness = 0.38 + 0.34 * t;
  palette.glow.setHSL(hue, 0.9 - 0.3 * pale, 0.44 + 0.34 * t);
  palette.warm.setHSL((18 + 40 * t) / 360, 0.95, 0.5 + 0.26 * t);
  palette.bg.setHSL(earth, 0.5, 0.03 + 0.1 * t);
  palette.floor.setHSL(earth, 0.5, 0.07 + 0.14 * t);
  palette.dais.setHSL((40 + 6 * t) / 360, 0.5, 0.1 + 0.15 * t);
  palette.base.setHSL((96 - 20 * t) / 360, 0.4, 0.07 + 0.12 * t);
}
