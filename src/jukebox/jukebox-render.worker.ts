/*
 * Renders tracks in a worker, using the renderer of the open disc again for as long as the image's
 * stamp stays the same, and hands the samples to the asking side.
 */
import { Disc } from "../formats/disc/disc.ts";
import { imageStamp } from "../formats/disc/image-file.ts";
import type { RenderedSong } from "../formats/sound/songs.ts";
import { answerWith, handOver } from "../main/workers/answer.ts";
import { createRenderer, type Renderer } from "./renderer.ts";

/** One lane. It keeps its disc open, and with it the instruments it has decoded. */

let open: { stamp: string; disc: Disc; render: Renderer } | null = null;

function rendererFor(rom: string): Renderer {
  const stamp = imageStamp(rom);
  if (open?.stamp === stamp) return open.render;
  open?.disc.close();
  // Forgotten before the next disc is opened: if that fails, a later request must not find a
  // renderer whose disc is closed.
  open = null;
  const disc = Disc(rom);
  try {
    open = { stamp, disc, render: createRenderer(disc) };
    return open.render;
  } catch (error) {
    disc.close();
    throw error;
  }
}

const operations = {
  render(rom: string, sound: number, most: number): RenderedSong {
    const song = rendererFor(rom)(sound, most);
    // Both channels may share one buffer, and a transfer list may not name a buffer twice, so the
    // Set drops the repeat.
    return handOver(song, [...new Set([song.left.buffer, song.right.buffer])]);
  },
};

export type RenderOperations = typeof operations;
answerWith(operations);
