/*
 * Walks through the main pages and the Settings tabs at three window sizes and collects the
 * controls that a controller's directions don't reach. Each place is clicked and focused before
 * the search starts from it.
 */
import { expect, it } from "vitest";
import { plugInController, unreachedControls } from "../../../world/page/controller.ts";
import { pageWindows } from "../../../world/page/page-window.ts";

it("a controller's directions lead to every control of every page, whatever the window's size", async () => {
  const windows = await pageWindows();
  const { page } = await windows.open();
  await plugInController(page);
  const unreached: string[] = [];
  for (const size of [
    { width: 900, height: 600 },
    { width: 1080, height: 760 },
    { width: 1280, height: 800 },
  ]) {
    await page.setViewportSize(size);
    for (const place of await page
      .locator("#nav-play, #nav-saves, #settings-cog, #settings-tabs [data-tab]")
      .all()) {
      const shown = await place.evaluate((one: HTMLElement) => {
        // Places out of sight are passed over, except the cog, which is always clicked.
        if (one.id !== "settings-cog" && !one.checkVisibility()) return null;
        one.click();
        one.focus();
        // What stands around every tab is looked at once, with the page.
        return { name: one.textContent?.trim(), area: one.dataset.tab ? "#settings-panes" : "body" };
      });
      if (!shown) continue;
      const missed = await unreachedControls(page, shown.area, "right");
      // Misses are gathered instead of failing at the first, so one run names them all with page
      // and size.
      unreached.push(...missed.map((one) => `${shown.name} at ${size.width} × ${size.height}: ${one}`));
    }
  }
  await windows.close();
  expect(unreached).toEqual([]);
});
