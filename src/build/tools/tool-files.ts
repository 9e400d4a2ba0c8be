import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { readRecord } from "../../main/files/files.ts";
import { platformId, publishedAsset, toolsetFor } from "../../port/versions/tool-catalog.ts";

/** Where the build tools lie and whether they are whole, read from the disk at every call. */

/** GCC runs its compilers from a folder named for its version, so this changes with the Windows set's GCC. */
const WINDOWS_GCC = "16.2.0";
const GCC_FOLDER = `mingw64/lib/gcc/x86_64-w64-mingw32/${WINDOWS_GCC}`;
const BINUTILS_FOLDER = "mingw64/x86_64-w64-mingw32/bin";

const under = (folder: string, ...names: string[]) => names.map((name) => `${folder}/${name}`);

const WINDOWS_FILES = [
  ...under("usr/bin", "bash.exe", "git.exe", "patch.exe", "rsync.exe"),
  ...under("mingw64/bin", "gcc.exe", "g++.exe", "as.exe", "ld.exe", "objcopy.exe", "nm.exe", "windres.exe"),
  ...under("mingw64/bin", "cmake.exe", "ninja.exe", "python.exe"),
  "mingw64/lib/libSDL2.a",
  "mingw64/include/SDL2/SDL.h",
  "llvm-mingw/bin/clang-19.exe",
  ...under(GCC_FOLDER, "cc1.exe", "cc1plus.exe", "collect2.exe"),
  ...under(BINUTILS_FOLDER, "as.exe", "ld.exe"),
];

const LINUX_FILES = [
  ...under("env/bin", "g++", "git", "cmake", "ninja", "python3", "make", "patch", "rsync", "objcopy", "nm"),
  "env/lib/libSDL2-2.0.so.0",
  "env/zig/zig",
];

const MAC_FILES = [
  ...under("env/bin", "clang", "clang++", "git", "cmake", "ninja", "python3", "make", "patch", "rsync"),
  ...under("env/bin", "llvm-objcopy", "llvm-nm", "ld.lld"),
  "env/zig/zig",
];

/** What each platform's tools must hold; a set missing any of it is set up again. */
export const TOOL_FILES: Readonly<Record<string, readonly string[]>> = {
  win32: under("msys64", ...WINDOWS_FILES),
  linux: LINUX_FILES,
  darwin: MAC_FILES,
};

/** Where the Windows tools' programs and their DLLs lie. */
export const WINDOWS_PROGRAM_FOLDERS: readonly string[] = under(
  "msys64",
  "usr/bin",
  "mingw64/bin",
  BINUTILS_FOLDER,
  GCC_FOLDER,
  "llvm-mingw/bin",
);

/** The archive's top folder. */
export const topFolder = (platform: string): string => (platform === "win32" ? "msys64" : "env");

export type ReadyMark = { toolset: string | null; platform: string; archiveSha256: string };

const readyMark = (root: string): Partial<ReadyMark> | null => readRecord(join(root, "ready.json"));

export const legacyRootFor = (data: string, platform: string = process.platform): string =>
  join(data, "build-tools", platformId(platform));

/**
 * The folder this release's tools live in. Games load libraries from the tools they were built with, so
 * another archive never takes the place of one in use: it gets a folder of its own.
 */
export function rootFor(data: string, platform: string = process.platform): string {
  const plain = legacyRootFor(data, platform);
  const asset = publishedAsset(platform);
  if (!asset) return plain;
  const mark = readyMark(plain);
  const same = mark?.toolset === toolsetFor(platform) && mark?.archiveSha256 === asset.sha256;
  return same ? plain : `${plain}-${asset.sha256.slice(0, 12)}`;
}

/** The MSYS2 that Windows builds with: the player's own when one is named, else the launcher's. */
export const msysRoot = (data: string, platform?: string): string =>
  process.env.TEKO_MSYS2_ROOT || join(rootFor(data, platform), "msys64");

/** The folder of all tool sets. */
export const toolsFolderOf = (data: string, platform?: string): string => dirname(rootFor(data, platform));

/** The files that `root` lacks. */
export const filesMissing = (root: string, platform: string): string[] =>
  (TOOL_FILES[platform] ?? LINUX_FILES).filter((file) => !existsSync(join(root, file)));

/** The files this release's tools have lost; null when they aren't installed at all. */
export function missingTools(data: string, platform: string = process.platform): string[] | null {
  const root = rootFor(data, platform);
  const mark = readyMark(root);
  const asset = publishedAsset(platform);
  if (!mark || mark.toolset !== toolsetFor(platform)) return null;
  if (asset && mark.archiveSha256 !== asset.sha256) return null;
  return filesMissing(root, platform);
}

export const privateReady = (data: string, platform?: string): boolean =>
  missingTools(data, platform)?.length === 0;

export function missingToolsMessage(
  data: string,
  missing: readonly string[],
  platform: string = process.platform,
): string {
  const names = missing.slice(0, 4).map((file) => file.split("/").at(-1));
  const more = missing.length > 4 ? ` and ${missing.length - 4} more` : "";
  const advice =
    platform === "win32"
      ? ` Antivirus usually deletes them: restore them from its quarantine, or exclude ${toolsFolderOf(data, platform)} from scanning.`
      : "";
  return `The build tools are missing ${names.join(", ")}${more}.${advice}`;
}
