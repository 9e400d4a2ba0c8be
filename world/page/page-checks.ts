import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { Locator, Page } from "playwright-core";

/** What keeps people from using a page: found by axe, and by measuring words that stand on pictures. */

const axeFile = createRequire(import.meta.url).resolve("axe-core/axe.min.js");

/** All that axe finds, or only what it finds by the rules named. */
export async function barriers(page: Page, within = "html", rules?: string[]): Promise<string[]> {
  if (!(await page.evaluate(() => "axe" in window))) await page.evaluate(readFileSync(axeFile, "utf8"));
  return page.evaluate(
    async ([selector, only]) => {
      const { axe } = window as unknown as { axe: typeof import("axe-core") };
      const { violations } = await axe.run(selector, only ? { runOnly: only } : {});
      return violations
        .filter(({ impact }) => impact === "serious" || impact === "critical")
        .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 120)}`));
    },
    [within, rules] as const,
  );
}

type Words = { text: string; color: string; large: boolean; x: number; y: number; w: number; h: number };

/**
 * Words whose contrast with what is behind them is too small anywhere: below 4.5, or 3 for large ones. The
 * page is pictured without its words, so whatever is drawn behind them counts.
 */
export async function faintWords(page: Page, within: string): Promise<string[]> {
  // A window that was just resized places its parts with the next frame.
  await page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(() => drawn(null)))),
  );
  const words = await page.evaluate((selector) => {
    const found: Words[] = [];
    for (const root of document.querySelectorAll(selector)) {
      const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
      while (walker.nextNode()) {
        const parent = walker.currentNode.parentElement;
        if (!parent?.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue;
        const range = document.createRange();
        range.selectNodeContents(walker.currentNode);
        const { x, y, width: w, height: h } = range.getBoundingClientRect();
        const { color, fontSize, fontWeight, clipPath } = getComputedStyle(parent);
        const size = Number.parseFloat(fontSize);
        const large = size >= 24 || (size >= 18.66 && Number(fontWeight) >= 700);
        const text = walker.currentNode.textContent?.trim() ?? "";
        if (text && size && w > 1 && clipPath === "none") found.push({ text, color, large, x, y, w, h });
      }
    }
    return found;
  }, within);

  const setWordless = (on: boolean) =>
    page.evaluate((wordless) => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync("* { color: transparent !important; text-shadow: none !important }");
      document.adoptedStyleSheets = wordless ? [sheet] : [];
    }, on);
  await setWordless(true);
  // Made three times as fast as a PNG, and as good for this.
  const picture = await page.screenshot({ type: "jpeg", quality: 100 });
  await setWordless(false);
  return page.evaluate(
    async ([source, all]) => {
      const image = new Image();
      image.src = source;
      await image.decode();
      const canvas = new OffscreenCanvas(image.width, image.height);
      const context = canvas.getContext("2d", { willReadFrequently: true });
      context?.drawImage(image, 0, 0);
      const linear = (value: number) => {
        const part = value / 255;
        return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
      };
      const light = (r = 0, g = 0, b = 0) =>
        0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b) + 0.05;
      return all.flatMap(({ text, color, large, x, y, w, h }) => {
        const pixels = context?.getImageData(Math.max(0, x), Math.max(0, y), w, h).data ?? [];
        const own = light(...(color.match(/[\d.]+/g) ?? []).map(Number));
        let worst = Number.POSITIVE_INFINITY;
        for (let at = 0; at < pixels.length; at += 4) {
          const behind = light(pixels[at], pixels[at + 1], pixels[at + 2]);
          worst = Math.min(worst, own > behind ? own / behind : behind / own);
        }
        return worst < (large ? 3 : 4.5) ? [`${worst.toFixed(2)}: ${text}`] : [];
      });
    },
    [`data:image/jpeg;base64,${picture.toString("base64")}`, words] as const,
  );
}

/** Whether a part is wholly in view, in its page and in all that scrolls around it. */
export const isInView = (part: Locator): Promise<boolean> =>
  part.evaluate(
    (element) =>
      new Promise((answer) => {
        const observer = new IntersectionObserver(([seen]) => {
          observer.disconnect();
          answer(seen!.intersectionRatio > 0.99);
        });
        observer.observe(element);
      }),
  );
