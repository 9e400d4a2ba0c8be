import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { dataFolder } from "../main/folders.ts";
import { recordOf } from "../rules/values.ts";
import { DRAWN } from "./prompts.ts";

/** Where the game finds the pictures of its button prompts. */
export const promptDirectory = (): string => join(dataFolder(), "prompts");

const PNG_ADDRESS = /^data:image\/png;base64,([A-Za-z0-9+/=]+)$/;

/** Keeps the strips the page drew, one a style. What isn't a picture leaves that style's earlier one. */
export async function savePrompts(images: unknown): Promise<void> {
  const strips = recordOf(images);
  await mkdir(promptDirectory(), { recursive: true });
  for (const style of DRAWN) {
    const [, picture] = PNG_ADDRESS.exec(typeof strips[style] === "string" ? strips[style] : "") ?? [];
    if (picture) await writeFile(join(promptDirectory(), `${style}.png`), Buffer.from(picture, "base64"));
  }
}
