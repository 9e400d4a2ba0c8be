import type { Answers } from "../main/bridge.ts";
import { exclusive, playLabel } from "../main/tasks/tasks.ts";
import { stopNotedGame } from "../port/running/game-note.ts";
import { gameLogos } from "./game-logos.ts";
import { asStory, launchGame, playInstalled, playPrevious } from "./play.ts";
import type { playChannels } from "./play-channels.ts";

/** The page's ways to play, each of which begins a new log, and what it shows of the games. */
export const playRequests = {
  play: () => asStory("play", playLabel(), playInstalled),
  "launch-game": () => asStory("update", "Prepare game", () => launchGame()),
  "update-and-play": () => asStory("update", "Prepare game", () => launchGame(true)),
  "play-previous": () => asStory("play", playLabel(), playPrevious),
  // As a task: on Windows it ends whatever runs from the build tools too.
  "stop-game-from-before": () => exclusive("other", "Stop the game", () => stopNotedGame()),
  "game-logos": () => gameLogos(),
} satisfies Partial<Answers<typeof playChannels>>;
