/** What the songs of both games have in common, sequenced or streamed. */

export type Song = {
  /** The sound id in decimal. */
  id: string;
  sound: number;
  name: string;
  /** What a file that replaces the song is called. */
  file: string;
  /** Played once through. */
  seconds: number;
};

/** The part of a song that repeats, in seconds. */
export type LoopRegion = { start: number; end: number };

/** When a sequence's beats fall, and the most common gap between two. */
export type SongBeats = { times: Float64Array; period: number };

export type RenderedSong = {
  left: Float32Array<ArrayBuffer>;
  right: Float32Array<ArrayBuffer>;
  rate: number;
  loop: LoopRegion | null;
  beats: SongBeats | null;
};

const LONGEST_SONG = 600;

/** No seconds, or none given, ask for the whole song. */
export const secondsToRender = (most?: number): number => Math.min(most || LONGEST_SONG, LONGEST_SONG);

/** A loop of its own: a typed array's `from` takes seconds for a long song. */
export function asFloats(samples: Int16Array): Float32Array<ArrayBuffer> {
  const floats = new Float32Array(samples.length);
  for (let i = 0; i < floats.length; i++) floats[i] = samples[i]! / 32768;
  return floats;
}
