import type { Handlers } from "../main/bridge.ts";
import { openCustomTextures, openLanguages } from "./open-folders.ts";
import { savePrompts } from "./prompt-files.ts";

export const portRequests: Handlers = {
  "save-prompts": (_sender, images) => savePrompts(images),
  "open-languages": () => openLanguages(),
  "open-custom-textures": () => openCustomTextures(),
};
