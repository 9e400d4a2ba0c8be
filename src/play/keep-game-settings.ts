/*
 * Merges the settings changed inside the running game into the app's config, saves them and
 * announces the change. When describe finds no difference, config stays untouched.
 */
import { join } from "node:path";
import { broadcast } from "../main/events.ts";
import { log } from "../main/log.ts";
import { config, saveConfig } from "../main/preferences.ts";
import { normalizeSettings } from "../port/settings.ts";
import { describe, take } from "./game-settings.ts";
import { playFolder } from "./run.ts";

export const gameSettingsFile = (): string => join(playFolder(), "game-settings.json");

/** Keeps what the player changed on the running game's Settings screen as the player's own settings. */
export function keepGameSettings(file: string = gameSettingsFile()): void {
  const changes = take(file);
  const changed = describe(config.settings, changes);
  if (!changed) return;
  // The game's changes are spread last, so they win over the stored values.
  config.settings = normalizeSettings({ ...config.settings, ...changes });
  try {
    saveConfig();
    log(`Kept the settings changed in the game: ${changed}.`);
  } catch (error) {
    log(`Could not keep the settings changed in the game: ${(error as Error).message}`);
  }
  // Sent after a failed save too, as config.settings already holds the new values.
  broadcast("settings-changed");
}
