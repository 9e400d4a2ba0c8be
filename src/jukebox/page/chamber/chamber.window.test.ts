/*
 * Drives the jukebox page in a real browser and judges the chamber from outside, by frames
 * counted, pixels in a screenshot, text in the status line and requests made. The first test walks
 * through one long visit in a lived-in world, where each step relies on the page state the last
 * one left. The second group opens bare windows whose requests are answered by the test, so a
 * missing model, a late answer or a failing disc can be staged. Quality is stored before the
 * jukebox is opened, since the chamber reads it once, when it is made.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../../../world/index.ts";
import { atRest, openLauncher } from "../../../../world/launcher.ts";
import { smallBody } from "../../../../world/models/bodies.ts";
import { colosseumModel } from "../../../../world/models/model.ts";
import { sceneFile } from "../../../../world/models/scene.ts";
import { countDrawing, drawnSoon, skipTime } from "../../../../world/page/chamber-window.ts";
import { barriers } from "../../../../world/page/page-checks.ts";
import { pageWindows } from "../../../../world/page/page-window.ts";
import { parseModel } from "../../../formats/models/hsd-model.ts";
import { SETTLE_MS } from "../../dance/conductor.ts";

const PATIENCE = { timeout: 60_000 };
const visualizerSwitch = (page: Page) => page.getByRole("checkbox", { name: "Visualizer" });
/**
 * Retries until the status line reads exactly this text, so a longer message that merely contains
 * it doesn't pass.
 */
const says = (page: Page, text: string) =>
  expect.poll(() => page.locator("#jukebox-chamber-status").textContent(), PATIENCE).toBe(text);

/** Whether the picture has the green of the ring's leaves, and the plum of the star's trousers. */
async function dancersSeen(page: Page): Promise<boolean[]> {
  const { data } = PNG.sync.read(
    await page.screenshot({ clip: { x: 200, y: 130, width: 500, height: 340 } }),
  );
  // Counts pixels by how far their channels lie apart, so shading and coloured light may shift
  // them. (60, 140, 50) counts as green, as 140 is above both 110 and 120; (120, 60, 135) counts
  // as plum, as 120 is above 110 and 135 lies between 120 and 155.
  let [green, plum] = [0, 0];
  // Four bytes to a pixel; the fourth, alpha, is skipped.
  for (let i = 0; i < data.length; i += 4) {
    const [r, g, b] = [data[i]!, data[i + 1]!, data[i + 2]!];
    if (g > r + 50 && g > b + 70) green++;
    if (r > g + 50 && b > r && b < r + 35) plum++;
  }
  // The star shows far less of its colour than the ring does, hence the lower bar.
  return [green > 300, plum > 30];
}

// Without a graphics card a frame takes long: one hall tries the glow, in the other the frames are cheap.
test.each([
  ["colosseum", "3"],
  ["xd", "0"],
] as const)("%s's dancers are watched, and drawn only while they can be", async (game, tier) => {
  const folder = mkdtempSync(join(tmpdir(), "chamber-"));
  // Clean-ups run last registered first: the launcher closes, then the world, and the folder goes
  // once nothing uses it.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, { game });
  onTestFinished(world.close);
  const { page, close } = await openLauncher({ ...world, size: { width: 900, height: 600 } });
  onTestFinished(close);
  // Gathers uncaught errors and console errors through the whole visit; the last line of the test
  // expects none.
  const faults: string[] = [];
  page.on("pageerror", (error) => faults.push(String(error)));
  page.on("console", (message) => message.type() === "error" && faults.push(message.text()));
  await page.evaluate(`localStorage.setItem("teko.jukebox.chamber.quality", "${tier}")`);
  const drawn = await countDrawing(page);
  // Sends the event by hand, because the chamber listens for blur and focus on its window and the
  // test can't rely on the real focus.
  const inFront = (is: boolean) => page.evaluate(`dispatchEvent(new Event("${is ? "focus" : "blur"}"))`);
  await page.locator("#nav-jukebox").click();
  await page.locator("#jukebox-chamber-canvas:is([width], .unfiltered)").waitFor();
  // A chamber starts out as in front, so a blur sent before it listens would be lost; hence the
  // wait for the canvas first.
  await inFront(false);
  await page.getByTitle("Pokémon Center").click();
  await page.getByRole("button", { name: "Hide overlay" }).click();
  await page.locator("#jukebox-bar").getByText("Playing").waitFor();
  await says(page, "");
  // Music is playing, so only being behind keeps the chamber from asking for frames.
  expect(await drawnSoon(page, drawn)).toBe(0);
  if (tier === "0") {
    await atRest(page);
    expect(await barriers(page)).toEqual([]);
  }
  // A picture would wait long behind the frames of a chamber that goes on drawing.
  async function afterSomeFrames(): Promise<boolean[]> {
    // Focus wakes the loop and blur ends it at its next tick, leaving the last picture on the
    // canvas for the screenshot. Each further poll moves the dance on a little, so dancers who
    // stood out of view get another chance.
    await inFront(true);
    await drawnSoon(page, drawn);
    await inFront(false);
    return dancersSeen(page);
  }
  await expect.poll(afterSomeFrames, PATIENCE).toEqual([true, true]);

  // The first Escape brings the overlay back, the second one further down leaves the jukebox.
  await page.keyboard.press("Escape");
  await page.locator("#jukebox-hide-overlay:focus").waitFor();
  await inFront(true);
  if (tier === "0") {
    await page.getByRole("button", { name: "Pause", exact: true }).click();
    // Pausing alone doesn't stop the frames: the loop runs on until the last sound is more than
    // twice SETTLE_MS ago, and then ends if nothing plays. Skipping the time spares the wait.
    await skipTime(page, 2 * SETTLE_MS);
    await expect.poll(() => drawnSoon(page, drawn), PATIENCE).toBe(0);
    await page.getByRole("button", { name: "Resume", exact: true }).click();
    await expect.poll(() => drawnSoon(page, drawn), PATIENCE).toBeGreaterThan(0);
  }
  await page.keyboard.press("Escape");
  await page.locator("#page-jukebox").waitFor({ state: "hidden" });
  // The window was last told it is in front and the music was resumed, so it is the hidden page
  // that stops the drawing.
  expect(await drawnSoon(page, drawn)).toBe(0);

  if (tier === "0") {
    await page.locator("#nav-jukebox").click();
    // The wait for the new window is set up before the click, or its event could be missed.
    const [own] = await Promise.all([
      page.context().waitForEvent("page"),
      page.getByRole("button", { name: "Pop out" }).click(),
    ]);
    await own.locator("#jukebox-bar").getByText("Playing").waitFor(PATIENCE);
    const drawnThere = await countDrawing(own);
    // Left on another screen, it dances on.
    await own.evaluate("dispatchEvent(new Event('blur'))");
    // A chamber in a window of its own ignores blur, while the one left in the launcher must stay
    // still.
    await expect.poll(() => drawnSoon(own, drawnThere), PATIENCE).toBeGreaterThan(0);
    expect(await drawnSoon(page, drawn)).toBe(0);
  }
  expect(faults).toEqual([]);
});

describe("opening it", () => {
  let windows: Awaited<ReturnType<typeof pageWindows>>;
  beforeAll(async () => {
    windows = await pageWindows();
  });
  afterAll(() => windows.close());

  // A test's own answers are spread last, so they win over the empty track list.
  async function open(answers: NonNullable<Parameters<typeof windows.open>[0]>["answers"]) {
    const window = await windows.open({
      width: 900,
      height: 600,
      answers: { "jukebox-tracks": () => [], ...answers },
    });
    onTestFinished(() => window.page.close());
    await window.page.evaluate("localStorage.setItem('teko.jukebox.chamber.quality', '0')");
    // Keeps just the channels that fetch a model or the Pokédex, in the order they were asked.
    const asked = () =>
      window.requests.map(({ channel }) => channel).filter((name) => /model|pokedex/.test(name));
    return { ...window, asked };
  }

  test("the Pokédex stands in for the dancer's own file, and a missing star troubles nobody", async () => {
    const model = parseModel(colosseumModel({ scene: sceneFile(smallBody()) }));
    const { page, requests, asked, faults } = await open({
      "jukebox-ludicolo-model": () => null,
      pokedex: () => ({ species: [{ national: 272, forms: [{ id: "own" }] }] }),
      "pokedex-model": () => ({ ...model, motions: [], animations: [] }),
    });
    await page.locator("#nav-jukebox").click();
    // The order shows the fallback: the file gives null, the Pokédex names a form, its model is
    // fetched, and the star is asked for after that.
    await expect
      .poll(asked, PATIENCE)
      .toEqual(["jukebox-ludicolo-model", "pokedex", "pokedex-model", "jukebox-miror-model"]);
    expect(requests.find(({ channel }) => channel === "pokedex-model")?.args).toEqual(["272", "own"]);
    await says(page, "");
    expect(faults).toEqual([]);
  });

  test("switched off, it keeps its hall, and after a restart stays off and fetches none of its code", async () => {
    // Holds each model request open until the test lets it go, so the page can be switched while
    // the call is still under way.
    const waiting: (() => void)[] = [];
    const { page, asked } = await open({
      "jukebox-ludicolo-model": () => new Promise((resolve) => waiting.push(() => resolve(null))),
      pokedex: () => ({ species: [] }),
    });
    await page.locator("#nav-jukebox").click();
    await says(page, "Calling in the Ludicolo…");
    await visualizerSwitch(page).uncheck();
    await page.locator("#jukebox-chamber").waitFor({ state: "hidden" });
    expect(await page.locator("#jukebox-chamber-status").isVisible()).toBe(false);
    await visualizerSwitch(page).check();
    // A round trip to the launcher gives a second call for the model time to show up before the
    // list is checked.
    await page.evaluate("teko.state()");
    expect(asked()).toEqual(["jukebox-ludicolo-model"]);
    await visualizerSwitch(page).uncheck();

    await page.reload();
    const fetched: string[] = [];
    // Listens only after the reload, so code fetched by the earlier visit isn't counted.
    page.on("request", (request) => fetched.push(request.url()));
    await page.locator("#nav-jukebox").click();
    await page.getByRole("tab", { name: "Music" }).waitFor();
    expect(await visualizerSwitch(page).isChecked()).toBe(false);
    const chamberCode = () => fetched.filter((url) => /\/chamber-/.test(url)).length;
    expect(chamberCode()).toBe(0);

    await visualizerSwitch(page).check();
    // One request is left from before the reload and one comes from the new page; pop answers the
    // newer. Its null leads to a Pokédex without species, and so to the message.
    await expect.poll(() => waiting.length, PATIENCE).toBe(2);
    expect(chamberCode()).toBe(1);
    waiting.pop()!();
    await says(page, "Ludicolo isn't on this disc.");
  });

  test("dancers that couldn't come are called again at the next visit", async () => {
    // Read anew at each request, so the same window finds no disc on the first visit and a model
    // on the second.
    let discIsThere = false;
    const model = parseModel(colosseumModel({ scene: sceneFile(smallBody()) }));
    const { page } = await open({
      "jukebox-ludicolo-model": () => (discIsThere ? { ...model, motions: [], animations: [] } : null),
      pokedex: () => Promise.reject(new Error("The game disc could not be found.")),
    });
    await page.locator("#nav-jukebox").click();
    await says(page, "The game disc could not be found.");
    discIsThere = true;
    await page.locator("#nav-play").click();
    await page.locator("#nav-jukebox").click();
    await says(page, "");
  });

  test("without a 3D context it says so", async () => {
    const { page } = await open({});
    // Has to happen before the jukebox is opened, as the chamber asks for its context when it is
    // made.
    await page.evaluate(
      "for (const { prototype } of [HTMLCanvasElement, OffscreenCanvas]) prototype.getContext = () => null",
    );
    await page.locator("#nav-jukebox").click();
    await says(page, "The 3D view couldn't start. Restart the launcher to reset its graphics.");
  });
});
