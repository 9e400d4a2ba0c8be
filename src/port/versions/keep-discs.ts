import { lstatSync, type Stats } from "node:fs";
import { chmod, mkdir, open, readdir, rename, rmdir, unlink } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import { pathKey } from "../../main/files/files.ts";
import { sleep } from "../../main/retry.ts";

/**
 * The launcher never deletes a game disc, a ROM or its save: they are the player's, who may have put them anywhere. So
 * a folder is cleared entry by entry, and every disc stays in place with the folders that lead to it.
 */

const ROM_EXTENSIONS: ReadonlySet<string> = new Set(
  // GameCube and Wii, Game Boy and Game Boy Advance, DS, 3DS
  [
    ".iso .gcm .ciso .gcz .rvz .wbfs .wia .tgc .nkit",
    ".gba .agb .gb .gbc .sgb",
    ".nds .dsi .srl",
    ".3ds .cci .cia .cxi .cfa",
    // Their saves, which emulators keep beside them
    ".sav .srm .dsv .gci",
  ].flatMap((names) => names.split(" ")),
);

/** Every disc and ROM recognised by its bytes is larger, so smaller files are never read. */
const SMALLEST_ROM = 128 * 1024;
const HEADER_BYTES = 0x200;

const GBA_LOGO = "24ffae51699aa221";
const GB_LOGO = "ceed6666cc0d000b";

export function looksLikeRom(header: Uint8Array): boolean {
  const bytes = Buffer.from(header.buffer, header.byteOffset, header.byteLength);
  const hex = (at: number, length: number) => bytes.toString("hex", at, at + length);
  const text = (at: number) => bytes.toString("latin1", at, at + 4);
  return (
    hex(0x1c, 4) === "c2339f3d" || // GameCube
    hex(0x18, 4) === "5d1c9ea3" || // Wii
    (hex(0x04, 8) === GBA_LOGO && bytes[0xb2] === 0x96) ||
    hex(0xc0, 8) === GBA_LOGO || // DS
    hex(0x104, 8) === GB_LOGO ||
    ["NCSD", "NCCH"].includes(text(0x100)) || // 3DS
    hex(0, 4) === "20200000" || // 3DS, installable
    hex(0, 4) === "01c00bb1" || // GCZ
    ["CISO", "WBFS", "RVZ\x01", "WIA\x01"].includes(text(0))
  );
}

/** Asked of every file of a removal: the folder was just read, so waiting for a thread would take far longer. */
const statusOf = (path: string): Stats | undefined => lstatSync(path, { throwIfNoEntry: false });

/** Whether a file is a disc or ROM. One that can't be read can't be told from one, so it counts. */
export async function isRom(file: string, stats?: Stats | null): Promise<boolean> {
  const status = stats ?? statusOf(file);
  if (!status?.isFile()) return false;
  if (ROM_EXTENSIONS.has(file.slice(file.lastIndexOf(".")).toLowerCase())) return true;
  if (status.size < SMALLEST_ROM) return false;
  try {
    const handle = await open(file, "r");
    try {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0);
      return looksLikeRom(buffer.subarray(0, bytesRead));
    } finally {
      await handle.close();
    }
  } catch {
    return true;
  }
}

export async function romsIn(folder: string): Promise<string[]> {
  const status = statusOf(folder);
  if (!status?.isDirectory()) return (await isRom(folder, status)) ? [folder] : [];
  const found: string[] = [];
  for (const name of await readdir(folder)) found.push(...(await romsIn(join(folder, name))));
  return found;
}

type Removal = {
  /** Whether the folder no longer exists. */
  gone: boolean;
  /** The discs, ROMs and chosen paths left in it. */
  kept: string[];
};
export type RemovalError = NodeJS.ErrnoException & { keptRoms?: string[] };

type Options = {
  /** Asked before every path, so that a task that needs the files waits for one file at most. */
  shouldStop?: () => boolean;
  /** Further files and folders that the player chose. */
  keep?: readonly string[];
  /** The only files to remove, beside links and folders with nothing left in them. */
  files?: readonly string[];
  platform?: NodeJS.Platform;
};

/** Removes a folder, or several, but for the discs, ROMs and chosen paths in it. */
export async function removeKeepingRoms(
  folder: string | readonly string[],
  options: Options = {},
): Promise<Removal> {
  const { shouldStop = () => false, keep = [], files, platform = process.platform } = options;
  const spared = new Set(keep.map((path) => pathKey(path, platform)));
  const kept: string[] = [];
  let stopped = false;
  let failure: RemovalError | null = null;

  const failed = (thrown: unknown): boolean => {
    failure ??= thrown as RemovalError;
    return false;
  };

  const removeAll = async (paths: readonly string[]): Promise<boolean> => {
    let gone = true;
    for (const path of paths) gone = (await remove(path).catch(failed)) && gone;
    return gone;
  };

  /** Whether the path is gone afterwards. */
  const remove = async (path: string): Promise<boolean> => {
    stopped ||= shouldStop();
    if (stopped) return false;
    const status = statusOf(path);
    if (!status) return true;
    if (spared.has(pathKey(path, platform))) {
      kept.push(path);
      return false;
    }
    if (status.isDirectory()) {
      if (!(await removeAll((await readdir(path)).map((name) => join(path, name))))) return false;
    } else if ((files && status.isFile() && !files.includes(path)) || (await isRom(path, status))) {
      kept.push(path);
      return false;
    }
    await removeOne(path, status, platform);
    return true;
  };

  const gone = await removeAll([folder].flat().map((path) => resolve(path)));
  if (failure) throw Object.assign(failure as RemovalError, { keptRoms: kept });
  return { gone, kept };
}

const PASSING = new Set(["EBUSY", "EMFILE", "ENFILE", "ENOTEMPTY"]);

/** Deletes a file, a link or an empty folder, waiting a moment for one that is in use. */
async function removeOne(path: string, status: Stats, platform: NodeJS.Platform): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await (status.isDirectory() ? rmdir(path) : unlink(path));
    } catch (thrown) {
      const { code = "" } = thrown as NodeJS.ErrnoException;
      if (code === "ENOENT") return;
      // Windows refuses to delete read-only files, as git's objects are.
      const refused = platform === "win32" && ["EPERM", "EACCES"].includes(code);
      if (attempt === 3 || !(refused || PASSING.has(code))) throw thrown;
      if (refused && !status.isSymbolicLink()) await chmod(path, 0o666).catch(() => {});
      await sleep(attempt * 100);
    }
  }
}

/** Moves the discs and ROMs of one folder to the same places in another; one that is taken stays. */
export async function carryRoms(from: string, to: string): Promise<{ from: string; to: string }[]> {
  if (resolve(from) === resolve(to)) return [];
  const moved: { from: string; to: string }[] = [];
  for (const rom of await romsIn(from)) {
    const target = join(to, relative(from, rom));
    if (statusOf(target)) continue;
    await mkdir(dirname(target), { recursive: true });
    await rename(rom, target);
    moved.push({ from: rom, to: target });
  }
  return moved;
}
