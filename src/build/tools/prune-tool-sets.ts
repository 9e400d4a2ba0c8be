import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { pathKey, removeFolder } from "../../main/files/files.ts";
import { platformId } from "../../port/versions/tool-catalog.ts";
import { rootFor, toolsFolderOf } from "./tool-files.ts";

const ARCHIVE = /^teko-build-tools-[\w.-]+\.tar\.gz(\.part)?$/;

/** What a set-up leaves behind when the launcher is ended during it. */
const isUnfinished = (name: string): boolean => /^\.unpack-./.test(name) || ARCHIVE.test(name);

/** Frees the room that the next set-up needs, a few GB each time. Only one runs at a time. */
export async function removeUnfinished(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (isUnfinished(name)) await removeFolder(join(folder, name)).catch(() => {});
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
  const used = [rootFor(data, platform), ...keep].filter((path): path is string => Boolean(path));
  const spared = new Set(used.map((path) => pathKey(path, platform)));
  const id = platformId(platform);
  const toolSet = new RegExp(`^${id}(-[0-9a-f]{12})?$`);
  const replaced = new RegExp(`^${id}(-[0-9a-f]{12})?\\.previous-[0-9a-f-]{36}$`);
  const isLeftover = (name: string) => replaced.test(name) || isUnfinished(name);

  const removed: string[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if (spared.has(pathKey(path, platform)) || !(isLeftover(name) || (!leftoversOnly && toolSet.test(name))))
      continue;
    try {
      await removeFolder(path);
      removed.push(path);
    } catch (error) {
      onError(error as Error, path);
    }
  }
  return removed;
}
