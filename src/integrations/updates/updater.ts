/*
 * Chooses once, at setup, how this install gets new launchers, and passes later requests to check,
 * download or install on to that mode. Until setup has run, and in installs that can't update, the
 * mode in place checks nothing and refuses downloads. Checking and downloading wait for the mode
 * and then return the shared update state, so callers get the state as it stands after the work.
 */
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { confirmed, pressed } from "../../main/dialogs.ts";
import { readRecord } from "../../main/files/files.ts";
import { shippedFile } from "../../main/folders.ts";
import { isPackaged, moveToApplications } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { config, portableRoot } from "../../main/preferences.ts";
import { mainWindow } from "../../main/window/window.ts";
import type { Settings } from "../../settings/settings.ts";
import { channelLabel } from "../../settings/update-channel.ts";
import { type AppUpdate, appUpdate, setAppUpdate, type UpdateMode } from "./app-update.ts";
import { automaticMode, FEED_FILE } from "./automatic-mode.ts";
import { manualMode } from "./manual-mode.ts";
import { OUTSIDE_APPLICATIONS, updateObstacle } from "./own-place.ts";

/** The launcher's own updates, in the one of three modes that suits how it was installed. */

const NOT_ITSELF = "This launcher doesn't update itself. Download a new one from the releases page.";

/** After its page has loaded, the window has this long to ask for its record and draw it undisturbed. */
const FIRST_DRAWING = 500;

/**
 * It has no `install`, which is what makes installAppUpdate throw in this mode.
 */
const withoutUpdates: UpdateMode = {
  check: async () => {},
  download() {
    throw new Error(NOT_ITSELF);
  },
};

let mode = withoutUpdates;

/**
 * On Linux only an AppImage qualifies. An address in the environment then does instead of the
 * shipped feed file.
 */
function updatesItself(): boolean {
  const { TEKO_LAUNCHER_UPDATE_URL, APPIMAGE } = process.env;
  if (!isPackaged() || (process.platform === "linux" && !APPIMAGE)) return false;
  return Boolean(TEKO_LAUNCHER_UPDATE_URL) || existsSync(shippedFile(FEED_FILE));
}

/**
 * Call this while the window exists and before its page has finished loading: the listener is
 * attached once, and the promise settles only through it.
 */
const windowStands = (): Promise<void> =>
  new Promise((done) =>
    mainWindow()?.webContents.once("did-finish-load", () => setTimeout(done, FIRST_DRAWING)),
  );

async function offerApplicationsFolder(): Promise<void> {
  const sender = { window: mainWindow() };
  const moves = await confirmed(sender, {
    type: "question",
    message: "Move Quarn Launcher to the Applications folder?",
    detail: "From here it can't update itself. It opens again once it has moved.",
    button: "Move",
    expected: true,
  });
  try {
    if (moves) moveToApplications();
  } catch (error) {
    const detail = `Drag it into the Applications folder in the Finder. (${(error as Error).message})`;
    await pressed(sender, { message: "The launcher couldn't be moved", detail, buttons: ["OK"] });
  }
}

/** `bundle` is the updater library's file, which isn't read before the window stands. */
export function setupAppUpdater(bundle: string): void {
  // The portable check comes first, so a portable launcher gets the manual mode even if it carries
  // a feed file.
  if (portableRoot()) mode = manualMode();
  else if (updatesItself()) {
    const obstacle = updateObstacle({
      platform: process.platform,
      program: process.execPath,
      appImage: process.env.APPIMAGE,
      signed: readRecord(join(dirname(bundle), "package.json"))?.signedForMac === true,
    });
    if (obstacle) {
      mode = manualMode(obstacle);
      // Once the player has settled in, the footer's words are enough.
      if (obstacle === OUTSIDE_APPLICATIONS && !config.completedSetup) void offerApplicationsFolder();
      return;
    }
    // The library is required only when the mode calls the factory; the promise beside it tells
    // the mode when the window is ready.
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

/**
 * A refusal thrown by the mode reaches the caller as a rejection, whereas installAppUpdate throws
 * at once.
 */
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
  // The config already holds the new settings here, so `before` must be the ones from before the
  // save.
  const { autoUpdate, updateChannel } = config.settings;
  // If the channel and automatic updates change together, only this branch runs: its check takes
  // the place of catching up.
  if (updateChannel !== before.updateChannel) {
    mode.applyUpdateChannel?.();
    log(`Launcher updates now follow ${channelLabel(updateChannel)}.`);
    // The channel is applied above before this check, so the check asks the new one. Modes without
    // channels aren't checked.
    if (mode.applyUpdateChannel) void mode.check();
  } else if (autoUpdate && !before.autoUpdate) mode.catchUp?.();
}
