/*
 * Studies songs away from the page's own thread. Each message brings a sound with an id, and is
 * answered by one message with the same id and either the study or the text of its error, so a
 * failure is answered too.
 */
import type { SongBeats } from "../../../formats/sound/songs.ts";
import { errorText } from "../../../page/errors.ts";
import type { Sound } from "../../study/spectrum.ts";
import { type Study, study } from "../../study/study.ts";

export type StudyRequest = Sound & { id: number; visual: boolean; beats: SongBeats | null };
export type StudyAnswer = { id: number; result: Study } | { id: number; error: string };

function answer({ id, visual, beats, ...sound }: StudyRequest): StudyAnswer {
  try {
    return { id, result: study(sound, visual, beats) };
  } catch (error) {
    return { id, error: errorText(error) };
  }
}

addEventListener("message", ({ data }: MessageEvent<StudyRequest>) => postMessage(answer(data)));
