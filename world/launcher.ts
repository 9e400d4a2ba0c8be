import type { ChildProcess } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from "electron";
import { _electron, chromium, type ElectronApplication, type Page } from "playwright-core";
import { electronProgram } from "../tools/electron.ts";

/** Opens the built launcher without a display and hands out its very window, for tests, pictures and timing. */

const DIST = join(import.meta.dirname, "../dist");

/** Electron's switches for a window that needs no display. */
export const UNSEEN = [
  "--ozone-platform=headless",
  "--enable-unsafe-swiftshader",
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
];

export type Opening = {
  /** The data folder; without one a fresh folder, removed again at the end. */
  data?: string;
  /** Opens on the player's own data folder. */
  ownData?: boolean;
  env?: Record<string, string | undefined>;
  args?: readonly string[];
  size?: { width: number; height: number };
  /** The built launcher to run: `dist`, or a copy with other shipped files. */
  app?: string;
  /** A packaged launcher's program, which needs no Electron around it. */
  program?: string;
  /** The folder it is started in. */
  cwd?: string;
};

type Question = MessageBoxOptions & OpenDialogOptions & SaveDialogOptions;

/** A dialog of the system's, which the launcher has opened and waits for. */
type SystemDialog = Question & {
  /** Presses one of its buttons, in a file dialog after choosing these files. */
  press(button: string, ...files: string[]): Promise<void>;
};

export type Launcher = {
  page: Page;
  data: string;
  process: ChildProcess;
  /** Electron's own side of the launcher. */
  main: ElectronApplication;
  /** The next file dialog or message box that opens, or has opened since the last one asked for. */
  dialog(): Promise<SystemDialog>;
  /** Drops files of this computer on an element. */
  drop(selector: string, files: readonly string[]): Promise<void>;
  close(): Promise<void>;
};

type Asked = { method: string; options: Question; answer(result: never): void };
declare global {
  var asked: Asked[];
}

/** From now on the system's dialogs wait for `nextDialog`. */
const holdDialogs = (main: ElectronApplication): Promise<void> =>
  main.evaluate(({ dialog }) => {
    globalThis.asked = [];
    for (const method of ["showMessageBox", "showOpenDialog", "showSaveDialog"] as const) {
      dialog[method] = (...args: unknown[]) =>
        new Promise<never>((answer) => {
          globalThis.asked.push({ method, options: args.at(-1) as Question, answer });
        });
    }
  });

/** What the system's dialog answers, or an error for what it wouldn't let its user do. */
function answerTo(method: string, options: Question, button: string, files: string[]): unknown {
  if (method === "showMessageBox") {
    const response = options.buttons?.indexOf(button) ?? -1;
    if (response < 0) throw new Error(`"${options.message}" has the buttons ${options.buttons}.`);
    return { response, checkboxChecked: false };
  }
  const canceled = button === "Cancel";
  const usual = method === "showSaveDialog" ? "Save" : "Open";
  if (!canceled && button !== (options.buttonLabel ?? usual)) throw new Error(`There is no "${button}".`);
  if (method === "showSaveDialog") return { canceled, filePath: canceled ? "" : files[0] };

  const { properties = [], filters = [] } = options;
  const endings = filters.flatMap(({ extensions }) => extensions);
  for (const file of files) {
    const isFolder = existsSync(file) && statSync(file).isDirectory();
    const fits =
      !endings.length || endings.some((one) => one === "*" || file.toLowerCase().endsWith(`.${one}`));
    if (!existsSync(file) || !(isFolder ? properties.includes("openDirectory") : fits))
      throw new Error(`The dialog doesn't offer ${file}.`);
  }
  return { canceled, filePaths: canceled ? [] : files };
}

async function nextDialog(main: ElectronApplication): Promise<SystemDialog> {
  const next = await main.evaluateHandle(async () => {
    const until = Date.now() + 20_000;
    while (!globalThis.asked.length) {
      if (Date.now() > until) throw new Error("The launcher opened no dialog.");
      await new Promise((wait) => setTimeout(wait, 5));
    }
    return globalThis.asked.shift()!;
  });
  const { method, options } = await next.evaluate(({ method, options }) => ({ method, options }));
  return {
    ...options,
    press: (button, ...files) =>
      next.evaluate(
        (asked, result) => asked.answer(result as never),
        answerTo(method, options, button, files),
      ),
  };
}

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

/** A press that closes its window, which may be gone before the browser has confirmed the press. */
export async function closeBy(window: Page, press: () => Promise<void>): Promise<void> {
  await Promise.all([window.waitForEvent("close"), press().catch(() => {})]);
}

export async function endProcess(process: ChildProcess): Promise<void> {
  if (process.exitCode !== null || process.signalCode !== null) return;
  const ended = new Promise((done) => process.once("exit", done));
  process.kill("SIGTERM");
  const late = setTimeout(() => process.kill("SIGKILL"), 5000);
  await ended;
  clearTimeout(late);
}

/** The window of a launcher that something else has started, which tells where to find it in what it prints. */
export async function windowOf(output: () => string, patience = 30_000): Promise<Page> {
  const until = Date.now() + patience;
  for (;;) {
    const [, address] = /DevTools listening on (\S+)\s/.exec(output()) ?? [];
    if (address) {
      const context = (await chromium.connectOverCDP(address)).contexts()[0]!;
      return context.pages()[0] ?? (await context.waitForEvent("page"));
    }
    if (Date.now() > until) throw new Error(`No launcher's window opened.\n${output()}`);
    await new Promise((wait) => setTimeout(wait, 20));
  }
}

export async function openLauncher(opening: Opening = {}): Promise<Launcher> {
  const fresh = !opening.data && !opening.ownData;
  const data = fresh ? mkdtempSync(join(tmpdir(), "launcher-")) : (opening.data ?? "");
  const main = await _electron.launch({
    executablePath: opening.program ?? (await electronProgram()),
    args: [
      ...UNSEEN,
      ...(opening.program ? [] : [opening.app ?? DIST]),
      ...(data ? [`--user-data-dir=${data}`] : []),
      ...(opening.args ?? []),
    ],
    cwd: opening.cwd,
    env: { ...process.env, ...opening.env } as Record<string, string>,
  });
  const child = main.process();
  await holdDialogs(main);
  const page = await main.firstWindow();
  // The page tells the platform once it has drawn its first record.
  await page.waitForFunction(() => document.querySelector("#platform-name")?.textContent !== "Loading…");
  if (opening.size) await page.setViewportSize(opening.size);
  return {
    page,
    data,
    process: child,
    main,
    dialog: () => nextDialog(main),
    drop: (selector, files) => dropFiles(page, selector, files),
    async close() {
      await endProcess(child);
      // Electron's helpers end a moment after it, and still write.
      if (fresh) rmSync(data, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
