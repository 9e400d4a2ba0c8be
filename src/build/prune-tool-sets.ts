import { readdir, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { platformId } from "./tool-catalog.ts";
import { rootFor, toolsFolderOf } from "./tool-files.ts";

const ARCHIVE = /^teko-build-tools-[\w.-]+\.tar\.gz(\.part)?$/;

/** What a set-up leaves behind when the launcher is ended during it. */
const isUnfinished = (name: string): boolean => /^\.unpack-./.test(name) || ARCHIVE.test(name);

const remove = (path: string): Promise<void> =>
  rm(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });

/** Frees the room that the next set-up needs, a few GB each time. Only one runs at a time. */
export async function removeUnfinished(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (isUnfinished(name)) await remove(join(folder, name)).catch(() => {});
  }
}

type PruneOptions = {
  platform?: string;
  /** Leaves whole tool sets, removing only what unfinished work left behind. */
  leftoversOnly?: boolean;
  onError?: (error: Error, path: string) => void;
};

/** Removes the tool sets no kept game version was built with. `keep` names the folders of those that were. */
export async function pruneToolsets(
  data: string,
  keep: readonly (string | null | undefined)[],
  { platform = process.platform, leftoversOnly = false, onError = () => {} }: PruneOptions = {},
): Promise<string[]> {
  const folder = toolsFolderOf(data, platform);
  const same = (path: string) => (platform === "win32" ? resolve(path).toLowerCase() : resolve(path));
  const spared = new Set(
    [rootFor(data, platform), ...keep.filter((path) => path)].map((path) => same(path!)),
  );
  const id = platformId(platform);
  const toolSet = new RegExp(`^${id}(-[0-9a-f]{12})?$`);
  const replaced = new RegExp(`^${id}(-[0-9a-f]{12})?\\.previous-[0-9a-f-]{36}$`);
  const isLeftover = (name: string) => replaced.test(name) || isUnfinished(name);

  const removed: string[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if (spared.has(same(path)) || !(isLeftover(name) || (!leftoversOnly && toolSet.test(name)))) continue;
    try {
      await remove(path);
      removed.push(path);
    } catch (error) {
      onError(error as Error, path);
    }
  }
  return removed;
}
