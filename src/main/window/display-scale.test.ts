/*
 * These tests check the zoom arithmetic on plain numbers, then run `followDisplayScale` against a
 * fake window and screen. A test moves the window by changing `state.bounds`, sends the window
 * messages or events that Windows and Electron would, waits for the deferred work and reads the
 * outcome from `state`.
 */
import { EventEmitter } from "node:events";
import type { BrowserWindow, Screen } from "electron";
import { expect, test, vi } from "vitest";
import { displayZoom, followDisplayScale, scaledBounds, scaledSize } from "./display-scale.ts";

const SIZE = { width: 1080, height: 760, minWidth: 900, minHeight: 600 };
/**
 * Takes the size in physical pixels and gives bounds in scaled units, rounded: 1920×1080 at 1.5
 * becomes 1280×720.
 */
const display = (width: number, height: number, scaleFactor: number, x = 0) => {
  const bounds = {
    x,
    y: 0,
    width: Math.round(width / scaleFactor),
    height: Math.round(height / scaleFactor),
  };
  return { bounds, workArea: bounds, scaleFactor };
};

// At 1.5 a Full HD display is over its cap of 1.25, so the zoom is 1.25 / 1.5 and 1080 becomes
// 900. A 4K display at 2 gets 1.55 / 2 = 0.775, which gives 837. The upright display is judged by
// its shorter side.
test.each([
  [1920, 1080, 1.25, 1080, 760, 900, 600],
  [1920, 1080, 1.5, 900, 633, 750, 500],
  [2560, 1440, 1.75, 957, 673, 797, 531],
  [3840, 2160, 1.5, 1080, 760, 900, 600],
  [3840, 2160, 2, 837, 589, 698, 465],
  [1080, 1920, 1.5, 900, 633, 750, 500],
])("a %d×%d display at scale %d", (width, height, scale, ...size) => {
  expect(Object.values(scaledSize(SIZE, displayZoom(display(width, height, scale))))).toEqual(size);
});

test("a window grows about its centre and keeps its title bar in view", () => {
  const area = { x: 0, y: 0, width: 1000, height: 700 };
  // The width grows by 100 and the height by 80, so the corner moves by half of each: 100 − 50 =
  // 50 and 100 − 40 = 60.
  expect(scaledBounds({ x: 100, y: 100, width: 500, height: 400 }, 1.2, area)).toEqual({
    x: 50,
    y: 60,
    width: 600,
    height: 480,
  });
  // Doubled to 1000×800, the window is taller than the area. Fitting the bottom edge would put y
  // at −100, and the top edge then wins with 0.
  expect(scaledBounds({ x: 600, y: 500, width: 500, height: 400 }, 2, area)).toMatchObject({ x: 0, y: 0 });
});

function fakeWindow(displays: ReturnType<typeof display>[]) {
  const hooks = new Map<number, () => void>();
  const state = {
    bounds: { x: 50, y: 50, width: 900, height: 633 },
    maximized: false,
    zoom: 0,
    minimum: [0, 0],
  };
  const webContents = Object.assign(new EventEmitter(), {
    send: (_zoom: "zoom", zoom: number) => void Object.assign(state, { zoom }),
  });
  const window = Object.assign(new EventEmitter(), {
    webContents,
    isDestroyed: () => false,
    isMaximized: () => state.maximized,
    isFullScreen: () => false,
    isMinimized: () => false,
    getBounds: () => state.bounds,
    setBounds: (bounds: typeof state.bounds) => void Object.assign(state, { bounds }),
    setMinimumSize: (...minimum: number[]) => void Object.assign(state, { minimum }),
    hookWindowMessage: (message: number, callback: () => void) => void hooks.set(message, callback),
  });
  const screen = Object.assign(new EventEmitter(), {
    // Picks the last display whose left edge is at or before x, so displays must be listed from
    // left to right.
    getDisplayMatching: ({ x }: { x: number }) => displays.findLast(({ bounds }) => x >= bounds.x),
  });
  // The first zoom fits a Full HD display at 1.5, as do the 900×633 bounds, so nothing is sent or
  // resized at the start.
  followDisplayScale(window as unknown as BrowserWindow, screen as unknown as Screen, SIZE, 1.25 / 1.5);
  return { state, window, webContents, message: (code: number) => hooks.get(code)?.() };
}

/**
 * The code under test defers its work with `setImmediate`; the second turn lets that work finish
 * first.
 */
const settled = () => new Promise((done) => setImmediate(() => setImmediate(done)));

test("dragged to a larger display of the same scale, the window grows when the drag ends", async () => {
  const { state, message } = fakeWindow([display(1920, 1080, 1.5), display(3840, 2160, 1.5, 1280)]);
  message(0x0231);
  state.bounds = { ...state.bounds, x: 1400 };
  // In mid-drag the zoom and the minimum size change at once, but the bounds wait for the drag to
  // end.
  message(0x02e0);
  await settled();
  expect(state).toMatchObject({ zoom: 1, minimum: [900, 600], bounds: { width: 900 } });
  // The factor is now 1 / (1.25 / 1.5) = 1.2, which takes 900×633 to 1080×760.
  message(0x0232);
  await settled();
  expect(state.bounds).toMatchObject({ width: 1080, height: 760 });
});

test("a maximised window takes its new size when it is restored", async () => {
  const { state, window, message } = fakeWindow([display(1920, 1080, 1.5), display(3840, 2160, 1.5, 1280)]);
  state.maximized = true;
  state.bounds = { ...state.bounds, x: 1300 };
  message(0x02e0);
  await settled();
  expect(state).toMatchObject({ zoom: 1, bounds: { width: 900 } });
  // The fake must stop being maximised before the event, or `resize` would return early again.
  state.maximized = false;
  window.emit("unmaximize");
  await settled();
  expect(state.bounds.width).toBe(1080);
});

test("the keys of the manual zoom are held back, AltGr's are not", () => {
  const { webContents } = fakeWindow([display(1920, 1080, 1.5)]);
  const blocked = (input: object) => {
    const preventDefault = vi.fn();
    webContents.emit("before-input-event", { preventDefault }, input);
    return preventDefault.mock.calls.length > 0;
  };
  expect(blocked({ control: true, alt: false, key: "=", code: "Equal" })).toBe(true);
  // On a layout where the 0 key types another character, only the key's code gives it away.
  expect(blocked({ control: true, alt: false, key: "à", code: "Digit0" })).toBe(true);
  expect(blocked({ control: true, alt: true, key: "=", code: "Equal" })).toBe(false);
  expect(blocked({ control: false, alt: false, key: "-", code: "Minus" })).toBe(false);
});
