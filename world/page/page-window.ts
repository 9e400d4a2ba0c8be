import { mkdtempSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { build } from "esbuild";
import { type Browser, chromium, type Page } from "playwright-core";
import type { Channel, EventName, PayloadOf } from "../../src/main/bridge.ts";
import type { StateRecord } from "../../src/main/state-record.ts";
import { PAGE_ORIGIN, PAGE_TYPES } from "../../src/main/window/page-origin.ts";
import { buildPage } from "../../tools/build.ts";
import { stateRecord } from "./page-state.ts";

type Answers = Partial<Record<Channel, (...args: unknown[]) => unknown>>;

export type PageWindow = {
  page: Page;
  /** Every request the page has made, oldest first. */
  requests: { channel: Channel; args: unknown[] }[];
  /** What the page logged as an error or threw. */
  faults: string[];
  push<E extends EventName>(event: E, payload: PayloadOf<E>): Promise<void>;
  /** Hands the window to the next test, which opens it twice as fast as a new one. */
  release(): void;
};

type Options = {
  /** The record `state` answers with; change it between requests to tell the page news. */
  record?: StateRecord;
  answers?: Answers;
  width?: number;
  height?: number;
  query?: string;
  reducedMotion?: boolean;
};

const FEATURES_OFF = [
  // Each window would start processes for an address bar that nobody uses.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "SpareRendererForSitePerProcess",
  // This list takes the place of Playwright's own, of which these bear on loading and closing pages.
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "PaintHolding",
  "MediaRouter",
  "OptimizationHints",
  "NetworkTimeServiceQuerying",
].join();

/** The launcher's real page in a real browser, without a main process: the test answers its requests. */
export async function pageWindows() {
  const folder = mkdtempSync(join(tmpdir(), "launcher-page-"));
  const [browser, bridge] = await Promise.all([
    chromium.launch({
      executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium",
      args: ["--no-sandbox", "--enable-unsafe-swiftshader", `--disable-features=${FEATURES_OFF}`],
    }),
    build({
      entryPoints: [join(import.meta.dirname, "page-teko.ts")],
      bundle: true,
      format: "iife",
      write: false,
    }),
    buildPage(folder),
  ]);
  const script = bridge.outputFiles[0]!.text;
  const idle: Awaited<ReturnType<typeof makeWindow>>[] = [];
  return {
    async open({ width = 1080, height = 760, query = "", reducedMotion = true, ...answers }: Options = {}) {
      const window = idle.pop() ?? (await makeWindow(browser, folder, script));
      const { page } = window;
      const { requests, faults } = window.answerWith(answers);
      await page.setViewportSize({ width, height });
      await page.emulateMedia({ reducedMotion: reducedMotion ? "reduce" : "no-preference" });
      await page.goto(`${PAGE_ORIGIN}/index.html${query}`);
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
        release: () => void idle.push(window),
      };
      return open;
    },
    async close() {
      await browser.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

async function makeWindow(browser: Browser, folder: string, bridge: string) {
  const context = await browser.newContext();
  await context.route(`${PAGE_ORIGIN}/**`, async (route) => {
    const file = join(folder, decodeURIComponent(new URL(route.request().url()).pathname));
    const body = await readFile(file).catch(() => null);
    if (!body) return route.fulfill({ status: 404 });
    return route.fulfill({ body, contentType: PAGE_TYPES[extname(file)] });
  });

  let replies: Answers = {};
  let requests: PageWindow["requests"] = [];
  let faults: string[] = [];
  await context.exposeFunction("answerRequest", async (channel: Channel, args: unknown[]) => {
    requests.push({ channel, args });
    try {
      const answer = replies[channel];
      if (!answer) throw new Error(`This test has no answer to ${channel}.`);
      return { result: await answer(...args) };
    } catch (error) {
      return { error: (error as Error).message };
    }
  });
  await context.addInitScript(bridge);
  const page = await context.newPage();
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
      requests = [];
      faults = [];
      return { requests, faults };
    },
  };
}
