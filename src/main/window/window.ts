import { join } from "node:path";
import { BrowserWindow, screen, session, type WebContents } from "electron";
import { modeOf, type WindowMode } from "../../settings/window-mode.ts";
import { broadcast, type Events } from "../events.ts";
import { log } from "../logs/log.ts";
import { config, trySaveConfig } from "../preferences.ts";
import type { WindowState } from "../state-record.ts";
import { displayZoom, followDisplayScale, scaledSize } from "./display-scale.ts";
import { PAGE } from "./page-origin.ts";

/** The window's size at zoom 1, in the page's units. */
const WINDOW_SIZE = { width: 1080, height: 760, minWidth: 900, minHeight: 600 };

type WindowSize = typeof WINDOW_SIZE;

let main: BrowserWindow | null = null;
/** Kept past a window's closing: its last requests may still be on their way. */
const sideRights = new WeakMap<WebContents, SideWindow["mayAsk"]>();

/** The main window, or null before it is made and after it is gone. */
export const mainWindow = (): BrowserWindow | null => (main && !main.isDestroyed() ? main : null);

export function sendToPage(event: keyof Events, payload: unknown): void {
  mainWindow()?.webContents.send(event, payload);
}

export function showWindow(): void {
  // A Mac's launcher runs on once its window is closed.
  if (main?.isDestroyed() && process.platform === "darwin") createWindow();
  bringForward(mainWindow());
}

export function bringForward(window: BrowserWindow | null): void {
  if (!window) return;
  if (window.webContents.isCrashed()) window.webContents.reload();
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

export const windowState = (window: BrowserWindow | null): WindowState => ({
  fullscreen: window?.isFullScreen() ?? false,
  maximized: window?.isMaximized() ?? false,
  minimized: window?.isMinimized() ?? false,
});

/** Chromium's warning about every picture that the page makes of a model. */
const READS_BACK = "GPU stall due to ReadPixels";

/** A window with the launcher's page, shut off from the system and from everything else. */
function pageWindow(size: WindowSize, options: { title: string; frame: boolean }): BrowserWindow {
  const windows = process.platform === "win32";
  const zoom = windows ? displayZoom(screen.getPrimaryDisplay()) : 1;
  limitSession();
  const window = new BrowserWindow({
    ...scaledSize(size, zoom),
    ...options,
    backgroundColor: "#1a1420",
    webPreferences: {
      preload: join(__dirname, "preload.cjs"),
      additionalArguments: [`--zoom=${zoom}`],
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      spellcheck: false,
    },
  });
  if (windows) followDisplayScale(window, screen, size, zoom);
  keepToPage(window);
  showAfterCrash(window);
  window.webContents.on("console-message", ({ level, message, sourceId, lineNumber }) => {
    if ((level === "error" || level === "warning") && !message.includes(READS_BACK)) {
      log(`Renderer ${level}: ${message} (${sourceId}:${lineNumber})`);
    }
  });
  return window;
}

/** A page that breaks down again at once is left until its window is called for: it would do so for ever. */
const CRASH_REST_MS = 3000;

/** Shows a page anew that broke down: what is left of the window has no buttons, not even to close it. */
function showAfterCrash({ webContents }: BrowserWindow): void {
  let last = Number.NEGATIVE_INFINITY;
  webContents.on("render-process-gone", (_event, { reason }) => {
    const now = performance.now();
    if (reason !== "clean-exit" && now - last > CRASH_REST_MS && !webContents.isDestroyed())
      webContents.reload();
    last = now;
  });
}

function loadPage(window: BrowserWindow, address: string): void {
  window.loadURL(address).catch((error: Error) => {
    if (!window.isDestroyed()) log(`The launcher's page could not be shown: ${error.message}`);
  });
}

export function createWindow(): void {
  const window = pageWindow(WINDOW_SIZE, { title: "Quarn Launcher", frame: false });
  main = window;
  if (config.launcherWindow === "fullscreen") window.setFullScreen(true);
  if (config.launcherWindow === "maximized") window.maximize();
  keepMode(window);
  window.on("closed", () => {
    for (const other of BrowserWindow.getAllWindows()) if (sideRights.has(other.webContents)) other.close();
  });
  loadPage(window, PAGE);
}

type SideWindow = { name: string; title: string; size: WindowSize; mayAsk(channel: string): boolean };

/** A part of the page in a window of its own, with the system's frame. It closes with the main window. */
export function openSideWindow({ name, title, size, mayAsk }: SideWindow): BrowserWindow {
  const window = pageWindow(size, { title, frame: true });
  sideRights.set(window.webContents, mayAsk);
  window.on("page-title-updated", (event) => event.preventDefault());
  loadPage(window, `${PAGE}?window=${name}`);
  return window;
}

/** The main window may ask anything, a side window what it was opened for, and no more. */
export const mayAsk = (page: WebContents, channel: string): boolean =>
  sideRights.get(page)?.(channel) ?? true;

/** The next start opens the window as it was left; a minimised one keeps the mode it had. */
function keepMode(window: BrowserWindow): void {
  const changed = (mode: () => WindowMode) => () => {
    broadcast("window-state", windowState(window));
    if (window.isDestroyed() || window.isMinimized()) return;
    const left = mode();
    if (config.launcherWindow === left) return;
    config.launcherWindow = left;
    trySaveConfig();
  };
  // On Linux the window's own word on full screen can lag behind the event.
  window.on(
    "enter-full-screen",
    changed(() => "fullscreen"),
  );
  window.on(
    "leave-full-screen",
    changed(() => (window.isMaximized() ? "maximized" : "normal")),
  );
  const asReported = changed(() => modeOf(window));
  window.on("maximize", asReported);
  window.on("unmaximize", asReported);
  window.on("restore", asReported);
}

/** Electron asks even before a Copy button may write its text; reading the clipboard stays refused. */
const isPermitted = (permission: string): boolean => permission === "clipboard-sanitized-write";

/** Before the first window: with it, Chromium would ask an outside server for a spelling dictionary. */
function limitSession(): void {
  const { defaultSession } = session;
  defaultSession.setSpellCheckerLanguages([]);
  defaultSession.setPermissionRequestHandler((_contents, permission, answer) =>
    answer(isPermitted(permission)),
  );
  defaultSession.setPermissionCheckHandler((_contents, permission) => isPermitted(permission));
}

/** The page shows itself and nothing else: no other address, window or frame. */
function keepToPage(window: BrowserWindow): void {
  window.webContents.setWindowOpenHandler(() => ({ action: "deny" }));
  window.webContents.on("will-frame-navigate", (details) => details.preventDefault());
  window.webContents.on("will-attach-webview", (event) => event.preventDefault());
}
