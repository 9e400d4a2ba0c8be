import { statSync } from "node:fs";
import { join, resolve } from "node:path";
import { readWhenFree } from "../../main/files/busy-files.ts";
import { isCommit } from "../../settings/game-source.ts";

const read = (...path: string[]): string =>
  readWhenFree(join(...path))
    .toString()
    .trim();

/** The commit a checkout is at, read from its files: git itself may not be there yet. */
export function gitRevision(root: string, platform: string = process.platform): string | null {
  try {
    const folder = gitFolder(root, platform);
    const head = read(folder, "HEAD");
    const commit = isCommit(head) ? head : revisionOf(folder, head);
    return isCommit(commit) ? commit : null;
  } catch {
    return null;
  }
}

/** The names at the top of a checkout that git looks after; none where they can't be read. */
export function trackedNames(root: string): Set<string> {
  const names = new Set<string>();
  try {
    const index = readWhenFree(join(gitFolder(root, process.platform), "index"));
    // Other versions of the format shorten the paths, or add to what is before them.
    const entries = index.readUInt32BE(4) === 2 ? index.readUInt32BE(8) : 0;
    for (let left = entries, at = 12; left > 0; left--) {
      const end = index.indexOf(0, at + 62);
      if (end < 0) break;
      names.add(index.toString("utf8", at + 62, end).split("/", 1)[0]!);
      at = end + 8 - ((end - at) % 8);
    }
  } catch {
    // As in a download that was cut short.
  }
  return names;
}

function gitFolder(root: string, platform: string): string {
  const git = join(root, ".git");
  if (statSync(git).isDirectory()) return git;
  const location = /^gitdir: ([^\r\n]+)$/.exec(read(git))?.[1];
  if (!location) throw new Error("not a git folder");
  // MSYS2's git writes C:\ as /c/.
  const own = platform === "win32" ? location.replace(/^\/([a-z])\//i, "$1:/") : location;
  return resolve(root, own);
}

function revisionOf(folder: string, head: string): string | undefined {
  const reference = /^ref: (refs\/.+)$/.exec(head)?.[1];
  if (!reference || reference.includes("..")) return undefined;
  try {
    return read(folder, reference);
  } catch {
    const packed = read(folder, "packed-refs").split(/\r?\n/);
    return packed.find((line) => line.endsWith(` ${reference}`))?.split(" ")[0];
  }
}
