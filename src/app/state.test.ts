import { execFileSync } from "node:child_process";
import { closeSync, copyFileSync, mkdirSync, openSync, rmSync, writeFileSync, writeSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { askerOf } from "../../world/asking.ts";
import { writeFiles } from "../../world/files.ts";
import { installedGames } from "../../world/port/installed-game.ts";
import { sendEventsTo } from "../main/events.ts";
import { config } from "../main/preferences.ts";
import { launch } from "../main/programs/child-runner.ts";
import { slots, stopActive } from "../main/tasks/task-slots.ts";
import { syncWaitingTrades } from "../trades/trade-timer.ts";
import { desk } from "../trades/trades.ts";
import { handlers } from "./requests.ts";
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

test("a Mac's page doesn't wait for the look at its tools, and is told what that has found", async () => {
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  const found = new Promise((tell) => {
    sendEventsTo((event) => event === "settings-changed" && tell(event));
  });
  const ask = askerOf({ state: handlers.state });
  expect((await ask("state")).tools).toMatchObject({ checked: false, ready: false });
  await found;
  expect((await ask("state")).tools).toMatchObject({ checked: true, appleReady: false });
  platform.mockRestore();
});

test("a disc on a drive that sleeps holds nobody up, and is there once the drive is awake", async () => {
  const found = new Promise((tell) => {
    sendEventsTo((event) => event === "settings-changed" && tell(event));
  });
  const disc = config.rom;
  // Whoever opens a pipe waits until something comes out of it.
  const drive = join(place.home, "drive");
  mkdirSync(drive);
  config.rom = join(drive, "disc.iso");
  execFileSync("mkfifo", [config.rom]);
  const ask = askerOf({ state: handlers.state });
  const waiting = { romReady: false, romError: expect.stringMatching(/^Waiting for the drive/) };
  expect(await ask("state")).toMatchObject(waiting);
  expect(await ask("state")).toMatchObject(waiting);

  const pipe = openSync(config.rom, "w");
  writeSync(pipe, "awake");
  rmSync(config.rom);
  copyFileSync(disc, config.rom);
  closeSync(pipe);
  await found;
  expect(await ask("state")).toMatchObject({ romReady: true, romError: "" });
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

test("trades that can't be read are told with where they are, but not those that a cut write still has", () => {
  writeFiles(place.data, {
    "online-trades/state.json": "{",
    "online-trades/state.json.tmp": '{"version": 1}',
    "shadowtrade/state.json": "{",
  });
  expect(desk().online.steps.parts).toEqual([]);
  expect(state().dataFolderTrouble).toBeNull();
  syncWaitingTrades();
  expect(state().dataFolderTrouble).toBe(
    `Your trades couldn't be read, so a Pokémon on its way may not arrive. They are kept in ${join(place.data, "shadowtrade/state.json")}.`,
  );
});
