import { join } from "node:path";
import { readWhenFree } from "../../main/files/busy-files.ts";
import type { GameId } from "../../settings/games.ts";
import { cardFileName } from "../files/card-files.ts";
import { loadedSave } from "../files/loaded-save.ts";

/** The plain copy that the game would load from a card folder; null whatever keeps it from being read. */
export function loadedPlain(folder: string, game: GameId): Uint8Array | null {
  try {
    return loadedSave(game, readWhenFree(join(folder, cardFileName(game)))).plain;
  } catch {
    return null;
  }
}
