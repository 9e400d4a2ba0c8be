/*
 * Names the requests that play, prepare or stop a game and the events sent along the way, with the
 * type of each answer or payload.
 */
import { event, request } from "../main/bridge.ts";
import type { LaunchResult } from "../main/programs/child-runner.ts";
import type { StateRecord } from "../main/state-record.ts";
import type { GameId } from "../settings/games.ts";

/**
 * None takes an argument. playRequests answers all but update-port, setup-game and prepare-game.
 */
export const playChannels = {
  "update-port": request<[], StateRecord>(),
  "setup-game": request<[], StateRecord>(),
  "prepare-game": request<[], StateRecord>(),
  play: request<[], LaunchResult>(),
  "launch-game": request<[], LaunchResult>(),
  "update-and-play": request<[], LaunchResult>(),
  "play-previous": request<[], LaunchResult>(),
  "stop-game-from-before": request<[], boolean>(),
  "game-logos": request<[], Record<GameId, string | null>>(),
};

export const playEvents = {
  "jukebox-stop": event<undefined>(),
  /** Why the save wasn't backed up after a play. */
  "backup-failed": event<string>(),
};
