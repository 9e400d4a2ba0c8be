import { existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { switchGame } from "../settings/game-fields.ts";
import { PORTABLE_FOLDER, useFolders } from "./folders.ts";
import {
  config,
  configFile,
  gameFieldOptions,
  readPreferences,
  requireFeature,
  saveConfig,
  savedPreferences,
  useConfig,
} from "./preferences.ts";

let data: string;
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "preferences-"));
  useFolders({ data, resources: data });
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const reload = () => useConfig(readPreferences(savedPreferences()));

test("a first run starts on Colosseum with each game's own folder", () => {
  reload();
  expect(config).toMatchObject({
    game: "colosseum",
    repo: join(data, "game"),
    rom: "",
    games: { xd: { repo: join(data, "game-xd") } },
    setupGuideVersion: 0,
    launcherWindow: "normal",
    quickBattlesOn: true,
  });
  expect(config.installId).toMatch(/^[0-9a-f-]{36}$/);
});

test("the file keeps Colosseum's setup where older launchers look for it, whichever game is chosen", () => {
  reload();
  config.rom = "/discs/colosseum.iso";
  useConfig(switchGame(config, "xd", gameFieldOptions));
  config.rom = "/discs/xd.iso";
  saveConfig();
  const file = JSON.parse(readFileSync(configFile(), "utf8"));
  expect(file).toMatchObject({
    game: "xd",
    rom: "/discs/colosseum.iso",
    games: { xd: { rom: "/discs/xd.iso" } },
  });
  expect(file.games.colosseum).toBeUndefined();
  expect(statSync(configFile()).mode & 0o777).toBe(0o600);
  const { installId } = config;
  reload();
  expect(config).toMatchObject({ game: "xd", rom: "/discs/xd.iso", installId });
  expect(config.games.colosseum?.rom).toBe("/discs/colosseum.iso");
});

test("a damaged file is set aside, never overwritten", () => {
  for (const [damaged, aside] of [
    ["{ half a fi", "preferences.json.damaged"],
    ["null", "preferences.json.damaged-2"],
  ]) {
    writeFileSync(configFile(), damaged!);
    reload();
    saveConfig();
    expect(readFileSync(join(data, aside!), "utf8")).toBe(damaged);
  }
  expect(existsSync(configFile())).toBe(true);
});

test("saved values that aren't recognised take their defaults; unknown keys go", () => {
  const record = readPreferences({
    jirachiTrainers: [-1, 2.5, 7, "8"],
    jirachiSaves: { 7: { count: 40, time: 1 }, 8: { count: "41" }, 9: 3 },
    changelogSeen: "0.1.64-beta.2",
    changelogBetaSeen: "XYZ",
    launcherWindow: "minimized",
    installId: "not one",
    setupGuideVersion: "1",
    somethingElse: true,
    settings: { quickMoves: false, shadowAura: true },
  });
  expect(record).toMatchObject({
    jirachiTrainers: [4294967295, 7],
    jirachiSaves: { 7: { count: 40, time: 1 } },
    changelogSeen: "0.1.64",
    changelogBetaSeen: null,
    launcherWindow: "normal",
    setupGuideVersion: 0,
    settings: { quickMoves: true, quickStatus: true, shadowAura: false },
  });
  expect(record).not.toHaveProperty("somethingElse");
  const kept = readPreferences({ quickBattlesOn: true, settings: { quickMoves: false } });
  expect(kept.settings.quickMoves).toBe(false);
});

test("e-Reader cards and the Bonus Disc are found again after the portable folder moved to another drive", () => {
  const base = join(data, PORTABLE_FOLDER);
  for (const name of ["ecards", "bonus.iso"]) mkdirSync(join(base, name), { recursive: true });
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  vi.stubEnv("PORTABLE_EXECUTABLE_DIR", data);
  const before = `E:\\${PORTABLE_FOLDER}\\`;
  expect(readPreferences({ ecardFolder: `${before}ecards`, bonusDisc: `${before}bonus.iso` })).toMatchObject({
    ecardFolder: join(base, "ecards"),
    bonusDisc: join(base, "bonus.iso"),
  });
});

test("a feature the chosen game lacks is refused in words that fit it", () => {
  useConfig(readPreferences({ game: "xd" }));
  expect(() => requireFeature("ecard", "e-Reader cards")).toThrow(
    "e-Reader cards are for Pokémon Colosseum for now. Choose Colosseum on the Play page.",
  );
  expect(() => requireFeature("jukebox", "The Jukebox")).not.toThrow();
});
