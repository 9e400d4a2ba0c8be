/*
 * Shows file dialogs and message boxes as pages in windows of their own. Each public function
 * turns Electron's options into a plain question and passes it to ask, which opens the window
 * centred over a parent. The page fetches the question, browses folders through list and look, and
 * sends back one answer. That answer, or undefined when the window closes first, is then
 * translated into Electron's return value.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { basename, dirname, extname, join, parse, resolve } from "node:path";
import type {
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from "electron";
import { app } from "./app.ts";
import { BrowserWindow } from "./window.ts";

/** File dialogs and message boxes: small windows of the shell's own, in the launcher's colours. */

export type FileEntry = { name: string; folder: boolean; size: number; changed: number };
/**
 * The parent is null at the root of a drive or file system. When a problem is given, the entries
 * are empty.
 */
export type Listing = { folder: string; parent: string | null; entries: FileEntry[]; problem?: string };
export type Filter = { name: string; extensions: string[] };

export type FileQuestion = {
  kind: "open" | "save" | "folder";
  title: string;
  button: string;
  several: boolean;
  canMakeFolders: boolean;
  filters: Filter[];
  folder: string;
  name: string;
  places: { name: string; folder: string }[];
};

export type MessageQuestion = Required<
  Pick<MessageBoxOptions, "type" | "title" | "message" | "detail" | "buttons" | "defaultId" | "checkboxLabel">
> & { kind: "message"; checkboxChecked: boolean };

/**
 * The theme and game are read from the parent's page when the dialog opens, so the dialog can
 * match it.
 */
type Question = (FileQuestion | MessageQuestion) & { theme: string; game: string };

/** What the dialog's page asks while it is open. */
export type Asks = {
  /**
   * The keys of this type double as the channel names the page calls, so renaming one changes what
   * the page has to ask for.
   */
  question: () => Question;
  list: (folder: string) => Listing;
  /** What a typed name means: a folder to go to, a file that is there, or nothing yet. */
  look: (folder: string, name: string) => { path: string; kind: "folder" | "file" | "none" };
  makeFolder: (folder: string, name: string) => string;
  fit: (height: number) => void;
  answer: (value: unknown) => void;
};

type Parent = BrowserWindow | undefined;

/**
 * The window's requests to this address are answered by servePage, not by a network host. The test
 * driver in drive.ts recognises dialogs by the same address, so both have to change together.
 */
const ADDRESS = "https://dialog.invalid/";

function list(wanted: string): Listing {
  const folder = resolve(wanted);
  // At the root, dirname would give the root again, so null marks the end: "/home" has the parent
  // "/", and "/" has none.
  const parent = parse(folder).root === folder ? null : dirname(folder);
  try {
    // Names with a leading dot are left out. Folders come before files, and numbers compare by
    // value, so "disc 2" stands before "disc 10".
    const entries = readdirSync(folder, { withFileTypes: true })
      .filter((entry) => !entry.name.startsWith("."))
      .flatMap((entry): FileEntry[] => {
        // This follows links, so a link to a folder is listed as a folder. A link to nowhere gives
        // undefined and drops out of the list.
        const found = statSync(join(folder, entry.name), { throwIfNoEntry: false });
        if (!found) return [];
        return [{ name: entry.name, folder: found.isDirectory(), size: found.size, changed: found.mtimeMs }];
      })
      .sort(
        (a, b) =>
          Number(b.folder) - Number(a.folder) || a.name.localeCompare(b.name, undefined, { numeric: true }),
      );
    return { folder, parent, entries };
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === "ENOENT";
    return {
      folder,
      parent,
      entries: [],
      problem: missing ? "This folder doesn't exist." : "This folder can't be opened.",
    };
  }
}

function look(folder: string, name: string): ReturnType<Asks["look"]> {
  // A tilde means the home folder only when it stands alone or before a slash, so "~/discs" is
  // expanded and "~old" is an ordinary name. An absolute name overrides the folder: "/games" with
  // "xd.iso" gives "/games/xd.iso", but with "/tmp" it gives "/tmp".
  const path = resolve(folder, name.replace(/^~(?=$|[\\/])/, app.getPath("home")));
  const found = statSync(path, { throwIfNoEntry: false });
  return { path, kind: !found ? "none" : found.isDirectory() ? "folder" : "file" };
}

/**
 * Also the list of what may be served: a file with another ending gets a 404 even if it exists.
 */
const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".css": "text/css",
  ".woff2": "font/woff2",
};

function servePage(request: Request): Response {
  const { pathname } = new URL(request.url);
  // Only the last part of the path counts, so a request can't climb out of this one folder:
  // "/a/b.css" looks for "b.css" directly in "inside".
  const file = join(__dirname, "inside", pathname === "/" ? "dialog.html" : basename(pathname));
  const type = TYPES[extname(file)];
  if (!type || !existsSync(file)) return new Response(null, { status: 404 });
  return new Response(readFileSync(file), { headers: { "content-type": type } });
}

/** Opens a dialog over its parent and gives what the player answers; nothing when it is just closed. */
async function ask(parent: Parent, question: FileQuestion | MessageQuestion): Promise<unknown> {
  if (!app.isReady()) throw new Error("A dialog can only be shown once the application is ready.");
  // For tests that ask hundreds of questions, where a window for each would take minutes.
  if (app.commandLine.hasSwitch("close-dialogs")) return undefined;
  const over = parent ?? BrowserWindow.getAllWindows()[0];
  const dressed = over?.webContents.executeJavaScript("({ ...document.documentElement.dataset })");
  // Without a window, or when the script fails there, the result is an empty object and both
  // defaults apply.
  const { theme = "dark", game = "colosseum" } = ((await dressed?.catch(() => ({}))) ?? {}) as Record<
    string,
    string
  >;
  const size = question.kind === "message" ? { width: 480, height: 240 } : { width: 780, height: 540 };
  const around = over?.getBounds() ?? { x: 0, y: 0, width: 1080, height: 760 };
  // A message box 480 wide over a window at x 100 that is 1080 wide lands at 100 + (1080 - 480) /
  // 2 = 400.
  const x = Math.round(around.x + (around.width - size.width) / 2);
  const y = Math.round(around.y + (around.height - size.height) / 2);

  return new Promise((done) => {
    const asks: Asks = {
      question: () => ({ ...question, theme, game }),
      list,
      look,
      makeFolder(folder, name) {
        // Reduces the name to its last part, so the new folder lies directly in the one shown. A
        // name that is taken makes mkdirSync throw, and the error goes back to the caller.
        const made = join(folder, basename(name));
        mkdirSync(made);
        return made;
      },
      // The page reports the height it needs. The width stays fixed, and the height is rounded up
      // and capped at 700: 312.4 becomes 313.
      fit: (height) => window.setSize(size.width, Math.min(Math.ceil(height), 700)),
      answer(value) {
        // The answer has to come before the window is destroyed: closing also calls done, with
        // undefined, and the first call decides.
        done(value);
        window.destroy();
      },
    };
    const backgroundColor = theme === "light" ? "#f4eff7" : "#1a1420";
    const preload = join(__dirname, "inside", "dialog.js");
    const window = new BrowserWindow(
      { ...size, x, y, backgroundColor, webPreferences: { preload } },
      {
        answer: servePage,
        call: (channel, args) => (asks[channel as keyof Asks] as (...given: unknown[]) => unknown)(...args),
      },
    );
    // Focus given to the parent is passed on to the dialog, which makes it behave as modal. The
    // listener is taken off on closing, otherwise the parent would keep focusing a window that is
    // gone.
    const forward = (): void => window.focus();
    over?.on("focus", forward);
    window.on("closed", () => {
      over?.off("focus", forward);
      done(undefined);
    });
    window.loadURL(ADDRESS).catch(() => {});
  });
}

/** Electron takes the parent window first, or leaves it out. */
function withParent<Options>(args: [Options] | [unknown, Options]): [Parent, Options] {
  // The count of arguments decides, not their values, so an explicit null or undefined parent
  // works too and is treated as none.
  return args.length === 2 ? [(args[0] as Parent) ?? undefined, args[1]] : [undefined, args[0]];
}

const places = (): FileQuestion["places"] =>
  (["home", "desktop", "documents", "downloads"] as const)
    .map((place) => ({ name: place[0]!.toUpperCase() + place.slice(1), folder: app.getPath(place) }))
    .concat({ name: "Computer", folder: parse(process.cwd()).root })
    .filter(({ folder }) => existsSync(folder));

/**
 * Splits a default path into a folder to show and a name to fill in. An existing folder "/discs"
 * gives that folder and no name; "/discs/xd.iso" gives "/discs" and "xd.iso", whether or not the
 * file exists. Relative paths start at the home folder, and no path means the home folder itself.
 */
function startAt(path: string | undefined): { folder: string; name: string } {
  const whole = resolve(app.getPath("home"), path ?? "");
  if (statSync(whole, { throwIfNoEntry: false })?.isDirectory()) return { folder: whole, name: "" };
  return { folder: dirname(whole), name: basename(whole) };
}

/**
 * An empty title or button label falls back to the default words, just as a missing one does.
 */
function fileQuestion(
  kind: FileQuestion["kind"],
  options: OpenDialogOptions & SaveDialogOptions,
  words: { title: string; button: string },
): FileQuestion {
  const properties: readonly string[] = options.properties ?? [];
  return {
    kind,
    title: options.title || words.title,
    button: options.buttonLabel || words.button,
    several: properties.includes("multiSelections"),
    canMakeFolders:
      kind === "save" || properties.includes("createDirectory") || properties.includes("promptToCreate"),
    filters: options.filters ?? [],
    ...startAt(options.defaultPath),
    places: places(),
  };
}

async function showOpenDialog(
  ...args: [OpenDialogOptions] | [unknown, OpenDialogOptions]
): Promise<OpenDialogReturnValue> {
  const [parent, options] = withParent(args);
  const question = options.properties?.includes("openDirectory")
    ? fileQuestion("folder", options as object, { title: "Choose a folder", button: "Choose folder" })
    : fileQuestion("open", options as object, { title: "Open", button: "Open" });
  // The page answers with a list of paths in every kind of file dialog; saving takes the first of
  // them.
  const filePaths = (await ask(parent, question)) as string[] | undefined;
  return { canceled: !filePaths, filePaths: filePaths ?? [] };
}

async function showSaveDialog(
  ...args: [SaveDialogOptions] | [unknown, SaveDialogOptions]
): Promise<SaveDialogReturnValue> {
  const [parent, options] = withParent(args);
  const question = fileQuestion("save", options as object, { title: "Save as", button: "Save" });
  const filePaths = (await ask(parent, question)) as string[] | undefined;
  return { canceled: !filePaths, filePath: filePaths?.[0] ?? "" };
}

/** What closing the box means when the caller doesn't say: its "Cancel" or "No", else the first button. */
function cancelButton({ cancelId, buttons = [] }: MessageBoxOptions): number {
  if (cancelId !== undefined) return cancelId;
  // findIndex gives -1 when no label fits, which the maximum turns into 0: ["Remove", "No"] gives
  // 1, ["Yes", "Later"] gives 0.
  return Math.max(
    0,
    buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
  );
}

async function showMessageBox(
  ...args: [MessageBoxOptions] | [unknown, MessageBoxOptions]
): Promise<MessageBoxReturnValue> {
  const [parent, options] = withParent(args);
  const answer = await ask(parent, {
    kind: "message",
    type: options.type ?? "none",
    title: options.title ?? "",
    message: options.message,
    detail: options.detail ?? "",
    buttons: options.buttons?.length ? options.buttons : ["OK"],
    defaultId: options.defaultId ?? 0,
    checkboxLabel: options.checkboxLabel ?? "",
    checkboxChecked: options.checkboxChecked ?? false,
  });
  // If the caller named no buttons this gives 0, which is also the index of the "OK" that was
  // filled in.
  const closed = { response: cancelButton(options), checkboxChecked: options.checkboxChecked ?? false };
  return (answer as MessageBoxReturnValue | undefined) ?? closed;
}

export const dialog = {
  showOpenDialog,
  showSaveDialog,
  showMessageBox,
} satisfies Pick<Dialog, "showOpenDialog" | "showSaveDialog" | "showMessageBox">;
