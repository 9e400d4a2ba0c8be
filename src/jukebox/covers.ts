/** The disc has no artwork for its songs, so a cover is made from the song: its kind, and colours from its name. */
import type { Track } from "./tracks.ts";

export type SongKind = "effect" | "battle" | "jingle" | "unused" | "silence" | "tune";
export type Covered = Partial<Pick<Track, "name" | "kind" | "short">>;

const BATTLE = /battle|vs\. mode|admin|peon|final fight/i;
/** Places, menus and themes that are only named for battles. */
const NO_BATTLE = /^Mt\. Battle\b|battle mode menu|^Battle Bingo( - Board)?$|'s Theme$/i;

type Colours = { firstHue: number; hues: number; saturation: number; lightness: number };
const GREY = { firstHue: 250, hues: 1, saturation: 6, lightness: 55 };
const COLOURS: Record<SongKind, Colours> = {
  battle: { firstHue: 350, hues: 45, saturation: 72, lightness: 56 },
  effect: { firstHue: 150, hues: 50, saturation: 55, lightness: 52 },
  jingle: { firstHue: 185, hues: 85, saturation: 62, lightness: 62 },
  tune: { firstHue: 28, hues: 290, saturation: 58, lightness: 55 },
  unused: GREY,
  silence: GREY,
};

/** FNV-1a over the code points. */
export const hash = (text: string): number =>
  [...text].reduce(
    (value, letter) => Math.imul(value ^ letter.codePointAt(0)!, 0x01000193) >>> 0,
    0x811c9dc5,
  );

export function kindOf({ name = "", kind, short }: Covered): SongKind {
  if (kind === "sfx") return "effect";
  if (/silence/i.test(name)) return "silence";
  if (/\(unused\)/i.test(name)) return "unused";
  if (short) return "jingle";
  return BATTLE.test(name) && !NO_BATTLE.test(name) ? "battle" : "tune";
}

export function palette(track: Covered): { hue: number; light: string; mid: string; dark: string } {
  const { firstHue, hues, saturation, lightness } = COLOURS[kindOf(track)];
  const hue = (firstHue + (hash(track.name ?? "") % hues)) % 360;
  const colour = (turn: number, level: number) => `hsl(${(hue + turn) % 360} ${saturation}% ${level}%)`;
  return {
    hue,
    light: colour(0, Math.min(80, lightness + 14)),
    mid: colour(0, lightness),
    dark: colour(28, Math.max(14, lightness - 30)),
  };
}
