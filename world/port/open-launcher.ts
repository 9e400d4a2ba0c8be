import { join } from "node:path";
import { useFolders } from "../../src/main/folders.ts";
import { readPreferences, useConfig } from "../../src/main/preferences.ts";
import type { GameId } from "../../src/settings/games.ts";

/** Opens the launcher's files in a player's home, with one of the games chosen. */
export function openLauncher(home: string, game: GameId = "colosseum", saved: object = {}): void {
  const data = join(home, "launcher");
  useFolders({ data, resources: home, downloads: home });
  const xd = { repo: join(data, "game-xd"), rom: join(home, "xd.iso") };
  const rom = join(home, "colosseum.iso");
  useConfig(readPreferences({ repo: join(data, "game"), rom, games: { xd }, game, ...saved }));
}
