/** Any track of a disc as stereo samples: Colosseum's songs are mixed, XD's streams and all effects decoded. */
import type { Disc } from "../formats/disc/disc.ts";
import { isXd } from "../formats/disc/game-tables.ts";
import { songRenderer as colosseumRenderer } from "../formats/sound/colosseum-songs.ts";
import { decodeEffect, type EffectSet, readEffects } from "../formats/sound/effects.ts";
import { asFloats, type RenderedSong } from "../formats/sound/songs.ts";
import { songRenderer as xdRenderer } from "../formats/sound/xd-songs.ts";

/** `most` is the seconds to render; 0 is the whole song. */
export type Renderer = (sound: number, most?: number) => RenderedSong;

export function createRenderer(disc: Disc): Renderer {
  let effects: EffectSet | null | undefined;
  function renderEffect(sound: number): RenderedSong {
    if (effects === undefined) effects = readEffects(disc);
    const effect = effects && decodeEffect(disc, effects, sound);
    if (!effect) throw new Error("That sound is not on the disc.");
    const left = asFloats(effect.samples);
    return { left, right: left, rate: effect.rate, loop: null, beats: null };
  }

  if (!isXd(disc)) {
    const songs = colosseumRenderer(disc);
    return (sound, most) => (songs.isEffect(sound) ? renderEffect(sound) : songs.render(sound, { most }));
  }
  const songs = xdRenderer(disc);
  return (sound, most) => {
    try {
      return songs.render(sound, { most });
    } catch {
      // XD's effects are the rows of its sound table that are no streams.
      return renderEffect(sound);
    }
  };
}
