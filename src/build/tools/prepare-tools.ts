import { pressed } from "../../main/dialogs.ts";
import { broadcast } from "../../main/events.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame, config, gameName, portableRoot } from "../../main/preferences.ts";
import { launch } from "../../main/programs/child-runner.ts";
import { asError, refused, refusedForNow, type TaskError } from "../../main/tasks/task-error.ts";
import { pushActivity, slots } from "../../main/tasks/task-slots.ts";
import { mainWindow } from "../../main/window/window.ts";
import { isAway, isPort } from "../../port/checkout.ts";
import { requireBuildablePath } from "../build-folder.ts";
import { hintedError as hintFor } from "../failures.ts";
import { environment } from "./build-environment.ts";
import { shieldBuildTools } from "./shield-tools.ts";
import { privateReady, toolsFolderOf } from "./tool-files.ts";
import { type PrepareOptions, prepare } from "./tool-sets.ts";
import type { ToolsStatus } from "./tool-status.ts";
import { check, status } from "./tool-status.ts";

/** Makes the build tools ready for the task that needs them, and shows the player how far that is. */

type Environment = NodeJS.ProcessEnv;

/** The environment of every program of the tools, and of the game. */
export const toolEnv = (base: Environment = process.env): Environment => environment(dataFolder(), base);
export const toolsStatus = (): ToolsStatus => status(dataFolder());
export const checkTools = (refresh: boolean): Promise<ToolsStatus> => check(dataFolder(), { refresh });
export const buildToolsFolder = (): string => toolsFolderOf(dataFolder());

/** What the player can do about a finished game whose folder is gone; empty while it is there. */
export const repoProblem = (): string =>
  // A portable launcher carries its games along, so one that is gone is downloaded again.
  isAway(config) && !portableRoot()
    ? `${gameName()} isn't at ${config.repo} any more. Connect its drive, or choose where it is now.`
    : "";

export function requireRepo(): string {
  if (isPort(config.repo, activeGame().id)) return config.repo;
  throw refused(repoProblem() || "Download the setup files or choose a folder that already has them.");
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
  if (slots.preparingTools) throw refusedForNow("Wait for build tools to finish preparing.");
  if (slots.active) throw refusedForNow(`Wait for ${slots.active.label} to finish, or stop it first.`);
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
    const label = "Download build tools";
    slots.active = { kind: "tools", label, detail, percent: null, startedAt, child: null };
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
      async run(...program) {
        hide();
        try {
          return await launch(...program);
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
  pressed({ window }, { type: "warning", message, detail: error.message, buttons: ["OK"] }).catch(() => {});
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
