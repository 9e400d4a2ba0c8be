import { execFile } from "node:child_process";
import { readText } from "../../main/files/files.ts";
import { isPackaged } from "../../main/launcher.ts";
import { system32 } from "../../main/programs/system32.ts";
import { sleep } from "../../main/retry.ts";
import { refused } from "../../main/tasks/task-error.ts";
import { commandOutput } from "../command-output.ts";
import type { Steam } from "./library.ts";
import { findSteam, isSteamOS, registrySteamPath, steamAccounts, steamRoots } from "./steam-folders.ts";

/** Steam on this computer, and how this launcher stands to it. */

const CLOSING_TIME = 60_000;
const CLOSED_CHECKS = 5;
const CHECK_EVERY = 1000;
const ASKING_TIME = 8000;

const onWindows = (): boolean => process.platform === "win32";

/**
 * Without these a shortcut opens the launcher in Desktop Mode, but not in Game Mode: outside SteamOS that calls itself
 * a Wayland session, which Chromium believes, and lets programs reach X11 only.
 */
export const steamLaunchOptions = (): string =>
  process.platform === "linux" ? "--no-sandbox --ozone-platform=x11" : "";

let sandboxOff = false;

/** Whether the package's start script passes `--no-sandbox` itself. */
export const sandboxAlwaysOff = (): boolean => sandboxOff;

/** Takes the start script's word out of the environment, so that neither the game nor Steam inherits it. */
export function takeSandboxNote(): void {
  sandboxOff = process.env.TEKO_LAUNCHER_NO_SANDBOX === "1";
  delete process.env.TEKO_LAUNCHER_NO_SANDBOX;
}

/** The file that a shortcut starts: an AppImage and a portable launcher run from temporary folders. */
export function launcherExe(): string | null {
  if (!isPackaged()) return null;
  if (onWindows()) return process.env.PORTABLE_EXECUTABLE_FILE || process.execPath;
  return (process.platform === "linux" && process.env.APPIMAGE) || null;
}

export const startedFromSteam = (): boolean => Boolean(process.env.SteamGameId || process.env.SteamAppId);

export const onSteamOS = (): boolean =>
  process.platform === "linux" &&
  isSteamOS({
    osRelease: readText("/etc/os-release") ?? "",
    vendor: readText("/sys/devices/virtual/dmi/id/sys_vendor") ?? "",
  });

/** Fails when the system doesn't tell: a list written under a running Steam is lost when it closes. */
export function steamRunning(): Promise<boolean> {
  const [command, args] = onWindows()
    ? [system32("tasklist.exe"), ["/FI", "IMAGENAME eq steam.exe", "/NH"]]
    : ["pgrep", ["-x", "-u", String(process.getuid?.()), "steam"]];
  return new Promise((tell, fail) => {
    execFile(command, args, { timeout: ASKING_TIME, windowsHide: true }, (error, output) => {
      // So pgrep says that there is none.
      const none = !onWindows() && error?.code === 1;
      if (error && !none)
        fail(refused(`Couldn't find out whether Steam is running: ${error.message.trim()}`));
      else tell(onWindows() ? /steam\.exe/i.test(output) : !none);
    });
  });
}

/** SteamOS can start Steam again straight away, and that one would write its own list over ours. */
export async function waitForSteamToClose(running = steamRunning): Promise<void> {
  const deadline = performance.now() + CLOSING_TIME;
  for (let closed = 0; closed < CLOSED_CHECKS; await sleep(CHECK_EVERY)) {
    if (performance.now() > deadline) {
      throw refused("Steam didn't close. Close Steam yourself, then choose Add to Steam again.");
    }
    closed = (await running().catch(() => true)) ? 0 : closed + 1;
  }
}

async function windowsSteamPath(): Promise<string | null> {
  const query = ["query", "HKCU\\Software\\Valve\\Steam", "/v", "SteamPath"];
  return registrySteamPath(await commandOutput(system32("reg.exe"), query));
}

export async function locateSteam(): Promise<Steam | null> {
  const root = findSteam(steamRoots({ registryPath: onWindows() ? await windowsSteamPath() : null }));
  return root ? { root, accounts: steamAccounts(root) } : null;
}
