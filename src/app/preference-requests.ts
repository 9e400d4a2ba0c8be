import { isDeepStrictEqual } from "node:util";
import { selectGame } from "../build/game-picker.ts";
import { followSettings } from "../integrations/updates/updater.ts";
import type { Answers } from "../main/bridge.ts";
import type { mainChannels } from "../main/main-channels.ts";
import { changeSettings, config, markSetupGuideSeen } from "../main/preferences.ts";
import type { StateRecord } from "../main/state-record.ts";
import { refusedForNow } from "../main/tasks/task-error.ts";
import { busy } from "../main/tasks/task-slots.ts";
import { type AnyRecord, isRecord, recordOf } from "../rules/values.ts";
import { normalizeSettings, withGuideSettings } from "../settings/settings.ts";

/** The page sends the record whole, but for the few values that follow from others. */
function isSettings(value: unknown): value is AnyRecord {
  const names = Object.keys(config.settings);
  return isRecord(value) && names.filter((name) => Object.hasOwn(value, name)).length > names.length / 2;
}

/** No task depends on how the launcher itself is updated. */
function changesOnlyUpdates(settings: unknown): boolean {
  const { autoUpdate, ...others } = normalizeSettings(recordOf(settings));
  return isDeepStrictEqual({ ...others, autoUpdate }, { ...config.settings, autoUpdate });
}

/** The choices kept in the preferences: the game, the settings, the setup guide. */
export const preferenceRequests = ({ state }: { state: () => StateRecord }) =>
  ({
    "select-game": async (_, id) => {
      await selectGame(id);
      return state();
    },
    "save-settings": (_, settings) => {
      if (busy() && !changesOnlyUpdates(settings))
        throw refusedForNow("Finish the current task before changing settings.");
      // Read as settings, anything else would put every one of them back to its default.
      if (!isSettings(settings)) throw new Error("These are no settings.");
      const before = config.settings;
      changeSettings(settings);
      followSettings(before);
      return state();
    },
    // No task depends on these, so a new player chooses how to play while the game builds.
    "save-guide-settings": (_, settings) => {
      changeSettings(withGuideSettings(config.settings, recordOf(settings)));
      return state();
    },
    "setup-guide-seen": () => markSetupGuideSeen(),
  }) satisfies Partial<Answers<typeof mainChannels>>;
