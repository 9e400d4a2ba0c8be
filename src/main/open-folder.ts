import { mkdirSync } from "node:fs";
import { shell } from "electron";

/** Shows a folder in the file manager, making it first; gives the system's complaint, or an empty text. */
export async function openFolder(folder: string, mode?: number): Promise<string> {
  mkdirSync(folder, { recursive: true, mode });
  const opened = shell.openPath(folder);
  // On Linux Electron's promise never settles, and the page's request would end unanswered.
  return process.platform === "linux" ? "" : opened;
}
