/*
 * Drives the page of one window over its DevTools session and offers it as a part of Electron's
 * `WebContents`. Once the page exists, the constructor's callback adds the listeners and sends the
 * setup: request interception, a binding and the bridge scripts. Requests then pause in `held`
 * until they are answered, refused or sent on. Messages from the page arrive through the binding
 * in `received`; answers and events leave through `post`, which evaluates a `shellReceive` call in
 * a preload context. `loadURL` notes its address in `going` first, so that `held` lets that
 * navigation pass.
 */
import { randomBytes } from "node:crypto";
import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { IpcMainInvokeEvent, WebContents as RealContents, WebFrameMain } from "electron";
import type { Protocol } from "../node_modules/playwright-core/types/protocol.d.ts";
import { type OpenPage, type Session, send } from "./browser.ts";
import { answerRequest, answerWith } from "./ipc.ts";
import { givePermissions } from "./permissions.ts";
import { answer, leaveParcel, openRoad } from "./requests.ts";
import { fromText, pack, toBytes, unpack } from "./values.ts";

type Served =
  "id" | "loadURL" | "isDestroyed" | "setZoomFactor" | "send" | "setWindowOpenHandler" | "executeJavaScript";
/**
 * A call's `id` goes back with its result; a notice gets no answer.
 */
type Message = { id?: number; channel: string; args: unknown[] } | { notice: string };
type Frame = { id: string; url: string; parent: Frame | null };
type WindowOpenHandler = Parameters<RealContents["setWindowOpenHandler"]>[0];

/** Answers requests and calls of a page that is the shell's own, such as a file dialog. */
export type OwnPage = {
  answer(request: Request): Response;
  call(channel: string, args: unknown[]): unknown;
};

/**
 * The binding, the preload script and `contextAppeared` must agree on this name, or messages find
 * no context to go to.
 */
const WORLD = "preload";
/** Longer texts go the way of the typed arrays. */
const LONG = 300_000;

/**
 * Types that aren't listed, such as `log`, are reported as `info` by the callers.
 */
const LEVELS: Record<string, "debug" | "info" | "warning" | "error"> = {
  debug: "debug",
  verbose: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
};

const inside = (name: string): string => readFileSync(join(__dirname, "inside", name), "utf8");

/** Neither frames nor the empty page that a window begins with have a bridge. */
const onlyOnPages = (code: string): string =>
  `if (window === window.top && location.protocol === "https:") {\n${code}\n}`;

/** The preload script as a function that is given Electron, as its `require` would give it. */
const asFunction = (script: string): string => `const SHELL_PRELOAD = (electron) => {
  const module = { exports: {} };
  const require = (name) => {
    if (name !== "electron") throw new Error("module not found: " + name);
    return electron;
  };
  const process = { platform: ${JSON.stringify(process.platform)} };
  (function (require, module, exports, process) {
${script}
  })(require, module, module.exports, process);
};`;

let lastId = 0;

/** The page of one window: what it loads, what it may do, and its two-way wire. */
export class WebContents extends EventEmitter implements Pick<RealContents, Served> {
  readonly id = ++lastId;
  /**
   * The same object for the window's whole life: the code tells the main frame by identity, and
   * its `id` is filled in when the page arrives.
   */
  readonly mainFrame: Frame = { id: "", url: "", parent: null };
  targetId = "";
  readonly session: Promise<Session>;
  private readonly frames = new Map<string, Frame>();
  /**
   * Holds just the contexts of the preload world, so that a message can be traced to the frame it
   * came from.
   */
  private readonly contexts = new Map<number, Frame>();
  private world: number | undefined;
  private going = "";
  /**
   * The `loadURL` in progress, settled by the load event or by the window's closing.
   */
  private loading: { resolve(): void; reject(error: Error): void } | undefined;
  private openHandler: WindowOpenHandler = () => ({ action: "deny" });
  private destroyed = false;
  private prepared: Promise<void> | undefined;
  /**
   * Goes into the injected scripts as a constant and into the path prefix by which `held` knows
   * the bridge's own requests.
   */
  private readonly secret = randomBytes(18).toString("base64url");
  private readonly own: OwnPage | undefined;

  constructor(page: Promise<OpenPage>, preload: string | undefined, own?: OwnPage) {
    super();
    this.own = own;
    this.session = page.then(({ session, targetId }) => {
      this.targetId = targetId;
      this.mainFrame.id = targetId;
      this.frames.set(targetId, this.mainFrame);
      // Listening comes before the setup, so that no event the setup sets off is missed. The setup
      // isn't awaited here: `session` resolves meanwhile, and `held` does the waiting.
      this.listen(session);
      this.prepared = this.prepare(session, preload);
      return session;
    });
    // Keeps a page that fails to come from counting as an unhandled rejection. Whoever awaits
    // `session` still gets the error.
    this.session.catch(() => {});
  }

  private listen(session: Session): void {
    session.on("Fetch.requestPaused", (paused) => void this.held(session, paused).catch(() => {}));
    session.on("Runtime.executionContextCreated", ({ context }) => this.contextAppeared(context));
    session.on("Runtime.executionContextsCleared", () => this.contexts.clear());
    session.on("Runtime.bindingCalled", ({ executionContextId, payload }) => {
      this.received(executionContextId, unpack(fromText(payload)) as Message);
    });
    session.on("Runtime.consoleAPICalled", ({ type, args, stackTrace }) => {
      const at = stackTrace?.callFrames[0];
      // Primitives show their value, objects their description, and what has neither its type:
      // `"saved", 3, undefined` becomes `saved 3 undefined`.
      const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(" ");
      // The protocol counts these lines from 0, so 11 is reported as 12.
      this.said(LEVELS[type] ?? "info", text, at?.url, at && at.lineNumber + 1);
    });
    session.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
      // An Error has a description, a thrown string just a value: `throw "no disk"` reads
      // `Uncaught no disk`.
      const what = exception?.description ?? exception?.value;
      this.said("error", what === undefined ? text : `${text} ${what}`, url, lineNumber + 1);
    });
    session.on("Log.entryAdded", ({ entry }) => {
      this.said(LEVELS[entry.level] ?? "info", entry.text, entry.url, entry.lineNumber);
    });
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
      this.frames.set(frameId, { id: frameId, url: "", parent: this.frames.get(parentFrameId) ?? null });
    });
    session.on("Page.frameNavigated", ({ frame }) => this.navigated(frame));
    session.on("Page.loadEventFired", () => {
      this.loading?.resolve();
      // Cleared so that a later reload emits the event without touching a promise that is already
      // settled.
      this.loading = undefined;
      this.emit("did-finish-load");
    });
  }

  /** Everything the first document needs. The page sets out meanwhile, and is held until this is done. */
  private async prepare(session: Session, preload: string | undefined): Promise<void> {
    // Just set going here; `held` awaits the address when a request needs it.
    void openRoad();
    const constants = `const SHELL_SECRET = "${this.secret}", SHELL_ROAD = "/.shell-${this.secret}";`;
    const script = preload ? readFileSync(preload, "utf8") : "";
    const source = (...code: string[]): string => onlyOnPages([constants, ...code].join("\n"));
    // The commands go out without waiting for one another. `shellSend` is bound to the preload
    // world by name, so the page's own scripts don't get it.
    await Promise.all([
      session.send("Page.enable"),
      session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
      session.send("Runtime.addBinding", { name: "shellSend", executionContextName: WORLD }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: source(inside("main-world.js")) }),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source: source(asFunction(script), inside("preload-world.js")),
        worldName: WORLD,
      }),
      session.send("Runtime.enable"),
      session.send("Log.enable"),
    ]);
  }

  private said(level: string, message: string, sourceId = "", lineNumber = 0): void {
    this.emit("console-message", { level, message, sourceId, lineNumber, frame: this.mainFrame });
  }

  private contextAppeared(context: Protocol.Runtime.ExecutionContextDescription): void {
    const { frameId } = (context.auxData ?? {}) as { frameId?: string };
    const frame = this.frames.get(frameId ?? "");
    if (context.name !== WORLD || !frame) return;
    this.contexts.set(context.id, frame);
    // Each new document of the main frame brings a new context, and `post` must follow it by
    // default.
    if (frame === this.mainFrame) this.world = context.id;
  }

  private navigated(frame: Protocol.Page.Frame): void {
    const known = this.frames.get(frame.id);
    // Changed in place, since `contexts` and the `parent` links point to the same object.
    if (known) known.url = frame.url;
  }

  /** A request of the page, held until it is answered here. */
  private async held(session: Session, paused: Protocol.Fetch.requestPausedPayload): Promise<void> {
    const { requestId, request, resourceType, frameId } = paused;
    const { pathname } = new URL(request.url);
    const road = `/.shell-${this.secret}`;
    // Handled before the other checks, so the bridge's requests raise no navigation event.
    // `/.shell-<secret>/7` is sent on to the road's address followed by `/7`.
    if (pathname.startsWith(road)) {
      const url = `${await openRoad()}${pathname.slice(road.length)}`;
      await session.send("Fetch.continueRequest", { requestId, url });
      return;
    }
    if (resourceType === "Document" && !this.mayGo(request.url, frameId)) {
      await session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    // Without this wait the first document could run before its bridge scripts are registered.
    await this.prepared;
    await answer(session, paused, this.own?.answer);
  }

  private mayGo(url: string, frameId: string): boolean {
    const frame = this.frames.get(frameId) ?? null;
    const isMainFrame = frame === this.mainFrame;
    // What `loadURL` asked for, and a reload of the current address, pass without an event.
    if (isMainFrame && (url === this.going || url === this.mainFrame.url)) return true;
    let allowed = true;
    const event = { url, isMainFrame, frame, preventDefault: () => (allowed = false) };
    // `emit` is synchronous, so a listener has to call `preventDefault` before it returns; after
    // an `await` it is too late.
    this.emit("will-frame-navigate", event);
    return allowed;
  }

  private received(context: number, message: Message): void {
    if ("notice" in message) {
      if (message.notice === "drop") void this.findDropped().catch(() => {});
      else this.emit("shell-notice", message.notice);
      return;
    }
    const senderFrame = (this.contexts.get(context) ?? null) as unknown as WebFrameMain | null;
    const event = { type: "frame", processId: 1, frameId: 1, sender: this, senderFrame };
    const { id, channel, args } = message;
    const { own } = this;
    // A page of the shell's own is served by its `OwnPage`, so its calls don't reach the
    // application's handlers.
    const answered = own
      ? answerWith(channel, () => own.call(channel, args))
      : answerRequest(event as unknown as IpcMainInvokeEvent, channel, args);
    void answered.then((result) => {
      try {
        this.post({ id, ...result }, context);
      } catch (error) {
        // `post` throws when the result can't be packed. The caller then gets this error in place
        // of an answer that would not come.
        this.post({ id, error: `Error invoking remote method '${channel}': ${error}` }, context);
      }
    });
  }

  private post(message: unknown, context = this.world): void {
    // With no preload context yet, a message is dropped, not queued.
    if (context === undefined || this.destroyed) return;
    const packed = pack(message);
    // Typed arrays, or a text of 300,001 characters, are left as a parcel and the page gets `/`
    // and its name; 300,000 characters without arrays still go inline.
    const text =
      packed.parts.length || packed.text.length > LONG ? `/${leaveParcel(toBytes(packed))}` : packed.text;
    this.run(`shellReceive(${JSON.stringify(text)})`, context);
  }

  private run(expression: string, contextId: number): void {
    void this.session
      .then((session) => session.send("Runtime.evaluate", { expression, contextId, silent: true }))
      .catch(() => {});
  }

  private async findDropped(): Promise<void> {
    // Taken once, so that the questions and the answer concern the same document even if the page
    // moves on.
    const contextId = this.world!;
    const session = await this.session;
    const ask = (expression: string) => session.send("Runtime.evaluate", { expression, contextId });
    const count = Number((await ask("shellDropped.length")).result.value);
    const paths = await Promise.all(
      Array.from({ length: count }, async (_, index) => {
        // Evaluated without `returnByValue`, since `DOM.getFileInfo` needs a handle to the file.
        // `Promise.all` keeps the paths in the order of the files.
        const { objectId } = (await ask(`shellDropped[${index}]`)).result;
        return (await session.send("DOM.getFileInfo", { objectId: objectId! })).path;
      }),
    );
    this.run(`shellPaths(${JSON.stringify(paths)})`, contextId);
  }

  async loadURL(url: string): Promise<void> {
    // Normalised, because `mayGo` compares it with the address the browser reports: one without a
    // path gains its `/`.
    this.going = new URL(url).href;
    const session = await this.session;
    if (!this.own) await givePermissions(this, url);
    // Made before the navigation is sent, as the load event may arrive ahead of the command's
    // reply.
    const loaded = new Promise<void>((resolve, reject) => {
      this.loading = { resolve, reject };
    });
    const { errorText } = await session.send("Page.navigate", { url });
    if (errorText) throw new Error(`${errorText} loading '${url}'`);
    await loaded;
  }

  /** Runs code in the page's own world. */
  async executeJavaScript(expression: string): Promise<unknown> {
    const session = await this.session;
    // Here the reply must hold the settled value itself, not a handle or a promise.
    const { result } = await session.send("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    return result.value;
  }

  isDestroyed = (): boolean => this.destroyed;

  setZoomFactor(factor: number): void {
    this.send("shell-zoom", factor);
  }

  send(channel: string, ...args: unknown[]): void {
    this.post({ channel, args });
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.openHandler = handler;
  }

  /** The page has opened a window: the launcher hears of it, and it closes again. */
  opened(targetId: string): void {
    // Sent to the browser rather than through this page's session, as the new window is another
    // target.
    void send("Target.closeTarget", { targetId }).catch(() => {});
    const details = { url: "", frameName: "", features: "", disposition: "new-window" };
    // The handler's answer isn't read: the window closes whatever it says.
    this.openHandler(details as Parameters<WindowOpenHandler>[0]);
  }

  closed(): void {
    this.destroyed = true;
    // Otherwise a `loadURL` still waiting for its load event would hang.
    this.loading?.reject(new Error("The window has closed."));
    this.emit("destroyed");
  }
}
