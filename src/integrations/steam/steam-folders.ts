import { homedir } from "node:os";
import { join, posix, win32 } from "node:path";
import { leadsSomewhere, namesIn, readText } from "../../main/files/files.ts";

/** Where Steam is, and whose library to add to. */

/** The SteamID64 of account number 0. */
const FIRST_STEAM_ID = 76561197960265728n;

const LINUX_ROOTS = [
  ".steam/steam",
  ".local/share/Steam",
  ".var/app/com.valvesoftware.Steam/.local/share/Steam",
  "snap/steam/common/.local/share/Steam",
];

type System = { platform?: string; home?: string; env?: NodeJS.ProcessEnv; registryPath?: string | null };

/** Most likely first. */
export function steamRoots(system: System = {}): string[] {
  const { platform = process.platform, home = homedir(), env = process.env, registryPath } = system;
  if (platform === "darwin") return [posix.join(home, "Library/Application Support/Steam")];
  if (platform !== "win32") return LINUX_ROOTS.map((root) => posix.join(home, root));
  const programs = env["ProgramFiles(x86)"];
  return [
    ...(registryPath ? [registryPath] : []),
    ...(programs ? [win32.join(programs, "Steam")] : []),
    "C:\\Program Files (x86)\\Steam",
  ];
}

export function registrySteamPath(output: string): string | null {
  const path = /SteamPath\s+REG_\w+\s+(.+)/i.exec(output)?.[1]?.trim();
  return path ? win32.normalize(path) : null;
}

export const findSteam = (roots: readonly string[]): string | null =>
  roots.find((root) => leadsSomewhere(join(root, "userdata"))) ?? null;

/** Every account's folder, and folder 0, which is nobody's. */
export const userFolders = (root: string): string[] =>
  namesIn(join(root, "userdata")).filter((name) => /^\d+$/.test(name));

export const listFile = (root: string, account: string): string =>
  join(root, "userdata", account, "config", "shortcuts.vdf");

/** An account's block, whose quoted texts may hold braces: players choose their own names. */
const LOGIN = /"(\d{17})"\s+\{((?:"(?:\\.|[^"\\])*"|[^"}])*)\}/gs;

/** The account that signed in last; every account when Steam doesn't tell. */
export function steamAccounts(root: string): string[] {
  const folders = userFolders(root).filter((name) => name !== "0");
  const logins = readText(join(root, "config", "loginusers.vdf")) ?? "";
  const [latest] = [...logins.matchAll(LOGIN)]
    .map(([, id = "", body = ""]) => ({
      account: String(BigInt(id) - FIRST_STEAM_ID),
      time: Number(/"Timestamp"\s+"?(\d+)/i.exec(body)?.[1] ?? 0),
      marked: Number(/"MostRecent"\s+"1"/i.test(body)),
    }))
    .filter(({ account }) => folders.includes(account))
    // Steam no longer writes the mark, so one left over from an old account only settles a tie.
    .sort((a, b) => b.time - a.time || b.marked - a.marked);
  return latest ? [latest.account] : folders;
}

/** A Steam Deck counts under any system. */
export function isSteamOS({ osRelease, vendor }: { osRelease: string; vendor: string }): boolean {
  const read = (key: string) =>
    (new RegExp(`^${key}=["']?([^"'\\n]*)`, "im").exec(osRelease)?.[1] ?? "").trim().toLowerCase();
  const like = read("ID_LIKE").split(/\s+/);
  return read("ID") === "steamos" || like.includes("steamos") || /^Valve\b/i.test(vendor.trim());
}
