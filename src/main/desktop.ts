import { mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { clipboard, shell } from "electron";

/** The player's desktop: its file manager, trash, browser and clipboard. */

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

/** Shows a file in the folder that it lies in. */
export const showFile = (path: string): void => shell.showItemInFolder(path);

/** Fails where there is no trash. */
export const trash = (path: string): Promise<void> => shell.trashItem(path);

/** Removes a file for good where there is no trash. */
export const toTrash = (path: string): Promise<void> => trash(path).catch(() => rm(path, { force: true }));

/** Opens an address with the program that is there for it. */
export const openAddress = (address: string): Promise<void> => shell.openExternal(address);

export const copyText = (text: string): Promise<void> => clipboard.writeText(text);
export const copiedText = (): Promise<string> => clipboard.readText();
