import type { Answers } from "../main/bridge.ts";
import { openFolder } from "../main/desktop.ts";
import { dataFolder } from "../main/folders.ts";
import { savePrompts } from "./controls-files.ts";
import { languageFolder } from "./languages/ensure-language.ts";
import type { portChannels } from "./port-channels.ts";
import { customTextureDirectory } from "./textures/texture-packs.ts";

/** Opens a folder for the player's own files, made on its first opening; gives the file browser's complaint. */
export const portRequests = {
  "save-prompts": (_sender, images) => savePrompts(images),
  "open-languages": () => openFolder(languageFolder()),
  "open-custom-textures": () => openFolder(customTextureDirectory(dataFolder())),
} satisfies Answers<typeof portChannels>;
