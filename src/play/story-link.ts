import { broadcast } from "../main/events.ts";
import { log } from "../main/logs/log.ts";
import { GameLink, type Hello } from "../port/running/game-link.ts";
import { writeGameLink } from "../port/running/game-note.ts";
import { running } from "../port/running/running.ts";
import { LiveGame, storySave } from "../saves/access/live-game.ts";
import type { GameId } from "../settings/games.ts";
import { additions } from "./play-additions.ts";

/** The link of the story that runs, and what the launcher keeps up from it. */

/** The page is told of changes to the running game's save at most this often. */
const LIVE_REFRESH_MS = 250;

export const capabilityList = ({ caps }: Hello): string => [...caps].join(", ") || "no features";

export function wireStoryLive(link: GameLink, game: GameId): void {
  running.guest = additions.isGuest(game);
  if (!running.guest) followSave(link, game);
  additions.hostLive(link, game);
}

function followSave(link: GameLink, game: GameId): void {
  let telling = false;
  const tell = (): void => {
    if (telling) return;
    telling = true;
    setTimeout(() => {
      telling = false;
      broadcast("pokemon-changed", game);
    }, LIVE_REFRESH_MS);
  };
  const settleTrades = additions.watchSave(game);
  const live = new LiveGame(link, (change) => {
    tell();
    if (!change.closed) settleTrades(live, change);
  });
  storySave.live = live;
}

/** Opens the link for the next run of a story; fails when it can't listen. */
export async function openStoryLink(game: GameId): Promise<GameLink> {
  if (storySave.live) closeStoryLink(storySave.live.link);
  const link = new GameLink({ log });
  await link.listen();
  writeGameLink(link);
  wireStoryLive(link, game);
  link.on("hello", (hello) => log(`The game is linked to the launcher (${capabilityList(hello)}).`));
  return link;
}

export function unwireStoryLive(link: GameLink): void {
  if (storySave.live?.link === link) storySave.live = null;
}

export function closeStoryLink(link: GameLink | null): void {
  if (!link) return;
  link.close();
  unwireStoryLive(link);
}

/** What follows the end of a story, whoever started it. The trades wait until all of that end is done. */
export function storyEnded(game: GameId): void {
  broadcast("pokemon-changed", game);
  setImmediate(() => additions.syncTrades());
}
