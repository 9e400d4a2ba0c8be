import { join } from "node:path";
import { build } from "esbuild";
import type { JSHandle, Page } from "playwright-core";
import type { Rehearsal } from "./chamber-kit.ts";

/** Opens the Jukebox, clears the songs away, and puts the chamber of chamber-kit.ts in place of the page's own. */
export async function rehearsal(page: Page, song: string): Promise<JSHandle<Rehearsal>> {
  const entryPoints = [join(import.meta.dirname, "chamber-kit.ts")];
  const kit = await build({ entryPoints, bundle: true, format: "iife", globalName: "kit", write: false });
  await page.locator("#nav-jukebox").click();
  await page.getByRole("button", { name: "Hide overlay" }).click();
  await page.locator("#jukebox-chamber-canvas:is([width], .unfiltered)").waitFor();
  // The page's own chamber stops drawing in the background.
  await page.evaluate("dispatchEvent(new Event('blur'))");
  return page.evaluateHandle(`${kit.outputFiles[0]!.text}; kit.rehearse(${JSON.stringify(song)})`);
}

/** Counts from now on what the page asks its graphics card to draw. */
export async function countDrawing(page: Page): Promise<() => Promise<number>> {
  const counter = await page.evaluateHandle(() => {
    const count = { calls: 0 };
    const { drawElements } = WebGL2RenderingContext.prototype;
    WebGL2RenderingContext.prototype.drawElements = function (...given) {
      count.calls++;
      drawElements.apply(this, given);
    };
    return count;
  });
  return () => counter.evaluate(({ calls }) => calls);
}

/** What is drawn during the page's next four frames. */
export async function drawnSoon(page: Page, drawn: () => Promise<number>): Promise<number> {
  const before = await drawn();
  await page.evaluate(
    "(async () => { for (let i = 0; i < 4; i++) await new Promise(requestAnimationFrame); })()",
  );
  return (await drawn()) - before;
}

/** From now on the page's frames say that so many more milliseconds have passed. */
export const skipTime = (page: Page, skipped: number): Promise<void> =>
  page.evaluate((more) => {
    const request = requestAnimationFrame;
    window.requestAnimationFrame = (frame) => request((now) => frame(now + more));
  }, skipped);
