/** Colosseum's songs: a sound's row names a place in the song table, and that a sequence of the songs' archive. */
import { copy, u8, u16, u32, view } from "../bytes.ts";
import { relData } from "../disc/common-rel.ts";
import type { Disc } from "../disc/disc.ts";
import { type ArchiveEntry, entries } from "../disc/fsys.ts";
import { SOUND_EFFECT, SOUNDS } from "../disc/game-tables.ts";
import { stemOf, title } from "./colosseum-song-names.ts";
import { type Bank, loadBank, midiSetupFor } from "./music/bank.ts";
import { limit } from "./music/limiter.ts";
import { render } from "./music/mixer.ts";
import { readSong } from "./music/sequence.ts";
import { beatTimes, songSeconds } from "./music/sequence-time.ts";
import { type RenderedSong, type Song, secondsToRender } from "./songs.ts";

/**
 * `offset` and `count` are both places in the module's data: the rows, and the word that says how
 * many there are. A sound's row names its song in one byte, so it could reach no more than 256.
 */
const SONG_TABLE = { offset: 0x111b8c, count: 0x14a6bc, size: 8, most: 256 };
/**
 * Places within a sound's row. `songId` takes two bytes, the others one each.
 */
const ROW = { flags: 0, group: 1, reverb: 2, waveIndex: 3, songId: 4 };
/** By MusyX group: the songs, and the atmospheres. */
const PROJECTS = ["snd_music", "snd_music_atmos"];
/** Seconds of ringing and reverb after a song's last note. */
const TAIL = 4;

/**
 * `members` is indexed by place in the song table, and is undefined where the archive lacks the id
 * that the table names.
 */
type SongTables = { sounds: Uint8Array; members: (ArchiveEntry | undefined)[] };

function readTables(disc: Disc): SongTables {
  const module = entries(disc.file("common.fsys")).find(({ name }) => name === "common_rel");
  if (!module) throw new Error("The game disc has no sound data.");
  const data = relData(module.data());
  // A count that would lie past the end of the data reads as 0, so it ends in the same error as an
  // empty list.
  const count = SONG_TABLE.count + 4 <= data.length ? u32(data, SONG_TABLE.count) : 0;
  if (!count || count > SONG_TABLE.most) throw new Error("The game disc has no song list.");
  const archive = new Map(entries(disc.file("bgm_archive.fsys")).map((member) => [member.id, member]));
  // With id 0 gone from the map, a table row that holds 0 finds no member and counts as no song.
  archive.delete(0);
  return {
    sounds: copy(view(data, SOUNDS.offset, SOUNDS.count * SOUNDS.size)),
    members: Array.from({ length: count }, (_, i) =>
      archive.get(u32(data, SONG_TABLE.offset + i * SONG_TABLE.size)),
    ),
  };
}

/**
 * Sound 0, fractions and ids past the table give null, which `isEffectRow` and `memberOf` both
 * accept, so callers can chain them unchecked.
 */
const rowOf = ({ sounds }: SongTables, sound: number): Uint8Array | null =>
  Number.isInteger(sound) && sound >= 1 && sound < SOUNDS.count
    ? view(sounds, sound * SOUNDS.size, SOUNDS.size)
    : null;

const isEffectRow = (row: Uint8Array | null): boolean =>
  row !== null && (u8(row, ROW.flags) & SOUND_EFFECT) !== 0;

/**
 * Effects share the sound table with songs, so their rows are turned away before `waveIndex` is
 * used as a place among the songs.
 */
const memberOf = ({ members }: SongTables, row: Uint8Array | null): ArchiveEntry | undefined =>
  row && !isEffectRow(row) ? members[u8(row, ROW.waveIndex)] : undefined;

/** Null for a damaged song, which the list leaves out. */
function lengthOf(member: ArchiveEntry): number | null {
  // The whole sequence is parsed to learn its length, so a fault that throws anywhere in it drops
  // this song and leaves the rest of the list whole.
  try {
    return songSeconds(readSong(member.data())).seconds;
  } catch {
    return null;
  }
}

/** Each song once, under the first sound id that plays it. */
export function readSongs(disc: Disc): Song[] {
  const tables = readTables(disc);
  // Keyed by the archive entry itself: table rows with the same id share one entry object, so a
  // song that several sounds play is found again here.
  const songs = new Map<ArchiveEntry, Song>();
  // Sounds are tried in rising order, which makes the id that is kept the lowest one that plays
  // the song.
  for (let sound = 1; sound < SOUNDS.count; sound++) {
    const member = memberOf(tables, rowOf(tables, sound));
    if (!member?.name || songs.has(member)) continue;
    const seconds = lengthOf(member);
    if (seconds === null) continue;
    songs.set(member, {
      id: String(sound),
      sound,
      name: title(member.name),
      file: stemOf(member.name).toLowerCase(),
      seconds,
    });
  }
  return [...songs.values()];
}

/** Renders songs of an open disc, keeping its instruments. The disc stays its caller's to close. */
export function songRenderer(disc: Disc) {
  // Read once and shared by the functions returned below, as are the banks.
  const tables = readTables(disc);
  const banks: Bank[] = [];
  function bankOf(group: number): Bank {
    const base = PROJECTS[group];
    if (!base) throw new Error("That song has no instruments on the disc.");
    // A bank is loaded when a song first needs it, then kept with the samples it has decoded, so
    // later songs of the same group reuse both.
    banks[group] ??= loadBank(disc, base, `sound/${base}.samp`, group);
    return banks[group];
  }
  return {
    isEffect: (sound: number): boolean => isEffectRow(rowOf(tables, sound)),
    render(sound: number, { most }: { most?: number } = {}): RenderedSong {
      const row = rowOf(tables, sound);
      const member = memberOf(tables, row);
      if (!row || !member) throw new Error("That song is not on the disc.");
      const song = readSong(member.data());
      const bank = bankOf(u8(row, ROW.group));
      const played = songSeconds(song);
      // A song of 90 seconds renders 94 with its tail, unless `secondsToRender` allows less: with
      // 60 it stops at 60.
      const seconds = Math.min(secondsToRender(most), played.seconds + TAIL);
      const { left, right, rate } = render(bank, song, midiSetupFor(bank, u16(row, ROW.songId)), {
        seconds,
        reverb: u8(row, ROW.reverb),
      });
      // The result is cut from these same two arrays, so limiting has to come before the slices
      // below.
      limit(left, right);
      const length = Math.floor(seconds * rate);
      return {
        left: left.slice(0, length),
        right: right.slice(0, length),
        rate,
        loop: played.region,
        beats: beatTimes(song, seconds),
      };
    },
  };
}
