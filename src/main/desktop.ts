import { rm } from "node:fs/promises";
import { clipboard, shell } from "electron";

/** The player's desktop: its file manager, trash, browser and clipboard. */

/** Shows a file in the folder that it lies in. */
export const showFile = (path: string): void => shell.showItemInFolder(path);

/** Removes a file for good where there is no trash. */
export const toTrash = (path: string): Promise<void> =>
  shell.trashItem(path).catch(() => rm(path, { force: true }));

/** Opens an address with the program that is there for it. */
export const openAddress = (address: string): Promise<void> => shell.openExternal(address);

export const copyText = (text: string): Promise<void> => clipboard.writeText(text);
export const copiedText = (): Promise<string> => clipboard.readText();
