import type { Page } from "playwright-core";
import { BUTTONS, type Input } from "../../src/page/gamepad/gamepad-input.ts";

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
          await frame();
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
