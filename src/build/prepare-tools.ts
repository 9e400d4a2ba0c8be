import { dirname, join, win32 } from "node:path";
import { dialog } from "electron";
import { type LaunchOptions, launch } from "../main/child-runner.ts";
import { broadcast } from "../main/events.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/log.ts";
import { activeGame, config, portableRoot } from "../main/preferences.ts";
import type { ToolsStatus } from "../main/state-record.ts";
import { asError, type TaskError } from "../main/task-error.ts";
import { pushActivity, slots } from "../main/task-slots.ts";
import { mainWindow } from "../main/window.ts";
import { isPort } from "../port/checkout-parts.ts";
import { longPathProblem, type PathProblem, pathCharacterProblem } from "../port/install-folders.ts";
import { currentSource } from "../port/source-tasks.ts";
import { snapshotPath } from "../port/versions.ts";
import { environment } from "./build-environment.ts";
import { clear } from "./caches.ts";
import { shieldToolchain } from "./dll-placement.ts";
import { hintedError as hintFor } from "./failures.ts";
import { compilerCrashError } from "./steadier.ts";
import { privateReady, rootFor, toolsFolderOf } from "./tool-files.ts";
import { type PrepareOptions, prepare } from "./tool-sets.ts";
import { check, status } from "./tool-status.ts";

/** Makes the build tools ready for the task that needs them, and shows the player how far that is. */

type Environment = NodeJS.ProcessEnv;

/** The environment of every program of the tools, and of the game. */
export const toolEnv = (base: Environment = process.env): Environment => environment(dataFolder(), base);
export const toolsStatus = (): ToolsStatus => status(dataFolder());
export const checkTools = (refresh: boolean): Promise<ToolsStatus> => check(dataFolder(), { refresh });
export const buildToolsFolder = (): string => toolsFolderOf(dataFolder());

export function requireRepo(): string {
  if (isPort(config.repo, activeGame().id)) return config.repo;
  throw new Error("Download the setup files or choose a folder that already has them.");
}

/** The MSYS2 that Windows builds with: the player's own when one is named, else the launcher's. */
const msysRoot = (platform?: string): string =>
  process.env.TEKO_MSYS2_ROOT || join(rootFor(dataFolder(), platform), "msys64");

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
export function pathProblem(root?: string, platform: NodeJS.Platform = process.platform): PathProblem | null {
  if (platform !== "win32") return null;
  const place = root ?? nextVersionFolder();
  const portable = portableRoot();
  const folder = portable ?? dirname(config.installRoot || config.repo);
  const where = { platform, portable: portable !== null, folder };
  return longPathProblem(place, { ...where, msys: msysRoot(platform) }) ?? pathCharacterProblem(place, where);
}

let blockedPath: PathProblem | null = null;

/** The problem that stopped the last step, or the next update's, whose path is longer. */
export const shownPathProblem = (): PathProblem | null => blockedPath ?? pathProblem();

export function forgetBlockedPath(): void {
  blockedPath = null;
}

/** Stops a build that is doomed by its folder, before anything is downloaded for it. */
export function requireBuildablePath(root?: string, platform?: NodeJS.Platform): void {
  blockedPath = pathProblem(root, platform);
  if (!blockedPath) return;
  log(blockedPath.message);
  throw Object.assign(new Error(blockedPath.message), { activityLogged: true });
}

type Preparation = Pick<PrepareOptions, "compared"> & {
  /** Sets the launcher's own tools up again even when they are there. */
  repair?: boolean;
};

/** Whether there is nothing to set up. The launcher's own tools can be asked for beside the player's. */
const nothingToDo = (tools: ToolsStatus): boolean =>
  tools.ready && (process.env.TEKO_FORCE_PRIVATE_TOOLS !== "1" || privateReady(dataFolder()));

export async function prepareBuildTools({ repair = false, compared }: Preparation = {}): Promise<void> {
  requireBuildablePath();
  if (slots.preparingTools) throw new Error("Wait for build tools to finish preparing.");
  if (slots.active) throw new Error(`Wait for ${slots.active.label} to finish, or stop it first.`);
  slots.preparingTools = true;
  try {
    const tools = await checkTools(process.platform === "darwin");
    if (process.platform === "darwin" && !tools.appleReady) throw new Error(String(tools.message));
    if (!repair && nothingToDo(tools)) return;
    await download({ forcePrivate: repair, compared });
  } finally {
    slots.preparingTools = false;
  }
}

/** Runs the set-up as a task record of its own, which gives way to the programs it starts. */
async function download(options: Pick<PrepareOptions, "forcePrivate" | "compared">): Promise<void> {
  const startedAt = Date.now();
  const show = (detail: string) => {
    const record = { label: "Download build tools", detail, percent: null, startedAt };
    slots.active = { ...record, child: null, game: false };
    pushActivity();
  };
  const hide = () => {
    slots.active = null;
    // The page then asks for the state, which has the task around this one.
    broadcast("activity", null);
  };

  log(`Downloading build tools to ${buildToolsFolder()}.`);
  show("Checking download…");
  try {
    await prepare(dataFolder(), {
      ...options,
      progress(percent, detail) {
        const record = slots.active;
        if (!record || record.child) return;
        if (detail && detail !== record.detail) log(detail);
        const downloaded =
          typeof percent === "number" ? `Downloading tools: ${percent}%` : "Downloading tools…";
        Object.assign(record, { detail: detail ?? downloaded, percent: percent ?? null });
        pushActivity();
      },
      async run(command, args, given: LaunchOptions, label) {
        hide();
        try {
          return await launch(command, args, given, label);
        } finally {
          if (!slots.active) show("Preparing build tools…");
        }
      },
    });
    log("Build tools are ready.");
  } catch (error) {
    warnOfTakenFiles(asError(error));
    throw error;
  } finally {
    if (slots.active?.startedAt === startedAt && !slots.active.child) hide();
  }
}

/** Files gone straight after unpacking are antivirus's work, which the player must hear of at once. */
function warnOfTakenFiles(error: TaskError & { missingTools?: string[] }): void {
  const window = mainWindow();
  if (!error.missingTools || process.platform !== "win32" || !window) return;
  const message = "Build tools are missing files after downloading";
  dialog
    .showMessageBox(window, { type: "warning", message, detail: error.message, buttons: ["OK"] })
    .catch(() => {});
}

/** The files' names, then their folders, for the log. */
export function systemDllList(files: readonly string[]): string {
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
  const { placed, conflicts, errors } = shieldToolchain(msysRoot(platform), { place: !own });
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

/** Every step that runs one of the tools' programs calls this first. */
export async function ensureBuildTools(options: Preparation = {}): Promise<void> {
  await prepareBuildTools(options);
  shieldBuildTools();
}

/** The clearer error for a failed step, or null. */
export function hintedError(error: TaskError): TaskError | null {
  try {
    return hintFor(error, { dataFolder: dataFolder(), gameFolder: config.repo });
  } catch {
    return null;
  }
}

let compilerRepaired = false;

/** Sets the tools up again after their compiler crashed at the same places in two builds: once a run. */
export async function repairBuildTools(error: TaskError): Promise<void> {
  const damaged = (details: Parameters<typeof compilerCrashError>[1]) =>
    compilerCrashError(error, { ...details, folder: buildToolsFolder() });
  if (toolsStatus().mode === "own") throw damaged({ own: true });
  if (compilerRepaired) throw damaged({ repaired: true });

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
  const more = changed.length > 8 ? ` and ${changed.length - 8} more` : "";
  return `Damaged build tools replaced: ${names.join(", ")}${more}. Building again…`;
}
