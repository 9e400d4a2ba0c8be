/*
 * Sets the build tools up from a local server and checks what the player sees, what is kept and
 * what a repair replaces. One server and one data folder serve the whole file, and the tools that
 * the first test installs are used by the next two, so those tests must run in order. Settings,
 * log and recorded activity start afresh before each test. The later tests cover Windows paths and
 * DLLs by passing the platform in, and the copying of Mac setup commands.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { makeResources } from "../../../world/port/releases.ts";
import { makeTools } from "../../../world/port/tools.ts";
import { writeProgram } from "../../../world/port/windows-program.ts";
import { startServer, type WorldServer } from "../../../world/servers/server.ts";
import { sendEventsTo } from "../../main/events.ts";
import { useFolders } from "../../main/folders.ts";
import { activityLog, startNewLog } from "../../main/logs/log.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import type { TaskRecord } from "../../main/state-record.ts";
import { slots } from "../../main/tasks/task-slots.ts";
import { exclusive } from "../../main/tasks/tasks.ts";
import { forgetBlockedPath, requireBuildablePath, shownPathProblem } from "../build-folder.ts";
import { buildToolsFolder, ensureBuildTools, toolEnv, toolsStatus } from "./prepare-tools.ts";
import { repairBuildTools } from "./repair-tools.ts";
import { shieldBuildTools, systemDllList } from "./shield-tools.ts";
import { rootFor } from "./tool-files.ts";
import { macCommand } from "./tool-requests.ts";

let server: WorldServer;
let data: string;
/**
 * The archive's path on the server, used both to count its downloads and to change what is served
 * for it.
 */
let archive: string;
let activity: (TaskRecord | null)[];

beforeAll(async () => {
  server = await startServer();
  data = mkdtempSync(join(tmpdir(), "prepare-tools-"));
  const tools = makeTools(server);
  archive = `/${tools.asset.name}`;
  useFolders({ data, resources: makeResources(join(data, "resources"), tools.data) });
});
afterAll(async () => {
  await server.close();
  rmSync(data, { recursive: true, force: true, maxRetries: 5 });
});
beforeEach(() => {
  useConfig(readPreferences({}));
  startNewLog();
  activity = [];
  // The listener reads the variable at each event, so records go to the array made for the current
  // test.
  sendEventsTo((event, payload) => {
    if (event === "activity") activity.push(payload as TaskRecord | null);
  });
});
afterEach(() => vi.unstubAllEnvs());

const lines = () => activityLog.snapshot().map(({ text }) => text);
/**
 * Keeps null as null, so that a cleared activity can be told from a shown one.
 */
const shown = () => activity.map((record) => record && [record.label, record.detail, record.canStop]);

test("the tools are set up in view of the player, whose Stop reaches the programs they run", async () => {
  const twice = exclusive("build", "Build game", async () => {
    // Not awaited yet, so that the second call comes while the first is still preparing and is
    // refused. Awaiting first afterwards lets the task end only when the tools are done.
    const first = ensureBuildTools();
    await expect(ensureBuildTools()).rejects.toThrow("Wait for build tools to finish preparing.");
    await first;
  });
  // The build task still holds its place here because twice is awaited only on the next line.
  await expect(exclusive("other", "Other", () => {})).rejects.toThrow("Wait for the current task to finish");
  await twice;
  expect(lines()).toEqual([
    `Downloading build tools to ${buildToolsFolder()}.`,
    "Unpacking build tools…",
    "▶ Prepare build tools",
    "✓ Prepare build tools finished",
    "Checking build tools…",
    "Build tools are ready.",
  ]);
  const label = "Download build tools";
  // Progress can bring more records than these, so only their presence is checked, not their order
  // or number; the log above must match line by line.
  expect(shown()).toEqual(
    expect.arrayContaining([
      [label, "Checking download…", false],
      [label, "Downloading tools: 99%", false],
      ["Prepare build tools", "Downloading and preparing tools…", true],
      [label, "Preparing build tools…", false],
      null,
    ]),
  );
  expect([slots.active, slots.preparingTools]).toEqual([null, false]);
  expect(toolsStatus()).toEqual({ ready: true, mode: "private" });
  expect(toolEnv({}).PATH).toBe(join(rootFor(data), "env/bin"));
});

test("complete tools are neither downloaded nor shown again, even when asked for by name", async () => {
  vi.stubEnv("TEKO_FORCE_PRIVATE_TOOLS", "1");
  await ensureBuildTools();
  // The one download is that of the first test: the count belongs to the server and isn't reset
  // between tests.
  expect([lines(), activity, server.count(archive)]).toEqual([[], [], 1]);
});

test("a compiler that crashes at the same places is replaced once a run", async () => {
  // A unit in the compiler's cache, which a successful repair must remove, or the damaged
  // compiler's output would be used again.
  const unit = join(data, "compiler-cache/units/a/b");
  mkdirSync(join(unit, ".."), { recursive: true });
  writeFileSync(unit, "made by a damaged compiler");
  const crash = Object.assign(new Error("failed"), { crashSites: ["a.c:1:2"] });

  // The first repair fails at the download. The tools must still be ready afterwards, and the
  // failed try must not use up the one repair, since the next call succeeds.
  server.serve(archive, { status: 404 });
  await expect(repairBuildTools(crash)).rejects.toMatchObject({
    buildHint: "damaged-compiler",
    message: expect.stringContaining("could not set the build tools up again: Build tool download returned"),
  });
  expect(toolsStatus().ready).toBe(true);

  server.serve(archive, { body: makeTools(server).archive });
  await repairBuildTools(crash);
  expect(lines().at(-1)).toBe("The build tools are set up again. Building again…");
  // Without force, rmSync throws for a file that isn't there, so ENOENT shows that the repair
  // removed the unit.
  expect(() => rmSync(unit)).toThrow("ENOENT");
  const downloads = server.count(archive);
  await expect(repairBuildTools(crash)).rejects.toThrow("even after the launcher set it up again");
  // The same count as before means that the second repair was refused without downloading
  // anything.
  expect(server.count(archive)).toBe(downloads);
});

test("Windows: a build that its folder dooms stops before the download, and the page can say why", () => {
  // Forty times five characters and the leading slash make 201, before the game's own folder is
  // added.
  const deep = `/${"deep/".repeat(40)}`;
  useConfig({ ...readPreferences({}), repo: `${deep}game` });
  expect(() => requireBuildablePath(`${deep}game`, "win32")).toThrow("more than the");
  // The folder shown is the one that holds the game's, without the slash at its end.
  expect(shownPathProblem()).toMatchObject({ folder: deep.slice(0, -1), rebuildOnly: true });
  // The configured folder stays as it was, so it is this call alone that makes the problem go.
  forgetBlockedPath();
  expect(shownPathProblem()).toBeNull();
  expect(() => requireBuildablePath("/a&b/game", "win32")).toThrow("&");
  expect(() => requireBuildablePath("/game", "win32")).not.toThrow();
  expect(shownPathProblem()).toBeNull();
});

test("Windows: the player's own compiler is only looked at, and told about once", () => {
  // The same DLL name is put in the compiler's bin folder and in System32, and cc1.exe is written
  // with that name in its list, which sets up the clash to be told.
  const msys = join(data, "msys64");
  writeProgram(join(msys, "mingw64/bin/a.dll"));
  writeProgram(join(msys, "mingw64/lib/gcc/x/1/cc1.exe"), ["a.dll"]);
  writeProgram(join(data, "Windows/System32/a.dll"));
  vi.stubEnv("SystemRoot", join(data, "Windows"));
  vi.stubEnv("TEKO_MSYS2_ROOT", msys);
  shieldBuildTools("win32");
  // The second call must add no line to the log.
  shieldBuildTools("win32");
  expect(lines()).toEqual([
    expect.stringMatching(/^Windows has its own copies of a\.dll in .+, which your MSYS2/),
  ]);
  // Three files give two names and two folders: a.dll lies in both folders but is named once, and
  // C:\W\S holds two files but is listed once.
  const files = ["C:\\W\\S\\a.dll", "C:\\W\\S\\b.dll", "C:\\W\\a.dll"];
  expect(systemDllList(files)).toBe("a.dll, b.dll in C:\\W\\S and C:\\W");
});

test("a command of the Mac setup help is copied by its place", () => {
  const commands = "xcode-select --install\n\nsoftwareupdate --install-rosetta";
  // Places count from zero and skip the blank line, so 1 is the Rosetta command.
  expect(macCommand(commands, 1)).toBe("softwareupdate --install-rosetta");
  // A fraction, a negative number, a place past the last command and a number given as text are
  // all refused.
  for (const place of [1.5, -1, 2, "0"]) {
    expect(() => macCommand(commands, place)).toThrow("Check your Mac tools again.");
  }
});
