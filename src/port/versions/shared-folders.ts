import { mkdirSync, readlinkSync, symlinkSync, unlinkSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { renameRetrying } from "../../main/files/busy-files.ts";
import { isLink, isThere, leadsSomewhere, realPath } from "../../main/files/files.ts";
import { moveOrCopy, SHARED_FOLDERS } from "./own-files.ts";

export type Moved = { from: string; to: string };
type Link = (target: string, path: string) => void;

/** A junction needs no administrator or developer mode on Windows. */
export const linkFolder: Link = (target, path) =>
  symlinkSync(target, path, process.platform === "win32" ? "junction" : "dir");

/** A drive without links, such as an exFAT card; Node.js reports Windows' "invalid function" as EISDIR. */
const NO_LINKS = new Set(["EPERM", "ENOSYS", "ENOTSUP", "EOPNOTSUPP", "EISDIR"]);

/** Gives the next version the shared folders of the one before, and the moves where links aren't possible. */
export async function carryUserFiles(
  previous: string,
  next: string,
  link: Link = linkFolder,
): Promise<Moved[]> {
  const moved: Moved[] = [];
  if (resolve(previous) === resolve(next)) return moved;
  for (const name of SHARED_FOLDERS) {
    const from = join(previous, "mods", name);
    const to = join(next, "mods", name);
    if (!leadsSomewhere(from)) continue;
    if (isLink(to) && !leadsSomewhere(to)) unlinkSync(to);
    if (isThere(to)) continue;
    mkdirSync(dirname(to), { recursive: true });
    const real = realPath(from);
    try {
      link(real, to);
    } catch (error) {
      if (!NO_LINKS.has((error as NodeJS.ErrnoException).code ?? "") || isThere(to)) throw error;
      await moveOrCopy(real, to);
      moved.push({ from: real, to });
    }
  }
  return moved;
}

/** Puts moved folders back after an update that failed. */
export async function restoreUserFiles(moved: readonly Moved[]): Promise<void> {
  for (const { from, to } of moved.toReversed()) {
    if (isThere(to) && !isThere(from)) await renameRetrying(to, from);
  }
}

/**
 * Links hold absolute paths, so they lead nowhere once the portable folder has moved. Gives the names of
 * the folders joined up again.
 */
export function relinkUserFolders(root: string, relocate: (path: string) => string): string[] {
  return SHARED_FOLDERS.filter((name) => {
    const path = join(root, "mods", name);
    if (!isLink(path) || leadsSomewhere(path)) return false;
    const target = relocate(resolve(dirname(path), readlinkSync(path)));
    if (!leadsSomewhere(target)) return false;
    unlinkSync(path);
    linkFolder(target, path);
    return true;
  });
}
