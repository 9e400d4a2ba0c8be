import { expect, it } from "vitest";
import { plugInController } from "../../../world/page/controller.ts";
import { pageWindows } from "../../../world/page/page-window.ts";
import { BUTTONS, DIRECTIONS } from "./gamepad-input.ts";

it("a controller's directions lead to every control of every page, also in the smallest window", async () => {
  const windows = await pageWindows();
  const { page } = await windows.open({ width: 900, height: 600 });
  await plugInController(page);
  const unreached = await page.evaluate(
    async (directions) => {
      // The controller is looked at once a frame; here a frame takes no time.
      let frames: FrameRequestCallback[] = [];
      let now = performance.now();
      window.requestAnimationFrame = (frame) => frames.push(frame);
      while (!frames.length) await new Promise((done) => setTimeout(done, 10));
      const buttons = [...navigator.getGamepads()][0]!.buttons as unknown as { pressed: boolean }[];
      const press = (button: number) => {
        for (const pressed of [true, false]) {
          buttons[button] = { pressed };
          const due = frames;
          frames = [];
          now += 16;
          for (const frame of due) frame(now);
        }
      };

      const focusable = "button, select, input, textarea, summary, a[href], [tabindex='0']";
      const missed: string[] = [];
      const places = "#nav-play, #nav-saves, #settings-cog, #settings-tabs [data-tab]";
      for (const place of document.querySelectorAll<HTMLElement>(places)) {
        if (place.id !== "settings-cog" && !place.checkVisibility()) continue;
        place.click();
        place.focus();
        // What stands around every tab is looked at once, with the page.
        const area = place.dataset.tab ? document.querySelector("#settings-panes")! : document.body;
        const left = new Set(
          [...area.querySelectorAll<HTMLElement>(focusable)].filter(
            (one) => !one.matches(":disabled") && one.checkVisibility(),
          ),
        );
        left.delete(place);
        const reached = [place];
        for (let from = reached.pop(); from && left.size; from = reached.pop()) {
          for (const direction of directions) {
            from.focus();
            press(direction);
            const to = document.activeElement as HTMLElement;
            if (left.delete(to)) reached.push(to);
          }
        }
        for (const { outerHTML } of left)
          missed.push(`${place.textContent?.trim()}: ${outerHTML.slice(0, 120)}`);
      }
      return missed;
    },
    DIRECTIONS.map((name) => BUTTONS[name]),
  );
  await windows.close();
  expect(unreached).toEqual([]);
});
