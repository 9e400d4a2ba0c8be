import { existsSync } from "node:fs";
import { join } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { writeTrouble } from "../../main/files/write-trouble.ts";
import { dataFolder, shippedFile } from "../../main/folders.ts";
import { launcherVersion } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { asError, refusedForNow, type TaskError } from "../../main/tasks/task-error.ts";
import { hooks } from "../../main/tasks/task-hooks.ts";
import { busy } from "../../main/tasks/task-slots.ts";
import { channelLabel } from "../../settings/update-channel.ts";
import { inTradeRoom } from "../../trades/trades.ts";
import { launcherRepository } from "../publishing.ts";
import { type AppUpdate, appUpdate, setAppUpdate, type UpdateMode } from "./app-update.ts";
import type { SelfUpdater } from "./self-updater.ts";
import { allowances, type Feed, feedFor, installsAtQuit } from "./update-channel.ts";

/** A launcher that updates itself: it checks, downloads, and installs on request or when it quits. */

export const FEED_FILE = "app-update.yml";

const CHECK_EVERY = 30 * 60_000;
const PROGRESS = "Downloading launcher update:";
const MOST_REASON = 300;

/** The library's messages go on with headers and a stack. */
const reasonOf = ({ message }: Error): string => message.split("\n")[0]!.slice(0, MOST_REASON);

const DOWNLOAD_FAILED =
  "The launcher's update couldn't be downloaded. Check your internet connection, then try again.";

const downloadingWords = (version: string | null): string => `Downloading launcher ${version}…`;

function setState(state: AppUpdate["state"], message: string, fields: Partial<AppUpdate> = {}): void {
  const before = appUpdate();
  setAppUpdate({ ...before, percent: null, ...fields, state, message, kind: "auto" });
  if (state !== before.state) hooks.broadcastOnline();
  if (!message.startsWith(PROGRESS)) log(message);
}

/** What kept a download from being saved, or else from coming. */
function downloadTrouble(error: TaskError): string {
  const trouble = writeTrouble(error, error.path);
  return trouble === error ? DOWNLOAD_FAILED : trouble.message;
}

function tellError(error: Error): void {
  const { state } = appUpdate();
  if (state === "ready") {
    setState("error", `The launcher's update couldn't be installed: ${reasonOf(writeTrouble(error))}`);
  } else if (state === "downloading") {
    log(`Launcher update download failed: ${reasonOf(error)}`);
    // Asked for by the player, the update is still out and can be tried again.
    setState(config.settings.autoUpdate ? "error" : "available", downloadTrouble(error));
  } else setState("error", `Launcher update check failed: ${reasonOf(error)}`);
}

/** `before`: how the update stood. One that is downloaded can be installed all the same. */
function tellFailedCheck(error: Error, before: AppUpdate): void {
  const channel = config.settings.updateChannel;
  const gone = channel !== "stable" && /\b404\b/.test(error.message);
  const message = gone
    ? `${channelLabel(channel)} is no longer available. Choose another update channel in Settings.`
    : `Launcher update check failed: ${reasonOf(error)}`;
  const told = appUpdate().message === message;
  const failed = { state: "error", kind: "auto", version: null, percent: null } as const;
  setAppUpdate({ ...(before.state === "ready" ? before : failed), message });
  if (!told) log(message);
}

function chosenFeed(): Feed | null {
  const url = process.env.TEKO_LAUNCHER_UPDATE_URL;
  if (url) return { provider: "generic", url };
  const repository = launcherRepository();
  return repository && feedFor(config.settings.updateChannel, repository);
}

/** Every download reads this file for the name of its folder, also when the feed is given otherwise. */
function feedFile(): string {
  const shipped = shippedFile(FEED_FILE);
  if (existsSync(shipped)) return shipped;
  const own = join(dataFolder(), FEED_FILE);
  writeWhole(own, "updaterCacheDirName: teko-launcher-updater\n");
  return own;
}

function pointAtChannel({ updater }: SelfUpdater): void {
  // In this order: the file forgets the feed, and naming a channel allows downgrades.
  updater.updateConfigPath = feedFile();
  const feed = chosenFeed();
  if (feed) updater.setFeedURL(feed);
  updater.channel = "latest";
  Object.assign(updater, allowances(config.settings.updateChannel, launcherVersion()));
}

export function automaticMode(createUpdater: () => SelfUpdater, windowStands: Promise<void>): UpdateMode {
  /** Each channel followed has an updater of its own, so nothing of a channel that was left can arrive late. */
  let following: SelfUpdater | null = null;
  /** All downloads share one folder, which a cancelled one clears as it ends. */
  let lastDownload: Promise<unknown> = Promise.resolve();

  function startDownload(): void {
    if (!following) return;
    // A failure comes as the updater's error event.
    lastDownload = following.updater.downloadUpdate(following.downloads).catch(() => {});
  }

  function found({ version }: { version: string }): void {
    if (config.settings.autoUpdate) {
      setState("downloading", downloadingWords(version), { version });
      startDownload();
    } else {
      const message = `Launcher ${version} is out. Press Update ready in the top bar to get it.`;
      setState("available", message, { version });
    }
  }

  function followChannel(): SelfUpdater {
    const made = createUpdater();
    pointAtChannel(made);
    // Started here instead, where a change of channel can cancel them.
    made.updater.autoDownload = false;
    const atQuit = installsAtQuit(config.settings.updateChannel, process.platform);
    made.updater.autoInstallOnAppQuit = atQuit;
    made.updater
      .on("checking-for-update", () => setState("checking", "Checking launcher updates…"))
      .on("update-available", found)
      .on("update-not-available", () => setState("current", "Launcher is up to date.", { version: null }))
      .on("download-progress", (progress) => {
        const percent = Math.round(progress.percent);
        setState("downloading", `${PROGRESS} ${percent}%`, { percent });
      })
      .on("update-downloaded", ({ version }) => {
        const next = atQuit ? "it will install when you quit." : "press Install now to get it.";
        setState("ready", `Launcher ${version} downloaded; ${next}`, { version });
      })
      .on("error", tellError);
    return made;
  }

  async function check(): Promise<void> {
    if (!following) await lastDownload;
    let asked = following;
    const before = appUpdate();
    try {
      following ??= followChannel();
      asked = following;
      await asked.updater.checkForUpdates();
      const { state, version } = appUpdate();
      // Found again, it is still downloaded.
      if (before.state === "ready" && state === "available" && version === before.version)
        setAppUpdate(before);
    } catch (error) {
      if (asked === following) tellFailedCheck(asError(error), before);
    }
  }

  function checkInTime(): void {
    if (!["downloading", "ready"].includes(appUpdate().state)) void check();
  }

  void windowStands.then(checkInTime);
  setInterval(checkInTime, CHECK_EVERY).unref();

  return {
    check,

    download() {
      const { state, version } = appUpdate();
      if (state === "ready" || state === "downloading") return;
      if (state !== "available") {
        throw new Error("No launcher update is waiting to download. Check for updates first.");
      }
      setState("downloading", downloadingWords(version));
      startDownload();
    },

    install() {
      if (!following || appUpdate().state !== "ready") {
        throw new Error("No launcher update is ready to install.");
      }
      if (busy())
        throw refusedForNow("Finish the current task or close the game before installing the update.");
      if (hooks.inBattle())
        throw new Error("Leave the battle on the Online page before installing the update.");
      if (inTradeRoom())
        throw new Error("Leave the trade room on the Pokémon page before installing the update.");
      following.updater.quitAndInstall(true, true);
      // An install that fails later is told by the record alone.
      const { state, message } = appUpdate();
      if (state === "error") throw new Error(message);
    },

    applyUpdateChannel() {
      if (!following) return;
      following.updater.autoInstallOnAppQuit = false;
      following.updater.removeAllListeners().on("error", () => {});
      following.downloads.cancel();
      following = null;
      setAppUpdate({ ...appUpdate(), state: "idle", version: null, percent: null, message: "" });
    },

    catchUp() {
      const waiting = appUpdate();
      if (waiting.state !== "available") return;
      setAppUpdate({ ...waiting, state: "downloading", message: downloadingWords(waiting.version) });
      startDownload();
    },
  };
}
