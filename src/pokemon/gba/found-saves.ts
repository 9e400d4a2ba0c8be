import { lstat, readdir, readFile, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, posix, win32 } from "node:path";
import { documentsFolder, downloadsFolder } from "../../main/folders.ts";
import { activeGame } from "../../main/preferences.ts";
import { blocks, factsOf, isGen3Size, linkProblem } from "../handheld/gen3-save.ts";

/** Looks for the player's GBA saves where emulators keep them, without ever waiting for a slow drive. */

export type FoundSave = {
  path: string;
  gameName: string;
  trainer: string;
  playTime: string;
  /** How many are in its party. */
  party: number;
  problem: string;
};

const MOST_OFFERED = 20;

export function searchFolders(
  platform: string = process.platform,
  env = process.env,
  home = homedir(),
  usual = [documentsFolder(), downloadsFolder()],
): string[] {
  if (platform === "win32") {
    const roaming = env.APPDATA || win32.join(home, "AppData", "Roaming");
    return [
      win32.join(roaming, "RetroArch", "saves"),
      "C:\\RetroArch-Win64\\saves",
      win32.join(roaming, "mGBA"),
      ...usual,
      win32.join(home, "Games"),
    ];
  }
  const folders =
    platform === "darwin"
      ? [
          "Library/Application Support/RetroArch/saves",
          "Library/Application Support/OpenEmu/mGBA/Battery Saves",
        ]
      : [
          ".config/retroarch/saves",
          ".var/app/org.libretro.RetroArch/config/retroarch/saves",
          "Emulation/saves",
          ".config/mgba",
        ];
  const more = platform === "darwin" ? ["Games"] : ["Games", "ROMs"];
  const inHome = (folder: string) => posix.join(home, folder);
  return [...folders.map(inHome), ...usual, ...more.map(inHome)];
}

/** Every entry down to `depth` folders deep, as its path when it is named like a save. Links to folders aren't followed. */
async function* entriesUnder(folder: string, depth: number): AsyncGenerator<string | null> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    // What OneDrive looks after is a link only where Windows lists it.
    const kind = entry.isSymbolicLink() ? await lstat(path).catch(() => entry) : entry;
    yield !kind.isDirectory() && /\.(sav|srm)$/i.test(entry.name) ? path : null;
    const isWorthEntering =
      kind.isDirectory() && !entry.name.startsWith(".") && entry.name !== "node_modules";
    if (isWorthEntering && depth > 0) yield* entriesUnder(path, depth - 1);
  }
}

/** Newest first. Looks at `limit` entries in all, and passes over whatever isn't a save. */
export async function findSaves(
  folders: readonly string[],
  { depth = 3, limit = 4000 } = {},
): Promise<FoundSave[]> {
  const seen = new Set<string>();
  const found: { save: FoundSave; modified: number }[] = [];
  async function examine(path: string): Promise<void> {
    const { size, mtimeMs } = await stat(path);
    // It fails on Windows' RAM disks.
    const real = await realpath(path).catch(() => path);
    if (!isGen3Size(size) || seen.has(real)) return;
    seen.add(real);
    const facts = factsOf(blocks(await readFile(path)));
    const { gameName, trainer, playTime, party } = facts;
    const problem = linkProblem(facts, activeGame().shortName);
    const save = { path, gameName, trainer, playTime, party: party.length, problem };
    found.push({ save, modified: mtimeMs });
  }

  let left = limit;
  for (const folder of folders) {
    if (left === 0) break;
    for await (const path of entriesUnder(folder, depth)) {
      if (path) await examine(path).catch(() => {});
      if (--left === 0) break;
    }
  }
  return found.sort((a, b) => b.modified - a.modified).map(({ save }) => save);
}

export const suggestions = async (extraFolders: readonly string[]): Promise<FoundSave[]> =>
  (await findSaves([...extraFolders, ...searchFolders()])).slice(0, MOST_OFFERED);
