/** Has songs studied beside the page's thread. Nothing waits for it, and a failure only leaves a song unstudied. */
import type { SongBeats } from "../../../formats/sound/songs.ts";
import type { Study } from "../../study/study.ts";
import type { StudyAnswer, StudyRequest } from "./jukebox-analysis.worker.ts";

let worker: Worker | null = null;
let asked = 0;
/**
 * Keyed by request id. Each callback leaves the map once its answer arrives, and all of them leave
 * in `endStudies`.
 */
const waiting = new Map<number, (study: Study | null) => void>();

/**
 * Also runs on a worker error: every waiting study gets null, and the next `studyOf` starts a new
 * worker.
 */
export function endStudies(): void {
  worker?.terminate();
  worker = null;
  for (const answer of waiting.values()) answer(null);
  waiting.clear();
}

function startWorker(): Worker {
  const started = new Worker("workers/jukebox-analysis.js");
  started.addEventListener("message", ({ data }: MessageEvent<StudyAnswer>) => {
    waiting.get(data.id)?.("result" in data ? data.result : null);
    waiting.delete(data.id);
  });
  started.addEventListener("error", endStudies);
  return started;
}

export function studyOf(
  buffer: AudioBuffer,
  visual: boolean,
  beats: SongBeats | null,
): Promise<Study | null> {
  // Anything thrown in here, such as by `getChannelData(1)` on a one-channel buffer, rejects the
  // promise, and the catch below makes that null.
  return new Promise<Study | null>((answer) => {
    worker ??= startWorker();
    // Copies: their memory goes to the worker.
    const [left, right] = [buffer.getChannelData(0).slice(), buffer.getChannelData(1).slice()];
    const request: StudyRequest = { id: ++asked, left, right, rate: buffer.sampleRate, visual, beats };
    worker.postMessage(request, [left.buffer, right.buffer]);
    // Set after posting, so a failed post leaves no entry; the reply can't come before this code
    // has finished.
    waiting.set(request.id, answer);
  }).catch(() => null);
}
