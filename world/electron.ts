import { EventEmitter } from "node:events";
import { mkdirSync, mkdtempSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";

/**
 * What modules find in Electron's place where none runs: in their tests, the tools and the world's own programs.
 * Nothing opens, and every dialog is closed unanswered. Whoever needs another answer spies on it.
 */

type Handler = (request: Request) => Response | Promise<Response>;
type OwnRequest = RequestInit & { bypassCustomProtocolHandlers?: boolean };

const handlers = new Map<string, Handler>();

export const app = { isPackaged: false, getVersion: () => "1.0.0" };

export const protocol = {
  handle: (scheme: string, handler: Handler) => void handlers.set(scheme, handler),
};

/** The browser's cache, which the launcher's own requests meet too. */
const cached = new Map<string, Response>();

export const net = {
  /** A request meets the launcher's own handlers first, unless it asks to go past them. */
  async fetch(url: string, { bypassCustomProtocolHandlers, ...init }: OwnRequest = {}): Promise<Response> {
    const handler = !bypassCustomProtocolHandlers && handlers.get(new URL(url).protocol.slice(0, -1));
    if (handler) return handler(new Request(url, init));
    const kept = init.cache !== "no-store" && cached.get(url);
    if (kept) return kept.clone();
    const { status, headers, body } = await fetch(url, init);
    // Electron keeps the connection of an answer that is read no further, until the request is aborted.
    const open = body?.pipeThrough(new TransformStream(), { preventCancel: true });
    const answer = new Response(open, { status, headers });
    const keeps = init.cache !== "no-store" && headers.get("cache-control")?.startsWith("max-age");
    if (keeps) cached.set(url, answer.clone());
    return answer;
  },
};

export const session = { defaultSession: { resolveProxy: async (_url: string) => "DIRECT" } };

export const dialog = {
  showOpenDialog: async (..._: unknown[]) => ({ canceled: true, filePaths: [] as string[] }),
  showSaveDialog: async (..._: unknown[]) => ({ canceled: true, filePath: "" }),
  showMessageBox: async (..._: unknown[]) => ({ response: 0, checkboxChecked: false }),
};

export const clipboard = { writeText: async (_text: string) => {}, readText: async () => "" };

/** Where the player finds what went to the trash, each thing in a folder of its own. */
export const trash = join(tmpdir(), "trash");

export const shell = {
  openPath: async (_path: string) => "",
  openExternal: async (_url: string) => {},
  showItemInFolder: (_path: string) => {},
  async trashItem(path: string) {
    mkdirSync(trash, { recursive: true });
    renameSync(path, join(mkdtempSync(join(trash, "item-")), basename(path)));
  },
};

export const utilityProcess = {
  /** It ends at once. */
  fork(_file: string): EventEmitter {
    const program = new EventEmitter();
    setImmediate(() => program.emit("exit", 1));
    return program;
  },
};

const blockers = new Set<number>();
let lastBlocker = 0;
export const powerSaveBlocker = {
  start(_kind: string): number {
    blockers.add(++lastBlocker);
    return lastBlocker;
  },
  stop: (id: number) => blockers.delete(id),
};
/** Whether anything keeps the computer awake. */
export const isAwake = (): boolean => blockers.size > 0;

// Named by modules whose windows are only made in Electron itself.
export const BrowserWindow = {};
export const screen = {};
