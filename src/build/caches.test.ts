/*
 * Checks how a build's environment gets its caches, and how their files are checked, trimmed and
 * emptied. Each test has a temporary data folder of its own, and a local server hands out an
 * archive with a shell script in ccache's place, so the real download, unpacking and version check
 * run without the network. The server is shared by the tests, and serving the same name again
 * replaces what it gave before.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { tarGz } from "../../world/port/tar.ts";
import { startServer, type WorldServer } from "../../world/servers/server.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog, startNewLog } from "../main/logs/log.ts";
import { clear, environment, executable, trim, withBuildCaches, withoutCaches } from "./caches.ts";
import { ASSETS, VERSION } from "./ccache.ts";
import { type DownloadOptions, fetchVerified } from "./tools/download.ts";

let server: WorldServer;
let data: string;
beforeAll(async () => {
  server = await startServer();
});
afterAll(() => server.close());
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "caches-"));
  useFolders({ data });
  // Undefined takes the variable away. If the computer running the tests had it set,
  // withBuildCaches would return early and no cache would be prepared.
  vi.stubEnv("TEKO_UNIT_CACHE", undefined);
  vi.stubEnv("TEKO_COMPILER_CACHE_DIR", undefined);
  startNewLog();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(data, { recursive: true });
});

const lines = () => activityLog.snapshot().map(({ text }) => text);
const unit = (name: string, body: string, time = 1000) => {
  const file = join(data, "compiler-cache", "units", name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, body);
  // Trimming goes by modification time, so it is set by hand, in seconds; files written one after
  // another could otherwise be too close to tell apart.
  utimesSync(file, time, time);
  return file;
};

/** Serves a ccache that says it is this version. */
function served(version = VERSION) {
  const { entry, name } = ASSETS.linux!;
  const program = { name: `./${entry}`, body: `#!/bin/sh\necho "ccache version ${version}"\n` };
  // The program comes second and with ./ before its name, so it has to be found by its entry and
  // not by its position.
  const archive = tarGz([{ name: "other", body: "x" }, program]);
  const address = server.serve(`/${name}`, { body: archive });
  const sha256 = createHash("sha256").update(archive).digest("hex");
  // Ignores the address it is given and fetches from the local server, but leaves the digest check
  // to the real function. As a mock it also counts the downloads.
  const download = vi.fn(
    (_: string, file: string, digest: string, __: unknown, options: DownloadOptions = {}) =>
      fetchVerified(address, file, digest, undefined, options),
  );
  return { assets: { linux: { name, entry, sha256 } }, download, platform: "linux" };
}

test("ccache is downloaded once, in place of other versions", async () => {
  const older = join(data, "compiler-cache/bin/4.0/ccache");
  mkdirSync(older, { recursive: true });
  const ccache = served();
  const root = join(data, "game");
  // The lower-case name is dropped too, as ccache settings are matched in any case, and CCACHE_DIR
  // gets the launcher's folder instead of "mine".
  const env = await withBuildCaches({ ccache_disable: "1", CCACHE_DIR: "mine", KEPT: "1" }, root, ccache);
  const program = executable(data, "linux");
  expect(env).toEqual({
    KEPT: "1",
    TEKO_UNIT_CACHE: join(data, "compiler-cache/units"),
    CMAKE_C_COMPILER_LAUNCHER: program,
    CMAKE_CXX_COMPILER_LAUNCHER: program,
    CCACHE_DIR: join(data, "compiler-cache/files"),
    CCACHE_CONFIGPATH: join(data, "compiler-cache/ccache.conf"),
    CCACHE_MAXSIZE: "1G",
    CCACHE_BASEDIR: root,
    CCACHE_NOHASHDIR: "1",
    CCACHE_SLOPPINESS: "pch_defines,time_macros,include_file_mtime,include_file_ctime",
  });
  expect(withoutCaches(env)).toEqual({ KEPT: "1" });
  expect(readdirSync(join(data, "compiler-cache/bin"))).toEqual([VERSION]);
  expect(readdirSync(join(data, "compiler-cache"))).toEqual(["bin"]);

  await withBuildCaches({}, root, ccache);
  expect(ccache.download).toHaveBeenCalledTimes(1);
  // A program that reports another version is fetched again. The count goes from 1 after the first
  // build, through 1 after the second, to 2 here.
  writeFileSync(program, "#!/bin/sh\necho ccache version 3\n");
  await withBuildCaches({}, root, ccache);
  expect(ccache.download).toHaveBeenCalledTimes(2);
});

test.each([
  ["there is none for this system", () => ({ platform: "linux" })],
  ["it does not run on this computer", () => served("3.0")],
  [
    "its download failed (The compiler cache download failed its SHA-256 check.)",
    () => {
      const ccache = served();
      // Replaces the pause between attempts, so that a download that keeps failing its check
      // doesn't slow the test.
      const wait = async () => {};
      server.serve(`/${ccache.assets.linux.name}`, { body: "other" });
      const download: typeof fetchVerified = (address, file, digest, progress, options) =>
        ccache.download(address, file, digest, progress, { ...options, wait });
      return { ...ccache, download };
    },
  ],
])("a build goes on without ccache when %s", async (clause, options) => {
  const env = await withBuildCaches({}, "/game", options());
  expect(env).toEqual({ TEKO_UNIT_CACHE: join(data, "compiler-cache/units") });
  expect(lines().at(-1)).toBe(`Building the renderer without the compiler cache: ${clause}.`);
  expect(existsSync(executable(data, "linux"))).toBe(false);
});

test("damaged units go before a build; a player's own cache is left alone", async () => {
  // Two zero bytes pass as an object file but three don't as JSON, which may start with white
  // space. An empty object file counts as damaged.
  const sound = [unit("a/1.json", '\n {"a":1}'), unit("a/2.o", "\0\0")];
  const damaged = [unit("b/3.json", "\0\0\0"), unit("b/4.o", "")];
  // Any value but undefined makes withBuildCaches return the environment as it came, before it
  // looks for damage, so the damaged files must still be there.
  vi.stubEnv("TEKO_UNIT_CACHE", "");
  expect(await withBuildCaches({ A: "1" }, "/game")).toEqual({ A: "1" });
  expect(damaged.every(existsSync)).toBe(true);
  vi.stubEnv("TEKO_UNIT_CACHE", undefined);
  await withBuildCaches({}, "/game");
  expect([...sound, ...damaged].map(existsSync)).toEqual([true, true, false, false]);
  expect(lines()[0]).toBe("Removed 2 damaged files from the compiler cache.");
});

test("trimming keeps the newest units that fit", async () => {
  const files = [unit("a/new", "1234", 40), unit("a/big", "12345678", 30), unit("b/old", "123", 20)];
  // From the newest on: 4 bytes fit, 8 more would make 12 and are over 10, so that file goes, and
  // the older 3 still fit, which makes 7.
  expect(await trim(data, { maxBytes: 10 })).toEqual({ removed: 1, bytes: 7 });
  expect(files.map(existsSync)).toEqual([true, false, true]);
  await clear(data);
  expect(await trim(data)).toEqual({ removed: 0, bytes: 0 });
});

test("Windows' build reads forward slashes", () => {
  // The cache folder named in the environment wins over userData, so C:\Data appears nowhere in
  // the result. CCACHE_DIR keeps its backslashes, as only the paths the build itself reads are
  // turned.
  const place = { userData: "C:\\Data", root: "/game", platform: "win32" };
  const env = environment({ TEKO_COMPILER_CACHE_DIR: "C:\\Cache" }, "C:\\Cache\\ccache.exe", place);
  expect(env).toMatchObject({
    TEKO_UNIT_CACHE: "C:/Cache/units",
    CMAKE_C_COMPILER_LAUNCHER: "C:/Cache/ccache.exe",
    CCACHE_DIR: expect.stringContaining("C:\\Cache"),
  });
});
