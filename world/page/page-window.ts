/*
 * Runs the built page in Electron with a small host program, while the test plays the main
 * process. `pageWindows` bundles the host and the bridge into a temporary folder, starts Electron
 * once and hands out windows through `open`. Requests travel from the bridge through
 * `answerRequest` to the current answers, and events go the other way through `push`. Released
 * windows are kept and reused, with new answers and empty lists each time. Call `close` at the end
 * to stop Electron and remove the folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { cp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { _electron, type ElectronApplication, type Page } from "playwright-core";
import type { Channel } from "../../src/app/channels.ts";
import type { Events } from "../../src/main/events.ts";
import type { StateRecord } from "../../src/main/state-record.ts";
import { PAGE } from "../../src/main/window/page-origin.ts";
import { electronProgram } from "../../tools/electron.ts";
import { DIST, endProcess, forTests, type Opening, UNSEEN } from "../launcher.ts";
import { stateRecord } from "./page-state.ts";

const from = (name: string): string => join(import.meta.dirname, name);

/**
 * Handlers by channel; they get the request's arguments spread out and may return a promise.
 */
type Answers = Partial<Record<Channel, (...args: unknown[]) => unknown>>;

export type PageWindow = {
  page: Page;
  /** Every request the page has made, oldest first. */
  requests: { channel: Channel; args: unknown[] }[];
  /** What the page logged as an error or threw. */
  faults: string[];
  /**
   * The payload crosses into the page by `evaluate`, so it must be serializable.
   */
  push<E extends keyof Events>(event: E, payload: Events[E]): Promise<void>;
  /** Hands the window to the next test, which opens it twice as fast as a new one. */
  release(): void;
};

type Options = {
  /** The record `state` answers with; change it between requests to tell the page news. */
  record?: StateRecord;
  /**
   * Laid over the standard answers from `answerWith`, so an entry here replaces the one for the
   * same channel, even `state`.
   */
  answers?: Answers;
  width?: number;
  height?: number;
  query?: string;
  reducedMotion?: boolean;
};

/** The built launcher's page in Electron, without its main process: the test answers its requests. */
export async function pageWindows({ scale }: Pick<Opening, "scale"> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "launcher-page-"));
  const own = { bundle: true, write: false } as const;
  // The host stays CommonJS and finds the page through `__dirname`, so the copy must lie in `page`
  // beside `main.cjs`. The bridge is an `iife` because it is injected as a plain script.
  const [host, bridge] = await Promise.all([
    build({ ...own, entryPoints: [from("page-host.ts")], platform: "node", external: ["electron"] }),
    build({ ...own, entryPoints: [from("page-teko.ts")], format: "iife" }),
    cp(join(DIST, "page"), join(folder, "page"), { recursive: true }),
  ]);
  writeFileSync(join(folder, "main.cjs"), host.outputFiles[0]!.text);
  writeFileSync(
    join(folder, "package.json"),
    JSON.stringify({ name: "page", version: "0", main: "main.cjs" }),
  );
  const electron = await _electron.launch({
    executablePath: await electronProgram(),
    args: [...UNSEEN, ...forTests(scale), folder, `--user-data-dir=${join(folder, "data")}`],
  });
  const script = bridge.outputFiles[0]!.text;
  // Windows given back by `release`, the latest reused first.
  const idle: Awaited<ReturnType<typeof makeWindow>>[] = [];
  return {
    /** The pictures that the page is served. */
    assets: join(folder, "page", "assets"),
    async open({ width = 1080, height = 760, query = "", reducedMotion = true, ...answers }: Options = {}) {
      const window = idle.pop() ?? (await makeWindow(electron, script));
      const { page } = window;
      // What the last test's page still asks for isn't this one's.
      await page.goto("about:blank");
      // Must come before the page is loaded below, whose first requests already need these
      // answers.
      const { requests, faults } = window.answerWith(answers);
      await page.setViewportSize({ width, height });
      await page.emulateMedia({ reducedMotion: reducedMotion ? "reduce" : "no-preference" });
      await page.goto(`${PAGE}${query}`);
      await page.waitForFunction(() => document.getElementById("platform-name")?.textContent !== "Loading…");
      const open: PageWindow = {
        page,
        requests,
        faults,
        push: (event, payload) =>
          page.evaluate(
            ([name, value]) =>
              (globalThis as unknown as { pushEvent(n: string, v: unknown): void }).pushEvent(name, value),
            [event, payload] as const,
          ),
        // From here on the next `open` may navigate this window, so its holder must be done with
        // it.
        release: () => void idle.push(window),
      };
      return open;
    },
    async close() {
      // The process goes first, because its user data lies in the folder removed next.
      await endProcess(electron.process());
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/**
 * Does what is needed once per window: the exposed function and the init script outlast
 * navigation, so a reused window needs neither again.
 */
async function makeWindow(electron: ElectronApplication, bridge: string) {
  await electron.evaluate(({ session }) => session.defaultSession.clearStorageData());
  // Waiting starts before the window is made, or its event could be missed.
  const opened = electron.waitForEvent("window");
  // Its own title bar would bring Electron's menu along, which needs a display.
  await electron.evaluate(
    ({ BrowserWindow }) => void new BrowserWindow({ frame: false }).loadURL("about:blank"),
  );
  const page = await opened;
  // `answerRequest` and the listeners read these variables at each call, which lets `answerWith`
  // swap them under a living page.
  let replies: Answers = {};
  let requests: PageWindow["requests"] = [];
  let faults: string[] = [];
  await page.exposeFunction("answerRequest", async (channel: Channel, args: unknown[]) => {
    requests.push({ channel, args });
    try {
      const answer = replies[channel];
      // Caught just below, so it reaches the page as a rejected request instead of failing the
      // test directly.
      if (!answer) throw new Error(`This test has no answer to ${channel}.`);
      return { result: await answer(...args) };
    } catch (error) {
      return { error: String(error) };
    }
  });
  // Runs ahead of the page's own scripts on each load, so `teko` is there when they start.
  await page.addInitScript(bridge);
  page.setDefaultTimeout(15_000);
  page.on("pageerror", (error) => faults.push(String(error)));
  page.on("console", (message) => {
    if (message.type() === "error") faults.push(message.text());
  });
  return {
    page,
    answerWith({ record = stateRecord(), answers = {} }: Pick<Options, "record" | "answers">) {
      replies = {
        state: () => record,
        "window-state": () => ({ fullscreen: false, maximized: false, minimized: false }),
        "jukebox-window-state": () => false,
        "save-prompts": () => undefined,
        "gc-adapter-status": () => ({ present: false }),
        ...answers,
      };
      // New arrays rather than emptied ones, so the lists an earlier test holds keep their
      // contents.
      requests = [];
      faults = [];
      return { requests, faults };
    },
  };
}
