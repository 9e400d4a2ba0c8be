import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect } from "vitest";
import { GameLink } from "../../src/port/running/game-link.ts";
import { LiveGame } from "../../src/saves/access/live-game.ts";
import { binaryPath } from "../../src/settings/game-paths.ts";
import type { GameId } from "../../src/settings/games.ts";
import type { installedGames } from "../port/installed-game.ts";

type Place = ReturnType<typeof installedGames>;

export const firstCard = (place: Place, game: GameId): string => join(place.cards[game], "card-a");

/** The world's game running on its card, linked without a play around it; waits for its first picture. */
export async function runningStory(place: Place, game: GameId, env: Record<string, string> = {}) {
  const link = new GameLink();
  await link.listen();
  const live = new LiveGame(link);
  const child = spawn(binaryPath(place.checkouts[game], "linux", game), [], {
    env: { ...place.env, ...link.environment(), ...env },
    stdio: ["ignore", "pipe", "inherit"],
  });
  const ended = once(child, "close");
  let output = "";
  child.stdout.on("data", (text) => {
    output += text;
  });
  await expect.poll(() => live.current() !== null, { interval: 5 }).toBe(true);
  return {
    live,
    output: () => output,
    async stop(): Promise<void> {
      child.kill();
      await ended;
      link.close();
    },
  };
}
