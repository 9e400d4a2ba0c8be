/** Colosseum's music: sequences with their instruments, and the tables that lead to them. */
import { block } from "../bytes.ts";
import type { DiscPart } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { drumKit, TUNED_INSTRUMENTS } from "./instruments.ts";
import { adsrTable, type MusicParts, musicProject, STEPS } from "./musyx-projects.ts";
import { BEAT, type SongParts, songFile } from "./musyx-songs.ts";
import type { Score } from "./score.ts";

export type Sequenced = { name: string; song: SongParts; reverb?: number; group?: number };

/** The songs get the sound ids from 1 on, and the song ids of their places. */
export function sequencedMusic(songs: Sequenced[], instruments: MusicParts): DiscPart {
  // Both tables keep row 0 empty, so that song i has row i + 1.
  const sounds = block((songs.length + 1) * 12);
  const table = block((songs.length + 1) * 8);
  const members = songs.map(({ name, song, reverb = 0, group = 0 }, i) => {
    // The table and the archive member must carry the same id, as it links the two: the third song
    // gets 0x03020000.
    const id = 0x03000000 + i * 0x10000;
    sounds.u8((i + 1) * 12 + 1, group, reverb, i + 1).u16((i + 1) * 12 + 4, i);
    table.u32((i + 1) * 8, id);
    return { id, name: `${name}_song`, data: songFile(song), packed: true };
  });
  const { entries, files } = musicProject(instruments);
  return {
    files: { ...files, "bgm_archive.fsys": archive(members) },
    entries: { "common.fsys": entries },
    places: [
      [0x13fe08, sounds.bytes],
      [0x111b8c, table.bytes],
      [0x14a6bc, block(4).u32(0, songs.length + 1).bytes],
    ],
  };
}

/** As the game's own songs do, each opens with a beat that is far too fast. */
export const COUNT_IN_BPM = 400;
/**
 * The drums take channel 9 and the others their place among the players, so a tenth player that is
 * not the drums would clash with them. `sequenceOf` and `bandFor` both ask here, which keeps each
 * track on the channel that its setup describes.
 */
const channelOf = (score: Score, i: number): number => (score.players[i]!.instrument === "drums" ? 9 : i);

/**
 * Turns beats into ticks and puts the count-in beat before them. Note ticks count from the
 * pattern's start, so the beat is added to the track's start and the loop points but not to the
 * notes. A loop from beat 16 to 128 runs from tick 384 + 6144 = 6528 to 384 + 49152 = 49536.
 */
export function sequenceOf(score: Score): SongParts {
  const tickOf = (beat: number) => Math.round(beat * BEAT);
  return {
    tempo: COUNT_IN_BPM,
    changes: [[BEAT, score.bpm]],
    loopPoint: BEAT + tickOf(score.loopBeat ?? 0),
    tracks: score.players.map(({ notes }, i) => ({
      channel: channelOf(score, i),
      starts: [BEAT],
      events: notes.map(({ beat, length, key, velocity }) => ({
        tick: tickOf(beat),
        length: tickOf(length),
        key,
        velocity,
      })),
      loopEnd: score.loopBeat === null ? undefined : BEAT + tickOf(score.beats),
    })),
  };
}

/** The band as a music project, set up for these scores. */
export function bandFor(scores: Score[]): MusicParts {
  // The names and the instruments come from the same object in the same order, so a name's index
  // is also its program number.
  const names = Object.keys(TUNED_INSTRUMENTS);
  const tuned = Object.values(TUNED_INSTRUMENTS).map((make) => make());
  const kit = drumKit();
  // Drums are numbered on from the tuned instruments, matching their places in both `samples` and
  // `macros` below.
  const drumIds = [...kit.keys()].map((key, i) => [key, tuned.length + i] as const);
  // These lists refer to each other by position, so an instrument added to one must be added at
  // the same place in the others. The drums are not among the names; their index of -1 is raised
  // to program 0.
  return {
    samples: [...tuned, ...kit.values()],
    tables: tuned.map(({ adsr }) => adsrTable(adsr!)),
    macros: [
      ...tuned.map(({ vibrato }, id) => [
        STEPS.setAdsr(id),
        STEPS.startSample(id),
        ...(vibrato ? [STEPS.vibrato(vibrato, 180)] : []),
        STEPS.wait(0xffff, true),
        STEPS.keyOff(),
      ]),
      ...drumIds.map(([, id]) => [STEPS.setKey(60), STEPS.startSample(id)]),
    ],
    keymaps: [Object.fromEntries(drumIds)],
    pages: [...tuned.keys()],
    drumPages: [0x4000],
    setups: scores.map((score) =>
      Object.fromEntries(
        score.players.map(({ instrument, volume, pan, reverb }, i) => [
          channelOf(score, i),
          { program: Math.max(0, names.indexOf(instrument)), volume, pan, reverb },
        ]),
      ),
    ),
  };
}
