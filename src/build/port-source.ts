import { inside, isEmptyFolder, isFolder, isThere } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { activeGame, changeConfig, config } from "../main/preferences.ts";
import { capture, launch } from "../main/programs/child-runner.ts";
import { watchStop } from "../main/tasks/task-slots.ts";
import { isPort } from "../port/checkout.ts";
import { checkout } from "../port/source/source-download.ts";
import { requireSource } from "../port/source/source-tasks.ts";
import { bringOwnFiles } from "../port/versions/own-files.ts";
import { carryUserFiles } from "../port/versions/shared-folders.ts";
import { snapshotPath } from "../port/versions/versions.ts";
import { ensureBuildTools, toolEnv } from "./tools/prepare-tools.ts";

/** Whether anything that isn't an empty folder is at a path. */
export const isTaken = (path: string): boolean => (isFolder(path) ? !isEmptyFolder(path) : isThere(path));

/** Downloads what the chosen game is built from now into a folder that isn't there yet. */
export async function downloadSource(root: string): Promise<void> {
  const source = requireSource();
  await checkout(root, { git: "git", run: launch, capture, env: toolEnv(), source, watchStop });
}

/** Fills the chosen setup folder, unless it has the game's source already. */
export async function installPort(): Promise<{ ok: true }> {
  await ensureBuildTools();
  const { repo } = config;
  if (isPort(repo, activeGame().id)) return { ok: true };
  if (!isTaken(repo)) await downloadSource(repo);
  else if (inside(dataFolder(), repo)) await replaceDamaged(repo);
  else throw new Error("That folder is not empty. Choose another download location.");
  return { ok: true };
}

/**
 * A folder of the launcher's own can lose files to a virus scanner or a copy cut short, and the portable launcher
 * has no other to choose. A whole one takes its place, as an update does.
 */
async function replaceDamaged(repo: string): Promise<void> {
  const installRoot = config.installRoot ?? repo;
  let whole = snapshotPath(installRoot, requireSource());
  if (isThere(whole)) whole += `.fresh-${Date.now()}`;
  await downloadSource(whole);
  await carryUserFiles(repo, whole);
  await bringOwnFiles(repo, whole);
  changeConfig({ repo: whole, installRoot });
}
