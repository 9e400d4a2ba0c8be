/** The rendered songs that the page holds, each with what its study found. */
import type { RenderedSong, SongBeats } from "../../../formats/sound/songs.ts";
import { teko } from "../../../page/bridge.ts";
import type { Lane } from "../../lanes.ts";
import type { Study } from "../../study/study.ts";
import { state } from "../state.ts";
import { visualizerWanted } from "../visualizer.ts";
import { type Playable, playableOf } from "./deck.ts";
import { endStudies, studyOf } from "./studies.ts";

export type HeldSong = Playable & {
  beats: SongBeats | null;
  study: Study | null;
  studied: "no" | "heard" | "visual";
  studying: boolean;
};

/** The one playing, the one before, the one coming and one more. */
const KEEP = 4;

/** The least recently used first. */
const held = new Map<string, HeldSong>();
const making = new Map<string, Promise<HeldSong>>();

const underWay: Partial<Record<Lane, Promise<unknown>>> = {};

/** A lane makes one song after another. One that was passed over before its turn is left out. */
export async function renderSelected(id: string, lane: Lane, most?: number): Promise<RenderedSong> {
  await underWay[lane];
  if (state.selected !== id) throw new Error("Another song was picked.");
  const asked = teko.jukeboxRender(id, lane, most);
  underWay[lane] = asked.catch(() => {});
  return asked;
}

export const heldSong = (id: string): HeldSong | undefined => held.get(id);

function hold(id: string, song: HeldSong): void {
  held.delete(id);
  held.set(id, song);
  for (const old of [...held.keys()].slice(0, -KEEP)) held.delete(old);
}

/** One render serves all who ask for a song while it is made. */
export function getSong(id: string, lane: Lane = "now"): Promise<HeldSong> {
  const song = held.get(id);
  if (song) {
    hold(id, song);
    return Promise.resolve(song);
  }
  return making.get(id) ?? make(id, lane);
}

function make(id: string, lane: Lane): Promise<HeldSong> {
  // After a close the id may name a song of the other game's disc.
  const stillWanted = () => making.get(id) === own;
  const own: Promise<HeldSong> = (lane === "ahead" ? teko.jukeboxRender : renderSelected)(id, lane)
    .then((rendered) => {
      const song: HeldSong = {
        ...playableOf(rendered),
        beats: rendered.beats,
        study: null,
        studied: "no",
        studying: false,
      };
      if (stillWanted()) {
        hold(id, song);
        // Once it sounds: copying it for the study takes a moment.
        setTimeout(() => held.get(id) === song && studySong(song));
      }
      return song;
    })
    .finally(() => stillWanted() && making.delete(id));
  making.set(id, own);
  return own;
}

export async function studySong(song: HeldSong, visual = visualizerWanted()): Promise<void> {
  if (song.studying || song.studied === "visual" || (song.studied === "heard" && !visual)) return;
  song.studying = true;
  const study = await studyOf(song.buffer, visual, song.beats);
  song.studying = false;
  if (!study) return;
  song.study = study;
  song.studied = visual ? "visual" : "heard";
  // The visualizer may have been turned on meanwhile.
  await studySong(song);
}

export function forgetSongs(): void {
  held.clear();
  making.clear();
  endStudies();
}
