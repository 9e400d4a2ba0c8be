/*
 * Asks the handlers of `coreRequests` the way a page would, through `askerOf`, and checks both the
 * answers and what they leave behind: the clipboard, saved files, settings and a report server's
 * inbox. The modules behind the handlers keep their state between calls, so the log, the
 * preferences and the folders are set afresh before each test. One temporary folder serves the
 * whole file, which means that files written by one test are still there for the next. Some tests
 * also call the report modules directly, to set up an offer or to see what has become of it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, describe, expect, test, vi } from "vitest";
import { askerOf } from "../../world/asking.ts";
import { clipboard, dialog, shell } from "../../world/electron.ts";
import { startReportServer } from "../../world/servers/report-server.ts";
import { useFolders } from "../main/folders.ts";
import { log, logOutput, sessionLog, startNewLog } from "../main/logs/log.ts";
import { config, readPreferences, useConfig } from "../main/preferences.ts";
import {
  directory,
  list,
  newestSince,
  noteCrashReport,
  read,
  summary,
} from "../main/reports/crash-reports.ts";
import { offerOpengl, openglOffer } from "../main/reports/opengl-offer.ts";
import { reportOffer } from "../main/reports/report-offer.ts";
import type { StateRecord } from "../main/state-record.ts";
import type { TaskError } from "../main/tasks/task-error.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import { coreRequests } from "./core-requests.ts";

const folder = mkdtempSync(join(tmpdir(), "core-"));
const state = { portable: false } as StateRecord;
const handlers = coreRequests({ state: () => state });
const ask = askerOf(handlers);

// Both variables point to the same place, so crash reports land in the temporary folder whether
// the system goes by `XDG_STATE_HOME` or `LOCALAPPDATA`. Reading preferences from an empty record
// brings back the defaults; otherwise the renderer chosen in the OpenGL test would carry over.
beforeEach(() => {
  vi.restoreAllMocks();
  vi.stubEnv("XDG_STATE_HOME", join(folder, "state"));
  vi.stubEnv("LOCALAPPDATA", join(folder, "state"));
  useFolders({ data: folder, downloads: join(folder, "downloads") });
  useConfig(readPreferences({}));
  startNewLog();
});
afterAll(() => rmSync(folder, { recursive: true }));

describe("the activity log", () => {
  test("is copied with the line that is still being printed", async () => {
    const copy = vi.spyOn(clipboard, "writeText").mockResolvedValue();
    // Windows line ends and the blank line between them disappear: the copy holds two lines, each
    // with its own `[launcher]` mark.
    log("Chose a game.\r\n\r\nReady.");
    // The inner call runs first and prints `Load`. Its result tells the outer call which
    // unfinished text it continues, so the copy has one line, `Loading`, and not both.
    logOutput("Loading", "stdout", logOutput("Load", "stdout"));
    expect(await ask("copy-activity-log")).toEqual({ copied: true, isWhole: true });
    expect(copy).toHaveBeenCalledWith("[launcher] Chose a game.\n[launcher] Ready.\n[stdout] Loading\n");
  });

  test("is saved where the player says, or not at all", async () => {
    const filePath = join(folder, "saved.log");
    const answers = [
      { canceled: true, filePath: "" },
      { canceled: false, filePath },
      { canceled: false, filePath: "/proc/saved.log" },
    ];
    // Each request takes the next answer from the list, so the three requests below must stay in
    // the order of the answers: cancelled, a good path, and a folder that takes no files.
    vi.spyOn(dialog, "showSaveDialog").mockImplementation(async () => answers.shift()!);
    log("Hello");
    expect(await ask("save-activity-log")).toEqual({ cancelled: true });
    expect(await ask("save-activity-log")).toEqual({ saved: true });
    expect(readFileSync(filePath, "utf8")).toBe("[launcher] Hello\n");
    await expect(ask("save-activity-log")).rejects.toThrow(/^The log couldn't be written in \/proc\. Check/);
  });
});

describe("crash reports", () => {
  // The file's time is set by hand, in seconds, because reports are ordered and matched by time.
  // Without a text of its own a report contains its name, which lets a test tell which one was
  // read.
  const crash = (name: string, seconds: number, text = name) => {
    mkdirSync(directory(), { recursive: true });
    writeFileSync(join(directory(), name), text);
    utimesSync(join(directory(), name), seconds, seconds);
  };

  test("lie where the game writes them", () => {
    // The system, its variables and the portable folder are passed in, so each platform's path can
    // be checked on any machine. On Windows a portable folder wins over `LOCALAPPDATA`, and with
    // neither the path is relative.
    const place = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv, portable: string | null = null) =>
      directory({ platform, env, portable });
    expect(place("linux", { XDG_STATE_HOME: "/s" })).toBe(join("/s", "teko-port", "crashes"));
    expect(place("darwin", {})).toBe(join(homedir(), ".local", "state", "teko-port", "crashes"));
    expect(place("win32", {})).toBe(join("teko-port", "crashes"));
    expect(place("win32", { LOCALAPPDATA: "L" }, "P")).toBe(join("P", "cache", "teko-port", "crashes"));
  });

  test("are copied, and found again by the play they belong to", async () => {
    const copy = vi.spyOn(clipboard, "writeText").mockResolvedValue();
    vi.spyOn(shell, "openPath").mockResolvedValue("");
    // Must come before the first `crash` call, while the folder has no reports: a summary then
    // counts 0 with no newest, and copying is refused.
    expect(summary(directory())).toEqual({ folder: directory(), count: 0, newest: null });
    await expect(ask("copy-crash-report")).rejects.toThrow("There are no crash reports.");
    await ask("open-crash-reports");
    crash("crash-1.log", 1000);
    crash("crash-2.log", 2000, "x".repeat(2_000_000));
    crash("notes.log", 3000);
    // `notes.log` is the newest file but isn't counted, as its name isn't that of a crash report.
    // The newest time is 2000 seconds given in milliseconds.
    expect(summary(directory())).toMatchObject({ count: 2, newest: 2_000_000 });
    await ask("copy-crash-report");
    // Of the 2,000,000 characters the first 1,048,576 are copied, followed by a line that says the
    // rest is missing.
    expect(copy).toHaveBeenCalledWith(`${"x".repeat(1_048_576)}\n[cut short]\n`);
    // A report may be slightly older than the time asked for: 1,500 ms early is still accepted,
    // 3,000 ms early is not.
    expect(newestSince(directory(), 2_001_500)?.file).toBe(join(directory(), "crash-2.log"));
    expect(newestSince(directory(), 2_003_000)).toBeNull();

    const error: TaskError = new Error("It stopped.");
    // The play began a second before the second report was written, so the report is attached to
    // the error and the message gains a hint. Below, a play that begins now finds none: it still
    // counts as a game crash, but the message stays as it was.
    noteCrashReport(error, 1_999_000);
    expect(error).toMatchObject({ gameCrash: true, crashReport: join(directory(), "crash-2.log") });
    expect(error.message).toBe("It stopped. Settings → Launcher can copy its crash report for a bug report.");
    const other: TaskError = new Error("It stopped.");
    noteCrashReport(other, Date.now());
    expect(other).toMatchObject({ gameCrash: true, message: "It stopped." });
    // The list runs from newest to oldest, so index 1 is the first report.
    expect(read(list(directory())[1]!.file)).toBe("crash-1.log");
  });
});

test("OpenGL takes over when the player accepts, once and not during a task", async () => {
  offerOpengl(new Error("Vulkan lost it."), "play");
  const { id } = openglOffer()!;
  expect(openglOffer()).toMatchObject({ message: "Vulkan lost it.", again: "play" });
  // While another task holds the exclusive slot the request is refused, yet the offer stays: the
  // same id is accepted right after.
  await exclusive("build", "Build game", async () => {
    await expect(ask("use-opengl", id)).rejects.toThrow("Finish the current task before changing settings.");
  });
  expect(await ask("use-opengl", id)).toBe(state);
  expect([config.settings.renderer, openglOffer()]).toEqual(["opengl", null]);
  // Accepting uses up the offer, so a second request with the same id gets directions to the
  // setting instead.
  await expect(ask("use-opengl", id)).rejects.toThrow("Choose OpenGL under Settings → Graphics → Renderer.");
});

test("the player's logs are sent without their name", async () => {
  const server = await startReportServer();
  vi.stubEnv("TEKO_REPORT_URL", server.url);
  log(`Building in ${homedir()}/games`);
  logOutput("unfinished", "stdout");
  const offer = await ask("report-offer-manual");
  expect(offer).toMatchObject({ kind: "manual", game: "Pokémon Colosseum", crashReport: false });
  // A wrong id is refused without discarding the offer, which is sent under its real id below.
  await expect(ask("send-report", { id: "other" })).rejects.toThrow("Those logs are no longer there to send");
  const input = { id: offer.id, note: ` in ${homedir()}/games `, contact: " ann " };
  expect(await ask("send-report", input)).toEqual({ id: offer.id });
  expect(reportOffer()).toBeNull();
  const [{ message, files }] = server.reports as [(typeof server.reports)[0]];
  // The home folder is shortened to `~` in the log as well as in the note, and the unfinished line
  // is included. Spaces around the note and the contact are trimmed.
  expect(files[0]!.text).toBe("[launcher] Building in ~/games\n[stdout] unfinished\n");
  expect(JSON.parse(files[1]!.text).renderer).toBe(config.settings.renderer);
  const [embed] = message.embeds;
  expect(embed!.description).toBe("**What's wrong**\nin ~/games");
  expect(embed!.fields.at(-1)).toMatchObject({ name: "Contact", value: "ann" });
  expect(readFileSync(sessionLog().file(), "utf8")).toContain(
    `Sent the logs to the developers (report ${offer.id}).`,
  );
  await server.close();
});

test("junk from the page changes nothing", async () => {
  // Dismissing answers `true` whatever it is given, while the other two refuse. The last value has
  // a `never` that is a string and not `true`, so it must not switch off the offers to send logs.
  for (const junk of [null, 1, "x", [], { id: {}, never: "yes" }]) {
    expect(await ask("dismiss-report", junk)).toBe(true);
    await expect(ask("send-report", junk)).rejects.toThrow();
    await expect(ask("use-opengl", junk)).rejects.toThrow();
  }
  expect(config.settings.offerLogReports).toBe(true);
});
