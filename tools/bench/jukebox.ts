/** How fast a song of three minutes and 32 voices is rendered, started and studied, and what the chamber costs. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { withDisc } from "../../src/formats/disc/disc.ts";
import { createRenderer } from "../../src/jukebox/renderer.ts";
import { study } from "../../src/jukebox/study/study.ts";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { countDrawing, drawnSoon, rehearsal } from "../../world/page/chamber-window.ts";
import { BEAT } from "../../world/sound/musyx-songs.ts";
import { bandFor } from "../../world/sound/sequenced.ts";
import { musicDisc } from "../../world/sound/test-music.ts";
import { median, type Row, took } from "../measuring.ts";

const SECONDS = 180;
const VOICES = 32;

/** Every voice sounds all the time, with a new note each second, its envelope and, for most, a vibrato. */
function heavyDisc(): Uint8Array {
  // At tempo 120 a beat lasts half a second, so a step of two beats starts note i at second i, and
  // 1.7 beats hold it for 0.85 seconds. Keys stay between 40 and 79: voice 3 plays 40 + (15 + 14)
  // % 40 = 69 at second 2.
  const tracks = Array.from({ length: VOICES }, (_, voice) => ({
    channel: voice % 7,
    events: Array.from({ length: SECONDS }, (_, i) => ({
      tick: i * 2 * BEAT,
      length: 1.7 * BEAT,
      key: 40 + ((voice * 5 + i * 7) % 40),
      velocity: 64,
    })),
  }));
  // One setup for each of the seven channels the voices are dealt onto, panned from 16 to 112.
  const channels = Array.from({ length: 7 }, (_, program) => ({
    program,
    pan: 16 + program * 16,
    reverb: 60,
  }));
  return musicDisc([{ name: "heavy", song: { tempo: 120, tracks } }], { ...bandFor([]), setups: [channels] });
}

/**
 * The function runs inside the page, where this module's constants don't exist, so the length and
 * the number of voices are handed over as arguments.
 */
const chromiumsMix = (page: Page): Promise<number> =>
  page.evaluate(
    async ([seconds, voices]) => {
      const context = new OfflineAudioContext(2, seconds * 32000, 32000);
      // The buffer's rate differs from the context's and the voices lie a semitone apart, from
      // 15.5 below to 15.5 above, so none plays at its own pitch and all of them need resampling.
      const buffer = context.createBuffer(1, 8064, 28160);
      buffer.getChannelData(0).set(Array.from({ length: buffer.length }, (_, i) => Math.sin(i / 20)));
      for (let voice = 0; voice < voices; voice++) {
        const source = new AudioBufferSourceNode(context, {
          buffer,
          loop: true,
          playbackRate: 2 ** ((voice - 15.5) / 12),
        });
        // At a gain of 0.03, 32 sines add up to at most 0.96, so the mix stays within full scale.
        source.connect(new GainNode(context, { gain: 0.03 })).connect(context.destination);
        source.start();
      }
      // The voices are connected and started before this, so only the mixing is timed.
      const start = performance.now();
      await context.startRendering();
      return performance.now() - start;
    },
    [SECONDS, VOICES] as const,
  );

/** With no worker running yet, as at the first press. */
const pressToSound = (page: Page): Promise<number> =>
  page.getByTitle("Heavy").evaluate(async (song: HTMLElement) => {
    const status = document.getElementById("jukebox-status")!;
    const start = performance.now();
    song.click();
    // The waiting is done in the page itself, so the way between the test driver and the browser
    // isn't part of the time. It is exact to a few milliseconds, the pause between two looks.
    while (status.textContent !== "Playing") await new Promise((done) => setTimeout(done, 2));
    const time = performance.now() - start;
    // Closes the jukebox after the time is taken, so that the next of the three measurements
    // begins from a closed one again.
    document.getElementById("jukebox-close")!.click();
    return time;
  });

async function thrice(measure: () => Promise<number>): Promise<number> {
  return median([await measure(), await measure(), await measure()]);
}

/** Through a song's peak and its hop, all seven dancing; then with the page left while a song plays. */
async function chamber(folder: string): Promise<Row[]> {
  const world = await livedInWorld(folder);
  const { page, close } = await openLauncher(world);
  try {
    const drawn = await countDrawing(page);
    await page.locator("#nav-jukebox").click();
    await page.getByTitle("Phenac City").click();
    await page.locator("#jukebox-bar").getByText("Playing").waitFor();
    // Waits until the chamber has really drawn. Otherwise a zero after leaving the page could
    // simply mean that it had never begun.
    while (!(await drawnSoon(page, drawn)));
    await page.locator("#nav-play").click();
    const hidden = await drawnSoon(page, drawn);
    const frames = await (await rehearsal(page, "mirrorbo")).evaluate((own) => own.upTo(96, 2));
    return [
      {
        name: "The page's own work in a frame of the chamber, without drawing, in ms",
        value: frames.reduce((sum, one) => sum + one) / frames.length,
        goal: 4,
      },
      { name: "Drawn by the chamber while it is hidden", value: hidden, goal: 0 },
    ];
  } finally {
    await close();
    await world.close();
  }
}

export async function jukebox(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "launcher-bench-"));
  const rom = join(folder, "heavy.iso");
  writeFileSync(rom, heavyDisc());
  // Opens the disc and makes a new renderer at each call, so a repeated run can't profit from what
  // an earlier renderer kept, and the time includes the opening.
  const render = () => withDisc(rom, (disc) => createRenderer(disc)(1));
  const before = process.memoryUsage().rss;
  const song = render();
  // maxRSS is in kilobytes and is the highest the process has ever reached; it never falls again.
  // It must therefore be read after this single rendering and before the repeated ones, which
  // could raise it.
  const peak = process.resourceUsage().maxRSS * 1024 - before;
  const rendering = await thrice(async () => took(render));
  // Each run gets an object of its own, while the samples in it are shared and not copied.
  const studying = await thrice(async () => took(() => study({ ...song })));

  const world = await livedInWorld(join(folder, "world"));
  rmSync(world.discs.colosseum);
  writeFileSync(world.discs.colosseum, heavyDisc());
  const { page, close } = await openLauncher(world);
  try {
    // Measured before the jukebox is opened, so no song takes the processor from Chromium's mix.
    const chromium = await thrice(() => chromiumsMix(page));
    // Without a graphics card the chamber would take the processor from the song.
    await page.evaluate("localStorage.setItem('teko.jukebox.chamber', 'off')");
    await page.locator("#nav-jukebox").click();
    const firstSound = await thrice(() => pressToSound(page));
    // Times are in milliseconds: rendering the 180 seconds in 3,600 ms gives 0.02, just the goal.
    // The finished samples are taken as twice the left channel, since both have the same length.
    return [
      {
        name: "Rendering 3 minutes of 32 voices with reverb, against their length",
        value: rendering / 1000 / SECONDS,
        goal: 0.02,
      },
      {
        name: "That, against Chromium's offline mix of as many resampled voices",
        value: rendering / chromium,
        goal: 2,
      },
      {
        name: "Its memory at the peak, against the finished samples",
        value: peak / (2 * song.left.byteLength),
        goal: 4,
      },
      {
        name: "From the press to the first sound, against rendering the whole song",
        value: firstSound / rendering,
        goal: 0.25,
      },
      {
        name: "Studying that song, its beat found in the sound, against its length",
        value: studying / 1000 / SECONDS,
        goal: 0.01,
      },
      ...(await chamber(join(folder, "chamber"))),
    ];
  } finally {
    // The launcher goes first, so that it isn't still running when its world is taken down.
    await close();
    await world.close();
  }
}
