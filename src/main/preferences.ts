import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { baseVersion } from "../rules/launcher-versions.ts";
import { listOf, recordOf, textOf } from "../rules/values.ts";
import { type FieldOptions, type GameFields, loadGames, storedGames } from "../settings/game-fields.ts";
import { binaryPath, checkoutPath } from "../settings/game-paths.ts";
import { savedGameSource } from "../settings/game-source.ts";
import { type Feature, type Game, type GameId, supports as gameSupports, get } from "../settings/games.ts";
import { normalize as normalizeGba } from "../settings/gba.ts";
import { validInstallId } from "../settings/install-id.ts";
import { normalize as normalizeOnline } from "../settings/online-setup.ts";
import { platformInfo } from "../settings/platform.ts";
import {
  moveToMetal,
  normalizeSettings,
  turnOffShadowAura,
  turnOnQuickBattles,
} from "../settings/settings.ts";
import { remembered } from "../settings/together.ts";
import { normalize as normalizeWindowMode } from "../settings/window-mode.ts";
import { storedRecord } from "./files/stored-record.ts";
import { dataFolder } from "./folders.ts";
import { log } from "./logs/log.ts";
import { relocated as follow, resolvedPaths, root, storedPaths } from "./portable.ts";
import { olderRenderer, pinnedRelease } from "./releases.ts";

/** Everything the launcher keeps between runs that is the player's choice or a one-time mark. */
export type Preferences = ReturnType<typeof readPreferences>;

/** Raised to show the setup guide once more to every player. */
const SETUP_GUIDE_VERSION = 1;

/** The record in memory; start-up loads it before anything reads it. */
export let config: Preferences;

export function useConfig(record: Preferences): void {
  config = record;
}

export const configFile = (): string => join(dataFolder(), "preferences.json");

const store = storedRecord({ file: configFile, name: "The preferences" });

/** Tells of preferences that couldn't be read at the start; null when all went well. */
export function unreadPreferences(): string | null {
  const file = store.unreadFile();
  return file && `Your settings and parties couldn't be read. They are kept in ${file}.`;
}

/** The portable folder, or null for an installed launcher. */
export const portableRoot = (): string | null => root();
export const relocated = (file: string): string => follow(file, portableRoot());

export const gameFieldOptions: FieldOptions = {
  defaultRepo: (id) => checkoutPath(dataFolder(), id),
  readSource: (saved, id) => (saved ? savedGameSource(saved, id, pinnedRelease(id), olderRenderer()) : null),
};

const matching = (value: unknown, form: RegExp): string | null =>
  typeof value === "string" && form.test(value) ? value : null;

/** Builds the record from a saved one, whatever is in it: a value that isn't recognised takes its default. */
export function readPreferences(saved: Record<string, unknown>) {
  const metalIsDefault = platformInfo().renderers[0] === "metal";
  let settings = normalizeSettings(saved.settings);
  settings = moveToMetal(settings, Boolean(saved.movedToMetal));
  settings = turnOnQuickBattles(settings, Boolean(saved.quickBattlesOn));
  settings = turnOffShadowAura(settings, Boolean(saved.shadowAuraOff));
  return {
    ...loadGames(saved, gameFieldOptions),
    pbrDisc: textOf(saved.pbrDisc),
    usumRom: textOf(saved.usumRom),
    ecardFolder: relocated(textOf(saved.ecardFolder)),
    settings,
    quickBattlesOn: true,
    shadowAuraOff: true,
    movedToMetal: saved.movedToMetal === true || metalIsDefault,
    setupGuideVersion: Number.isInteger(saved.setupGuideVersion) ? (saved.setupGuideVersion as number) : 0,
    changelogSeen: baseVersion(saved.changelogSeen),
    changelogBetaSeen: matching(saved.changelogBetaSeen, /^[0-9a-f]{16}$/),
    installId: validInstallId(saved.installId) ? saved.installId : randomUUID(),
    online: normalizeOnline(saved.online),
    gba: normalizeGba(saved.gba),
    bonusDisc: relocated(textOf(saved.bonusDisc)),
    jirachiTrainers: listOf(saved.jirachiTrainers)
      .filter((id): id is number => Number.isInteger(id))
      .map((id) => id >>> 0),
    /** How often each of these had saved by then, and when its save was written. An earlier launcher kept only the list. */
    jirachiSaves: Object.fromEntries(
      Object.entries(recordOf(saved.jirachiSaves)).flatMap(([trainer, given]) => {
        const { count, time } = recordOf(given);
        return typeof count === "number" && typeof time === "number" ? [[trainer, { count, time }]] : [];
      }),
    ) as Record<number, { count: number; time: number }>,
    launcherWindow: normalizeWindowMode(saved.launcherWindow),
    /** Where the player last found each kind of file. */
    lastFolders: Object.fromEntries(
      Object.entries(recordOf(saved.lastFolders)).map(([kind, folder]) => [kind, relocated(textOf(folder))]),
    ),
    together: remembered(saved.together),
  };
}

/** Writes the whole record; fails with the record in memory unchanged. */
export function saveConfig(): void {
  store.write(storedPaths(storedGames(config), portableRoot()));
}

/** Changes the record and saves it; when that fails, nothing has changed. */
export function changeConfig(changes: Partial<Preferences>): void {
  const before = config;
  config = { ...config, ...changes };
  try {
    saveConfig();
  } catch (error) {
    config = before;
    throw error;
  }
}

/** Changes what the preferences hold of one game, be it the chosen one or not. */
export function changeGame(id: GameId, changes: Partial<GameFields>): void {
  const { game, games } = config;
  changeConfig(id === game ? changes : { games: { ...games, [id]: { ...games[id]!, ...changes } } });
}

/** Takes these as the player's settings, whatever is in them. */
export const changeSettings = (settings: unknown): void =>
  changeConfig({ settings: normalizeSettings(settings) });

/** For saves on the launcher's own account, which must not stop what it is doing. */
export function trySaveConfig(): void {
  try {
    saveConfig();
  } catch (error) {
    log(`Could not save preferences: ${(error as Error).message}`);
  }
}

/** The saved record; empty on a first run, and in place of one that can't be read. */
export const savedPreferences = (): Record<string, unknown> =>
  resolvedPaths(store.read() ?? {}, portableRoot()) as Record<string, unknown>;

export const setupGuideDue = (): boolean => config.setupGuideVersion < SETUP_GUIDE_VERSION;

export function markSetupGuideSeen(): void {
  if (!setupGuideDue()) return;
  config.setupGuideVersion = SETUP_GUIDE_VERSION;
  saveConfig();
}

export const activeGame = (): Game => get(config?.game);
export const gameName = (): string => activeGame().name;
export const supports = (feature: Feature): boolean => gameSupports(config?.game, feature);

/** The executable of a game (the chosen one by default) in a checkout. */
export const binaryOf = (folder: string, id: GameId = activeGame().id): string =>
  binaryPath(folder, process.platform, id);

export function requireFeature(feature: Feature, what: string): void {
  if (supports(feature)) return;
  const verb = what.endsWith("s") ? "are" : "is";
  throw new Error(`${what} ${verb} for Pokémon Colosseum for now. Choose Colosseum on the Play page.`);
}
