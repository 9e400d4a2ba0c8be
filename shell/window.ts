/*
 * Stands in for Electron's BrowserWindow by steering windows of the installed browser with its
 * devtools commands. A window notes its new mode or bounds at once and queues the command on one
 * promise chain, so getters answer immediately while the browser catches up in order. News from
 * the browser comes back through browserEvents and the page's "shell-notice", and ends in the same
 * events Electron would emit. The module's list holds the windows that aren't gone yet; the
 * watcher set by watchWindows hears of changes to it.
 */
import { EventEmitter } from "node:events";
import type { BrowserWindowConstructorOptions, BrowserWindow as RealWindow, Rectangle } from "electron";
import { browserEvents, type OpenPage, openPage, type Session, send } from "./browser.ts";
import { type OwnPage, WebContents } from "./contents.ts";
import { hasDefaultMenu } from "./menu.ts";

type Mode = "normal" | "minimized" | "maximized" | "fullscreen";
type Served =
  | "id"
  | "loadURL"
  | "close"
  | "destroy"
  | "isDestroyed"
  | "isMaximized"
  | "isMinimized"
  | "isFullScreen"
  | "maximize"
  | "unmaximize"
  | "minimize"
  | "restore"
  | "setFullScreen"
  | "show"
  | "focus"
  | "getBounds"
  | "setBounds"
  | "setSize"
  | "setMinimumSize"
  | "hookWindowMessage";
type Places = { opened(window: BrowserWindow): void; closed(): void; start(): void };

/**
 * The first name is emitted when the mode is entered, the second when it is left; tellMode picks
 * from both.
 */
const MODE_EVENTS: Record<Mode, [entered: string, left: string]> = {
  normal: ["", ""],
  minimized: ["minimize", "restore"],
  maximized: ["maximize", "unmaximize"],
  fullscreen: ["enter-full-screen", "leave-full-screen"],
};

const windows: BrowserWindow[] = [];
let places: Places | undefined;

/** The application hears of windows that open and close. */
export function watchWindows(watcher: Places): void {
  places = watcher;
}

browserEvents.on("closed", (targetId: string) => windowOf(targetId)?.gone());
browserEvents.on("gone", () => {
  // Goes through a copy, because gone() takes each window out of the list during the loop.
  for (const window of [...windows]) window.gone();
});
browserEvents.on("opened", (openerId: string, targetId: string) => {
  windowOf(openerId)?.webContents.opened(targetId);
});

const windowOf = (targetId: string | undefined): BrowserWindow | undefined =>
  windows.find((window) => window.webContents.targetId === targetId);

/** The browser's windows are always safe, so one that wouldn't be in Electron must not seem to work here. */
function refuseUnsafe({ webPreferences = {} }: BrowserWindowConstructorOptions): void {
  // What is left out counts as safe, as in Electron; an explicit false is what makes the window
  // throw.
  const { sandbox = true, contextIsolation = true, webSecurity = true } = webPreferences;
  const { nodeIntegration, nodeIntegrationInWorker, nodeIntegrationInSubFrames, webviewTag } = webPreferences;
  const opensUp = nodeIntegration || nodeIntegrationInWorker || nodeIntegrationInSubFrames || webviewTag;
  if (!sandbox || !contextIsolation || !webSecurity || opensUp) {
    throw new Error("This window's page could reach the computer past its bridge.");
  }
  if (hasDefaultMenu())
    throw new Error("This window would have Electron's own menu and its developer tools.");
}

/** A window of the installed browser, without tabs or address bar. */
export class BrowserWindow extends EventEmitter implements Pick<RealWindow, Served> {
  /**
   * Windows made with a page of the shell's own stay hidden from the application here, though
   * fromWebContents still finds them.
   */
  static getAllWindows = (): BrowserWindow[] => windows.filter((window) => !window.own);
  static fromWebContents = (contents: unknown): BrowserWindow | null =>
    windows.find((window) => window.webContents === contents) ?? null;

  readonly id: number;
  readonly webContents: WebContents;
  readonly own: boolean;
  private readonly session: Promise<Session>;
  private windowId = 0;
  private bounds: Rectangle;
  private mode: Mode = "normal";
  /** What a minimised or full-screen window goes back to. */
  private before: Mode = "normal";
  private destroyed = false;
  /** Changes of mode that are on their way: until then the browser still tells the old one. */
  private entering = 0;
  private changes: Promise<unknown>;

  constructor(options: BrowserWindowConstructorOptions = {}, own?: OwnPage) {
    super();
    if (!own) refuseUnsafe(options);
    this.own = own !== undefined;
    this.bounds = {
      x: options.x ?? 60,
      y: options.y ?? 40,
      width: options.width ?? 800,
      height: options.height ?? 600,
    };
    places?.start();
    // The constructor can't wait, so the page is still a promise here. WebContents gets the same
    // promise, and the queue starts with it: a maximize() called right after the constructor runs
    // once windowId is known and the window is in place.
    const opened = this.open(options);
    // The window takes its place while its page loads.
    this.changes = opened
      .then(async ({ targetId }) => {
        this.windowId = (await send("Browser.getWindowForTarget", { targetId })).windowId;
        await this.place(this.bounds);
      })
      .catch(() => {});
    this.webContents = new WebContents(opened, options.webPreferences?.preload, own);
    this.id = this.webContents.id;
    this.session = this.webContents.session;
    this.webContents.on("shell-notice", (notice: string) => this.noticed(notice));
    windows.push(this);
    places?.opened(this);
  }

  private async open(options: BrowserWindowConstructorOptions): Promise<OpenPage> {
    const page = await openPage();
    if (options.backgroundColor) {
      // Reads six hex digits after the "#": "#1a2b3c" gives r 26, g 43 and b 60.
      const value = Number.parseInt(options.backgroundColor.slice(1, 7), 16);
      const color = { r: value >> 16, g: (value >> 8) & 255, b: value & 255, a: 1 };
      void page.session.send("Emulation.setDefaultBackgroundColorOverride", { color }).catch(() => {});
    }
    return page;
  }

  private async place({ x, y, width, height }: Rectangle): Promise<void> {
    const bounds = { left: x, top: y, width, height };
    await send("Browser.setWindowBounds", { windowId: this.windowId, bounds });
  }

  /** Changes follow each other: the browser goes from one mode to the next over the normal size only. */
  private change(step: () => Promise<unknown>): void {
    // Whether the window is destroyed is checked when the step's turn comes, not when it is
    // queued. The catch keeps one failed step from blocking those after it.
    this.changes = this.changes.then(() => (this.destroyed ? undefined : step())).catch(() => {});
  }

  private enter(mode: Mode): void {
    const old = this.mode;
    if (mode === old || this.destroyed) return;
    // Never remembers "minimized" here: a window that goes from maximized to minimized and then to
    // full screen still has "maximized" to go back to.
    if (mode === "minimized" || mode === "fullscreen") this.before = old === "minimized" ? this.before : old;
    // Set before the browser has moved, so isMaximized() and the others already tell the new mode
    // on the next line of the caller. The events follow when the browser has done it.
    this.mode = mode;
    this.entering++;
    this.change(async () => {
      const setState = (windowState: Mode): Promise<unknown> =>
        send("Browser.setWindowBounds", { windowId: this.windowId, bounds: { windowState } });
      if (old !== "normal") await setState("normal");
      if (mode !== "normal") await setState(mode);
      this.entering--;
      this.tellMode(old, mode);
    });
  }

  private tellMode(old: Mode, mode: Mode): void {
    // A window that is minimised or full screen keeps the mode underneath, and says nothing of it.
    const left = old === "maximized" && mode !== "normal" ? "" : MODE_EVENTS[old][1];
    // Going from minimized to maximized tells "restore" without a "maximize" after it; from full
    // screen to maximized, just "leave-full-screen".
    const entered =
      old === "minimized" || (old === "fullscreen" && mode === "maximized") ? "" : MODE_EVENTS[mode][0];
    if (left) this.emit(left);
    if (entered) this.emit(entered);
  }

  /** The player may have moved the window, or changed its mode, with the system's own controls. */
  private noticed(notice: string): void {
    if (notice !== "resize") {
      this.emit(notice);
      return;
    }
    // Asking within the queue means that the bounds are read after the changes already waiting,
    // not in the middle of one.
    this.change(async () => {
      const { bounds } = await send("Browser.getWindowBounds", { windowId: this.windowId });
      const { left = 0, top = 0, width = 0, height = 0, windowState: mode = "normal" } = bounds;
      // The bounds of other modes aren't kept, so a maximized window doesn't overwrite the normal
      // size and place.
      if (mode === "normal") this.bounds = { x: left, y: top, width, height };
      this.emit("resize");
      const old = this.mode;
      // While a change from enter() is still waiting, the browser's mode may be the old one;
      // taking it over would undo this.mode and tell events for a change nobody made.
      if (mode === old || this.entering) return;
      if (mode === "minimized" || mode === "fullscreen") this.before = old;
      this.mode = mode;
      this.tellMode(old, mode);
    });
  }

  /**
   * Every way to the end meets here: the browser's news of a closed page, its own end, and
   * destroy(). The flag lets the first one through, so "closed" is emitted once. The window leaves
   * the list first, and listeners no longer find it in getAllWindows().
   */
  gone(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    windows.splice(windows.indexOf(this), 1);
    this.webContents.closed();
    this.emit("closed");
    places?.closed();
  }

  loadURL = (url: string): Promise<void> => this.webContents.loadURL(url);

  close = (): void => void this.tryClose();

  /** Asks the page to close, as the player does; false when the launcher keeps it open. */
  tryClose(): boolean {
    let allowed = true;
    const preventDefault = (): void => {
      allowed = false;
    };
    // Listeners run within emit, so a preventDefault called later, after an await for instance,
    // comes too late to keep the window open.
    this.emit("close", { preventDefault });
    if (!allowed) return false;
    void this.session.then((session) => session.send("Page.close")).catch(() => {});
    // A page that hangs doesn't hold its window open.
    setTimeout(() => this.destroy(), 1000).unref();
    return true;
  }

  /**
   * Asks nobody: no "close" event, and the window counts as gone at once. The browser's own
   * closing follows when the session is there, and its news then finds no window in the list.
   */
  destroy(): void {
    if (this.destroyed) return;
    void this.session
      .then(() => send("Target.closeTarget", { targetId: this.webContents.targetId }))
      .catch(() => {});
    this.gone();
  }

  isDestroyed = (): boolean => this.destroyed;
  /**
   * Full screen over a maximized window still counts as maximized.
   */
  isMaximized = (): boolean =>
    this.mode === "maximized" || (this.mode === "fullscreen" && this.before === "maximized");
  isMinimized = (): boolean => this.mode === "minimized";
  isFullScreen = (): boolean => this.mode === "fullscreen";

  maximize = (): void => this.enter("maximized");
  unmaximize = (): void => this.enter("normal");
  minimize = (): void => this.enter("minimized");
  /**
   * A window minimized from maximized becomes maximized again; from any other mode this leads to
   * the normal size.
   */
  restore = (): void => this.enter(this.mode === "minimized" ? this.before : "normal");
  setFullScreen = (on: boolean): void => this.enter(on ? "fullscreen" : this.before);

  show(): void {
    this.focus();
  }

  focus(): void {
    // Queued like the rest, so a new window is put in its place before it is brought to the front.
    this.change(async () => (await this.session).send("Page.bringToFront"));
  }

  getBounds = (): Rectangle => ({ ...this.bounds });

  setBounds(bounds: Partial<Rectangle>): void {
    this.bounds = { ...this.bounds, ...bounds };
    // The step reads this.bounds when its turn comes. Two quick calls therefore both send the
    // latest bounds, and a setSize(1000, 700) keeps x and y as they were.
    this.change(() => this.place(this.bounds));
  }

  setSize = (width: number, height: number): void => this.setBounds({ width, height });

  // The browser has no smallest size or Windows messages for us; the launcher may set them all the same.
  setMinimumSize = (_width: number, _height: number): void => {};
  hookWindowMessage = (_message: number, _listener: unknown): void => {};
}
