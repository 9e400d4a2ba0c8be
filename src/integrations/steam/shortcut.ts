import { posix, win32 } from "node:path";
import { crc32 } from "node:zlib";
import { DEFAULT, get } from "../../settings/games.ts";
import { gameOption, shortcutGame, withOptions, withPlay } from "./launch-options.ts";
import {
  DAMAGED,
  type Entry,
  field,
  INT32,
  MAP,
  parseVdf,
  STRING,
  serializeVdf,
  setField,
  textField,
} from "./vdf.ts";

/** A game's shortcut within a list of non-Steam games. */

/** What tells a shortcut from all others: the launcher's file, and the game it starts. */
export type ShortcutOf = { exe: string; game?: string; platform?: string };

export type Shortcut = ShortcutOf & {
  startDir: string;
  appName?: string;
  /** What every shortcut of this launcher needs. */
  launchOptions?: string;
  /** Skip Launcher; left out, it stays as it is. */
  play?: boolean;
};

const NOT_KEPT =
  "Add to Steam stopped before changing Steam's list of non-Steam games, because the new list would not have kept all of them. Nothing was changed.";

/** No Steam app has this bit. */
const NON_STEAM = 0x80000000;

export const appNameFor = (game?: string): string => get(game).name;

export const shortcutAppId = (quotedExe: string, appName: string): number =>
  (crc32(quotedExe + appName) | NON_STEAM) >>> 0;

const quoted = (text: string): string => `"${text}"`;
const unquoted = (text: string): string => text.replace(/^"(.*)"$/s, "$1");
const pathRules = (platform: string = process.platform) => (platform === "win32" ? win32 : posix);

/** The list's games; none without its map. */
export function gamesOf(root: readonly Entry[]): Entry[] {
  const list = field(root, "shortcuts");
  if (list && list.type !== MAP) throw new Error(DAMAGED);
  return list?.value ?? [];
}

/** The fields of the game's shortcut, also of one that the player made by hand. */
export function findShortcut(root: readonly Entry[], of: ShortcutOf): Entry[] | null {
  const path = pathRules(of.platform);
  const fileKey = (file: string) => (path === win32 ? path.resolve(file).toLowerCase() : path.resolve(file));
  const launcher = fileKey(of.exe);
  for (const entry of gamesOf(root)) {
    if (entry.type !== MAP || fileKey(unquoted(textField(entry.value, "exe"))) !== launcher) continue;
    if (shortcutGame(textField(entry.value, "LaunchOptions")) === (of.game ?? DEFAULT)) return entry.value;
  }
  return null;
}

export const setText = (fields: Entry[], key: string, value: string): void =>
  setField(fields, key, { type: STRING, value });

const neededOptions = ({ launchOptions = "", game = DEFAULT }: Shortcut): string =>
  [launchOptions, gameOption(game)].filter(Boolean).join(" ");

/** In place and under its own id, so that play time, collections and controller layout stay. */
function fixShortcut(fields: Entry[], shortcut: Shortcut, appName: string): number {
  const name = textField(fields, "appname");
  const stored = field(fields, "appid");
  // A stored id is often not the checksum, and Steam names the artwork after the stored one.
  const appId =
    stored?.type === INT32 ? stored.value >>> 0 : shortcutAppId(quoted(shortcut.exe), name || appName);
  if (!stored) setField(fields, "appid", { type: INT32, value: appId | 0 });
  if (!unquoted(textField(fields, "StartDir"))) setText(fields, "StartDir", quoted(shortcut.startDir));

  const options = () => textField(fields, "LaunchOptions");
  const needed = neededOptions(shortcut);
  if (needed) setText(fields, "LaunchOptions", withOptions(options(), needed));
  if (shortcut.play !== undefined) setText(fields, "LaunchOptions", withPlay(options(), shortcut.play));

  // Steam names a game added by hand after its file; a name that the player chose stays.
  const file = pathRules(shortcut.platform).parse(shortcut.exe);
  if (name === file.base || name === file.name) setText(fields, "appname", appName);
  return appId;
}

/** In the order, and with the names and types, that Steam itself writes. */
function newFields(shortcut: Shortcut, appName: string, appId: number): Entry[] {
  const values = {
    appid: appId | 0,
    appname: appName,
    exe: quoted(shortcut.exe),
    StartDir: quoted(shortcut.startDir),
    icon: "",
    ShortcutPath: "",
    LaunchOptions: withPlay(neededOptions(shortcut), shortcut.play ?? false),
    IsHidden: 0,
    AllowDesktopConfig: 1,
    AllowOverlay: 1,
    OpenVR: 0,
    Devkit: 0,
    DevkitGameID: "",
    DevkitOverrideAppID: 0,
    LastPlayTime: 0,
    FlatpakAppID: "",
    sortas: "",
  };
  const fields = Object.entries(values).map(
    ([key, value]): Entry =>
      typeof value === "string" ? { type: STRING, key, value } : { type: INT32, key, value },
  );
  return [...fields, { type: MAP, key: "tags", value: [] }];
}

function nextKey(games: readonly Entry[]): string {
  let last = -1n;
  for (const { key } of games) if (/^\d+$/.test(key) && BigInt(key) > last) last = BigInt(key);
  return String(last + 1n);
}

/** Adds the game's shortcut to `root`, or fixes the one there. `fields` lies inside `root`. */
export function upsertShortcut(root: Entry[], shortcut: Shortcut) {
  const appName = shortcut.appName ?? appNameFor(shortcut.game);
  if (!field(root, "shortcuts")) root.push({ type: MAP, key: "shortcuts", value: [] });
  const found = findShortcut(root, shortcut);
  if (found) return { appId: fixShortcut(found, shortcut, appName), fields: found, added: false };
  const appId = shortcutAppId(quoted(shortcut.exe), appName);
  const fields = newFields(shortcut, appName, appId);
  const games = gamesOf(root);
  games.push({ type: MAP, key: nextKey(games), value: fields });
  return { appId, fields, added: true };
}

/** One game's bytes, in a form that a set can hold. */
export const bytesOfGame = (game: Entry): string => serializeVdf([game]).toString("latin1");

/** The bytes to write, once they read back with `count` games and each of `others` exactly as it was. */
export function checkedVdf(root: readonly Entry[], others: readonly string[], count: number): Buffer {
  const bytes = serializeVdf(root);
  let games: Entry[];
  try {
    games = gamesOf(parseVdf(bytes));
  } catch (cause) {
    throw new Error(NOT_KEPT, { cause });
  }
  const written = new Set(games.map(bytesOfGame));
  if (games.length !== count || !others.every((game) => written.has(game))) throw new Error(NOT_KEPT);
  return bytes;
}
