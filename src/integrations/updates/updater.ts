import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { shippedFile } from "../../main/folders.ts";
import { isPackaged } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { config, portableRoot } from "../../main/preferences.ts";
import { mainWindow } from "../../main/window/window.ts";
import type { Settings } from "../../settings/settings.ts";
import { channelLabel } from "../../settings/update-channel.ts";
import { type AppUpdate, appUpdate, setAppUpdate, type UpdateMode } from "./app-update.ts";
import { automaticMode, FEED_FILE } from "./automatic-mode.ts";
import { portableMode } from "./portable-mode.ts";

/** The launcher's own updates, in the one of three modes that suits how it was installed. */

const NOT_ITSELF = "This launcher doesn't update itself. Download a new one from the releases page.";

/** After its page has loaded, the window has this long to ask for its record and draw it undisturbed. */
const FIRST_DRAWING = 500;

const withoutUpdates: UpdateMode = {
  check: async () => {},
  download() {
    throw new Error(NOT_ITSELF);
  },
};

let mode = withoutUpdates;

function updatesItself(): boolean {
  const { TEKO_LAUNCHER_UPDATE_URL, APPIMAGE } = process.env;
  if (!isPackaged() || (process.platform === "linux" && !APPIMAGE)) return false;
  return Boolean(TEKO_LAUNCHER_UPDATE_URL) || existsSync(shippedFile(FEED_FILE));
}

const windowStands = (): Promise<void> =>
  new Promise((done) =>
    mainWindow()?.webContents.once("did-finish-load", () => setTimeout(done, FIRST_DRAWING)),
  );

/** `bundle` is the updater library's file, which isn't read before the window stands. */
export function setupAppUpdater(bundle: string): void {
  if (portableRoot()) mode = portableMode();
  else if (updatesItself()) {
    const library = (): typeof import("./self-updater.ts") => createRequire(bundle)(bundle);
    mode = automaticMode(() => library().createUpdater(), windowStands());
  } else {
    const message = isPackaged()
      ? "Launcher updates are unavailable for this install."
      : "Launcher updates come with new releases.";
    setAppUpdate({ state: "unconfigured", kind: "none", version: null, percent: null, message });
  }
}

export async function checkAppUpdate(): Promise<AppUpdate> {
  await mode.check();
  return appUpdate();
}

export async function downloadAppUpdate(): Promise<AppUpdate> {
  await mode.download();
  return appUpdate();
}

export function installAppUpdate(): void {
  if (!mode.install) throw new Error(NOT_ITSELF);
  mode.install();
}

/** Has the updater follow the settings that were just saved. */
export function followSettings(before: Settings): void {
  const { autoUpdate, updateChannel } = config.settings;
  if (updateChannel !== before.updateChannel) {
    mode.applyUpdateChannel?.();
    log(`Launcher updates now follow ${channelLabel(updateChannel)}.`);
    if (mode.applyUpdateChannel) void mode.check();
  } else if (autoUpdate && !before.autoUpdate) mode.catchUp?.();
}
