import { build } from "../build/build-game.ts";
import { hdVisualsReady, installTextures } from "../build/hd-visuals.ts";
import { ensureBuildTools, requireRepo, toolEnv } from "../build/tools/prepare-tools.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, config } from "../main/preferences.ts";
import { validateRom } from "../port/disc-check.ts";
import { gameIsCurrent, refreshGameSource } from "../port/source/source-tasks.ts";
import { additions } from "./play-additions.ts";

/** The steps before a play: what is missing or outdated is made, and a game that is ready is left alone. */

function requireSetup(): void {
  requireRepo();
  validateRom(config.rom, activeGame().id);
}

async function followSource(): Promise<void> {
  await ensureBuildTools();
  await refreshGameSource(toolEnv);
}

export async function updatePort(): Promise<void> {
  requireSetup();
  // A current game of this release needs no tools, which may have been removed to free up space.
  if (config.gameSource || !gameIsCurrent()) await followSource();
  if (!gameIsCurrent()) await build();
  else if (config.gameSource) log("Your game is up to date with the chosen game source.");
  else log("Your game is up to date for this launcher release.");
}

/** Makes the game playable as the settings ask for it. */
export async function setupGame(): Promise<void> {
  requireSetup();
  if (!gameIsCurrent()) await build();
  else if (!hdVisualsReady(config.repo, config.settings)) await installTextures();
  await additions.ensureModelAssets();
  await additions.ensureModelTextures();
}

/** The same, with a chosen source followed to its newest commit first. */
export async function prepareGame(): Promise<void> {
  requireSetup();
  if (config.gameSource) await followSource();
  await setupGame();
}
