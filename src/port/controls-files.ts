import { join } from "node:path";
import { isWholePng } from "../formats/textures/png.ts";
import { writeWhole } from "../main/files/atomic-file.ts";
import { isThere, readText } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { recordOf, textOf } from "../rules/values.ts";
import { fileText } from "../settings/bindings.ts";
import { DRAWN } from "../settings/prompts.ts";
import type { Settings } from "../settings/settings.ts";

/** What the game reads of the player's controls when it starts: the bindings, and the pictures of its prompts. */

/**
 * Writes the player's own bindings and names the file. Without any, the game keeps its own, or the ones of a file
 * that the player keeps in its folder.
 */
export function bindingsEnvironment({
  keyBindings,
  padBindings,
}: Pick<Settings, "keyBindings" | "padBindings">): { TEKO_BINDINGS?: string } {
  if (Object.keys({ ...keyBindings, ...padBindings }).length === 0) return {};
  const text = fileText(keyBindings, padBindings);
  const [warning] = text.split("\n", 1);
  const usual = join(dataFolder(), "bindings.txt");
  // The player may keep one of their own there, as for both games.
  const isOwn = isThere(usual) && !readText(usual)?.startsWith(warning!);
  const file = isOwn ? join(dataFolder(), "launcher-bindings.txt") : usual;
  writeWhole(file, text);
  return { TEKO_BINDINGS: file };
}

export const promptDirectory = (): string => join(dataFolder(), "prompts");

const PNG_ADDRESS = /^data:image\/png;base64,([A-Za-z0-9+/=]+)$/;

/** Keeps the strips the page drew, one a style. What isn't a picture leaves that style's earlier one. */
export function savePrompts(images: unknown): void {
  const strips = recordOf(images);
  for (const style of DRAWN) {
    const picture = Buffer.from(PNG_ADDRESS.exec(textOf(strips[style]))?.[1] ?? "", "base64");
    if (isWholePng(picture)) writeWhole(join(promptDirectory(), `${style}.png`), picture);
  }
}
