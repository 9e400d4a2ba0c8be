/*
 * Works out what the Play page can say and offer about the chosen game's place in Steam. A status
 * is built afresh from the process, the drive and the config: readSteamStatus stops at the first
 * thing that rules adding out, and reads the shortcut list only when nothing did. What a
 * shortcut's launch options lack then decides between a fix, an add and nothing to do. Just the
 * last reason is kept between calls, for the log. A failed read ends as a status with a reason,
 * not as an error.
 */
import { isPackaged } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { changeConfig, config } from "../../main/preferences.ts";
import { startOptions } from "../../main/start-options.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { DEFAULT } from "../../settings/games.ts";
import { missingOptions, skipsLauncher } from "./launch-options.ts";
import { lookUpShortcut, type Steam } from "./library.ts";
import { appNameFor } from "./shortcut.ts";
import { steamObstacle } from "./steam-folders.ts";
import {
  launcherExe,
  locateSteam,
  onSteamOS,
  sandboxAlwaysOff,
  startedFromSteam,
  steamLaunchOptions,
} from "./steam-system.ts";

/** How the chosen game stands in Steam: what the Play page's banner shows. */
export type SteamStatus = {
  /** Add to Steam can run now. */
  available?: boolean;
  /**
   * Absent when nothing could tell, which is not the same as false.
   */
  inSteam?: boolean;
  /** The shortcut wouldn't open in Game Mode. */
  needsFix?: boolean;
  /** The launch options that it lacks for that. */
  missing?: string;
  /** Why the Steam in use can't start the launcher. */
  obstacle?: string;
  skipLauncher?: boolean;
  steamOS?: boolean;
  name?: string;
  /** The one-time offers that are due: before Play, and of the fix. */
  offer?: boolean;
  offerFix?: boolean;
  /** Why the banner shows what it shows, for the activity log. */
  reason?: string;
};

/**
 * The first word is the program itself; what follows is what a shortcut passed on.
 */
const ownArguments = (): string[] => process.argv.slice(1);

/** The game whose shortcut started this launcher, or null when Steam didn't. */
const steamStartedGame = (): string | null =>
  startedFromSteam() ? (startOptions(ownArguments()).game ?? DEFAULT) : null;

function fixFor(options: string): { needsFix: boolean; missing: string } {
  // Where the start script passes `--no-sandbox` itself, nothing counts as missing, whatever the
  // shortcut says.
  const missing = sandboxAlwaysOff() ? [] : missingOptions(options, steamLaunchOptions());
  return { needsFix: missing.length > 0, missing: missing.join(" ") };
}

const notOffered = (why: string): SteamStatus => ({
  available: false,
  reason: `Add to Steam isn't offered: ${why}.`,
});

/**
 * Needs no look at the library: the launcher's own arguments stand in for the shortcut's options.
 * Even one that needs a fix isn't available here, so the reason alone tells what is missing.
 */
function startedByOwnShortcut(name: string): SteamStatus {
  const fix = fixFor(ownArguments().join(" "));
  const reason = fix.needsFix
    ? `Steam: the launcher was started from a Steam shortcut without ${fix.missing}, so it won't open in Game Mode.`
    : `Steam: the launcher was started from ${name}'s shortcut in Steam, so it is in your Steam library.`;
  return { available: false, inSteam: true, ...fix, reason };
}

function libraryStatus(steam: Steam, exe: string, name: string): SteamStatus {
  const { inSteam, options } = lookUpShortcut({ ...steam, exe, game: config.game });
  const inLibrary = `Steam: ${name} is in your Steam library (${steam.root}).`;
  const starter = steamStartedGame();
  // Steam can't be closed under a launcher that it started.
  if (starter) {
    // readSteamStatus has already dealt with the chosen game's own shortcut, so this starter is
    // another game's.
    const elsewhere = `Add to Steam isn't offered for ${name}: the launcher was started from ${appNameFor(starter)}'s shortcut in Steam. Open the launcher outside Steam to add it.`;
    return { available: false, inSteam, reason: inSteam ? inLibrary : elsewhere };
  }
  const steamOS = onSteamOS();
  const fix = fixFor(options ?? "");
  // A game without a shortcut has no options either and would seem to need a fix, so being in the
  // library is asked first.
  const needsFix = inSteam && fix.needsFix;
  const toFix = `Steam: ${name}'s shortcut in Steam is missing ${fix.missing}, so it won't open in Game Mode (${steam.root}).`;
  const toAdd = `Steam: ${name} isn't in your Steam library yet (${steam.root}${steamOS ? ", SteamOS" : ""}), so Add to Steam is offered.`;
  return {
    available: true,
    inSteam,
    needsFix,
    missing: fix.missing,
    steamOS,
    skipLauncher: skipsLauncher(options ?? ""),
    offer: steamOS && !inSteam && !config.steamOffered,
    offerFix: needsFix && !config.steamFixOffered,
    reason: needsFix ? toFix : inSteam ? inLibrary : toAdd,
  };
}

async function readSteamStatus(name: string): Promise<SteamStatus> {
  const exe = launcherExe();
  if (!exe) {
    // Packaged for Linux, yet without APPIMAGE in the environment. Other launchers without a file
    // to start, such as one run from source, get no reason, so nothing is logged for them.
    const unpacked = isPackaged() && process.platform === "linux";
    return unpacked ? notOffered("the launcher isn't running from its AppImage") : { available: false };
  }
  // Asked before Steam is looked for, since the answer doesn't depend on finding its folder or
  // accounts.
  if (steamStartedGame() === config.game) return startedByOwnShortcut(name);
  const steam = await locateSteam();
  if (!steam) return notOffered("no signed-in Steam was found on this computer");
  if (!steam.accounts.length) return notOffered(`nobody has signed in to Steam at ${steam.root} yet`);
  const obstacle = steamObstacle(steam.root);
  if (obstacle) return { ...notOffered(`${steam.root} is a Flatpak's`), obstacle };
  return libraryStatus(steam, exe, name);
}

/**
 * Keeps an unchanged reason from being logged twice running. A status without one clears it, so
 * the same reason before and after such a status is logged both times.
 */
let steamReasonLogged: string | undefined;

/**
 * A failed read still resolves, but that status carries no `name`.
 */
export async function steamStatus(): Promise<SteamStatus> {
  const name = appNameFor(config.game);
  const status = await readSteamStatus(name).then(
    (read): SteamStatus => ({ ...read, name }),
    (error) => notOffered(`Steam could not be checked (${asError(error).message})`),
  );
  if (status.reason && status.reason !== steamReasonLogged) log(status.reason);
  steamReasonLogged = status.reason;
  return status;
}

/**
 * `fix` marks the offer of the fix, and any other word the one before Play. libraryStatus reads
 * both flags, so a marked offer is no longer due.
 */
export const markSteamOffered = (prompt: string): void =>
  changeConfig(prompt === "fix" ? { steamFixOffered: true } : { steamOffered: true });
