import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from "electron";
import { _electron, chromium, type ElectronApplication, type Page } from "playwright-core";
import { electronProgram } from "../tools/electron.ts";

/** Opens the built launcher without a display and hands out its very window, for tests, pictures and timing. */

export const DIST = join(import.meta.dirname, "../dist");

/** Electron's switches for a window that needs no display. */
export const UNSEEN = [
  "--ozone-platform=headless",
  // Otherwise a first graphics process fails, and is replaced while the page already asks it for pictures.
  "--use-gl=angle",
  "--use-angle=swiftshader-webgl",
  "--enable-unsafe-swiftshader",
  // Chromium drops presses until a new page's first picture, which a test can be too quick for.
  "--allow-pre-commit-input",
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
];

/**
 * What makes a window cheap for the processor, which does a graphics card's work in tests too: a quarter of the pixels,
 * and one process less. Tests that tell faint words from clear ones, or one pixel from two, need all pixels.
 */
export const forTests = (scale = 0.5): string[] =>
  process.env.VITEST
    ? [`--force-device-scale-factor=${scale}`, "--enable-features=NetworkServiceInProcess2"]
    : [];

export type Opening = {
  /** The data folder; without one a fresh folder, removed again at the end. */
  data?: string;
  /** Opens on the player's own data folder. */
  ownData?: boolean;
  env?: Record<string, string | undefined>;
  args?: readonly string[];
  size?: { width: number; height: number };
  /** How many pixels its pictures have in tests; see `forTests`. */
  scale?: number;
  /** The built launcher to run: `dist`, or a copy with other shipped files. */
  app?: string;
  /** A packaged launcher's program, which needs no Electron around it. */
  program?: string;
  /** The folder it is started in. */
  cwd?: string;
};

/** What Electron itself keeps in the data folder, beside the launcher's own files, or is just writing there. */
export const isElectrons = (name: string): boolean => /^([A-Z]|blob_storage$|\.org\.chromium\.)/.test(name);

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

/** Electron's main process can lose the answer to a question, so the question has to bear being asked again. */
async function ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await question();
    } catch (error) {
      if (!String(error).includes("promise was garbage collected")) throw error;
    }
  }
}

/** From now on the system's dialogs wait for `dialogOf`. */
const holdDialogs = (main: ElectronApplication): Promise<void> =>
  ask(() =>
    main.evaluate(({ dialog }) => {
      globalThis.asked = [];
      for (const method of ["showMessageBox", "showOpenDialog", "showSaveDialog"] as const) {
        dialog[method] = (...args: unknown[]) =>
          new Promise<never>((answer) => {
            globalThis.asked.push({ method, options: args.at(-1) as Question, answer });
          });
      }
    }),
  );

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

/** The dialog of this number since the start, once it is open. */
async function dialogOf(main: ElectronApplication, number: number): Promise<SystemDialog> {
  const until = Date.now() + 20_000;
  for (;;) {
    const found = await ask(() =>
      main.evaluate((_electron, at) => {
        const dialog = globalThis.asked[at];
        return dialog && { method: dialog.method, options: dialog.options };
      }, number),
    );
    if (found) {
      const press = (button: string, ...files: string[]) => {
        const answer = answerTo(found.method, found.options, button, files);
        return ask(() =>
          main.evaluate((_electron, [at, given]) => globalThis.asked[at]!.answer(given as never), [
            number,
            answer,
          ] as const),
        );
      };
      return { ...found.options, press };
    }
    if (Date.now() > until) throw new Error("The launcher opened no dialog.");
    await new Promise((wait) => setTimeout(wait, 20));
  }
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

/** Ends Electron with all its helpers, which hold its output open and write into its data folder until then. */
export async function endProcess(process: ChildProcess): Promise<void> {
  const streams = [process.stdout!, process.stderr!].filter((stream) => !stream.closed);
  const closed = Promise.all(streams.map((stream) => once(stream, "close")));
  process.kill("SIGTERM");
  const late = setTimeout(() => process.kill("SIGKILL"), 5000);
  await closed;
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

async function firstDrawn(main: ElectronApplication): Promise<Page> {
  await holdDialogs(main);
  const page = await main.firstWindow();
  // The page tells the platform once it has drawn its first record.
  await page.waitForFunction(() => document.querySelector("#platform-name")?.textContent !== "Loading…");
  return page;
}

export async function openLauncher(opening: Opening = {}): Promise<Launcher> {
  const fresh = !opening.data && !opening.ownData;
  const data = fresh ? mkdtempSync(join(tmpdir(), "launcher-")) : (opening.data ?? "");
  const main = await _electron.launch({
    executablePath: opening.program ?? (await electronProgram()),
    args: [
      ...UNSEEN,
      ...forTests(opening.scale),
      ...(opening.program ? [] : [opening.app ?? DIST]),
      ...(data ? [`--user-data-dir=${data}`] : []),
      ...(opening.args ?? []),
    ],
    cwd: opening.cwd,
    env: { ...process.env, ...opening.env } as Record<string, string>,
  });
  const child = main.process();
  const page = await firstDrawn(main).catch(async (error) => {
    await endProcess(child);
    throw error;
  });
  if (opening.size) await page.setViewportSize(opening.size);
  let dialogs = 0;
  return {
    page,
    data,
    process: child,
    main,
    dialog: () => dialogOf(main, dialogs++),
    drop: (selector, files) => dropFiles(page, selector, files),
    async close() {
      await endProcess(child);
      if (fresh) rmSync(data, { recursive: true, force: true });
    },
  };
}
