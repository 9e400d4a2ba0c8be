/** The Jukebox's list: every song once, tunes before jingles, then the sound effects. */
import type { Disc } from "../formats/disc/disc.ts";
import { isXd } from "../formats/disc/game-tables.ts";
import { readSongs as colosseumSongs } from "../formats/sound/colosseum-songs.ts";
import { listEffects, readEffects } from "../formats/sound/effects.ts";
import { readSongs as xdSongs } from "../formats/sound/xd-songs.ts";

export type Track = {
  /** The sound id in decimal: by this the page, the playlists and the renderer name a track. */
  id: string;
  sound: number;
  name: string;
  /** Played once through. */
  seconds: number;
  /** Of a song: what a file that replaces it in the game is called, and whether it is a jingle. */
  file?: string;
  short?: boolean;
  /** Of a sound effect. */
  kind?: "sfx";
  group?: string;
};

const SHORT = 20;

export function readTracks(disc: Disc): Track[] {
  const songs = (isXd(disc) ? xdSongs(disc) : colosseumSongs(disc)).map((song) => ({
    ...song,
    short: song.seconds < SHORT,
  }));
  const effects = readEffects(disc);
  return [
    ...songs.filter(({ short }) => !short),
    ...songs.filter(({ short }) => short),
    ...(effects ? listEffects(effects) : []),
  ];
}
