import { dirname } from "node:path";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { config, portableRoot } from "../main/preferences.ts";
import { longPathProblem, type PathProblem, pathCharacterProblem } from "../port/path-problems.ts";
import { currentSource } from "../port/source/source-tasks.ts";
import { snapshotPath } from "../port/versions/versions.ts";
import { msysRoot } from "./tools/tool-files.ts";

/** Whether Windows can build in a folder: its name can be too long for it, or hold what its tools can't read. */

/** Where the next game version is built; null while there is nothing to build. */
function nextVersionFolder(): string | null {
  const source = currentSource();
  if (!config.repo || !source) return null;
  try {
    return snapshotPath(config.installRoot || config.repo, source);
  } catch {
    // Without its patches the launcher builds nothing; the page must still open.
    return null;
  }
}

/** What keeps Windows from building in `root`: by default in the folder of the next game version. */
function pathProblem(root?: string, platform: NodeJS.Platform = process.platform): PathProblem | null {
  if (platform !== "win32") return null;
  const place = root ?? nextVersionFolder();
  const portable = portableRoot();
  const folder = portable ?? dirname(config.installRoot || config.repo);
  const where = { platform, portable: portable !== null, folder };
  return (
    longPathProblem(place, { ...where, msys: msysRoot(dataFolder(), platform) }) ??
    pathCharacterProblem(place, where)
  );
}

let blockedPath: PathProblem | null = null;

/** The problem that stopped the last step, or the next update's, whose path is longer. */
export const shownPathProblem = (): PathProblem | null => blockedPath ?? pathProblem();

export function forgetBlockedPath(): void {
  blockedPath = null;
}

/** Stops a build that is doomed by its folder, before anything is downloaded for it. */
export function requireBuildablePath(root?: string, platform?: NodeJS.Platform): void {
  const problem = pathProblem(root, platform);
  blockedPath = problem && { ...problem, rebuildOnly: !pathProblem(undefined, platform) };
  if (!blockedPath) return;
  log(blockedPath.message);
  throw Object.assign(new Error(blockedPath.message), { activityLogged: true });
}
