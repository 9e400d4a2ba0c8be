import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { mkdirSync, readlinkSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import type { Protocol } from "../node_modules/playwright-core/types/protocol.d.ts";
import { findChromium } from "./chromium.mjs";
import { beganAt } from "./processes.ts";

/** The browser process behind the windows, spoken to over a pair of pipes of its own. */

type Commands = Protocol.CommandParameters;
type Results = Protocol.CommandReturnValues;
export type Command = keyof Commands & keyof Results;

type Message = {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
};

type Waiting = { resolve(result: unknown): void; reject(error: Error): void };

export type Start = {
  /** Where the browser keeps its caches and the page's local storage. */
  folder: string;
  headless: boolean;
  /** Arguments of the launcher's own command line that are the browser's. */
  switches: readonly string[];
};

/** A page's session: commands to it, and its events by name. */
export type Session = {
  send<Name extends Command>(method: Name, params?: Commands[Name]): Promise<Results[Name]>;
  on<Name extends keyof Protocol.Events>(
    event: Name,
    listener: (params: Protocol.Events[Name]) => void,
  ): void;
};

export type OpenPage = { targetId: string; session: Session };

const EMPTY_PAGE = "data:text/html,";

let child: ChildProcess | undefined;
let program = "";
let started: string[] = [];
let headless = false;
/** What the browser has said, until it shows a window. */
let complaint: string | undefined = "";
let lastId = 0;
let windows = 0;
const waiting = new Map<number, Waiting>();
const sessions = new Map<string, EventEmitter>();
const unclaimed: OpenPage[] = [];
const claims: ((page: OpenPage) => void)[] = [];

/** `gone`: the browser has ended. `closed`, `crashed`, `opened`: a page has, or has opened another one. */
export const browserEvents = new EventEmitter();

export function flags(start: Start, page: string): string[] {
  return [
    `--user-data-dir=${start.folder}`,
    `--app=${page}`,
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-extensions",
    "--disable-quic",
    "--disable-sync",
    "--disable-session-crashed-bubble",
    "--hide-crash-restore-bubble",
    "--deny-permission-prompts",
    "--password-store=basic",
    "--use-mock-keychain",
    "--autoplay-policy=no-user-gesture-required",
    // The page's files come over the loopback interface; its own content policy keeps it from going there.
    "--disable-features=LocalNetworkAccessChecks,Translate,MediaRouter",
    ...(start.headless ? ["--headless=new", "--enable-unsafe-swiftshader", "--screen-info={1920x1080}"] : []),
    // Chromium won't start as root with its sandbox on.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
    ...start.switches,
  ];
}

/** The browser that runs, or ran, with this folder. */
export function browserIn(profile: string): number {
  try {
    return Number(readlinkSync(join(profile, "SingletonLock")).split("-").at(-1));
  } catch {
    return 0;
  }
}

/** A browser that was killed with an earlier launcher may take a moment to let go of its folder. */
function forgetDeadBrowser(profile: string): void {
  const deadline = Date.now() + 3000;
  while (beganAt(browserIn(profile)) && Date.now() < deadline) {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20);
  }
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    rmSync(join(profile, name), { force: true });
  }
}

export function startBrowser(start: Start): void {
  if (child) return;
  const found = findChromium();
  if (!found) throw new Error("The launcher's window needs Chromium, Google Chrome or Microsoft Edge.");
  headless = start.headless;
  program = found;
  mkdirSync(start.folder, { recursive: true });
  forgetDeadBrowser(start.folder);
  started = flags(start, EMPTY_PAGE);
  const browser = spawn(program, ["--remote-debugging-pipe", ...started], {
    env: { ...process.env, ...locale() },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // A Ctrl+C in the terminal is the launcher's; the browser ends with it.
    detached: process.platform !== "win32",
  });
  child = browser;
  browser.on("exit", ended);
  browser.on("error", ended);
  (browser.stdio[3] as Writable).on("error", () => {});
  listen(browser.stdio[4] as Readable);
  // Of all the browser says, only where a driver finds it is worth passing on.
  browser.stderr?.on("data", (text: Buffer) => {
    const place = /^DevTools listening on .*$/m.exec(text.toString());
    if (place) console.error(place[0]);
    else if (complaint !== undefined) complaint += text;
  });
  const filter = [{ type: "page" }];
  void send("Target.setDiscoverTargets", { discover: true, filter }).catch(() => {});
  const attaching = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter };
  void send("Target.setAutoAttach", attaching).catch(() => {});
}

/** Without any locale, as in a container, the browser can't name files that aren't plain ASCII. */
function locale(): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  return process.platform === "linux" && !(LC_ALL || LC_CTYPE || LANG) ? { LC_CTYPE: "C.UTF-8" } : {};
}

function ended(): void {
  if (!child) return;
  child = undefined;
  if (complaint !== undefined) {
    console.error(`The browser ended before it could show the launcher's window:\n${complaint}`);
    process.exitCode = 1;
  }
  for (const { reject } of waiting.values()) reject(new Error("The browser has closed."));
  waiting.clear();
  sessions.clear();
  unclaimed.length = 0;
  windows = 0;
  browserEvents.emit("gone");
}

/** Ends the browser, and waits until its folder is free again. */
export async function endBrowser(): Promise<void> {
  const running = child;
  if (!running) return;
  complaint = undefined;
  const gone = new Promise((resolve) => running.once("exit", resolve));
  void send("Browser.close").catch(() => {});
  const late = setTimeout(() => running.kill("SIGKILL"), 3000);
  await gone;
  clearTimeout(late);
}

function listen(pipe: Readable): void {
  let parts: Buffer[] = [];
  pipe.on("error", () => {});
  pipe.on("data", (data: Buffer) => {
    let from = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
      parts.push(data.subarray(from, end));
      receive(JSON.parse(Buffer.concat(parts).toString()) as Message);
      parts = [];
      from = end + 1;
    }
    if (from < data.length) parts.push(data.subarray(from));
  });
}

function receive(message: Message): void {
  if (message.id !== undefined) {
    const asked = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) asked?.reject(new Error(message.error.message));
    else asked?.resolve(message.result);
  } else if (message.sessionId) {
    sessions.get(message.sessionId)?.emit(message.method!, message.params);
  } else if (message.method === "Target.attachedToTarget") {
    const { sessionId, targetInfo } = message.params as Protocol.Target.attachedToTargetPayload;
    pageAppeared(targetInfo, sessionId);
  } else if (message.method === "Target.targetDestroyed") {
    browserEvents.emit("closed", (message.params as Protocol.Target.targetDestroyedPayload).targetId);
  } else if (message.method === "Target.targetCrashed") {
    browserEvents.emit("crashed", message.params);
  }
}

function pageAppeared({ targetId, url, openerId }: Protocol.Target.TargetInfo, sessionId: string): void {
  complaint = undefined;
  if (openerId) {
    browserEvents.emit("opened", openerId, targetId);
  } else if (url === "" || url.startsWith(EMPTY_PAGE)) {
    const page = { targetId, session: makeSession(sessionId) };
    const claim = claims.shift();
    if (claim) claim(page);
    else unclaimed.push(page);
  }
}

function makeSession(sessionId: string): Session {
  const events = new EventEmitter();
  sessions.set(sessionId, events);
  return {
    send: (method, params) => send(method, params, sessionId),
    on: (event, listener) => void events.on(event, listener),
  };
}

export function send<Name extends Command>(
  method: Name,
  params?: Commands[Name],
  sessionId?: string,
): Promise<Results[Name]> {
  return new Promise((resolve, reject) => {
    if (!child) return reject(new Error("The browser has closed."));
    const id = ++lastId;
    waiting.set(id, { resolve: resolve as (result: unknown) => void, reject });
    (child.stdio[3] as Writable).write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
  });
}

/** Opens one more window on an empty page; the first one comes with the browser itself. */
export async function openPage(): Promise<OpenPage> {
  if (windows++ > 0) {
    if (headless) void send("Target.createTarget", { url: EMPTY_PAGE, newWindow: true });
    // A second start hands its window over to the running browser: the only road to a window without tabs.
    else spawn(program, started, { stdio: "ignore" }).unref();
  }
  return unclaimed.shift() ?? new Promise((resolve) => claims.push(resolve));
}
