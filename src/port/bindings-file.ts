import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { dataFolder } from "../main/folders.ts";
import { fileText } from "./bindings.ts";
import type { Settings } from "./settings.ts";

/**
 * Writes the player's own bindings for the game to read at its next start, and names the file. Without any,
 * the game keeps its own, or the ones of a file the player keeps in its folder.
 */
export function bindingsEnvironment({
  keyBindings,
  padBindings,
}: Pick<Settings, "keyBindings" | "padBindings">): { TEKO_BINDINGS?: string } {
  if (Object.keys({ ...keyBindings, ...padBindings }).length === 0) return {};
  const file = join(dataFolder(), "bindings.txt");
  writeFileSync(file, fileText(keyBindings, padBindings));
  return { TEKO_BINDINGS: file };
}
