/*
 * Runs the start-up steps against real files in a temporary home and checks what they leave in the
 * shared config, the preferences file and the activity log. The data folder is a portable folder
 * inside that home, so a disc can lie in it or beside it. Config and log are module state: loading
 * builds the first anew, and the second is emptied before each test so that whole lists of lines
 * can be compared.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { writeDisc } from "../../world/discs/disc.ts";
import { PORTABLE_FOLDER, useFolders } from "../main/folders.ts";
import { activityLog } from "../main/logs/log.ts";
import { binaryOf, config, configFile } from "../main/preferences.ts";
import { loadConfig, settleMovedPortableFolder } from "./start-preferences.ts";

let home: string;
let portable: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "start-"));
  portable = join(home, PORTABLE_FOLDER);
  mkdirSync(portable);
  useFolders({ data: portable, resources: home });
  activityLog.reset();
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});
const logged = () => activityLog.snapshot().map(({ text }) => text);

test("a first start keeps its install id at once; a game that is there needs no setup", async () => {
  await loadConfig();
  const { installId, completedSetup } = config;
  expect(completedSetup).toBe(false);
  expect(JSON.parse(readFileSync(configFile(), "utf8")).installId).toBe(installId);
  mkdirSync(dirname(binaryOf(config.repo)), { recursive: true });
  // An empty file is enough, as only the binary's existence is checked. The second load must read
  // back the id that the first one saved.
  writeFileSync(binaryOf(config.repo), "");
  await loadConfig();
  expect(config).toMatchObject({ installId, completedSetup: true });
});

test("an interrupted build that can't be put back doesn't keep the launcher from starting", async () => {
  const repo = join(portable, "game");
  mkdirSync(repo);
  // A record without its paths makes recovery throw; the error becomes a log line and loading goes
  // on.
  writeFileSync(join(repo, "build.launcher-transaction.json"), "{}");
  await loadConfig();
  expect(logged()).toEqual(["Game recovery: The recovery record is invalid."]);
});

test("a portable folder that was copied in the middle of a build gets its game back in the copy too", async () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  vi.stubEnv("PORTABLE_EXECUTABLE_DIR", home);
  const first = join(home, "first", PORTABLE_FOLDER, "game");
  mkdirSync(first, { recursive: true });
  const previous = "build.previous-0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f";
  mkdirSync(join(portable, "game", previous), { recursive: true });
  // The record still names paths under "first", where the game folder is empty. The previous build
  // lies only in the copy, so recovery has to carry the paths over to it.
  writeFileSync(
    join(portable, "game", "build.launcher-transaction.json"),
    JSON.stringify({ directory: join(first, "build"), previous: join(first, previous) }),
  );
  await loadConfig();
  expect(logged()).toEqual(["Recovered your previous game after interrupted setup."]);
});

test("a portable folder on another computer takes the chosen game's disc from in it, or beside it", async () => {
  await loadConfig();
  const beside = writeDisc(join(home, "a.iso"));
  settleMovedPortableFolder(portable);
  expect(config.rom).toBe(beside);
  // XD's comes first by name, but Colosseum is chosen.
  rmSync(beside);
  writeDisc(join(portable, "a.iso"), { game: "xd" });
  const own = writeDisc(join(portable, "b.GCM"));
  // The saved disc was just deleted, so its check fails and the search runs again.
  settleMovedPortableFolder(portable);
  expect(config.rom).toBe(own);
  expect(logged()).toEqual([beside, own].map((disc) => `Using the game disc at ${disc}.`));
  // The chosen disc is still valid now, so settling returns without a save and the file stays
  // gone.
  rmSync(configFile());
  settleMovedPortableFolder(portable);
  expect(existsSync(configFile())).toBe(false);
});
