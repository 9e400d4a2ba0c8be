import { mkdirSync } from "node:fs";
import { shell } from "electron";

/** Opens a file or folder as the desktop would; gives the system's complaint, or an empty text. */
export async function openPath(path: string): Promise<string> {
  const opened = shell.openPath(path);
  // On Linux Electron's promise never settles, and the page's request would end unanswered.
  return process.platform === "linux" ? "" : opened;
}

/** Shows a folder in the file manager, making it first. */
export async function openFolder(folder: string, mode?: number): Promise<string> {
  mkdirSync(folder, { recursive: true, mode });
  return openPath(folder);
}
