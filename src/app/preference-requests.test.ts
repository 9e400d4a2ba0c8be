/*
 * Asks the preference channels as the page would, through askerOf, and checks three places at
 * once: the config in memory, the config file in a temporary data folder, and the activity log.
 * Each test gets a new folder, a new config and an emptied log, so none sees what another saved.
 * Where a test deletes the config file and asks again, a file that stays away proves that the
 * second request wrote nothing.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { withHooks } from "../../world/alone.ts";
import { askerOf } from "../../world/asking.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog } from "../main/logs/log.ts";
import { binaryOf, config, configFile, readPreferences, useConfig } from "../main/preferences.ts";
import type { StateRecord } from "../main/state-record.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import { preferenceRequests } from "./preference-requests.ts";

const state = {} as StateRecord;
const handlers = preferenceRequests({ state: () => state });
const ask = askerOf(handlers);

let data: string;
const made: string[] = [];
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "requests-"));
  made.push(data);
  useFolders({ data, resources: data });
  // Differs from the default, so a reset of the settings by mistake shows up as a changed
  // textSpeed.
  useConfig(readPreferences({ settings: { textSpeed: "fast" } }));
  activityLog.reset();
});
afterAll(() => {
  for (const folder of made) rmSync(folder, { recursive: true });
});
const logged = () => activityLog.snapshot().map(({ text }) => text);

test("choosing a game brings its own setup up, and says so once", async () => {
  const broadcastOnline = vi.fn();
  withHooks({ broadcastOnline });
  mkdirSync(dirname(binaryOf(join(data, "game-xd"), "xd")), { recursive: true });
  // An empty file in the binary's place is enough for this folder to be taken up as the game's
  // finished setup.
  writeFileSync(binaryOf(join(data, "game-xd"), "xd"), "");
  expect(await ask("select-game", "xd")).toBe(state);
  expect(config).toMatchObject({ game: "xd", repo: join(data, "game-xd"), completedSetup: true });
  rmSync(configFile());
  await ask("select-game", "xd");
  expect(existsSync(configFile())).toBe(false);
  expect(logged()).toEqual(["Chose Pokémon XD: Gale of Darkness."]);
  expect(broadcastOnline).toHaveBeenCalledTimes(1);
  // Every plain object inherits a "constructor", so looking the id up without an own-property
  // check would find something.
  await expect(ask("select-game", "constructor")).rejects.toThrow("No such game.");
});

test("while a task runs, the game and the settings stay; the guide's choices may change", async () => {
  await exclusive("build", "Build game", async () => {
    await expect(ask("select-game", "xd")).rejects.toThrow(
      "Finish the current task before choosing another game.",
    );
    // The running task is checked before the shape of the settings, so even an empty record gets
    // this message and not "These are no settings."
    await expect(ask("save-settings", {})).rejects.toThrow(
      "Finish the current task before changing settings.",
    );
    await ask("save-guide-settings", { battleRules: "6" });
    // Passes because autoUpdate is left out of the comparison; the next request also changes
    // expAll and is refused.
    await ask("save-settings", { ...config.settings, autoUpdate: !config.settings.autoUpdate });
    await expect(ask("save-settings", { ...config.settings, expAll: true })).rejects.toThrow("Finish");
  });
  expect(config.settings).toMatchObject({ textSpeed: "fast" });
  expect(JSON.parse(readFileSync(configFile(), "utf8")).settings).toEqual(config.settings);
});

test("what are no settings puts none of them back to its default", async () => {
  // More than half of the known names must be the value's own: of 10 names, 6 would do and 5 would
  // not. One right name, as in the last entry, falls short.
  for (const junk of [
    null,
    undefined,
    5,
    "textSpeed",
    [],
    {},
    new Map(),
    new Uint8Array(200),
    { coop: true },
  ]) {
    await expect(ask("save-settings", junk)).rejects.toThrow("These are no settings.");
  }
  expect(config.settings.textSpeed).toBe("fast");
});

test("a setting that can't be saved isn't played either", async () => {
  // A folder with something in it stands where the temporary file would be written, so the save
  // fails.
  mkdirSync(join(`${configFile()}.tmp`, "in the way"), { recursive: true });
  const wanted = { ...config.settings, textSpeed: "instant", expAll: true };
  for (const channel of ["save-settings", "save-guide-settings"] as const) {
    await expect(ask(channel, wanted)).rejects.toThrow();
    expect(config.settings).toMatchObject({ textSpeed: "fast", expAll: false });
  }
});

test("a game whose choice can't be saved is chosen for this run, on the Online page too", async () => {
  const broadcastOnline = vi.fn();
  withHooks({ broadcastOnline });
  mkdirSync(join(`${configFile()}.tmp`, "in the way"), { recursive: true });
  await expect(ask("select-game", "xd")).rejects.toThrow();
  // Unlike a setting, the game stays changed in memory although the request is rejected.
  expect(config.game).toBe("xd");
  expect(broadcastOnline).toHaveBeenCalledTimes(1);
});

test("the setup guide is marked seen once", async () => {
  await ask("setup-guide-seen");
  expect(config.setupGuideVersion).toBe(1);
  rmSync(configFile());
  await ask("setup-guide-seen");
  expect(existsSync(configFile())).toBe(false);
});
