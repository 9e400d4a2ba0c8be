import { rmSync, statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { attempt, firstBytes } from "../main/files/files.ts";

/** Keeps the port's own cache of compiled game code small and sound; what the files hold is the port's. */

/** Each game version adds what changed in it; what was used longest ago goes. */
const MAX_UNITS_BYTES = 1500 * 1024 * 1024;

type Unit = { file: string; size: number; mtimeMs: number };

/** The cache's files, folder by folder, so that the launcher never waits for all of them at once. */
async function* unitFolders(units: string): AsyncGenerator<Unit[]> {
  for (const name of await readdir(units).catch(() => [])) {
    const folder = join(units, name);
    const files = (await readdir(folder).catch(() => [])).map((file) => join(folder, file));
    yield files.flatMap((file) => {
      const stats = attempt(() => statSync(file));
      return stats?.isFile() ? { file, size: stats.size, mtimeMs: stats.mtimeMs } : [];
    });
  }
}

const remove = ({ file }: Unit): boolean =>
  attempt(() => {
    rmSync(file);
    return true;
  }) ?? false;

/** Keeps the newest files that fit within the limit. */
export async function trimUnits(
  units: string,
  maxBytes = MAX_UNITS_BYTES,
): Promise<{ removed: number; bytes: number }> {
  const files: Unit[] = [];
  for await (const folder of unitFolders(units)) files.push(...folder);
  let removed = 0;
  let bytes = 0;
  for (const unit of files.sort((a, b) => b.mtimeMs - a.mtimeMs)) {
    if (bytes + unit.size <= maxBytes) bytes += unit.size;
    else if (remove(unit)) removed++;
  }
  return { removed, bytes };
}

/** An interrupted write can leave a file empty, or a report of nothing but zero bytes. */
function isDamaged({ file, size }: Unit): boolean {
  if (!size) return true;
  if (!file.endsWith(".json")) return false;
  const start = firstBytes(file, 64);
  return start !== null && !start.toString("latin1").trimStart().startsWith("{");
}

/** Removes what would fail every later build: the cache trusts any entry it finds. */
export async function removeDamaged(units: string): Promise<number> {
  let removed = 0;
  for await (const folder of unitFolders(units)) {
    removed += folder.filter((unit) => isDamaged(unit) && remove(unit)).length;
  }
  return removed;
}
