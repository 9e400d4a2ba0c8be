import { normalizeSettings, withGuideSettings } from "../port/settings.ts";
import { isRecord, recordOf } from "../rules/values.ts";
import type { Handlers } from "./bridge.ts";
import { selectGame } from "./game-picker.ts";
import { config, markSetupGuideSeen, saveConfig } from "./preferences.ts";
import type { StateRecord } from "./state-record.ts";
import { busy } from "./task-slots.ts";

/** The choices kept in the preferences: the game, the settings, the setup guide. */
export const preferenceRequests = ({ state }: { state: () => StateRecord }): Handlers => ({
  "select-game": async (_, id) => {
    await selectGame(id);
    return state();
  },
  "save-settings": (_, settings) => {
    if (busy()) throw new Error("Finish the current task before changing settings.");
    // Read as settings, anything else would put every one of them back to its default.
    if (!isRecord(settings)) throw new Error("These are no settings.");
    config.settings = normalizeSettings(settings);
    saveConfig();
    return state();
  },
  // No task depends on these, so a new player chooses how to play while the game builds.
  "save-guide-settings": (_, settings) => {
    config.settings = withGuideSettings(config.settings, recordOf(settings));
    saveConfig();
    return state();
  },
  "setup-guide-seen": () => markSetupGuideSeen(),
});
