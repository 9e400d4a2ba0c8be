import { mkdir } from "node:fs/promises";
import { shell } from "electron";
import { dataFolder } from "../main/folders.ts";
import { languageFolder } from "./ensure-language.ts";
import { customTextureDirectory } from "./texture-packs.ts";

/** Opens a folder for the player's own files, made on its first opening; gives the file browser's complaint. */
async function openFolder(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  return shell.openPath(folder);
}

export const openCustomTextures = (): Promise<string> => openFolder(customTextureDirectory(dataFolder()));
export const openLanguages = (): Promise<string> => openFolder(languageFolder());
