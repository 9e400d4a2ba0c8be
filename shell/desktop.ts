/*
 * Does the desktop's work mostly by running the platform's own command-line programs: opening
 * files and addresses, showing a file in its folder, trashing, copying and pasting. Opening goes
 * through one path, where a command is picked by platform, started detached, and its failure comes
 * back as a text. Recycle Bin and clipboard commands block instead and are judged by their exit
 * status. Written text is also kept in a module variable, which answers a read when no program
 * delivers one.
 */
import { spawn, spawnSync } from "node:child_process";
import { cpSync, existsSync, lstatSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, extname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { Clipboard, Shell } from "electron";
import { hasDisplay } from "./display.mjs";
import { BrowserWindow } from "./window.ts";

/** The desktop around the launcher: its file manager, browser, trash and clipboard. */

type Program = [name: string, ...args: string[]];

/**
 * The target is handed over as one argument and no shell reads it, so spaces and quotes need no
 * escaping: "/a b.txt" on Linux gives ["xdg-open", "/a b.txt"].
 */
function opener(target: string, platform = process.platform): Program {
  if (platform === "win32") return ["rundll32", "url.dll,FileProtocolHandler", target];
  return platform === "darwin" ? ["open", target] : ["xdg-open", target];
}

/** Starts a program of the desktop and leaves it to itself; answers what went wrong, or nothing. */
function start([name, ...args]: Program): Promise<string> {
  return new Promise((done) => {
    const child = spawn(name, args, { detached: true, stdio: "ignore" });
    // Three things can settle the promise and the first one wins: the program can't be started, it
    // ends, or two seconds pass. Later calls of done change nothing.
    child.once("error", () => done(`This computer has no "${name}" to open it with.`));
    child.once("exit", (code) => done(code ? `"${name}" could not open it.` : ""));
    // Some openers stay until the file is closed again.
    setTimeout(() => done(""), 2000).unref();
    // Together with the unref on the timer, this lets the launcher quit while the opened program
    // still runs.
    child.unref();
  });
}

const trashDate = (date: Date): string => date.toISOString().slice(0, 19);

/** The desktop's trash on Linux: the file, and beside it a note of where it came from. */
function toTrash(path: string): void {
  const trash = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "Trash");
  const [files, notes] = [join(trash, "files"), join(trash, "info")];
  mkdirSync(files, { recursive: true, mode: 0o700 });
  mkdirSync(notes, { recursive: true, mode: 0o700 });
  const extension = extname(path);
  const stem = basename(path, extension);
  let name = basename(path);
  // Counts up until the name is free: a second "a.txt" is stored as "a.2.txt", a third as
  // "a.3.txt".
  for (let number = 2; existsSync(join(files, name)); number++) name = `${stem}.${number}${extension}`;
  const note = join(notes, `${name}.trashinfo`);
  // Each part is encoded by itself so that the slashes survive: "/a b/c" becomes "/a%20b/c".
  const from = path.split("/").map(encodeURIComponent).join("/");
  // The note comes before the move. With "wx" an existing note of that name raises an error
  // instead of being overwritten, and the file then still lies where it was.
  writeFileSync(note, `[Trash Info]\nPath=${from}\nDeletionDate=${trashDate(new Date())}\n`, { flag: "wx" });
  try {
    moveTo(path, join(files, name));
  } catch (error) {
    rmSync(note, { force: true });
    throw error;
  }
}

function moveTo(from: string, to: string): void {
  try {
    renameSync(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    // A rename can't cross file systems and fails with EXDEV there. The copy has to be complete
    // before the source is removed, so a failing copy leaves the source in place. Links are copied
    // with their targets as written.
    cpSync(from, to, { recursive: true, verbatimSymlinks: true });
    rmSync(from, { recursive: true });
  }
}

/**
 * The path travels in an environment variable rather than in the script, so quotes or dollar signs
 * in a file name aren't read as PowerShell. -LiteralPath does the same for brackets, which would
 * otherwise act as wildcards.
 */
const RECYCLE = `Add-Type -AssemblyName Microsoft.VisualBasic
$io = [Microsoft.VisualBasic.FileIO.FileSystem]
$ask = 'OnlyErrorDialogs', 'SendToRecycleBin'
if (Test-Path -LiteralPath $env:SHELL_TRASH -PathType Container) { $io::DeleteDirectory($env:SHELL_TRASH, $ask[0], $ask[1]) }
else { $io::DeleteFile($env:SHELL_TRASH, $ask[0], $ask[1]) }`;

export const shell = {
  // On Linux the promise stays pending once the file exists, so code after an await of it doesn't
  // run there. A missing path is answered on every platform.
  async openPath(path: string): Promise<string> {
    if (!existsSync(path)) return "Path does not exist";
    const opened = start(opener(path));
    // Electron never says how it went on Linux.
    return process.platform === "linux" ? new Promise(() => {}) : opened;
  },

  async openExternal(url: string): Promise<void> {
    // An address that doesn't parse throws here, before any program is started.
    const failure = await start(opener(new URL(url).href));
    if (failure) throw new Error(failure);
  },

  showItemInFolder(path: string): void {
    const file = resolve(path);
    if (process.platform === "win32") void start(["explorer", `/select,${file}`]);
    else if (process.platform === "darwin") void start(["open", "-R", file]);
    else {
      const show: Program = [
        "dbus-send",
        "--session",
        "--print-reply",
        "--dest=org.freedesktop.FileManager1",
        "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1.ShowItems",
        `array:string:${pathToFileURL(file)}`,
        "string:",
      ];
      // Where no file manager answers the D-Bus call, dbus-send ends with an error, and the folder
      // around the file is opened instead.
      void start(show).then((failure) => failure && start(opener(dirname(file))));
    }
  },

  async trashItem(path: string): Promise<void> {
    const file = resolve(path);
    // Called for its error alone: a missing path rejects before anything is touched. Unlike stat
    // it doesn't follow links, so a link to nowhere can still be trashed.
    lstatSync(file);
    if (process.platform === "win32") {
      const env = { ...process.env, SHELL_TRASH: file };
      const { status } = spawnSync("powershell", ["-NoProfile", "-Command", RECYCLE], {
        env,
        windowsHide: true,
      });
      // The status is null when PowerShell couldn't be started, which counts as a failure too.
      if (status !== 0) throw new Error(`Could not move ${basename(file)} to the Recycle Bin.`);
    } else if (process.platform === "darwin") moveTo(file, join(homedir(), ".Trash", basename(file)));
    else toTrash(file);
  },
} satisfies Pick<Shell, "openPath" | "openExternal" | "showItemInFolder" | "trashItem">;

const COPY: Record<string, Program[]> = {
  win32: [["clip"]],
  darwin: [["pbcopy"]],
  linux: [["wl-copy"], ["xclip", "-selection", "clipboard"], ["xsel", "-ib"]],
};

/** Whether a program of the desktop took the text. It stays to hand the text out, so its output isn't waited for. */
const copies = ([name, ...args]: Program, text: string): boolean =>
  spawnSync(name, args, {
    input: text,
    stdio: ["pipe", "ignore", "ignore"],
    timeout: 2000,
    windowsHide: true,
  }).status === 0;

const PASTE: Record<string, Program[]> = {
  win32: [["powershell", "-NoProfile", "-Command", "Get-Clipboard -Raw"]],
  darwin: [["pbpaste"]],
  linux: [
    ["wl-paste", "--no-newline"],
    ["xclip", "-selection", "clipboard", "-o"],
    ["xsel", "-ob"],
  ],
};

/** The clipboard where there is no desktop to ask. */
let copied = "";

export const clipboard = {
  async writeText(text: string): Promise<void> {
    copied = text;
    // The programs are tried in order and the first success ends the search. The text was stored
    // before, so it can be read back even if all of them fail.
    if (!hasDisplay() || COPY[process.platform]?.some((program) => copies(program, text))) return;
    const page = BrowserWindow.getAllWindows()[0]?.webContents;
    // As JSON the text becomes a quoted literal, so quotes and line breaks in it can't end the
    // script's string early.
    await page?.executeJavaScript(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  },
  async readText(): Promise<string> {
    // Without a display, or on a platform that has no entry, the loop runs over nothing and the
    // remembered text is returned.
    for (const [name, ...args] of (hasDisplay() && PASTE[process.platform]) || []) {
      const { status, stdout } = spawnSync(name, args, {
        encoding: "utf8",
        timeout: 2000,
        windowsHide: true,
      });
      if (status === 0) return stdout;
    }
    return copied;
  },
} satisfies Pick<Clipboard, "writeText" | "readText">;
