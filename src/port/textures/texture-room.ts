import { statSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  attempt,
  freeBytes,
  isFolder,
  leadsSomewhere,
  namesIn,
  realPath,
  removeFolder,
} from "../../main/files/files.ts";
import { mayPass, refused } from "../../main/tasks/task-error.ts";
import { hasPack, isArriving, type TexturePack } from "./texture-packs.ts";

/** HD textures take gigabytes, and on a drive that they fill neither the game nor any other program can save. */

/** What was cut off while a pack arrived or was unpacked. */
const arrivedOf = (directory: string, pack: TexturePack): string[] =>
  namesIn(directory)
    .filter((name) => isArriving(name, pack.folder))
    .map((name) => join(directory, name));

const bytesOf = (paths: readonly string[]): number =>
  paths.reduce((sum, path) => {
    if (isFolder(path)) return sum + bytesOf(namesIn(path).map((name) => join(path, name)));
    return sum + (attempt(() => statSync(path).size) ?? 0);
  }, 0);

const nearestFolder = (path: string): string => (leadsSomewhere(path) ? path : nearestFolder(dirname(path)));

/** Refuses a pack that doesn't fit, before anything of it is downloaded. */
export function requireRoom(directory: string, pack: TexturePack): void {
  const patch = pack.patch?.size ?? 0;
  const whole = patch + (hasPack(directory, pack) ? patch : pack.size + pack.unpacked);
  const needed = whole - bytesOf(arrivedOf(directory, pack));
  const folder = realPath(nearestFolder(directory));
  const free = freeBytes(folder) ?? Number.POSITIVE_INFINITY;
  // A pin that doesn't tell the sizes refuses nothing.
  if (!(free < needed)) return;
  const [most, least] = [Math.ceil(needed / 1e8), Math.floor(free / 1e8)].map((tenths) =>
    (tenths / 10).toFixed(1),
  );
  const message = `The HD textures need ${most} GB of free space, and ${folder} has ${least} GB. Free up space there, or turn HD textures off in Settings.`;
  throw mayPass(Object.assign(refused(message), { code: "ENOSPC" }));
}

/** Removes what was cut off: nobody may ever ask for the rest. */
export async function removeArrived(directory: string, pack: TexturePack | null): Promise<void> {
  for (const path of pack ? arrivedOf(directory, pack) : []) await removeFolder(path).catch(() => {});
}
