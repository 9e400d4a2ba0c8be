import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Steam's files, written from the description of its formats. */

/** A number is a 32-bit integer, a bigint a 64-bit one; bytes are a string's, whatever they spell. */
export type Fields = { [key: string]: string | number | bigint | { float: number } | Uint8Array | Fields };

const ended = (text: string | Uint8Array): Buffer => Buffer.concat([Buffer.from(text), Buffer.of(0)]);

function typed(value: Fields[string]): [type: number, bytes: Buffer] {
  const bytes = Buffer.alloc(8);
  if (typeof value === "string" || value instanceof Uint8Array) return [1, ended(value)];
  if (typeof value === "number") return [2, bytes.subarray(0, bytes.writeUInt32LE(value >>> 0))];
  if (typeof value === "bigint") return [7, bytes.subarray(0, bytes.writeBigUInt64LE(value))];
  if (typeof value.float === "number") return [3, bytes.subarray(0, bytes.writeFloatLE(value.float))];
  return [0, binaryVdf(value)];
}

export function binaryVdf(fields: Fields): Buffer {
  const entries = Object.entries(fields).flatMap(([key, value]) => {
    const [type, bytes] = typed(value);
    return [Buffer.of(type), ended(key), bytes];
  });
  return Buffer.concat([...entries, Buffer.of(8)]);
}

export const shortcutsFile = (games: readonly Fields[]): Buffer =>
  binaryVdf({ shortcuts: Object.fromEntries(games.entries()) });

/** A non-Steam game as Steam's own dialog adds it. */
export const otherGame = (name: string, number = 1): Fields => ({
  appid: 0x9000_0000 + number * 7919,
  AppName: name,
  Exe: `"/opt/games/${name}/start"`,
  StartDir: `"/opt/games/${name}/"`,
  icon: "",
  ShortcutPath: "",
  LaunchOptions: "",
  IsHidden: 0,
  AllowDesktopConfig: 1,
  AllowOverlay: 1,
  OpenVR: 0,
  Devkit: 0,
  DevkitGameID: "",
  DevkitOverrideAppID: 0,
  LastPlayTime: 1_790_000_000 + number,
  FlatpakAppID: "",
  tags: { 0: "favorite" },
});

type Login = { account: string; time?: number; mostRecent?: boolean };

function loginBlock({ account, time = 0, mostRecent }: Login): string {
  const lines = [
    `"AccountName"\t\t"player${account}"`,
    // Players choose these themselves.
    `"PersonaName"\t\t"{ :} \\"${account}\\" }"`,
    `"Timestamp"\t\t"${time}"`,
  ];
  if (mostRecent) lines.push('"MostRecent"\t\t"1"');
  return `\t"${76561197960265728n + BigInt(account)}"\n\t{\n${lines.map((line) => `\t\t${line}\n`).join("")}\t}\n`;
}

export const listIn = (root: string, account: string): string =>
  join(root, "userdata", account, "config", "shortcuts.vdf");

/** A Steam folder with a folder for each account named; null for an account without a list. */
export function makeSteam(
  root: string,
  lists: Record<string, Uint8Array | null>,
  logins: Login[] = [],
): string {
  for (const [account, list] of Object.entries(lists)) {
    mkdirSync(join(root, "userdata", account, "config"), { recursive: true });
    if (list) writeFileSync(listIn(root, account), list);
  }
  mkdirSync(join(root, "config"), { recursive: true });
  writeFileSync(join(root, "config", "loginusers.vdf"), `"users"\n{\n${logins.map(loginBlock).join("")}}\n`);
  return root;
}

const ACCOUNT = "48151623";
const LIBRARY = ["Lantern Keep", "Orbit Garden", "Paper Harbour"];

/** The Steam in a player's home, with three games of other makers; made where there is none yet. */
export function playersSteam(home: string): { root: string; list: string } {
  const root = join(home, ".local", "share", "Steam");
  const games = LIBRARY.map((name, index) => otherGame(name, index));
  if (!existsSync(root))
    makeSteam(root, { [ACCOUNT]: shortcutsFile(games) }, [{ account: ACCOUNT, time: 1 }]);
  return { root, list: listIn(root, ACCOUNT) };
}
