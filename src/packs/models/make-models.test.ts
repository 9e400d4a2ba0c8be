/*
 * Runs the converters and the texture installer against small made-up discs in a place that is set
 * up before each test and removed after it. The tests call the functions of make-models.ts, then
 * judge by the folders, the states and the activity log what was run and what was left alone.
 * Scripts that only sleep take the place of real ones where a test needs time to press Stop. What
 * make-models.ts remembers as tried or stopped lives in its module, so it carries over from one
 * test to the next.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { askerOf } from "../../../world/asking.ts";
import { writeFiles } from "../../../world/files.ts";
import { fullDisc } from "../../../world/index.ts";
import { cardRom, wiiDisc } from "../../../world/packs/wii-and-3ds.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { useWorkers } from "../../../world/workers.ts";
import { activityLog, startNewLog } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import type { StateRecord } from "../../main/state-record.ts";
import { stopActive } from "../../main/tasks/task-slots.ts";
import { preparePlayPacks } from "../expansion/play-packs.ts";
import { packsRequests } from "../packs-requests.ts";
import { ensureModelAssets, ensureModelTextures, makeModels } from "./make-models.ts";
import { pbrState, usumState } from "./source-state.ts";
import { pbrModels } from "./sources.ts";

// The rest of the module stays real. Only the preparing of tools is left out, so the scripts run
// with the programs that the environment of the tests offers.
vi.mock(import("../../build/tools/prepare-tools.ts"), async (original) => ({
  ...(await original()),
  ensureBuildTools: async () => {},
  toolEnv: () => process.env,
}));

let place: ReturnType<typeof installedGames>;
let pbrDisc: string;
// The 3DS ROM is written here, but the disc is only named in the config: each test writes the disc
// that it needs, and the last one relies on its absence.
beforeEach(() => {
  place = installedGames();
  pbrDisc = join(place.home, "pbr.iso");
  const usumRom = join(place.home, "sun.3ds");
  writeFileSync(usumRom, cardRom());
  place.open("colosseum", {
    pbrDisc,
    usumRom,
    settings: { generation4Pokemon: true, generation7Pokemon: true },
  });
  startNewLog();
}, 60_000);
afterEach(() => place.remove());

const logged = (words: string) => activityLog.snapshot().filter(({ text }) => text.includes(words));

test("only what is missing, outdated or without its cry is made again", async () => {
  writeFileSync(pbrDisc, wiiDisc({ numbers: [387] }));
  await makeModels("pbr");
  // Sets up one case for each reason: 400 is missing, 401 lacks its cry and 402 is outdated. The
  // 25 in remade.json isn't among the disc's made models, so outdated stays at 1. The due list is
  // then 400, 401, 402, hence the 3 in the log, and the text in 403's picture would be lost if
  // that one were made again.
  rmSync(join(pbrModels(), "400"), { recursive: true });
  rmSync(join(pbrModels(), "401", "cry.wav"));
  writeFiles(place.checkouts.colosseum, { "tools/pbr2pkx/remade.json": '{ "remade": { "2": [402, 25] } }' });
  writeFiles(pbrModels(), { "403/face.png": "left alone" });
  expect(pbrState()).toMatchObject({ wanted: 107, made: 106, outdated: 1, noCry: 1 });
  await ensureModelAssets();
  expect(pbrState()).toMatchObject({ made: 107, noCry: 0 });
  expect(logged("Making models for 3 Pokémon")).toHaveLength(1);
  expect(readFileSync(join(pbrModels(), "403/face.png"), "utf8")).toBe("left alone");
});

test("the first play with new models finds their sprites drawn", async () => {
  onTestFinished(await useWorkers(join(import.meta.dirname, "../expansion/sprites.worker.ts")));
  writeFileSync(pbrDisc, wiiDisc({ numbers: [387] }));
  const disc = await fullDisc("colosseum");
  config.rom = disc;
  await askerOf(packsRequests({ state: () => ({}) as StateRecord }))("make-pbr-models");
  const folder = join(place.data, "game-cache");
  // Pairs each name with its time of change, so a sprite drawn again under the same name would
  // show up as a difference.
  const sprites = () =>
    readdirSync(join(folder, "sprites")).map((name) => [
      name,
      statSync(join(folder, "sprites", name)).mtimeMs,
    ]);
  const drawn = sprites();
  const { file } = await preparePlayPacks({ disc, folder, settings: config.settings });
  expect([file !== null, drawn.length > 100]).toEqual([true, true]);
  expect(sprites()).toEqual(drawn);
}, 60_000);

test("a converter that fails is logged, and not tried before every play", async () => {
  // The first 32 KiB hold the header, so the disc passes its check and it is the converter that
  // fails. The second call finds the same stamp, checkout and due list noted as tried, so one line
  // is logged and not two.
  writeFileSync(pbrDisc, wiiDisc().subarray(0, 0x8000));
  await ensureModelAssets();
  await ensureModelAssets();
  expect(logged("Battle Revolution assets couldn't be made")).toHaveLength(1);
});

test("Stop ends the way to a play, which the next one leaves out", async () => {
  writeFileSync(pbrDisc, wiiDisc());
  writeFiles(place.checkouts.colosseum, { "tools/pbr2pkx/make_models.py": "import time\ntime.sleep(60)\n" });
  const making = ensureModelAssets();
  // Tried until it is true, because the task only becomes active some steps after the call.
  await vi.waitFor(() => expect(stopActive()).toBe(true));
  await expect(making).rejects.toThrow();
  expect(logged("the game plays with those it has")).toHaveLength(0);
  // Must return without running the script, which would sleep for a minute: the stopped try was
  // noted before it began.
  await ensureModelAssets();
});

test("a player who stops the models' HD textures plays without them from the next press on", async () => {
  writeFileSync(pbrDisc, wiiDisc({ numbers: [387] }));
  // Textures are only wanted once at least one model is made, so this has to come before the
  // installer can start.
  await makeModels("pbr");
  writeFiles(place.home, {
    "data/pbr-texture-pack.json": '{ "folder": "hd", "sha256": "0a", "size": 1, "url": "https://hd" }',
    "scripts/install-textures.py": "import time\ntime.sleep(60)\n",
  });
  const installing = ensureModelTextures();
  await vi.waitFor(() => expect(stopActive()).toBe(true));
  await expect(installing).rejects.toThrow();
  await ensureModelTextures();
  expect(logged("▶ Install")).toHaveLength(1);
});

test("says what is missing: the disc, or a converter that the launcher doesn't ship", async () => {
  await expect(makeModels("pbr")).rejects.toThrow("is no longer at");
  // The ROM is there, as romFound below shows, but requireSource asks for the converter first and
  // so never gets to the file.
  await expect(makeModels("usum")).rejects.toThrow("Models from a 3DS Pokémon ROM are not available yet.");
  expect(usumState()).toMatchObject({ supported: false, romFound: true, wanted: 86 });
});
