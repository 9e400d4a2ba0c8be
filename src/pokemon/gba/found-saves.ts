import { readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join, posix, win32 } from "node:path";
import { attempt, realPath } from "../../main/files/files.ts";
import { activeGame } from "../../main/preferences.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { isGen3Size, linkProblem, readGen3 } from "../handheld/gen3-save.ts";

/** Looks for the player's GBA saves where emulators keep them. */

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
const USUAL = ["Documents", "Downloads", "Games"];

export function searchFolders(
  platform: string = process.platform,
  env = process.env,
  home = homedir(),
): string[] {
  if (platform === "win32") {
    const roaming = env.APPDATA || win32.join(home, "AppData", "Roaming");
    return [
      win32.join(roaming, "RetroArch", "saves"),
      "C:\\RetroArch-Win64\\saves",
      win32.join(roaming, "mGBA"),
      ...USUAL.map((folder) => win32.join(home, folder)),
    ];
  }
  const folders =
    platform === "darwin"
      ? [
          "Library/Application Support/RetroArch/saves",
          "Library/Application Support/OpenEmu/mGBA/Battery Saves",
          ...USUAL,
        ]
      : [
          ".config/retroarch/saves",
          ".var/app/org.libretro.RetroArch/config/retroarch/saves",
          "Emulation/saves",
          ".config/mgba",
          ...USUAL,
          "ROMs",
        ];
  return folders.map((folder) => posix.join(home, folder));
}

/** Every entry down to `depth` folders deep, as its path when it is named like a save. Links to folders aren't followed. */
function* entriesUnder(folder: string, depth: number): Generator<string | null> {
  for (const entry of attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []) {
    const path = join(folder, entry.name);
    yield !entry.isDirectory() && /\.(sav|srm)$/i.test(entry.name) ? path : null;
    const isWorthEntering =
      entry.isDirectory() && !entry.name.startsWith(".") && entry.name !== "node_modules";
    if (isWorthEntering && depth > 0) yield* entriesUnder(path, depth - 1);
  }
}

/** Newest first. Looks at `limit` entries in all, and passes over whatever isn't a save. */
export async function findSaves(
  folders: readonly string[],
  { depth = 3, limit = 4000 } = {},
): Promise<FoundSave[]> {
  const giveWay = givingWay();
  const seen = new Set<string>();
  const found: { save: FoundSave; modified: number }[] = [];
  function examine(path: string): void {
    const { size, mtimeMs } = statSync(path);
    if (!isGen3Size(size) || seen.has(realPath(path))) return;
    seen.add(realPath(path));
    const facts = readGen3(path);
    const { gameName, trainer, playTime, party } = facts;
    const problem = linkProblem(facts, activeGame().shortName);
    const save = { path, gameName, trainer, playTime, party: party.length, problem };
    found.push({ save, modified: mtimeMs });
  }

  let left = limit;
  for (const folder of folders) {
    for (const path of left > 0 ? entriesUnder(folder, depth) : []) {
      if (path) attempt(() => examine(path));
      if (--left === 0) break;
      await giveWay();
    }
  }
  return found.sort((a, b) => b.modified - a.modified).map(({ save }) => save);
}

export const suggestions = async (extraFolders: readonly string[]): Promise<FoundSave[]> =>
  (await findSaves([...extraFolders, ...searchFolders()])).slice(0, MOST_OFFERED);
