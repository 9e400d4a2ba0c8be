/*
 * Connects three sides: the page, the preload script and the main process. An exposed object stays
 * here in `api`; the page gets only its outline, and its calls come back as events that are
 * answered by number. Requests to the main process go out through shellSend and come in through
 * shellReceive, with invoke() matched to its answer by id. Dropped files are held until shellPaths
 * brings their paths. The preload script runs last, when all of this is in place.
 */
import { fromBytes, type Packed, pack, toText, unpack } from "../values.ts";

/**
 * Runs in a world of its own beside the page's: what `require("electron")` gives the preload script.
 * The build puts the preload script itself at the end.
 */
declare const SHELL_SECRET: string;
declare const SHELL_ROAD: string;
declare const SHELL_PRELOAD: (electron: unknown) => void;

declare global {
  var shellSend: (text: string) => void;
  var shellReceive: (text: string) => void;
}

type Call = { call: number; path: string[]; args: unknown[]; functions: [number, number][] };
type Listener = (event: unknown, ...args: unknown[]) => void;

const toPage = (detail: unknown): boolean =>
  window.dispatchEvent(new CustomEvent(`${SHELL_SECRET}-page`, { detail }));

const api: Record<string, unknown> = {};

/**
 * An object with name "x" and a function run becomes fields: name with the value "x", and run as
 * the text "function". Arrays go over whole as values; nothing looks for functions inside them.
 */
function outline(value: unknown): unknown {
  if (typeof value === "function") return "function";
  if (value === null || typeof value !== "object" || Array.isArray(value)) return { value };
  return { fields: Object.entries(value).map(([name, field]) => [name, outline(field)]) };
}

function textOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

window.addEventListener(`${SHELL_SECRET}-call`, (event) => {
  const { call, path, args, functions } = (event as CustomEvent<Call>).detail;
  // The page sends null where an argument was a function. A function put in that place passes what
  // it is given back to the page and returns nothing.
  for (const [place, callback] of functions) {
    args[place] = (...given: unknown[]) => void toPage({ kind: "callback", callback, args: given });
  }
  const answer = (rest: object): boolean => toPage({ kind: "answer", call, ...rest });
  try {
    // The path ["launcher", "start"] leads to api.launcher.start, which is then called without its
    // owner as `this`.
    const method = path.reduce<unknown>((owner, name) => (owner as Record<string, unknown>)[name], api);
    const value = (method as (...given: unknown[]) => unknown)(...args);
    if (value instanceof Promise) {
      // This must go first: the page makes its promise on this answer, and the real one follows
      // under the same number.
      answer({ later: true });
      value.then(
        (result) => answer({ value: result }),
        (error) => answer({ error: textOf(error) }),
      );
    } else {
      answer({ value });
    }
  } catch (error) {
    answer({ error: textOf(error) });
  }
});

const contextBridge = {
  exposeInMainWorld(key: string, value: unknown): void {
    api[key] = value;
    toPage({ kind: "expose", key, shape: outline(value) });
  },
};

const listeners = new Map<string, Listener[]>();
const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
let requests = 0;

const post = (message: unknown): void => globalThis.shellSend(toText(pack(message)));

type Arrival = { channel: string; args: unknown[] } | { id: number; value?: unknown; error?: string };

function arrived(packed: Packed): void {
  const message = unpack(packed) as Arrival;
  if ("channel" in message) {
    for (const listener of listeners.get(message.channel) ?? []) listener({}, ...message.args);
    return;
  }
  const asked = waiting.get(message.id);
  waiting.delete(message.id);
  if (message.error === undefined) asked?.resolve(message.value);
  else asked?.reject(new Error(message.error));
}

// What waits for bytes must not be overtaken by what comes after it.
let before: Promise<void> | undefined;

globalThis.shellReceive = (text) => {
  const parcel = text.startsWith("/") ? text : undefined;
  // With nothing waiting, plain text is delivered at once; text starting with "/" is a path whose
  // bytes must be fetched first.
  if (!parcel && !before) return arrived({ text, parts: [] });
  const mine = (before ?? Promise.resolve()).then(async () => {
    if (!parcel) return arrived({ text, parts: [] });
    const answer = await fetch(SHELL_ROAD + parcel);
    arrived(fromBytes(new Uint8Array(await answer.arrayBuffer())));
  });
  // A failed fetch is logged and the queue goes on. `before` is cleared only if nothing has joined
  // since, or later text would overtake.
  const done = mine.catch(console.error).then(() => {
    if (before === done) before = undefined;
  });
  before = done;
};

const ipcRenderer = {
  invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const id = ++requests;
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      post({ id, channel, args });
    });
  },
  send: (channel: string, ...args: unknown[]): void => post({ channel, args }),
  on(channel: string, listener: Listener) {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    return ipcRenderer;
  },
};

// The browser tells a dropped file's path only to the main process, later than the page asks for it. So a
// drop waits until the paths are here and then happens once more.
const paths = new Map<string, string>();
/**
 * The replayed drop may hand out other File objects, so files are known by these three values; two
 * alike in all three share one entry.
 */
const nameOf = (file: File): string => JSON.stringify([file.name, file.size, file.lastModified]);
const drops: { event: DragEvent; files: File[] }[] = [];

declare global {
  var shellDropped: File[];
  var shellPaths: (found: string[]) => void;
}

window.addEventListener(
  "drop",
  (event) => {
    const files = [...(event.dataTransfer?.files ?? [])];
    // A replayed drop is made by script, so its `isTrusted` is false and it passes on to the page
    // instead of being held again.
    if (!event.isTrusted || !files.length) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    drops.push({ event, files });
    globalThis.shellDropped = files;
    post({ notice: "drop" });
  },
  true,
);

// Drops are answered in the order they came. A file without a path gets "", the same as
// getPathForFile gives for one never dropped.
globalThis.shellPaths = (found) => {
  const drop = drops.shift();
  if (!drop) return;
  const dataTransfer = new DataTransfer();
  drop.files.forEach((file, index) => {
    paths.set(nameOf(file), found[index] ?? "");
    dataTransfer.items.add(file);
  });
  const { clientX, clientY } = drop.event;
  const target = document.elementFromPoint(clientX, clientY) ?? document.body;
  const again = { dataTransfer, clientX, clientY, bubbles: true, cancelable: true, composed: true };
  target.dispatchEvent(new DragEvent("drop", again));
};

const webUtils = {
  getPathForFile(file: unknown): string {
    if (!(file instanceof File)) throw new TypeError("getPathForFile needs a file.");
    return paths.get(nameOf(file)) ?? "";
  },
};

let zoom = 1;
const webFrame = {
  getZoomFactor: (): number => zoom,
  setZoomFactor: (factor: number): void => {
    zoom = factor;
  },
};
listeners.set("shell-zoom", [(_event, factor) => webFrame.setZoomFactor(factor as number)]);

for (const change of ["resize", "focus", "blur"])
  window.addEventListener(change, () => post({ notice: change }));
document.addEventListener("visibilitychange", () => post({ notice: "resize" }));

// Frames within the page don't run the preload script.
if (window === window.top) SHELL_PRELOAD({ contextBridge, ipcRenderer, webFrame, webUtils });
