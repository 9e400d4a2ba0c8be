import { type GameId, get } from "../../settings/games.ts";
import * as colosseum from "./colosseum-save.ts";
import { refusal } from "./refusal.ts";
import type { Team } from "./team.ts";
import * as xd from "./xd-save.ts";

/** What the game would load from a card file; `damaged` counts the newer copies it would pass over. */
type LoadedSave = Team & { plain: Uint8Array; count: number; damaged: number };

/** Every copy that the game could load from a card file, the newest first, each read only when it is asked for. */
export const loadableCopies = (game: GameId, data: Uint8Array) =>
  game === "xd" ? xd.loadablePacks(data) : colosseum.loadableCopies(data);

export const plainCopies = (game: GameId, data: Uint8Array): Uint8Array[] =>
  [...loadableCopies(game, data)].map(({ plain }) => plain);

/** Fails for a save that the game would not open; `advice` says what the player can do about it. */
export function loadedSave(game: GameId, data: Uint8Array, advice?: string): LoadedSave {
  if (game === "colosseum") {
    const copy = colosseum.newestPlain(data, advice);
    return { ...copy, ...colosseum.teamOf(copy.plain) };
  }
  const pack = xd.newestPack(data);
  if (pack) return { ...pack, ...xd.teamOf(pack.plain) };
  if (xd.hasProgress(data)) {
    const sentence = "This save is damaged: neither of its two copies can be read.";
    throw new Error(`${sentence} ${advice ?? "Export the save again from Dolphin."}`);
  }
  const { name } = get(game);
  throw refusal(
    "NO_PROGRESS",
    `${name} save with no saved progress`,
    `This ${name} save has no saved progress.`,
  );
}
