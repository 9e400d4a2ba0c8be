/*
 * Exercises adding shortcuts against made-up Steam folders in a temporary directory, using real
 * files, a local artwork server and, for waiting and dated names, fake clocks. The list tests
 * compare whole files byte for byte, so a lost game or a changed backup shows up. The later ones
 * cover finding Steam and its accounts, recognising SteamOS, and deciding that Steam has closed.
 * The root folder is shared by the helpers and made anew for each test.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { listIn, makeSteam, otherGame, shortcutsFile } from "../../../world/desktop/steam.ts";
import { serveArtwork } from "../../../world/desktop/steam-artwork.ts";
import { startServer } from "../../../world/servers/server.ts";
import { downloadArtwork, downloadImage } from "./artwork.ts";
import { addShortcut, lookUpShortcut } from "./library.ts";
import { backUp, describeShortcuts, snapshotShortcuts } from "./list-safety.ts";
import { findSteam, isSteamOS, registrySteamPath, steamAccounts, steamRoots } from "./steam-folders.ts";
import { steamRunning, waitForSteamToClose } from "./steam-system.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "steam-"));
});
afterEach(() => {
  // Done here so that a test failing halfway doesn't leave its fake clock to the next one.
  vi.useRealTimers();
  rmSync(root, { recursive: true });
});

/**
 * The same count gives the same bytes, which lets the tests recognise a list or backup by
 * comparing it with games(n).
 */
const games = (count: number) =>
  shortcutsFile(Array.from({ length: count }, (_, n) => otherGame(`Game ${n}`, n)));
const shortcut = { exe: "/apps/Quarn.AppImage", startDir: "/apps" };
/**
 * Sorting puts the undated first backup ahead, as its name is the start of the dated ones, which
 * then follow by time.
 */
const backupsOf = (account: string) => {
  const folder = dirname(listIn(root, account));
  const names = readdirSync(folder).filter((name) => name.includes("backup"));
  return names.sort().map((name) => readFileSync(join(folder, name)));
};

test("adding keeps the list's permissions, backs it up, and saves the artwork that came", async () => {
  makeSteam(root, { 11: games(3), 12: null });
  chmodSync(listIn(root, "11"), 0o777);
  const server = await startServer();
  const pieces = Object.entries(serveArtwork(server).colosseum).map(([suffix, url]) => ({ suffix, url }));
  // Two of the five pieces are spoiled: this one arrives but lacks the PNG signature, the next is
  // a 404. That leaves the 3 expected below.
  server.serve("/artwork/colosseum_hero.png", { body: "<html>Too many requests</html>" });
  server.serve("/artwork/colosseum_logo.png", { status: 404 });
  const artwork = await downloadArtwork(downloadImage, pieces);
  await server.close();

  const steam = { root, accounts: ["11", "12"], ...shortcut };
  expect(lookUpShortcut(steam)).toEqual({ inSteam: false, options: null });
  const [first, second] = addShortcut({ ...steam, artwork, play: true });
  expect(first).toMatchObject({ added: true, artwork: 3, kept: 3 });
  // Account 12 had no list, so there was nothing to back up and no other game to keep.
  expect(second).toMatchObject({ added: true, kept: 0, backup: null });
  expect(lookUpShortcut(steam)).toEqual({ inSteam: true, options: "--play" });
  expect(readFileSync(first!.backup!)).toEqual(games(3));
  for (const file of [listIn(root, "11"), first!.backup!]) expect(statSync(file).mode & 0o777).toBe(0o777);
  const grid = join(dirname(listIn(root, "11")), "grid");
  expect(readdirSync(grid).sort()).toEqual([".png", "_icon.png", "p.png"].map((end) => first!.appId + end));
  expect(readFileSync(listIn(root, "11")).includes(join(grid, `${first!.appId}_icon.png`))).toBe(true);
  // Run again, the list holds four games, but its own shortcut is found and updated under the same
  // app id, so 3 others are kept.
  expect(addShortcut(steam)[0]).toMatchObject({ added: false, kept: 3, appId: first!.appId });
});

test("no backup is replaced, and no list is saved twice", () => {
  const list = listIn(makeSteam(root, { 11: games(1) }), "11");
  // The first call makes the undated backup, and the lists of 2 and 3 games get dated ones. The
  // other three calls find equal bytes and return the existing file. Should two dated names fall
  // in the same millisecond, backUp counts the time up until one is free.
  const made = [1, 1, 2, 3, 2, 1].map((count) => backUp(list, games(count)));
  expect(backupsOf("11")).toEqual([games(1), games(2), games(3)]);
  expect(made[0]).toBe(`${list}.teko-launcher-backup`);
  expect(made[2]).toMatch(/-backup-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/);
  expect([made[1], made[4], made[5]]).toEqual([made[0], made[2], made[0]]);
});

// The snapshot has 3 games for account 12. One game left means 3 - 1 = 2 lost, a missing list
// counts as 0 left, and a list cut off has no count, so the message names none.
test.each([
  ["a short list", games(1), "2 of the 3"],
  ["a list cut off", games(3).subarray(0, 40), "its list of"],
  ["no list", null, "3 of the 3"],
])("when Steam leaves %s, the one from before goes back and no account is changed", (_, left, what) => {
  makeSteam(root, { 11: games(2), 12: games(3) });
  const snapshot = snapshotShortcuts({ root });
  if (left) writeFileSync(listIn(root, "12"), left);
  else rmSync(listIn(root, "12"));
  expect(() => addShortcut({ root, accounts: ["11", "12"], ...shortcut, snapshot })).toThrow(
    `Steam lost ${what} non-Steam games as it closed`,
  );
  // Account 11 comes first and lost nothing, yet it gets no shortcut either, because addShortcut
  // checks all the lists before it writes one.
  expect(["11", "12"].map((account) => readFileSync(listIn(root, account)))).toEqual([games(2), games(3)]);
  // What Steam left is kept as a dated backup after the list from before; where it left no file,
  // there is nothing to keep.
  expect(backupsOf("12")).toEqual(left ? [games(3), left] : [games(3)]);
});

test("the player's list goes back also where the short one can't be kept", () => {
  const list = listIn(makeSteam(root, { 11: games(3) }), "11");
  const snapshot = snapshotShortcuts({ root });
  writeFileSync(list, games(1));
  // Something lies where the next backup is written.
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  // With the clock at 0 the dated name is known beforehand. A folder at its temporary path makes
  // rmSync throw, so the backup fails, which must not undo the restored list.
  mkdirSync(`${list}.teko-launcher-backup-1970-01-01T00-00-00-000Z.teko-launcher-new`);
  expect(() => addShortcut({ root, accounts: ["11"], ...shortcut, snapshot })).toThrow("Steam lost");
  expect(readFileSync(list)).toEqual(games(3));
});

// An unreadable list has no count, so the check for lost games lets it pass, and the refusal comes
// later from addToList, before it writes the list. Account 13 has no list and so is missing from
// the description.
test("a list that was damaged already is left as it is", () => {
  makeSteam(root, { 0: games(1), 11: Buffer.of(9), 12: games(0), 13: null });
  const snapshot = snapshotShortcuts({ root });
  expect(describeShortcuts(snapshot)).toBe(
    "folder 0: 1 non-Steam game; account 11: couldn't be read; account 12: 0 non-Steam games",
  );
  expect(() => addShortcut({ root, accounts: ["11"], ...shortcut, snapshot })).toThrow(/left as it is/);
  expect(readFileSync(listIn(root, "11"))).toEqual(Buffer.of(9));
});

// The latest login time wins even over the mostRecent mark, which decides only between equal
// times. When the login names an account without a folder, the account folders count instead,
// leaving out 0 and anonymous.
test.each([
  [
    [
      { account: "11", time: 5, mostRecent: true },
      { account: "4294967295", time: 9 },
    ],
    ["4294967295"],
  ],
  [
    [
      { account: "4294967295", time: 5 },
      { account: "11", time: 5, mostRecent: true },
    ],
    ["11"],
  ],
  [[{ account: "99", time: 9 }], ["11", "4294967295"]],
])("the account of %j", (logins, accounts) => {
  makeSteam(root, { 0: null, 11: null, 4294967295: null, anonymous: null }, logins);
  expect(steamAccounts(root).sort()).toEqual(accounts);
});

// The login time decides, 9 over 5, whatever the order of the folders; one without logins loses to
// both.
test("the Steam in use is found, not one whose folder was left over", () => {
  const make = (name: string, time: number) =>
    makeSteam(join(root, name), { 11: null }, [{ account: "11", time }]);
  const roots = [make("old", 5), make("new", 9), makeSteam(join(root, "unused"), { 11: null })];
  expect(findSteam([join(root, "none"), ...roots])).toBe(roots[1]);
  expect(findSteam([join(root, "none")])).toBeNull();
});

// The registry's slashes are turned round, and the folder from the environment comes before the
// fixed one. Platform and environment are passed in, so this runs on any system.
test("on Windows Steam is looked for where the registry says first", () => {
  const registryPath = registrySteamPath(
    "\r\nHKEY_CURRENT_USER\\x\r\n    SteamPath    REG_SZ    d:/my games/steam\r\n",
  );
  expect(steamRoots({ platform: "win32", env: { "ProgramFiles(x86)": "E:\\Apps" }, registryPath })).toEqual([
    "d:\\my games\\steam",
    "E:\\Apps\\Steam",
    "C:\\Program Files (x86)\\Steam",
  ]);
});

// The last case guards against loose matching: VARIANT_ID ends in ID but is another key, and
// Valverde merely begins like Valve.
test.each([
  ['NAME="SteamOS"\nID=steamos\n', "", true],
  ['ID=chimeraos\nID_LIKE="arch SteamOS"\n', "", true],
  ["ID=fedora\n", "Valve\n", true],
  ["VARIANT_ID=steamos\nID=arch\n", "Valverde", false],
])("SteamOS: %j from %j", (osRelease, vendor, expected) => {
  expect(isSteamOS({ osRelease, vendor })).toBe(expected);
});

test("a system that doesn't tell whether Steam runs never counts as Steam being closed", async () => {
  // The temporary folder is empty, so no program can be found by name and the question stays
  // unanswered.
  vi.stubEnv("PATH", root);
  await expect(steamRunning()).rejects.toThrow("Couldn't find out whether Steam is running");
  vi.unstubAllEnvs();
  vi.useFakeTimers();
  const silent = async () => {
    throw new Error("tasklist timed out");
  };
  // The expectation is attached before the clock moves, so that the rejection already has a
  // handler when it comes.
  const waiting = expect(waitForSteamToClose(silent)).rejects.toThrow("Steam didn't close.");
  await vi.advanceTimersByTimeAsync(61_000);
  await waiting;
});

test("Steam counts as closed once it has stayed so, and is given a minute", async () => {
  vi.useFakeTimers();
  // Two looks without Steam are followed by one with it, which starts the count again. Closing
  // before the last of the five final looks would leave entries in the array.
  const looks = [true, false, false, true, false, false, false, false, false];
  const closing = waitForSteamToClose(async () => looks.shift()!);
  await vi.runAllTimersAsync();
  await closing;
  expect(looks).toEqual([]);

  const staying = expect(waitForSteamToClose(async () => true)).rejects.toThrow("Steam didn't close.");
  await vi.advanceTimersByTimeAsync(61_000);
  await staying;
});
