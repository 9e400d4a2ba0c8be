import { readdirSync, realpathSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";

function follow(path: string): Stats | null {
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
    let names: string[];
    try {
      const real = realpathSync(next);
      if (read.has(real)) continue;
      read.add(real);
      names = readdirSync(next);
    } catch {
      continue;
    }
    for (const name of names) {
      const path = join(next, name);
      const stats = follow(path);
      if (stats?.isFile()) yield { name, path };
      else if (stats?.isDirectory() && reads(name)) unread.push(path);
    }
  }
}
