import { existsSync } from "node:fs";
import { log } from "../main/logs/log.ts";
import { findDisc } from "../main/portable.ts";
import {
  binaryOf,
  config,
  portableRoot,
  readPreferences,
  relocated,
  savedPreferences,
  trySaveConfig,
  useConfig,
} from "../main/preferences.ts";
import { allFields } from "../settings/game-fields.ts";
import { validateRom } from "./disc-check.ts";
import { recoverBuild } from "./versions/build-transaction.ts";
import { relinkUserFolders } from "./versions/shared-folders.ts";

/** Every game's checkout and the one played before its last update. */
const checkouts = (): string[] =>
  Object.values(allFields(config))
    .flatMap((fields) => [fields.repo, fields.previousInstall?.repo])
    .filter((repo) => Boolean(repo)) as string[];

/** Gives back the game that an interrupted build left waiting. */
export async function recoverGame(repo: string): Promise<void> {
  try {
    if (await recoverBuild(repo, portableRoot()))
      log("Recovered your previous game after interrupted setup.");
  } catch (error) {
    log(`Game recovery: ${(error as Error).message}`);
  }
}

/** A game that is there needs no setup; one that is gone keeps what the player has finished. */
export function noteInstalledGame(): void {
  if (existsSync(binaryOf(config.repo))) config.completedSetup = true;
}

/** Builds the preferences record from its file, once, before anything else reads it. */
export async function loadConfig(): Promise<void> {
  const saved = savedPreferences();
  useConfig(readPreferences(saved));
  if (config.installId !== saved.installId) trySaveConfig();
  for (const repo of checkouts()) await recoverGame(repo);
  noteInstalledGame();
  const portable = portableRoot();
  if (portable) settleMovedPortableFolder(portable);
}

/** The portable folder may have come to another drive or computer since the last start. */
export function settleMovedPortableFolder(portable: string): void {
  for (const repo of checkouts()) {
    try {
      const folders = relinkUserFolders(repo, relocated);
      if (folders.length) log(`Reconnected ${folders.join(", ")} after the portable folder moved.`);
    } catch (error) {
      log(
        `Could not reconnect the game's files after the portable folder moved: ${(error as Error).message}`,
      );
    }
  }
  const check = (disc: string) => validateRom(disc, config.game);
  try {
    check(config.rom);
  } catch {
    const disc = findDisc(portable, check);
    if (!disc) return;
    config.rom = disc;
    log(`Using the game disc at ${disc}.`);
    trySaveConfig();
  }
}
