import { join } from "node:path";
import type { Page } from "playwright-core";
import { atRest } from "../world/launcher.ts";
import { ROOT } from "./setup.mjs";

export const SHOTS = join(ROOT, "shots");

const SIZES = [
  { width: 900, height: 600 },
  { width: 1080, height: 760 },
  { width: 1920, height: 1080 },
];

async function inBothThemes(page: Page, picture: (theme: string) => Promise<unknown>): Promise<void> {
  await page.emulateMedia({ reducedMotion: "reduce" });
  for (const theme of ["dark", "light"]) {
    await page.evaluate((value) => {
      document.documentElement.dataset.theme = value;
    }, theme);
    await picture(theme);
  }
}

/** Pictures of the page as it stands, in both themes, in the smallest window, the one that opens and a large one. */
export const take = (page: Page, name: string): Promise<void> =>
  inBothThemes(page, async (theme) => {
    for (const size of SIZES) {
      await page.setViewportSize(size);
      await atRest(page);
      await page.screenshot({ path: join(SHOTS, `${name}-${theme}-${size.width}.png`) });
    }
  });
