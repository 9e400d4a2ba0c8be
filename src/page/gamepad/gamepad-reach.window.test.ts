import { expect, it } from "vitest";
import { plugInController, unreachedControls } from "../../../world/page/controller.ts";
import { pageWindows } from "../../../world/page/page-window.ts";

it("a controller's directions lead to every control of every page, also in the smallest window", async () => {
  const windows = await pageWindows();
  const { page } = await windows.open({ width: 900, height: 600 });
  await plugInController(page);
  const unreached: string[] = [];
  for (const place of await page
    .locator("#nav-play, #nav-saves, #settings-cog, #settings-tabs [data-tab]")
    .all()) {
    const shown = await place.evaluate((one: HTMLElement) => {
      if (one.id !== "settings-cog" && !one.checkVisibility()) return null;
      one.click();
      one.focus();
      // What stands around every tab is looked at once, with the page.
      return { name: one.textContent?.trim(), area: one.dataset.tab ? "#settings-panes" : "body" };
    });
    if (shown)
      unreached.push(...(await unreachedControls(page, shown.area)).map((one) => `${shown.name}: ${one}`));
  }
  await windows.close();
  expect(unreached).toEqual([]);
});
