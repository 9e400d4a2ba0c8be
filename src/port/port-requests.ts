import { mkdir } from "node:fs/promises";
import { shell } from "electron";
import type { Handlers } from "../main/bridge.ts";
import { dataFolder } from "../main/folders.ts";
import { savePrompts } from "./controls-files.ts";
import { languageFolder } from "./ensure-language.ts";
import { customTextureDirectory } from "./texture-packs.ts";

/** Opens a folder for the player's own files, made on its first opening; gives the file browser's complaint. */
async function openFolder(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  return shell.openPath(folder);
}

export const portRequests: Handlers = {
  "save-prompts": (_sender, images) => savePrompts(images),
  "open-languages": () => openFolder(languageFolder()),
  "open-custom-textures": () => openFolder(customTextureDirectory(dataFolder())),
};
