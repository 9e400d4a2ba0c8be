import { homedir } from "node:os";
import { join, posix, win32 } from "node:path";
import { leadsSomewhere, namesIn, readText, realPath } from "../../main/files/files.ts";

/** Where Steam is, and whose library to add to. */

/** The SteamID64 of account number 0. */
const FIRST_STEAM_ID = 76561197960265728n;

const FLATPAK = ".var/app/com.valvesoftware.Steam";

const LINUX_ROOTS = [
  ".steam/steam",
  ".local/share/Steam",
  `${FLATPAK}/.local/share/Steam`,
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

/** The one with the latest sign-in: an older Steam's folder can be left over. */
export function findSteam(roots: readonly string[]): string | null {
  const latest = (root: string) => signIns(root)[0]?.time ?? 0;
  const found = roots.filter((root) => leadsSomewhere(join(root, "userdata")));
  return found.sort((a, b) => latest(b) - latest(a))[0] ?? null;
}

/** Why this Steam can't start the launcher, or null. */
export const steamObstacle = (root: string): string | null =>
  // It sees none of the player's folders, and mounts no AppImage.
  realPath(root).includes(`/${FLATPAK}/`)
    ? "Steam's Flatpak can't open the launcher. A Steam installed without Flatpak can."
    : null;

/** Every account's folder, and folder 0, which is nobody's. */
export const userFolders = (root: string): string[] =>
  namesIn(join(root, "userdata")).filter((name) => /^\d+$/.test(name));

export const listFile = (root: string, account: string): string =>
  join(root, "userdata", account, "config", "shortcuts.vdf");

/** An account's block, whose quoted texts may hold braces: players choose their own names. */
const LOGIN = /"(\d{17})"\s+\{((?:"(?:\\.|[^"\\])*"|[^"}])*)\}/gs;

const accountFolders = (root: string): string[] => userFolders(root).filter((name) => name !== "0");

/** The accounts that have signed in, the latest first. */
function signIns(root: string) {
  const folders = accountFolders(root);
  const logins = readText(join(root, "config", "loginusers.vdf")) ?? "";
  return (
    [...logins.matchAll(LOGIN)]
      .map(([, id = "", body = ""]) => ({
        account: String(BigInt(id) - FIRST_STEAM_ID),
        time: Number(/"Timestamp"\s+"?(\d+)/i.exec(body)?.[1] ?? 0),
        marked: Number(/"MostRecent"\s+"1"/i.test(body)),
      }))
      .filter(({ account }) => folders.includes(account))
      // Steam no longer writes the mark, so one left over from an old account only settles a tie.
      .sort((a, b) => b.time - a.time || b.marked - a.marked)
  );
}

/** The account that signed in last; every account when Steam doesn't tell. */
export function steamAccounts(root: string): string[] {
  const [latest] = signIns(root);
  return latest ? [latest.account] : accountFolders(root);
}

/** A Steam Deck counts under any system. */
export function isSteamOS({ osRelease, vendor }: { osRelease: string; vendor: string }): boolean {
  const read = (key: string) =>
    (new RegExp(`^${key}=["']?([^"'\\n]*)`, "im").exec(osRelease)?.[1] ?? "").trim().toLowerCase();
  const like = read("ID_LIKE").split(/\s+/);
  return read("ID") === "steamos" || like.includes("steamos") || /^Valve\b/i.test(vendor.trim());
}
