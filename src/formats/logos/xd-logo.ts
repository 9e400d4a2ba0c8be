/** XD's title logo: its title menu, drawn as it stands before the small print comes in. */
import type { Disc } from "../disc/disc.ts";
import { entries } from "../disc/fsys.ts";
import type { Logo } from "./colosseum-logo.ts";
import { crop, drawQuad } from "./flash-canvas.ts";
import { frameQuads } from "./flash-frame.ts";
import { readFlash } from "./flash-movie.ts";

const SCREEN = { width: 640, height: 480 };
const SMALLEST = { width: 64, height: 32 };
/** The frame before this label shows the whole logo and nothing else. */
const AFTER_LOGO = "back";

/**
 * Draws the last frame before the label and crops it. Throws when there is no such frame or when
 * what was drawn is too small.
 */
export function xdLogoFromMovie(movie: Uint8Array): Logo {
  const flash = readFlash(movie);
  const frames = flash.labels.find(({ name }) => name === AFTER_LOGO)?.frames;
  // Zero is refused along with a missing label, since frame -1 doesn't exist.
  if (!frames) throw new Error("XD's title menu has no logo frame.");
  const { width, height } = SCREEN;
  const canvas = new Float32Array(width * height * 4);
  // Frames count from 0, so with three frames before the label this draws frame 2. The quads come
  // back to front and must be drawn in that order.
  for (const quad of frameQuads(movie, flash, flash.timeline, frames - 1)) {
    const image = flash.bitmaps.get(quad.bitmap);
    // A bitmap that couldn't be decoded isn't in the map, and its quads are left out.
    if (image) drawQuad(canvas, width, height, quad, image);
  }
  const logo = crop(canvas, width, height);
  if (!logo || logo.width < SMALLEST.width || logo.height < SMALLEST.height) {
    throw new Error("XD's title menu drew no logo.");
  }
  return { ...logo, disc: null };
}

export function xdLogo(disc: Disc): Logo {
  const menu = entries(disc.file("title.fsys")).find(({ name }) => name === "title_start_00");
  if (!menu) throw new Error("The disc's title screen has no title menu.");
  return xdLogoFromMovie(menu.data());
}
