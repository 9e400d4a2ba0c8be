import type { BrowserWindow, Display, Rectangle, Screen } from "electron";

/**
 * Windows' display scaling makes the launcher too big on small displays. Above a cap the page is zoomed back,
 * so that it looks as it does at the cap.
 */
const FULL_HD_HEIGHT = 1080;
const FULL_HD_SCALE_LIMIT = 1.25;
const SCALE_LIMIT = 1.55;

const WM_DPICHANGED = 0x02e0;
const WM_ENTERSIZEMOVE = 0x0231;
const WM_EXITSIZEMOVE = 0x0232;

const ZOOM_KEYS = ["0", "-", "=", "+"];
const ZOOM_CODES = ["Digit0", "Minus", "Equal", "Numpad0", "NumpadSubtract", "NumpadAdd"];

type WindowSize = { width: number; height: number; minWidth: number; minHeight: number };

function zoomFor(scaleFactor: number, pixelHeight: number): number {
  // Bounds come rounded to whole units, so the height is known only to within one unit.
  const limit = pixelHeight <= FULL_HD_HEIGHT + scaleFactor ? FULL_HD_SCALE_LIMIT : SCALE_LIMIT;
  return scaleFactor > limit ? limit / scaleFactor : 1;
}

export const displayZoom = ({ bounds, scaleFactor }: Pick<Display, "bounds" | "scaleFactor">): number =>
  zoomFor(scaleFactor, Math.min(bounds.width, bounds.height) * scaleFactor);

export const scaledSize = (size: WindowSize, zoom: number): WindowSize => ({
  width: Math.round(size.width * zoom),
  height: Math.round(size.height * zoom),
  minWidth: Math.round(size.minWidth * zoom),
  minHeight: Math.round(size.minHeight * zoom),
});

/** The bounds grown or shrunk about their centre, and moved to lie inside the work area. */
export function scaledBounds(bounds: Rectangle, factor: number, area: Rectangle): Rectangle {
  const width = Math.round(bounds.width * factor);
  const height = Math.round(bounds.height * factor);
  const x = bounds.x + Math.round((bounds.width - width) / 2);
  const y = bounds.y + Math.round((bounds.height - height) / 2);
  // The right and bottom edges first: in a window larger than the area the title bar stays in view.
  return {
    x: Math.max(area.x, Math.min(x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(y, area.y + area.height - height)),
    width,
    height,
  };
}

export function followDisplayScale(
  window: BrowserWindow,
  screen: Screen,
  size: WindowSize,
  first: number,
): void {
  let zoom = first;
  /** The zoom the window's bounds were last made for. */
  let sizedFor = first;
  let dragging = false;

  const resize = () => {
    if (dragging || sizedFor === zoom || window.isDestroyed()) return;
    if (window.isMaximized() || window.isFullScreen() || window.isMinimized()) return;
    const bounds = window.getBounds();
    window.setBounds(scaledBounds(bounds, zoom / sizedFor, screen.getDisplayMatching(bounds).workArea));
    sizedFor = zoom;
  };

  const fitDisplay = () => {
    if (window.isDestroyed()) return;
    const wanted = displayZoom(screen.getDisplayMatching(window.getBounds()));
    if (wanted === zoom) return;
    zoom = wanted;
    window.webContents.send("zoom", zoom);
    const { minWidth, minHeight } = scaledSize(size, zoom);
    window.setMinimumSize(minWidth, minHeight);
    resize();
  };

  // Each load begins with the zoom that the window was opened with.
  window.webContents.on("did-finish-load", () => window.webContents.send("zoom", zoom));
  window.webContents.on("before-input-event", (event, input) => {
    // AltGr arrives as Ctrl with Alt, and types characters.
    if (!input.control || input.alt) return;
    if (ZOOM_KEYS.includes(input.key) || ZOOM_CODES.includes(input.code)) event.preventDefault();
  });

  window.hookWindowMessage(WM_DPICHANGED, () => void setImmediate(fitDisplay));
  // Resized in mid-drag, the window could jump back to the display it came from.
  window.hookWindowMessage(WM_ENTERSIZEMOVE, () => {
    dragging = true;
  });
  window.hookWindowMessage(WM_EXITSIZEMOVE, () => {
    dragging = false;
    // Displays of the same scale but another cap send no DPI change.
    setImmediate(() => {
      fitDisplay();
      resize();
    });
  });

  const resizeSoon = () => void setImmediate(resize);
  window.on("restore", resizeSoon);
  window.on("unmaximize", resizeSoon);
  window.on("leave-full-screen", resizeSoon);

  const metricsChanged = (_event: unknown, _display: Display, changed: string[]) => {
    if (changed.includes("scaleFactor") || changed.includes("bounds")) fitDisplay();
  };
  screen.on("display-metrics-changed", metricsChanged);
  window.on("closed", () => void screen.off("display-metrics-changed", metricsChanged));
  fitDisplay();
}
