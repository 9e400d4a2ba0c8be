import type { Page } from "playwright-core";
import { BUTTONS, DIRECTIONS, type Direction, type Input } from "../../src/page/gamepad/gamepad-input.ts";

/** Plugs a controller into a page, one that its runtime reports as a standard one, and gives what presses it. */
export async function plugInController(page: Page): Promise<(...inputs: Input[]) => Promise<void>> {
  await page.evaluate(() => {
    const buttons = Array.from({ length: 17 }, () => ({ pressed: false, value: 0, touched: false }));
    const pad = { connected: true, index: 0, id: "Pad", mapping: "standard", axes: [0, 0, 0, 0], buttons };
    Object.assign(navigator, { getGamepads: () => [pad] });
    Object.assign(window, {
      async press(button: number) {
        const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
        for (const pressed of [true, false]) {
          buttons[button] = { pressed, value: 0, touched: pressed };
          await frame();
          // Held through a second frame, a direction would repeat whenever that frame comes late.
          if (!pressed) await frame();
        }
      },
    });
    window.dispatchEvent(new Event("gamepadconnected"));
  });
  return (...inputs) =>
    page.evaluate(
      async (places) => {
        const { press } = window as unknown as { press(place: number): Promise<void> };
        for (const place of places) await press(place);
      },
      inputs.map((input) => BUTTONS[input]),
    );
}

/**
 * The controls within a part of the page that a plugged-in controller's directions don't lead to from the one that
 * has the focus, and those outside the top bar from which a press leads to the buttons that take the window away. With
 * `first` that direction is pressed on each of them, which takes half as long again.
 */
export const unreachedControls = (page: Page, within: string, first?: Direction): Promise<string[]> =>
  page.evaluate(
    async ([selector, directions, sideways, tried]) => {
      // The controller is looked at once a frame; here a frame takes no time.
      const realFrames = window.requestAnimationFrame;
      let frames: FrameRequestCallback[] = [];
      await new Promise(realFrames);
      window.requestAnimationFrame = (frame) => frames.push(frame);
      await new Promise(realFrames);
      await new Promise(realFrames);
      const buttons = [...navigator.getGamepads()][0]!.buttons as unknown as { pressed: boolean }[];
      const press = (button: number) => {
        for (const pressed of [true, false]) {
          buttons[button] = { pressed };
          const due = frames;
          frames = [];
          for (const frame of due) frame(performance.now());
        }
      };

      const focusable = "button, select, input, textarea, summary, a[href], [tabindex='0']";
      const controls = document.querySelector(selector)!.querySelectorAll<HTMLElement>(focusable);
      // A part of the page that is all in view has the focus for nothing: what it holds is to be reached.
      const isWhole = (one: HTMLElement) =>
        one.querySelector(focusable) !== null && one.scrollHeight <= one.clientHeight + 1;
      const left = new Set(
        [...controls].filter(
          (one) =>
            !one.matches(":disabled, [inert], [inert] *, #window-strip *") &&
            one.checkVisibility() &&
            !isWhole(one),
        ),
      );
      const start = document.activeElement as HTMLElement;
      left.delete(start);
      const misleading: Element[] = [];
      // On from each new control at once, and the same way first: most are then found with a single press.
      // Sideways a slider would move, and what it sets with it.
      const waysFrom = (from: HTMLElement) =>
        directions.filter((one) => !from.matches("[type=range]") || !sideways.some((own) => own === one));
      const way = [{ from: start, untried: waysFrom(start) }];
      for (let last = way.at(-1); last && left.size; last = way.at(-1)) {
        const direction = last.untried.pop();
        if (direction === undefined) {
          way.pop();
          continue;
        }
        if (document.activeElement !== last.from) {
          last.from.focus({ preventScroll: true });
          // The controller has it wholly in view, which a focus alone doesn't see to.
          last.from.scrollIntoView({ block: "nearest", inline: "nearest" });
        }
        press(direction);
        const to = document.activeElement as HTMLElement;
        if (to.closest(".window-buttons") && !last.from.closest("#top-bar")) misleading.push(last.from);
        if (!left.delete(to)) continue;
        const rank = (own: number) => (own === tried ? 2 : Number(own === direction));
        const untried = waysFrom(to).sort((a, b) => rank(a) - rank(b));
        way.push({ from: to, untried });
      }
      start.focus();
      window.requestAnimationFrame = realFrames;
      for (const frame of frames) realFrames(frame);
      const words = ({ outerHTML }: Element) => outerHTML.slice(0, 120);
      return [
        ...[...left].map(words),
        ...misleading.map((one) => `leads to the window's buttons: ${words(one)}`),
      ];
    },
    [
      within,
      DIRECTIONS.map((name) => BUTTONS[name]),
      [BUTTONS.left, BUTTONS.right],
      first && BUTTONS[first],
    ] as const,
  );
