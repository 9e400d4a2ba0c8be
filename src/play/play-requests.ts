import type { Answers } from "../main/bridge.ts";
import { exclusive, playLabel } from "../main/tasks/tasks.ts";
import { gameLogos } from "./game-logos.ts";
import { launchGame, playInstalled, playPrevious } from "./play.ts";
import type { playChannels } from "./play-channels.ts";

/** The page's ways to play, each of which begins a new log, and what it shows of the games. */
export const playRequests = {
  play: () => exclusive(playLabel(), playInstalled, true),
  "launch-game": () => exclusive("Prepare game", () => launchGame(), true),
  "update-and-play": () => exclusive("Prepare game", () => launchGame(true), true),
  "play-previous": () => exclusive(playLabel(), playPrevious, true),
  "game-logos": () => gameLogos(),
} satisfies Partial<Answers<typeof playChannels>>;
