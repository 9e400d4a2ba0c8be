import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { browserIn } from "./browser.ts";
import { SHELL } from "./built.mjs";
import { beganAt } from "./processes.ts";

/** Opens the built launcher without a display and hands out its very window, for tests, pictures and timing. */

const ROOT = join(import.meta.dirname, "..");

export type Opening = {
  /** The data folder; without one a fresh folder, removed again at the end. */
  data?: string;
  /** Opens on the player's own data folder. */
  ownData?: boolean;
  env?: Record<string, string | undefined>;
  args?: readonly string[];
  size?: { width: number; height: number };
  /** Leaves the launcher to itself for so many milliseconds: what drives it slows it down. */
  undisturbed?: number;
  /** The built launcher to run: `dist`, or a copy with other shipped files. */
  app?: string;
  /** The folder it is started in. */
  cwd?: string;
};

export type Launcher = {
  page: Page;
  data: string;
  process: ChildProcess;
  /** What the launcher has written to its output so far. */
  output(): string;
  /** The next file dialog or message box that opens, or has opened since the last one asked for. */
  dialog(): Promise<Page>;
  /** Drops files of this computer on an element. */
  drop(selector: string, files: readonly string[]): Promise<void>;
  close(): Promise<void>;
};

async function until<Value>(
  find: () => Value | undefined,
  what: string,
  process: ChildProcess,
): Promise<Value> {
  const deadline = Date.now() + 20_000;
  for (;;) {
    const found = find();
    if (found !== undefined) return found;
    if (process.exitCode !== null)
      throw new Error(`The launcher ended with ${process.exitCode} before ${what}.`);
    if (Date.now() > deadline) throw new Error(`The launcher opened without ${what}.`);
    await new Promise((wait) => setTimeout(wait, 5));
  }
}

const isDialog = (page: Page): boolean => page.url().startsWith("https://dialog.invalid/");

async function dropFiles(page: Page, selector: string, files: readonly string[]): Promise<void> {
  const box = await page.locator(selector).boundingBox();
  if (!box) throw new Error(`Nothing to drop on at ${selector}.`);
  const place = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: [...files], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, ...place, data });
  }
  await session.detach();
}

/** Waits until nothing on the page moves any more, for a picture of it; what turns for ever doesn't count. */
export const atRest = (page: Page): Promise<unknown> =>
  page.evaluate(async () => {
    await document.fonts.ready;
    const moving = document
      .getAnimations()
      .filter((one) => one.effect?.getComputedTiming().endTime !== Infinity);
    await Promise.all(moving.map((one) => one.finished.catch(() => {})));
  });

async function endProcess(process: ChildProcess): Promise<void> {
  if (process.exitCode !== null || process.signalCode !== null) return;
  const ended = new Promise((done) => process.once("exit", done));
  process.kill("SIGTERM");
  const late = setTimeout(() => process.kill("SIGKILL"), 5000);
  await ended;
  clearTimeout(late);
}

/** A press that closes its window, which may be gone before the browser has confirmed the press. */
export async function closeBy(dialog: Page, press: () => Promise<void>): Promise<void> {
  await Promise.all([dialog.waitForEvent("close"), press().catch(() => {})]);
}

export async function openLauncher(opening: Opening = {}): Promise<Launcher> {
  const fresh = !opening.data && !opening.ownData;
  const data = fresh ? mkdtempSync(join(tmpdir(), "launcher-")) : (opening.data ?? "");
  const folder = data ? [`--user-data-dir=${data}`] : [];
  const args = [...folder, "--headless", "--driven", ...(opening.args ?? [])];
  const child = spawn(process.execPath, [SHELL, opening.app ?? join(ROOT, "dist"), ...args], {
    cwd: opening.cwd,
    env: { ...process.env, ...opening.env },
    stdio: ["ignore", "pipe", "pipe"],
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) stream.on("data", (text) => (output += text));

  try {
    if (opening.undisturbed) await new Promise((wait) => setTimeout(wait, opening.undisturbed));
    const address = await until(() => /DevTools listening on (\S+)/.exec(output)?.[1], "its window", child);
    const browser = await chromium.connectOverCDP(address);
    const pid = browserIn(join(data, "browser"));
    const context: BrowserContext = browser.contexts()[0]!;
    const page = await until(
      () => context.pages().find((one) => one.url().startsWith("https:")),
      "its page",
      child,
    );
    await page.waitForLoadState();
    // The page tells the platform once it has drawn its first record.
    await page.waitForFunction(() => document.querySelector("#platform-name")?.textContent !== "Loading…");
    const dialogs = new Set<Page>();
    if (opening.size) await page.setViewportSize(opening.size);
    return {
      page,
      data,
      process: child,
      output: () => output,
      async dialog() {
        // One that has its answer may still be closing.
        const isNext = (one: Page): boolean => isDialog(one) && !dialogs.has(one);
        const open = await until(() => context.pages().find(isNext), "a dialog", child);
        dialogs.add(open);
        await open.locator("footer:visible").waitFor();
        return open;
      },
      drop: (selector, files) => dropFiles(page, selector, files),
      async close() {
        await browser.close();
        await endProcess(child);
        // The browser of a launcher that was killed still writes for a moment.
        while (beganAt(pid)) await new Promise((wait) => setTimeout(wait, 10));
        if (fresh) rmSync(data, { recursive: true, force: true });
      },
    };
  } catch (error) {
    await endProcess(child);
    throw new Error(`${error instanceof Error ? error.message : error}\n${output}`);
  }
}
