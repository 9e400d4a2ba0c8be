/*
 * Measures in a real browser page what a deck puts out. The setup bundles the deck's module and
 * hangs it on the page's global object, and the tests then run functions inside that page. Most of
 * them render a scene through an offline context and look at its level, its steepest step and the
 * deck's place; the last two look at a prepared buffer and at the order of calls to a live
 * context. All share the one page that the setup opens.
 */
import { join } from "node:path";
import { build } from "esbuild";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { pageWindows } from "../../../../world/page/page-window.ts";

/**
 * Only a type here in Node. The value exists in the page, so it may be used only inside functions
 * given to `page.evaluate`.
 */
declare const decks: typeof import("./deck.ts");

let windows: Awaited<ReturnType<typeof pageWindows>>;
let page: Page;

beforeAll(async () => {
  windows = await pageWindows();
  ({ page } = await windows.open());
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, "deck.ts")],
    bundle: true,
    globalName: "decks",
    write: false,
  });
  await page.evaluate(`${outputFiles[0]!.text}; globalThis.decks = decks`);
});
afterAll(() => windows.close());

type Scene =
  | "head to whole"
  | "loop"
  | "through the loop"
  | "through a loop that ends the song"
  | "crossfade"
  | "crossfade cut short";

/** Plays tones of half the full scale through an offline context, and measures what comes out after their fade-in. */
const listenTo = (scene: Scene) =>
  page.evaluate(async (name) => {
    const offline = new OfflineAudioContext(2, 4 * 48000, 48000);
    const deck = new decks.Deck(offline as unknown as AudioContext, 100);
    const tone = (hertz: number, seconds: number, loop: { start: number; end: number } | null = null) => {
      const left = new Float32Array(seconds * 32000).map(
        (_, i) => 0.5 * Math.sin((2 * Math.PI * hertz * i) / 32000),
      );
      return decks.playableOf({ left, right: left, rate: 32000, loop, beats: null });
    };
    // Rendering stands still while `act` runs, so a change falls at a set moment of the song,
    // however fast the machine renders.
    const at = (time: number, act: () => void) =>
      void offline
        .suspend(time)
        .then(act)
        .then(() => offline.resume());
    if (name === "head to whole") {
      deck.start(tone(220, 2), { fade: 0.12 });
      // At 1.2345 s the tone is in the middle of a wave (220 × 1.2345 = 271.59), so a whole song
      // that took over from a wrong place would jump.
      at(1.2345, () => deck.start(tone(220, 6), { fade: 0.06, takesOver: true }));
    } else if (name === "through a loop that ends the song") {
      deck.start(tone(220, 3, { start: 0.5, end: 3 }), { fade: 0.12 });
    } else if (name.includes("loop")) {
      // The wave is at its top where the loop ends, and at its middle where it starts.
      deck.start(tone(220, 6, { start: 0.5, end: 1.5 + 1 / 880 }), { fade: 0.12, repeats: name === "loop" });
    } else {
      deck.start(tone(220, 6), { fade: 0.12 });
      at(1, () => deck.start(tone(330, 6), { fade: 2.5 }));
      if (name === "crossfade cut short") at(2, () => deck.start(tone(110, 6), { fade: 0.7 }));
    }
    const heard = (await offline.startRendering()).getChannelData(0).subarray(12000);
    const levels: number[] = [];
    // A window holds whole waves of every tone.
    for (let from = 0; from + 4800 <= heard.length; from += 480) {
      // A sine of half the full scale has a mean square of 1/8, so 4800 samples of it sum to 600
      // and the level comes out as 1.
      levels.push(Math.hypot(...heard.subarray(from, from + 4800)) / Math.sqrt(4800 / 8));
    }
    const steepest = heard.reduce(
      (most, value, i) => Math.max(most, Math.abs(value - (heard[i - 1] ?? value))),
      0,
    );
    return { quietest: Math.min(...levels), loudest: Math.max(...levels), steepest, place: deck.place() };
  }, scene);

// A place is 0.04 s short of the time since its tone began: 2.96 for one begun at 1 s of 4. A
// takeover keeps counting from the head's start. In "loop", 3.96 less three rounds of 1.0011 s
// leaves 0.957.
test.each<[Scene, within: number, place: number]>([
  ["head to whole", 0.005, 3.96],
  ["loop", 0.03, 0.957],
  ["through the loop", 0.03, 3.96],
  ["crossfade", 0.01, 2.96],
  ["crossfade cut short", 0.25, 1.96],
])("%s has no gap and no click", async (scene, within, place) => {
  const heard = await listenTo(scene);
  expect(heard.quietest).toBeGreaterThan(1 - within);
  expect(heard.loudest).toBeLessThan(1 + within);
  // The tones' own steepest step is 0.02; a cut is up to 0.5.
  expect(heard.steepest).toBeLessThan(0.04);
  expect(heard.place).toBeCloseTo(place, 2);
});

test("a song that repeats to its very end plays out in a short fade, not a cut", async () => {
  // The level isn't checked, as the tone lasts 3 of the 4 seconds and silence follows.
  const { steepest } = await listenTo("through a loop that ends the song");
  expect(steepest).toBeLessThan(0.04);
});

test("a loop's first beat isn't heard where the song rings on past it", async () => {
  const rings = await page.evaluate(() => {
    const rate = 32000;
    // Silence, but for a hit where the loop starts.
    const left = new Float32Array(4 * rate);
    left.fill(0.8, rate, rate + 320);
    const { buffer, loop } = decks.playableOf({
      left,
      right: left,
      rate,
      loop: { start: 1, end: 3 },
      beats: null,
    });
    // A tenth of a second on each side of the loop's end at 3 s. The hit at 1 s would show here if
    // the loop's start were mixed in past its end.
    const around = buffer.getChannelData(0).subarray(2.9 * rate, 3.1 * rate);
    return { loudest: Math.max(...around), length: loop!.end - loop!.start };
  });
  expect(rings).toEqual({ loudest: 0, length: 2 });
});

test("a quick resume isn't overtaken by the pause before it", async () => {
  const states = await page.evaluate(async () => {
    const deck = new decks.Deck(new AudioContext(), 0);
    const asked: string[] = [];
    deck.context.suspend = async () => void asked.push("suspend");
    deck.context.resume = async () => void asked.push("resume");
    // Timers run in the order in which they are due.
    const afterThePause = () => new Promise((done) => setTimeout(done, 101));
    deck.pause();
    await deck.resume();
    await afterThePause();
    deck.pause();
    await afterThePause();
    return asked;
  });
  // The first pause leaves no trace, because the resume came before its suspend was due. The
  // second has nothing after it and does suspend.
  expect(states).toEqual(["resume", "suspend"]);
});
