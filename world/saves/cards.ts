import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { GameId } from "../../src/settings/games.ts";
import { type SaveContent, saveFiles } from "./saves.ts";

/** Puts a save with all its files into a card folder, and gives the folder. */
export function putSave(folder: string, game: GameId = "colosseum", content: SaveContent = {}): string {
  mkdirSync(folder, { recursive: true });
  for (const [name, data] of Object.entries(saveFiles(game, content)))
    writeFileSync(join(folder, name), data);
  return folder;
}

/** Where both games' memory cards lie in a player's home. */
export function cardsIn(home: string): Record<GameId, string> {
  const data = join(home, "data", "teko-port");
  return { colosseum: data, xd: join(data, "xd") };
}

/** A player's home with memory cards in it, as the games leave them. */
export function cardsHome() {
  const home = mkdtempSync(join(tmpdir(), "cards-"));
  const env = { HOME: home, XDG_DATA_HOME: join(home, "data") };
  return {
    home,
    /** For the functions that take a computer. */
    computer: { env, platform: "linux" },
    env,
    backups: join(home, "backups"),
    cards: cardsIn(home),
    remove: () => rmSync(home, { recursive: true, force: true }),
    save: putSave,
  };
}
