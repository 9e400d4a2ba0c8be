/*
 * Answers a compiler crash by setting the launcher's own tools up again. It returns normally when
 * another build is worth trying and otherwise throws an error that explains the crash. The
 * player's own tools and a second repair in the same run are turned away before any set-up starts.
 * After a repair the compiler cache is emptied too, unless the comparison found no changed
 * program.
 */
import { win32 } from "node:path";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { asError, type TaskError } from "../../main/tasks/task-error.ts";
import { clear } from "../caches.ts";
import { compilerCrashError } from "../steadier.ts";
import { buildToolsFolder, ensureBuildTools, hintedError, toolsStatus } from "./prepare-tools.ts";

let compilerRepaired = false;

/** Sets the tools up again after their compiler crashed at the same places in two builds: once a run. */
export async function repairBuildTools(error: TaskError): Promise<void> {
  const damaged = (details: Parameters<typeof compilerCrashError>[1]) =>
    compilerCrashError(error, { ...details, folder: buildToolsFolder() });
  if (toolsStatus().mode === "own") throw damaged({ own: true });
  if (compilerRepaired) throw damaged({ repaired: true });

  // Null means that no comparison was reported, an empty list that nothing had changed. Only the
  // empty list leaves the compiler cache as it is.
  let changed: string[] | null = null;
  const compared = (programs: string[] | null) => {
    changed = programs;
  };
  try {
    await ensureBuildTools({ repair: true, compared });
  } catch (thrown) {
    const failure = asError(thrown);
    throw hintedError(failure) ?? damaged({ failed: failure.message });
  }
  // Set only after the set-up succeeded, so a repair that failed can be tried again.
  compilerRepaired = true;
  log(repairedMessage(changed));
  if (changed && !(changed as string[]).length) return;
  // What the damaged compiler finished may be wrong too.
  await clear(dataFolder()).catch((reason: Error) =>
    log(`Could not empty the compiler cache: ${reason.message}`),
  );
}

function repairedMessage(changed: readonly string[] | null): string {
  if (!changed) return "The build tools are set up again. Building again…";
  if (!changed.length) {
    return "None of the build tools' programs had changed on the disk. Building again with the fresh ones…";
  }
  const names = changed.slice(0, 8).map((file) => win32.basename(file));
  // Ten changed files give eight names and " and 2 more".
  const more = changed.length > 8 ? ` and ${changed.length - 8} more` : "";
  return `Damaged build tools replaced: ${names.join(", ")}${more}. Building again…`;
}
