/** Pokémon XD's songs: the list of the game's own sound test, and a song's samples. */
import { marked, u16, u32 } from "../bytes.ts";
import { relOf } from "../disc/common-rel.ts";
import type { Disc } from "../disc/disc.ts";
import { type ArchiveEntry, entries } from "../disc/fsys.ts";
import { TABLES } from "../disc/game-tables.ts";
import { asFloats, type RenderedSong, type Song, secondsToRender } from "./songs.ts";
import { songFile, songTitle } from "./xd-song-names.ts";
import {
  archiveNames,
  decodeStream,
  HEAD,
  readHead,
  soundTables,
  streamEntries,
  streamOf,
} from "./xd-streams.ts";

const SHORTEST_SONG = 2;
const MOST_SONGS = 1024;

/** Enough of an archive to reach a song's header, which stands before its long data. */
const ARCHIVE_START = 0x4000;

/** A song archive's stream header, without reading the song when the header stands near the archive's start. */
function songHead(disc: Disc, name: string): Uint8Array | null {
  const headOf = (archive: ArchiveEntry[]) => archive.find(({ type }) => type === HEAD)?.data() ?? null;
  const { offset, size } = disc.files.get(name)!;
  try {
    const head = headOf(entries(disc.read(offset, Math.min(size, ARCHIVE_START))));
    if (head && head.length >= 0x10) return head;
  } catch {
    // The archive's list lies further on.
  }
  try {
    return headOf(entries(disc.file(name)));
  } catch {
    return null; // A damaged song, which the list leaves out.
  }
}

/** The songs of the game's own sound test, in its order, each once. */
export function readSongs(disc: Disc): Song[] {
  const data = relOf(disc);
  const tables = soundTables(data);
  const names = archiveNames(disc);
  const { music } = TABLES;
  const count = music.count + 4 <= data.length ? u32(data, music.count) : 0;
  if (!count || count > MOST_SONGS) throw new Error("The game disc has no song list.");
  const songs: Song[] = [];
  const met = new Set<string>();
  for (let i = 0; i < count; i++) {
    const sound = u16(data, music.offset + i * music.size);
    const stream = streamOf(tables, sound);
    const name = stream && names.get(stream.archive);
    if (!name || met.has(name)) continue;
    met.add(name);
    const head = songHead(disc, name);
    if (!head || head.length < 0x10 || !marked(head, "I_SF")) continue;
    const rate = u32(head, 0x08);
    const samples = u32(head, 0x0c);
    // Silent fillers stand where licensed songs were taken off the disc.
    if (samples < SHORTEST_SONG * rate) continue;
    songs.push({
      id: String(sound),
      sound,
      name: songTitle(name),
      file: songFile(name),
      seconds: rate ? samples / rate : 0,
    });
  }
  return songs;
}

/** Renders songs of an open disc, whose tables are read once. The disc stays its caller's to close. */
export function songRenderer(disc: Disc) {
  const tables = soundTables(relOf(disc));
  const names = archiveNames(disc);
  return {
    render(sound: number, { most: seconds }: { most?: number } = {}): RenderedSong {
      const found = streamEntries(disc, names, streamOf(tables, sound));
      if (!found) throw new Error("That song is not on the disc.");
      const most = Math.round(secondsToRender(seconds) * readHead(found.head).rate);
      const { rate, channels, loop } = decodeStream(found.head, found.data, most);
      const [left, right] = channels.map(asFloats);
      return {
        left: left!,
        right: right ?? left!,
        rate,
        loop: loop && { start: loop.start / rate, end: loop.end / rate },
        beats: null,
      };
    },
  };
}
