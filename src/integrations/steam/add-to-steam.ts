/*
 * Adds the configured game as a non-Steam shortcut, with artwork, to each account that locateSteam
 * gives, and reports the outcome. Whatever can refuse is checked first and the artwork is fetched
 * next, so that Steam is asked to close only when little is left to do. A cancel at that point
 * comes before any snapshot or write. The snapshot taken while Steam may still run travels on to
 * addShortcut, which measures the lists Steam left against it.
 */
import { dirname } from "node:path";
import type { Sender } from "../../main/bridge.ts";
import { openAddress } from "../../main/desktop.ts";
import { confirmed } from "../../main/dialogs.ts";
import { log } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { refused } from "../../main/tasks/task-error.ts";
import { taskProgress } from "../../main/tasks/task-slots.ts";
import { type Artwork, artworkFor, downloadArtwork, downloadImage } from "./artwork.ts";
import { type Added, addShortcut, type Steam } from "./library.ts";
import { describeShortcuts, snapshotShortcuts } from "./list-safety.ts";
import { appNameFor } from "./shortcut.ts";
import { steamObstacle } from "./steam-folders.ts";
import {
  launcherExe,
  locateSteam,
  startedFromSteam,
  steamLaunchOptions,
  steamRunning,
  waitForSteamToClose,
} from "./steam-system.ts";

/**
 * Steam reads its list only when it starts and writes its own over it when it closes. So the order is:
 * snapshot, close Steam, compare, write.
 */

export type SteamAdded = {
  /**
   * True when at least one account got a new shortcut; false when each of them already had one
   * that was updated.
   */
  added: boolean;
  play: boolean;
  name: string;
  /** The fewest pieces saved in any account, of `total`. */
  artwork: number;
  total: number;
  /**
   * Settled before Steam is asked to open, so it tells that opening is attempted, not that it
   * worked.
   */
  reopened: boolean;
};

/** On Linux a Steam started from here would run inside the AppImage's environment. */
const reopens = (): boolean => process.platform === "win32";

function requireExe(): string {
  const exe = launcherExe();
  if (exe) return exe;
  throw refused(
    process.platform === "linux"
      ? "Add to Steam works from the launcher AppImage."
      : "Add to Steam works from the installed launcher on Windows and Linux.",
  );
}

/**
 * Gives a Steam with at least one account and no known obstacle, or throws the reason to show the
 * player.
 */
async function requireSteam(): Promise<Steam> {
  if (startedFromSteam()) {
    throw refused("The launcher was started from Steam, so it is already in your Steam library.");
  }
  const steam = await locateSteam();
  if (!steam) throw refused("Steam isn't installed on this computer, or nobody has signed in to it yet.");
  // addToSteam relies on this: with no accounts nothing would be written, and Math.min over an
  // empty list would give Infinity.
  if (!steam.accounts.length) throw refused("Sign in to Steam once, then try again.");
  const obstacle = steamObstacle(steam.root);
  if (obstacle) throw refused(obstacle);
  return steam;
}

function tell(step: string): void {
  log(step);
  taskProgress(step);
}

/**
 * Pieces that failed to download stay in the result without data, so they count towards the total
 * but not towards the pieces saved.
 */
async function fetchArtwork(game: string): Promise<Artwork[]> {
  const pieces = artworkFor(game);
  if (pieces.length) tell("Downloading Steam artwork from SteamGridDB…");
  else log("This build of the launcher has no Steam artwork.");
  return downloadArtwork(downloadImage, pieces);
}

function mayCloseSteam(sender: Sender, name: string): Promise<boolean> {
  const then = reopens()
    ? " and opens again afterwards"
    : ". Open it again once the launcher says it was added";
  return confirmed(sender, {
    type: "question",
    message: `Close Steam to add ${name}?`,
    detail: `Steam picks up new non-Steam games only when it starts, so it closes for a moment${then}.`,
    button: "Close Steam and add",
    expected: true,
  });
}

/**
 * Returns only after the wait has ended, because a list written earlier would be overwritten by
 * the exiting Steam.
 */
async function closeSteam(root: string): Promise<void> {
  tell("Closing Steam…");
  await openAddress("steam://exit");
  await waitForSteamToClose();
  // This second look only feeds the log and makes no backups; the comparison in addShortcut uses
  // the snapshot from before closing.
  const lists = describeShortcuts(snapshotShortcuts({ root, backUp: false }));
  log(`Steam's non-Steam games after Steam closed: ${lists}.`);
}

function logOutcome(outcome: SteamAdded, root: string, accounts: readonly Added[]): void {
  const { added, name, play, artwork, total } = outcome;
  const done = `${added ? "Added" : "Updated"} ${name} in Steam${play ? " with Skip Launcher" : ""}`;
  log(`${done} (${artwork} of ${total} artwork images, ${root}).`);
  for (const { account, kept, backup } of accounts) {
    const saved = backup ? `; the list from before is saved as ${backup}` : "";
    log(`Steam account ${account}: kept its ${kept} other non-Steam games${saved}.`);
  }
}

export async function addToSteam(sender: Sender, play: boolean): Promise<SteamAdded | { cancelled: true }> {
  const { game } = config;
  const name = appNameFor(game);
  const exe = requireExe();
  const steam = await requireSteam();
  const { root } = steam;
  const artwork = await fetchArtwork(game);

  const running = await steamRunning();
  if (running && !(await mayCloseSteam(sender, name))) return { cancelled: true };
  // Taken even when Steam isn't running, and before closeSteam when it is, since these bytes are
  // what goes back if games are lost.
  const snapshot = snapshotShortcuts({ root });
  log(
    `Steam's non-Steam games before ${running ? "closing Steam" : "adding"} (${root}): ${describeShortcuts(snapshot)}. Adding to account ${steam.accounts.join(", ")}.`,
  );
  if (running) await closeSteam(root);

  const shortcut = { exe, startDir: dirname(exe), game, launchOptions: steamLaunchOptions(), play };
  const accounts = addShortcut({ ...steam, ...shortcut, artwork, snapshot });
  const outcome = {
    added: accounts.some(({ added }) => added),
    play,
    name,
    artwork: Math.min(...accounts.map((account) => account.artwork)),
    total: artwork.length,
    reopened: running && reopens(),
  };
  logOutcome(outcome, root, accounts);
  // Not awaited, and a failure is swallowed: the shortcut is already written, so the task still
  // counts as done.
  if (outcome.reopened) openAddress("steam://open/games").catch(() => {});
  return outcome;
}
