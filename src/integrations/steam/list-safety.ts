import { chmodSync, existsSync, rmSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { writeNew } from "../../main/files/atomic-file.ts";
import { readWhenFree, renameOver } from "../../main/files/busy-files.ts";
import { attempt, namesIn } from "../../main/files/files.ts";
import { gamesOf } from "./shortcut.ts";
import { listFile, userFolders } from "./steam-folders.ts";
import { parseVdf } from "./vdf.ts";

/** The net under every change of Steam's lists, which hold all the player's other games. */

export type FolderSnapshot = {
  account: string;
  data: Buffer;
  /** Null for a list that can't be read. */
  count: number | null;
  mode: number | null;
  backup: string | null;
};

const modeOf = (file: string): number | null => attempt(() => statSync(file).mode & 0o7777);

const countGames = (data: Buffer): number | null => attempt(() => gamesOf(parseVdf(data)).length);

/**
 * Keeps the file's permissions: another tool for non-Steam games marks the list executable, and writes an
 * empty one over a list without that mark.
 */
export function writeAtomically(file: string, data: Uint8Array, mode: number | null = null): void {
  const kept = modeOf(file) ?? mode;
  const temporary = `${file}.teko-launcher-new`;
  rmSync(temporary, { force: true });
  try {
    writeNew(temporary, data);
    if (kept !== null) chmodSync(temporary, kept);
    renameOver(temporary, file);
  } catch (error) {
    attempt(() => rmSync(temporary, { force: true }));
    throw error;
  }
}

/** The first backup is the list from before the launcher ever changed it. No backup is replaced or made twice. */
export function backUp(list: string, data: Buffer): string {
  const first = `${list}.teko-launcher-backup`;
  const later = namesIn(dirname(list))
    .filter((name) => name.startsWith(`${basename(first)}-`))
    .sort()
    .map((name) => join(dirname(list), name));
  let backup = first;
  if (existsSync(first)) {
    const same = [first, ...later].find((file) => attempt(() => readWhenFree(file))?.equals(data));
    if (same) return same;
    for (let time = Date.now(); existsSync(backup); time++) {
      backup = `${first}-${new Date(time).toISOString().replace(/[:.]/g, "-")}`;
    }
  }
  writeAtomically(backup, data, modeOf(list));
  return backup;
}

/** Every list as it is now. Steam writes its own over the file as it exits, and has been seen to write it short. */
export function snapshotShortcuts({ root, backUp: saved = true }: { root: string; backUp?: boolean }) {
  return userFolders(root)
    .sort()
    .flatMap((account): FolderSnapshot[] => {
      const list = listFile(root, account);
      const data = attempt(() => readWhenFree(list));
      if (!data) return [];
      // Without a backup, the bytes kept here still guard the write.
      const backup = saved ? attempt(() => backUp(list, data)) : null;
      return [{ account, data, count: countGames(data), mode: modeOf(list), backup }];
    });
}

export function describeShortcuts(snapshot: readonly FolderSnapshot[]): string {
  const folders = snapshot.map(({ account, count }) => {
    const games = count === null ? "couldn't be read" : `${count} non-Steam game${count === 1 ? "" : "s"}`;
    return `${account === "0" ? "folder" : "account"} ${account}: ${games}`;
  });
  return folders.join("; ") || "no shortcuts.vdf in any Steam folder";
}

/** Puts the list from before back, and fails, when Steam left fewer games in it as it closed. */
export function stopIfSteamLostGames(list: string, now: Buffer | null, earlier?: FolderSnapshot): void {
  if (!earlier?.count) return;
  const { account, count: before } = earlier;
  const after = now ? countGames(now) : 0;
  if (after !== null && after >= before) return;
  writeAtomically(list, earlier.data, earlier.mode);
  // Only then, as it can fail: what Steam left is worth less than the player's own list.
  if (now) attempt(() => backUp(list, now));
  const what = after === null ? "its list of" : `${before - after} of the ${before}`;
  const message = `Steam lost ${what} non-Steam games as it closed, so Add to Steam stopped and put back the list from before Steam closed. Open Steam and check your non-Steam games are there, then choose Add to Steam again.`;
  throw Object.assign(new Error(message), { restored: { account, before, after } });
}
