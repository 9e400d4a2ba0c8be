import { appendFileSync, cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { GameId } from "../../src/settings/games.ts";
import { cardsHome } from "../saves/cards.ts";
import { BUILT_HOME } from "./built-home.ts";
import { openLauncher } from "./open-launcher.ts";

/** A player who has both games built and ready to be played, their discs and a save of Colosseum. */
export function installedGames() {
  const place = cardsHome();
  const data = join(place.home, "launcher");
  cpSync(BUILT_HOME, place.home, { recursive: true });
  const commands = join(place.home, "commands");
  writeFileSync(commands, "");
  return {
    ...place,
    data,
    checkouts: { colosseum: join(data, "game"), xd: join(data, "game-xd") },
    env: { ...place.env, WORLD_GAME_COMMANDS: commands },
    /** Tells the game what to do; it does it at once when it runs, else from its next start on. */
    tell: (...lines: string[]) => appendFileSync(commands, lines.map((line) => `${line}\n`).join("")),
    open: (game?: GameId, saved?: object) => openLauncher(place.home, game, saved),
  };
}
