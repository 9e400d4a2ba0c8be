/*
 * Has the launcher's Windows tools given their own DLLs where Windows holds others of the same
 * name, and logs the outcome. For the player's own MSYS2 it asks for a look without placing
 * anything, and explains the conflict in the log once a run. The launcher's own set is gone
 * through again at every call.
 */
import { win32 } from "node:path";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { shieldToolchain } from "./dll-placement.ts";
import { msysRoot } from "./tool-files.ts";
import { status } from "./tool-status.ts";

/** The files' names, then their folders, for the log. */
export function systemDllList(files: readonly string[]): string {
  // Sets drop repeats, so one DLL found in two folders is named once, followed by both folders.
  const names = new Set(files.map((file) => win32.basename(file)));
  const folders = new Set(files.map((file) => win32.dirname(file)));
  return `${[...names].join(", ")} in ${[...folders].join(" and ")}`;
}

let ownToolsWarned = false;

/** Gives Windows' compiler its own DLLs where Windows has others of the same name. */
export function shieldBuildTools(platform: string = process.platform): void {
  if (platform !== "win32") return;
  const own = status(dataFolder(), platform).mode === "own";
  if (own && ownToolsWarned) return;
  // The tools' mode decides `place`, so the player's own folder isn't asked to be changed.
  const { placed, conflicts, errors } = shieldToolchain(msysRoot(dataFolder(), platform), { place: !own });
  for (const error of errors) log(`Could not give the build tools their own DLL: ${error}`);
  if (!conflicts.length) return;
  const copies = `Windows has its own copies of ${systemDllList(conflicts)}`;
  if (own) {
    ownToolsWarned = true;
    log(
      `${copies}, which your MSYS2's compiler loads instead of MSYS2's. If the build says the compiler is not able to compile a simple test program, remove TEKO_MSYS2_ROOT to use the prepared build tools.`,
    );
  } else if (placed.length) {
    log(`${copies}. The build tools now use theirs instead.`);
  }
}
