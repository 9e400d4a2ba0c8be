/**
 * Runs in the launcher's page: a chamber that is stepped through one of the disc's songs at 60 frames a second,
 * however slowly this machine draws.
 */
import { TIERS } from "../../src/jukebox/dance/quality.ts";
import { createLayers } from "../../src/jukebox/page/chamber/layers.ts";
import { loadLudicolo, loadStar } from "../../src/jukebox/page/chamber/performers.ts";
import { createScreen } from "../../src/jukebox/page/chamber/screen.ts";
import { createShow } from "../../src/jukebox/page/chamber/show.ts";
import { gridMap } from "../../src/jukebox/study/grid.ts";
import { study } from "../../src/jukebox/study/study.ts";
import { teko } from "../../src/page/bridge.ts";

const STEP = 1 / 60;
/** Frames that are drawn before a picture, for its trails. */
const TRAIL = 8;

/**
 * Plays the song through an offline audio context that halts at each frame, so the analyser hears
 * what belongs to `position` whatever the real time. It rejects if no track has this file.
 */
export async function rehearse(file: string) {
  const track = (await teko.jukeboxTracks()).find((one) => "file" in one && one.file === file)!;
  const song = await teko.jukeboxRender(track.id);
  const { grid, intensity } = study(song, true, song.beats);
  const map = gridMap(grid!);
  const context = new OfflineAudioContext(2, song.left.length, song.rate);
  const analyser = new AnalyserNode(context, { fftSize: 1024, smoothingTimeConstant: 0.5 });
  const buffer = context.createBuffer(2, song.left.length, song.rate);
  buffer.getChannelData(0).set(song.left);
  buffer.getChannelData(1).set(song.right);
  const sound = new AudioBufferSourceNode(context, { buffer });
  sound.connect(analyser);
  sound.start();
  // `startRendering` settles only when the whole song is rendered, so the race ends at the halt at
  // 0. That halt has to be asked for before rendering starts.
  await Promise.race([context.suspend(0), context.startRendering()]);

  let position = 0;
  // These closures read `position` afresh, so the show follows each step without a new source.
  const source = {
    analyser,
    // False until the first step of sound, so `upTo(null)` before any beat is a dance in silence.
    playing: () => position > 0,
    position: () => position,
    id: () => track.id,
    fade: () => 0,
    grid: () => grid,
    intensity: () => intensity,
    latency: () => 0,
  };

  // It must be in the document before its client size is read below, or that would be zero.
  const canvas = document.createElement("canvas");
  canvas.style.cssText = "position: absolute; inset: 0; width: 100%; height: 100%";
  document.getElementById("jukebox-chamber-canvas")!.replaceWith(canvas);
  const screen = createScreen(canvas);
  const show = createShow(await teko.jukeboxGame(), screen.wipeTrails);
  const layers = createLayers(show);
  show.cast("ring", await loadLudicolo());
  show.cast("star", (await loadStar())!);
  show.view.resize(canvas.clientWidth, canvas.clientHeight);
  show.view.frame("watch");
  // One object for all frames, changed in place by `advance`: `now` is in milliseconds, `step` in
  // seconds.
  const frame = { now: 0, step: STEP, still: false };

  function advance(lamps: number): void {
    frame.now += STEP * 1000;
    show.advance(source, frame, lamps);
    layers.update();
  }

  // The next halt is set before resuming, or rendering would run on past it. A halt at or after
  // the song's end is refused, so beats must lie before it.
  async function playOn(): Promise<void> {
    position += STEP;
    await Promise.all([context.suspend(position), context.resume()]);
  }

  return {
    /** Dances up to a beat, or in silence for null, and draws it. Answers with each frame's milliseconds without drawing. */
    async upTo(beat: number | null, tierNumber: number): Promise<number[]> {
      const tier = TIERS[tierNumber]!;
      const took: number[] = [];
      screen.fit(canvas.clientWidth, canvas.clientHeight, tier);
      // Counts the frames left, rounded up: a beat 0.51 seconds ahead takes 31. A beat already
      // passed takes none and draws nothing, and null takes 120, two seconds.
      for (
        let left = beat === null ? 120 : Math.ceil((map.timeAt(beat) - position) / STEP);
        left > 0;
        left--
      ) {
        // The sound moves first, so that `advance` reads the analyser at the new position.
        if (beat !== null) await playOn();
        const start = performance.now();
        advance(tier.lamps);
        took.push(performance.now() - start);
        // A full tier draws the last eight frames, the others just the last. Drawing comes after
        // the time is taken, which keeps it out of the answer.
        if (left <= (tier.mode === "full" ? TRAIL : 1)) screen.draw(show, frame, tier);
      }
      return took;
    },
    /** The same moment in another tier. */
    redraw(tierNumber: number): void {
      const tier = TIERS[tierNumber]!;
      // A copy with no step keeps the time where it is and leaves the shared frame as it was for
      // the next `upTo`.
      const held = { ...frame, step: 0 };
      screen.fit(canvas.clientWidth, canvas.clientHeight, tier);
      show.advance(source, held, tier.lamps);
      screen.draw(show, held, tier);
    },
  };
}

export type Rehearsal = Awaited<ReturnType<typeof rehearse>>;
