import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installedGames } from "../../world/port/installed-game.ts";
import { config } from "../main/preferences.ts";
import { launch } from "../main/programs/child-runner.ts";
import { slots, stopActive } from "../main/tasks/task-slots.ts";
import { state } from "./state.ts";

let place: ReturnType<typeof installedGames>;
beforeEach(() => {
  place = installedGames();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  place.open("colosseum", { settings: { language: "fr" } });
});
afterEach(() => {
  vi.unstubAllEnvs();
  place.remove();
});

const NOTHING_INSTALLED = {
  repoReady: false,
  binaryReady: false,
  hdVisualsReady: false,
  texturesInstalled: false,
  languagesReady: false,
  randomizerGenerations: false,
  randomizerGen6: false,
  randomizerGen7: false,
  randomizerPacks: false,
  randomizerNoRepeats: false,
  randomizerBaseForms: false,
  saveSlots: [],
  saveSlotsSupported: false,
};

test("an installed game is ready, with its save", () => {
  const { romReady, romError, saveSlots, ...rest } = state();
  expect({ romReady, romError }).toEqual({ romReady: true, romError: "" });
  expect(rest).toMatchObject({ repoReady: true, binaryReady: true, saveSlotsSupported: true, active: null });
  expect(saveSlots).toMatchObject([{ slot: 1, active: true, hasSave: true }]);
});

test("a folder that isn't the game has nothing of it, and no version", () => {
  // A program alone doesn't make a game.
  for (const file of ["build.sh", "host/saveslots.c"]) rmSync(join(config.repo, file));
  expect(state()).toMatchObject({
    ...NOTHING_INSTALLED,
    texturePack: { size: 0, unpacked: 0 },
    game: { installedVersion: null, installedToolVersion: null, needsUpdate: false, previousReady: false },
  });
});

test("a disc is ready, wrong with its reason, or not chosen", () => {
  config.rom = "";
  expect(state()).toMatchObject({ romReady: false, romError: "", teamDiscReady: false });
  config.rom = join(place.home, "notes.txt");
  writeFileSync(config.rom, "no disc");
  const { romReady, romError } = state();
  expect([romReady, romError]).toEqual([false, expect.stringMatching(/\S.*\.$/)]);
});

test("XD's teams are built from Colosseum's disc", () => {
  place.open("xd");
  expect(state()).toMatchObject({ romReady: true, teamDiscReady: true, currentGame: { id: "xd" } });
  rmSync(join(place.home, "colosseum.iso"));
  expect(state()).toMatchObject({ romReady: true, teamDiscReady: false });
});

test("work can be stopped once a program runs", async () => {
  const work = {
    kind: "tools" as const,
    label: "Download build tools",
    detail: "Checking download…",
    percent: null,
    startedAt: 1,
  };
  slots.active = { ...work, child: null };
  expect(state().active).toEqual({ ...work, canStop: false });
  slots.active = null;
  const running = launch("sleep", ["60"], {}, "build", "Build game");
  expect(state().active).toMatchObject({ label: "Build game", canStop: true });
  stopActive();
  await expect(running).rejects.toThrow("Build game terminated by SIGTERM");
});

test("the page is shown no login of a repository's address", () => {
  config.repo = "https://player:secret@host.invalid/port.git";
  expect(JSON.stringify(state())).not.toContain("secret");
});
