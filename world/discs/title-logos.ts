/** The logos on this world's own discs: plain lettering, so that both games' are told apart at a glance. */
import { archive } from "./fsys.ts";
import { texture } from "./textures.ts";
import { bitmapTag, flashMovie, frameTag, labelTag, placeTag, shapeTag, titleScene } from "./title-screen.ts";

/** Letters of 5 × 7 dots, a row a number; the highest of its five bits is the dot at the left. */
const LETTERS: Record<string, readonly number[]> = {
  " ": [0, 0, 0, 0, 0, 0, 0],
  A: [14, 17, 17, 31, 17, 17, 17],
  C: [14, 17, 16, 16, 16, 17, 14],
  D: [30, 17, 17, 17, 17, 17, 30],
  E: [31, 16, 16, 30, 16, 16, 31],
  F: [31, 16, 16, 30, 16, 16, 16],
  G: [14, 17, 16, 23, 17, 17, 14],
  K: [17, 18, 20, 24, 20, 18, 17],
  L: [16, 16, 16, 16, 16, 16, 31],
  M: [17, 27, 21, 21, 17, 17, 17],
  N: [17, 25, 25, 21, 19, 19, 17],
  O: [14, 17, 17, 17, 17, 17, 14],
  P: [30, 17, 17, 30, 16, 16, 16],
  R: [30, 17, 17, 30, 20, 18, 17],
  S: [15, 16, 16, 14, 1, 1, 30],
  U: [17, 17, 17, 17, 17, 17, 14],
  X: [17, 17, 10, 4, 10, 17, 17],
};

/** Words, the size of their dots in pixels, and their colour at the top and at the foot (0xRRGGBB). */
type Line = [words: string, dot: number, top: number, foot: number];
type Lettering = { width: number; height: number; texel: (x: number, y: number) => number };

/**
 * Pixels that the shade reaches beyond the letters. The margins and the gaps between lines are
 * multiples of it, so the shade has room.
 */
const EDGE = 3;
const SHADE = 0xff1c0e26;

/**
 * Blends each colour channel and adds full alpha: halfway from 0xffffff to 0xffe9c4 is 0xfffff4e2.
 * The result is never 0, which stands for no ink.
 */
const mix = (from: number, to: number, part: number) =>
  [16, 8, 0].reduce((colour, shift) => {
    const [a, b] = [(from >> shift) & 255, (to >> shift) & 255];
    return colour + Math.round(a + (b - a) * part) * 2 ** shift;
  }, 0xff000000);

function lettering(lines: readonly Line[]): Lettering {
  // A letter takes five dots and a gap of one, and the last gap is dropped: "XD" at 12 pixels a
  // dot is (2 * 6 - 1) * 12 = 132 wide.
  const wide = (words: string, dot: number) => (words.length * 6 - 1) * dot;
  const width = Math.max(...lines.map(([words, dot]) => wide(words, dot))) + EDGE * 4;
  let foot = EDGE * 2;
  const placed = lines.map(([words, dot, from, to]) => {
    const top = foot;
    // For XD's title `foot` goes 6, 36, 129, 152, and the last is the picture's height.
    foot += 7 * dot + EDGE * 3;
    return { words, dot, from, to, top, left: Math.floor((width - wide(words, dot)) / 2) };
  });
  const ink = new Uint32Array(width * foot);
  for (const { words, dot, from, to, top, left } of placed)
    for (let y = 0; y < 7 * dot; y++)
      for (let x = 0; x < wide(words, dot); x++) {
        // Each character of the words needs its row in LETTERS, the space too.
        const row = LETTERS[words[Math.floor(x / dot / 6)]!]![Math.floor(y / dot)]!;
        // Row 17 is 10001 in binary, so dots 0 and 4 are inked. In the gap, dot 5, the shift is by
        // -1, which JavaScript takes as 31, and the bit is 0.
        if ((row >> (4 - (Math.floor(x / dot) % 6))) & 1)
          ink[(top + y) * width + left + x] = mix(from, to, y / (7 * dot));
      }
  // Without the check of `x`, a place beyond one side would read ink from a neighbouring row. A
  // `y` outside finds nothing in the array and gives 0.
  const inkAt = (x: number, y: number) => (x >= 0 && x < width && ink[y * width + x]) || 0;
  const steps = Array.from({ length: EDGE * 2 + 1 }, (_, at) => at - EDGE);
  const around = steps.flatMap((dx) => steps.map((dy) => [dx, dy] as const));
  // Ink wins over shade. A texel without ink is shaded if any ink lies within three pixels across
  // and down, else it is clear.
  const texel = (x: number, y: number) =>
    inkAt(x, y) || (around.some(([dx, dy]) => inkAt(x + dx, y + dy)) ? SHADE : 0);
  return { width, height: foot, texel };
}

function colosseumTitle() {
  const { texel, ...size } = lettering([
    ["POKEMON", 4, 0xffffff, 0xffe9c4],
    ["COLOSSEUM", 7, 0xffd977, 0xee7a3b],
  ]);
  // Format 6 is RGBA8, which takes the 0xAARRGGBB values that `texel` gives; the scene must name
  // the same format as the data.
  return titleScene([{ ...size, format: 6, data: texture(6, size, texel) }]);
}

function xdTitle() {
  const { texel, ...size } = lettering([
    ["POKEMON", 3, 0xffffff, 0xd9f6ff],
    ["XD", 12, 0xa8f0f4, 0x8d7bff],
    ["GALE OF DARKNESS", 2, 0xffffff, 0xd9f6ff],
  ]);
  // The shape, character 2, shows bitmap 1, and its placing names the shape. The label comes after
  // the first frame's end, so the logo already stands before "back".
  return flashMovie(
    bitmapTag(1, size, texel),
    shapeTag(2, 1, { x: 0, y: 0, ...size }),
    placeTag(1, { character: 2, matrix: [1, 0, 0, 1, 200, 100] }),
    frameTag(1),
    labelTag("back"),
    frameTag(2),
  );
}

/** The files of a disc that hold its game's title screen. */
export const titleFiles = (game: "colosseum" | "xd") => ({
  "title.fsys":
    game === "xd"
      ? archive([{ name: "title_start_00", data: xdTitle() }])
      : archive([{ name: "logo_demo", data: colosseumTitle() }]),
});
