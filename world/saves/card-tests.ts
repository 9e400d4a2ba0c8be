import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { useFolders } from "../../src/main/folders.ts";
import type { GameId } from "../../src/settings/games.ts";
import { cardsHome } from "./cards.ts";
import type { SaveContent } from "./saves.ts";

export const GAMES = ["colosseum", "xd"] as const;

/** A card with a save on it for the length of one test. */
export function cardWith(game: GameId, content?: SaveContent) {
  const place = cardsHome();
  onTestFinished(place.remove);
  useFolders({ data: place.home });
  const folder = place.save(join(place.cards[game], "card-a"), game, content);
  /** Its files as they are now, in a form that is quick to compare. */
  const files = (): Record<string, string> =>
    Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "latin1")]));
  return { ...place, folder, files };
}

/** The places at which two runs of bytes differ. */
export const differences = (a: Uint8Array, b: Uint8Array): number[] =>
  [...a.keys()].filter((at) => a[at] !== b[at]);
