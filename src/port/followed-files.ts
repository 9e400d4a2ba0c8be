import { type Dirent, readdirSync, realpathSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";

/** What an entry is; of a link, what it leads to. Packs hold tens of thousands of files, so only links are asked about. */
function kindOf(entry: Dirent, path: string): Dirent | Stats | null {
  if (!entry.isSymbolicLink()) return entry;
  try {
    return statSync(path);
  } catch {
    return null; // A dead link, or one that leads to itself.
  }
}

/**
 * The regular files of a folder and its sub-folders, links followed. The folder found last is read first;
 * what can't be read is passed over, and a folder that links lead to again is read once.
 */
export function* followedFiles(
  folder: string,
  reads: (name: string) => boolean = () => true,
): Generator<{ name: string; path: string }> {
  const unread = [folder];
  const read = new Set<string>();
  for (let next = unread.pop(); next !== undefined; next = unread.pop()) {
    let entries: Dirent[];
    try {
      const real = realpathSync(next);
      if (read.has(real)) continue;
      read.add(real);
      entries = readdirSync(next, { withFileTypes: true });
    } catch {
      continue;
    }
    for (const entry of entries) {
      const { name } = entry;
      const path = join(next, name);
      const kind = kindOf(entry, path);
      if (kind?.isFile()) yield { name, path };
      else if (kind?.isDirectory() && reads(name)) unread.push(path);
    }
  }
}
