/*
 * Runs an application folder on a separate browser process, behind an object shaped like
 * Electron's `app`. `runApp` stores the switches, makes the user data folder, loads the
 * application's main script and, a turn later, declares it ready. Windows report through
 * `watchWindows`, whose callbacks start the browser, pass crashes on and decide what the last
 * closing means. Quitting starts in `quit`, which asks the windows, and finishes in `end`, which
 * shuts the browser down, emits `quit`, gives up the lock and exits. These steps share the
 * module's variables, so one process runs one application.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { App } from "electron";
import { browserEvents, endBrowser, startBrowser } from "./browser.ts";
import { hasDisplay } from "./display.mjs";
import { isLocked, releaseLock, takeLock } from "./lock.ts";
import { getReady } from "./requests.ts";
import { BrowserWindow, watchWindows } from "./window.ts";

type Manifest = { name: string; version: string; main: string };
type PathName =
  | "home"
  | "appData"
  | "userData"
  | "sessionData"
  | "temp"
  | "exe"
  | "desktop"
  | "documents"
  | "downloads"
  | "logs";

const events = new EventEmitter();
const paths = new Map<string, string>();
const switches = new Map<string, string>();
let folder = process.cwd();
let manifest: Manifest | undefined;
let isReady = false;
let quitting = false;
let ended = false;
/**
 * The folder whose lock this process holds. It is remembered by path because `setPath` may move
 * `userData` later, and the release must name the folder that was locked.
 */
let lockedFolder: string | undefined;
let ready = (): void => {};
/**
 * The executor runs at once, so `ready` is the real resolver before any other code can call it.
 */
const readiness = new Promise<void>((done) => {
  ready = done;
});

function readManifest(): Manifest {
  manifest ??= JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as Manifest;
  return manifest;
}

function appData(): string {
  if (process.platform === "win32") return process.env.APPDATA ?? join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
}

/** Linux keeps the names of the person's own folders in a file. */
function ownFolder(key: string, fallback: string): string {
  if (process.platform !== "linux") return join(homedir(), fallback);
  try {
    const text = readFileSync(join(appData(), "user-dirs.dirs"), "utf8");
    // With the `m` flag `^` matches at each line start, so a line commented out with `#` is passed
    // over. `XDG_DOWNLOAD_DIR="$HOME/Stuff"` gives `Stuff` in the home folder.
    const found = new RegExp(`^XDG_${key}_DIR="(.*)"`, "m").exec(text)?.[1];
    if (found) return found.replace("$HOME", homedir());
  } catch {
    // No such file: the usual names hold.
  }
  return join(homedir(), fallback);
}

function defaultPath(wanted: PathName): string {
  // Functions rather than values, so that asking for one place doesn't read the manifest or the
  // folder file for the others.
  const places: Record<PathName, () => string> = {
    home: homedir,
    appData,
    userData: () => switches.get("user-data-dir") || join(appData(), app.getName()),
    // Goes through `getPath`, so a `setPath("userData")` moves this one too, unless it has been
    // set itself.
    sessionData: () => app.getPath("userData"),
    temp: tmpdir,
    exe: () => process.execPath,
    desktop: () => ownFolder("DESKTOP", "Desktop"),
    documents: () => ownFolder("DOCUMENTS", "Documents"),
    downloads: () => ownFolder("DOWNLOAD", "Downloads"),
    logs: () => join(app.getPath("userData"), "logs"),
  };
  return places[wanted]();
}

const isHeadless = (): boolean => switches.has("headless") || !hasDisplay();

function openBrowser(): void {
  startBrowser({
    folder: join(app.getPath("sessionData"), "browser"),
    headless: isHeadless(),
    // Not under Electron's name for it, which a packaged launcher refuses.
    switches: switches.has("driven") ? ["--remote-debugging-port=0"] : [],
  });
  setImmediate(getReady);
}

async function end(code: number): Promise<void> {
  if (ended) return;
  // Set before the wait, so a second call during the browser's shutdown returns instead of
  // emitting `quit` twice.
  ended = true;
  await endBrowser();
  events.emit("quit", {}, code);
  if (lockedFolder) releaseLock(lockedFolder);
  // A code of 0 gives way to `process.exitCode`, which is 1 when the browser ended before showing
  // a window. `end(3)` still exits with 3.
  process.exit(code || process.exitCode);
}

type Served = Pick<
  App,
  | "isPackaged"
  | "getName"
  | "getVersion"
  | "setPath"
  | "isReady"
  | "whenReady"
  | "requestSingleInstanceLock"
  | "releaseSingleInstanceLock"
  | "quit"
  | "exit"
> & {
  commandLine: Pick<App["commandLine"], "hasSwitch">;
  getPath(name: PathName): string;
  on(event: string, listener: (...args: never[]) => void): unknown;
  once(event: string, listener: (...args: never[]) => void): unknown;
};

/** The last step of quitting, once every window has closed. */
function quitWithoutWindows(): void {
  if (!BrowserWindow.getAllWindows().length) void end(0);
}

const app = {
  get isPackaged(): boolean {
    return switches.has("packaged");
  },
  once(event: string, listener: (...args: never[]) => void): unknown {
    events.once(event, listener as (...args: unknown[]) => void);
    return app;
  },
  on(event: string, listener: (...args: never[]) => void): unknown {
    events.on(event, listener as (...args: unknown[]) => void);
    return app;
  },
  commandLine: { hasSwitch: (name: string): boolean => switches.has(name) },
  getName: (): string => readManifest().name,
  getVersion: (): string => readManifest().version,
  getPath: (wanted: PathName): string => paths.get(wanted) ?? defaultPath(wanted),
  setPath: (wanted: PathName, path: string): void => void paths.set(wanted, path),
  isReady: (): boolean => isReady,
  whenReady: (): Promise<void> => readiness,
  requestSingleInstanceLock(): boolean {
    const data = app.getPath("userData");
    if (lockedFolder) return true;
    // The callback turns a later launch's call into `second-instance`. If the lock is refused,
    // `lockedFolder` stays unset and a release does nothing.
    const taken = takeLock(data, (call) => events.emit("second-instance", {}, call.args, call.folder));
    if (taken) lockedFolder = data;
    return taken;
  },
  releaseSingleInstanceLock(): void {
    if (lockedFolder) releaseLock(lockedFolder);
    lockedFolder = undefined;
  },
  quit(): void {
    if (quitting) return;
    events.emit("before-quit", {});
    // `every` stops at the first window that refuses, so those after it aren't asked, and
    // `quitting` stays false for a later try. With no windows it is true, and the next line ends
    // the process.
    quitting = BrowserWindow.getAllWindows().every((window) => window.tryClose());
    if (quitting) quitWithoutWindows();
  },
  exit: (code = 0): void => void end(code),
} satisfies Served;

watchWindows({
  start: openBrowser,
  opened: (window) => {
    window.webContents.on("crashed", (details) =>
      events.emit("render-process-gone", {}, window.webContents, details),
    );
  },
  closed() {
    if (quitting) return quitWithoutWindows();
    if (BrowserWindow.getAllWindows().length) return;
    // As in Electron, a listener takes over the decision; without one the application quits.
    if (events.listenerCount("window-all-closed")) events.emit("window-all-closed");
    else app.quit();
  },
});

browserEvents.on("crashed", ({ targetId, errorCode }: { targetId: string; errorCode: number }) => {
  // The browser knows pages by target, the application by window. The event emitted here reaches
  // the listener set in `opened`, which makes it `render-process-gone`.
  const window = BrowserWindow.getAllWindows().find((open) => open.webContents.targetId === targetId);
  window?.webContents.emit("crashed", { reason: "crashed", exitCode: errorCode });
});

/** Takes the command line apart as Electron does: `--name=value` before a bare `--`. */
function useCommandLine(args: readonly string[]): void {
  for (const arg of args) {
    if (arg === "--") return;
    // The first `=` divides: `--a=b=c` stores `b=c` under `a`. Arguments that don't begin with
    // `--` yield no key and are skipped.
    const [, key, value = ""] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    if (key) switches.set(key, key === "user-data-dir" ? resolve(value) : value);
  }
}

/** Runs the application in `appFolder`, as `electron <folder> [arguments]` would. */
export function runApp(appFolder: string, args: readonly string[]): void {
  folder = appFolder;
  useCommandLine(args);
  // With --packaged the folder stands for an installed launcher's archive, and for its resources unless it names them.
  Object.assign(process, { resourcesPath: switches.get("packaged") || folder });
  mkdirSync(app.getPath("userData"), { recursive: true });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, () => app.quit());
  // The browser takes longest, so a hidden one starts before the application is read. A visible one would
  // show itself, perhaps for a launcher that needs no window.
  if (isHeadless() && !isLocked(app.getPath("userData"))) openBrowser();
  require(join(folder, readManifest().main));
  // Waits a turn so that the script just loaded can add its listeners, or quit and so not become
  // ready. `ready` listeners run before the continuations of `whenReady`, which wait for this
  // callback to finish.
  setImmediate(() => {
    if (ended || quitting) return;
    isReady = true;
    ready();
    events.emit("ready");
  });
}

export { app };
