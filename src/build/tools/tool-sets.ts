import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { mkdtemp, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { renameRetrying } from "../../main/files/busy-files.ts";
import { removeFolder } from "../../main/files/files.ts";
import { hashFile, sameContent } from "../../main/files/hash-file.ts";
import { portableRoot } from "../../main/preferences.ts";
import type { Launch } from "../../main/programs/child-runner.ts";
import { system32 } from "../../main/programs/system32.ts";
import { mayPass, refused } from "../../main/tasks/task-error.ts";
import { foreignLetters, toolsFolderMessage } from "../../port/path-problems.ts";
import { assetFor, type ToolAsset, toolsetFor } from "../../port/versions/tool-catalog.ts";
import { checkArchive, type Keep } from "./archive.ts";
import { environment } from "./build-environment.ts";
import { fetchVerified } from "./download.ts";
import { repairGccSpecs } from "./linux-tool-paths.ts";
import { isMissing } from "./mac-report.ts";
import { removeUnfinished } from "./prune-tool-sets.ts";
import {
  filesMissing,
  missingTools,
  missingToolsMessage,
  privateReady,
  type ReadyMark,
  rootFor,
  topFolder,
  WINDOWS_PROGRAM_FOLDERS,
} from "./tool-files.ts";
import type { ToolsStatus } from "./tool-status.ts";
import { type CheckOptions, check, status } from "./tool-status.ts";
import { hardLinksWork, type Progress, unpackScript } from "./unpack.ts";
import { nativeUnpackArgs, unpackNative } from "./unpack-native.ts";

/** Downloads, unpacks and checks the tools the game is built with; a set that was there comes back on failure. */

export type PrepareOptions = {
  /** Runs a program as the player's child process. */
  run: Launch;
  progress?: Progress;
  /** Sets the tools up again even when they are ready. */
  forcePrivate?: boolean;
  /** In place of the pinned archive. */
  source?: ToolAsset;
  /** An archive already on disk, which stays there. */
  archiveFile?: string;
  /** Takes the installed programs that differ from the fresh ones; null where that can't be told. */
  compared?: (changed: string[] | null) => void;
  platform?: string;
  arch?: string;
  inspectMac?: CheckOptions["inspectMac"];
};

const COMMAND_MS = 15_000;
/** A Mac, or an antivirus, checks each program on its first start. */
const FIRST_START_MS = 60_000;

const commandWorks = (
  program: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  { cwd, timeout = COMMAND_MS }: { cwd?: string; timeout?: number } = {},
): boolean =>
  spawnSync(program, args, { env, cwd, timeout, stdio: "ignore", windowsHide: true }).status === 0;

function requireSupported(platform: string, arch: string): void {
  if (!["linux", "win32", "darwin"].includes(platform))
    throw new Error("This operating system is not supported.");
  if (arch !== "x64" && !(platform === "darwin" && arch === "arm64"))
    throw new Error("Setup tools require a supported 64-bit computer.");
}

function requireValid({ name, sha256 }: ToolAsset): void {
  if (!/^[0-9a-f]{64}$/.test(sha256) || !/^[\w.-]+\.tar\.gz$/.test(name))
    throw new Error("Invalid build tool archive information.");
}

/** The programs of the installed Windows tools that differ from the fresh ones, by size and content. */
export async function changedPrograms(
  installed: string,
  fresh: string,
  platform: string = process.platform,
): Promise<string[] | null> {
  // Elsewhere the tools' paths are written into the programs as they are set up.
  if (platform !== "win32") return null;
  const changed: string[] = [];
  for (const folder of WINDOWS_PROGRAM_FOLDERS) {
    const names = await readdir(join(fresh, folder)).catch(() => []);
    for (const name of names.filter((entry) => /\.(exe|dll)$/i.test(entry))) {
      const file = join(folder, name);
      const same = await sameContent(join(installed, file), join(fresh, file)).catch(() => false);
      if (!same) changed.push(file);
    }
  }
  return changed;
}

async function unpack(archive: string, staging: string, platform: string, progress: Progress): Promise<void> {
  const top = topFolder(platform);
  const folder = dirname(staging);
  const links = platform !== "win32" || hardLinksWork(staging);
  progress(null, "Unpacking build tools…");
  if (!links) {
    progress(
      null,
      `The drive holding ${folder} can't make hard links (it is likely exFAT or FAT32, as SD cards and USB drives often are), so the build tools unpack more slowly, with copies in place of links…`,
    );
  }
  const inTop: Keep = (name) => name === top || name.startsWith(`${top}/`);
  const tar = system32("tar.exe");
  if (platform === "win32" && links && existsSync(tar) && commandWorks(tar, ["--version"], process.env)) {
    await checkArchive(archive, staging, inTop);
    await unpackNative(tar, nativeUnpackArgs(archive, staging, top, folder), progress, {
      folder,
      cwd: folder,
    });
  } else {
    const keep: Keep = (name) =>
      inTop(name) || name === "THIRD-PARTY-NOTICES.md" || name.startsWith("package-sources/");
    await unpackScript(archive, staging, keep, progress, { copyLinks: !links });
  }
  if (!existsSync(join(staging, top))) throw new Error("Build tool archive is incomplete.");
}

/** What the fresh tools need before they run from their folder. */
async function settle(root: string, platform: string, run: Launch): Promise<void> {
  if (platform === "win32") {
    // The archive leaves out the folders of the computer it was made on, and MSYS2 needs these two.
    for (const name of ["tmp", "home"]) mkdirSync(join(root, "msys64", name), { recursive: true });
    return;
  }
  const bin = join(root, "env", "bin");
  const env = { ...process.env, PATH: bin };
  await run(join(bin, "python3"), [join(bin, "conda-unpack")], { env }, "tools", "Prepare build tools");
  if (platform === "linux") repairGccSpecs(join(root, "env"));
}

const COMPILERS: Readonly<Record<string, string>> = {
  win32: "msys64/mingw64/bin/g++.exe",
  darwin: "env/bin/clang++",
  linux: "env/bin/g++",
};

const patientCheck = (data: string, { platform, inspectMac }: PrepareOptions): Promise<ToolsStatus> =>
  check(data, { platform, refresh: true, timeout: FIRST_START_MS, inspectMac });

/** Windows' compiler says its version from any folder, and then finds nothing of its own where it can't read the path. */
function requireLinking(root: string, compiler: string, env: NodeJS.ProcessEnv): void {
  if (!foreignLetters(root).length) return;
  const folder = join(root, "msys64", "tmp");
  writeFileSync(join(folder, "empty.cpp"), "int main() {}\n");
  const links = commandWorks(compiler, ["empty.cpp", "-o", "empty.exe"], env, {
    cwd: folder,
    timeout: FIRST_START_MS,
  });
  if (!links) throw refused(toolsFolderMessage(root, portableRoot() !== null));
}

/** Proves that the tools in place are whole, this release's own, and run here. */
async function requireWorking(data: string, root: string, options: PrepareOptions): Promise<void> {
  const { platform = process.platform, progress = () => {} } = options;
  progress(null, "Checking build tools…");
  const missing = filesMissing(root, platform);
  if (missing.length) {
    const message = `${missingToolsMessage(data, missing, platform)} Then try again.`;
    throw mayPass(Object.assign(new Error(message), { missingTools: missing }));
  }
  if (!privateReady(data, platform)) throw new Error("Downloaded build tools do not match this release.");
  const compiler = join(root, COMPILERS[platform] ?? "");
  const env = environment(data, process.env, platform);
  if (!commandWorks(compiler, ["--version"], env))
    throw new Error("The downloaded compiler could not start on this computer.");
  if (platform === "win32") requireLinking(root, compiler, env);
  if (platform !== "darwin") return;

  const first = await patientCheck(data, options);
  if (first.ready) return;
  const problems = (first.requirements ?? []).filter(isMissing).map(({ problem, label }) => problem ?? label);
  progress(null, `Checking build tools again, as some did not run: ${problems.join("; ")}`);
  const second = await patientCheck(data, options);
  if (!second.ready) throw mayPass(new Error(String(second.message)));
}

/** Puts fresh tools into `root`, and the ones that were there back when anything about them fails. */
async function replaceTools(
  data: string,
  root: string,
  archive: string,
  sha256: string,
  options: PrepareOptions,
): Promise<void> {
  const { platform = process.platform, arch, progress = () => {}, compared, run } = options;
  const staging = await mkdtemp(join(dirname(root), ".unpack-"));
  const previous = `${root}.previous-${randomUUID()}`;
  let kept = false;
  let swapped = false;
  try {
    await unpack(archive, staging, platform, progress);
    if (compared && existsSync(root)) {
      progress(null, "Checking the installed build tools for damage…");
      compared(await changedPrograms(root, staging, platform));
    }
    if (existsSync(root)) {
      await renameRetrying(root, previous);
      kept = true;
    }
    await renameRetrying(staging, root);
    swapped = true;
    await settle(root, platform, run);
    const mark: ReadyMark = { toolset: toolsetFor(platform, arch), platform, archiveSha256: sha256 };
    writeWhole(join(root, "ready.json"), JSON.stringify(mark), { mode: 0o600 });
    await requireWorking(data, root, options);
  } catch (error) {
    // What can't be put back now must not hide why it had to be.
    if (swapped) await removeFolder(root).catch(() => {});
    if (kept) await renameRetrying(previous, root).catch(() => {});
    throw error;
  } finally {
    await removeFolder(staging).catch(() => {});
  }
  if (kept) removeFolder(previous).catch(() => {});
}

async function downloadTools(
  { url, name, sha256, size }: ToolAsset,
  folder: string,
  progress: Progress,
): Promise<string> {
  await removeUnfinished(folder);
  const onRetry = ({ message }: Error) => progress(null, `${message.replace(/\.?$/, ".")} Trying again…`);
  return fetchVerified(url, join(folder, name), sha256, (percent) => progress(percent), { onRetry, size });
}

/** Makes this release's tools ready, unless they are. */
export async function prepare(data: string, options: PrepareOptions): Promise<ToolsStatus> {
  const { platform = process.platform, arch = process.arch, progress = () => {}, inspectMac } = options;
  requireSupported(platform, arch);
  const mac = platform === "darwin" ? await check(data, { platform, refresh: true, inspectMac }) : null;
  if (mac && !mac.appleReady) throw new Error(String(mac.message));
  const lost = missingTools(data, platform);
  if (!options.forcePrivate && lost?.length === 0) {
    // Tools that are all there and yet don't run on this Mac are set up again, like lost ones.
    if (!mac || mac.ready || (await patientCheck(data, options)).ready) return status(data, platform);
  }
  if (lost?.length) progress(null, `${missingToolsMessage(data, lost, platform)} Setting them up again.`);

  const source = options.source ?? assetFor(platform, arch);
  requireValid(source);
  const root = rootFor(data, platform);
  const parent = dirname(root);
  mkdirSync(parent, { recursive: true, mode: 0o700 });
  const archive = options.archiveFile ?? (await downloadTools(source, parent, progress));
  if ((await hashFile(archive)) !== source.sha256)
    throw new Error("Downloaded build tools failed their SHA-256 check.");
  try {
    await replaceTools(data, root, archive, source.sha256, options);
  } finally {
    if (!options.archiveFile) await rm(archive, { force: true }).catch(() => {});
  }
  return status(data, platform);
}
