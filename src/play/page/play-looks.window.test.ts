/*
 * Checks the Play page in a real page for barriers to use and for words that are hard to read over
 * the paintings. Both tests share one launcher, and each calls `show` to set up the state it
 * needs.
 */
import { expect, it } from "vitest";
import { barriers, faintWords } from "../../../world/page/page-checks.ts";
import { stateRecord } from "../../../world/page/page-state.ts";
import { newcomer, playPage } from "../../../world/page/play-page.ts";

const launcher = playPage({ scale: 1 });
const { show, text } = launcher;

it("keeps nobody from using the Play page and its guide, in both themes", async () => {
  expect(await barriers(await show(newcomer))).toEqual([]);
  const page = await show({ setupGuideDue: true });
  await launcher.button().click();
  // One theme for each round, moving on a page while the button says "Next". Themes alternate, so
  // neighbouring pages are checked in different ones, and any rounds left over stay on the last
  // page.
  for (const theme of ["dark", "light", "dark", "light", "dark"]) {
    await page.evaluate((look) => Object.assign(document.documentElement.dataset, look), { theme });
    expect(await barriers(page, "#setup-guide"), `${theme}: ${await text("guide-title")}`).toEqual([]);
    if ((await text("guide-next")) === "Next") await page.click("#guide-next");
  }
});

it("keeps every word over the paintings readable, whatever the window", async () => {
  // A tall logo pushes the words down to the horizon.
  const xd = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='420' height='260'/>";
  const page = await show({}, { answers: { "game-logos": () => ({ xd }) } });
  const words = ".game-button[aria-pressed=true], #play-headline, #setup-panel, #play-hint";
  for (const [width, height] of [
    [900, 600],
    [1280, 800],
    [1920, 1080],
  ] as const) {
    await page.setViewportSize({ width, height });
    for (const chosen of ["colosseum", "xd"] as const) {
      for (const parts of [{ binaryReady: false }, newcomer]) {
        launcher.record = stateRecord({ ...parts, chosen });
        await launcher.renew();
        // The page may not have caught up with the new record yet, so the test waits for the right
        // stage and setup panel. Otherwise it could measure the words of the previous round.
        await expect.poll(() => page.getAttribute("html", "data-stage")).toBe(chosen);
        await expect.poll(() => page.isVisible("#setup-panel")).toBe(parts === newcomer);
        const faint = await faintWords(page, `${words}, #navigation, #top-bar, #status`);
        expect(faint, `${chosen}, ${width} × ${height}`).toEqual([]);
      }
    }
  }
});
