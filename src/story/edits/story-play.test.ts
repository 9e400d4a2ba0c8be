/*
 * Checks which variables `giveStoryEdits` adds to a run and what it logs, mostly with one
 * Colosseum version that asks for more than the settings allow. Each test gets a freshly installed
 * game with that version active. The log and the co-op state are replaced by the shared `now`,
 * which tests set and read and which the setup resets. The last test looks at the environment of
 * an XD run instead.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fullDisc } from "../../../world/index.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { useFolders } from "../../main/folders.ts";
import { changeSettings, config } from "../../main/preferences.ts";
import { gameEnvironment } from "../../play/game-environment.ts";
import { newRun, playFolder } from "../../play/run.ts";
import { binaryPath } from "../../settings/game-paths.ts";
import { saveVersions } from "../versions/editor-state.ts";
import { giveStoryEdits } from "./story-play.ts";

/**
 * Vitest lifts `vi.mock` above the imports, so what its factories use must be hoisted too, or it
 * wouldn't exist yet when they run.
 */
const now = vi.hoisted(() => ({ lines: [] as string[], together: false }));
vi.mock("../../main/logs/log.ts", async (real) => ({
  ...(await real<object>()),
  log: (line: string) => now.lines.push(line),
}));
vi.mock("../../online/coop/story-coop.ts", () => ({ playingTogether: () => now.together }));

const rom = await fullDisc("colosseum");
/**
 * It stays in the team, but its move, held item and hidden ability each need something that the
 * settings don't bring. Species 474 below is left out entirely until generation 4's Pokémon are
 * on.
 */
const LACKING = { species: 25, moves: [358], item: 548, ability: 2 };
const VERSION = {
  id: "a",
  name: "Hard",
  trainers: { t10: [LACKING, { species: 474 }, null, null, null, null] },
};
const playWith = (active: string | null) =>
  saveVersions({ game: "colosseum", active, versions: [VERSION] }, null);

let place: ReturnType<typeof installedGames>;
beforeEach(() => {
  place = installedGames();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  place.open("colosseum", { rom });
  useFolders({ data: place.data, resources: join(import.meta.dirname, "../../port") });
  mkdirSync(playFolder(), { recursive: true });
  playWith("a");
  // Comes last, so that nothing logged during the setup counts in a test.
  Object.assign(now, { lines: [], together: false });
});
afterEach(() => {
  vi.unstubAllEnvs();
  place.remove();
});

async function given(change: { disc?: string } = {}) {
  const run = { ...newRun({}), ...change };
  await giveStoryEdits(run);
  return run.variables;
}

test("the log tells what a play leaves out, and the file goes with the active version", async () => {
  const { TEKO_STORY_EDITS: file = "" } = await given();
  // The order is that of `writeEdits`: the summary first, then the abilities, then what was left
  // out.
  expect(now.lines.slice(-3)).toEqual([
    'Story editor: playing with "Hard" (1 trainers, 0 Shadow Pokémon and 0 shops changed; 1 lines for the game).',
    expect.stringContaining("1 trainers' Pokémon have their first ability, not their hidden one: turn on"),
    expect.stringContaining(
      "left out 1 Pokémon (their places keep the disc's), 1 moves, 1 held items: turn their",
    ),
  ]);
  expect(existsSync(file)).toBe(true);
  playWith(null);
  expect(await given()).not.toHaveProperty("TEKO_STORY_EDITS");
  // The old file is removed before the active version is looked up, so it goes even when there is
  // nothing to write.
  expect(existsSync(file)).toBe(false);
}, 60_000);

test("settings changed while the game is prepared bring nothing that it wasn't given", async () => {
  // The run takes its settings here, before the change below, and the edits are compiled with the
  // run's own. Only the second run, made afterwards, has the Pokémon.
  const run = newRun({});
  changeSettings({ ...config.settings, generation4Pokemon: true });
  await giveStoryEdits(run);
  expect(now.lines.at(-1)).toContain("left out 1 Pokémon");
  now.lines = [];
  await giveStoryEdits(newRun({}));
  expect(now.lines.join()).not.toContain("Pokémon (their places keep the disc's)");
}, 60_000);

test("co-op, a disc that can't be read and a game too old play the disc's story, and say so", async () => {
  now.together = true;
  // Co-op returns before the team variables are set, while the two cases below still get them.
  expect(await given()).toEqual({});
  now.together = false;
  expect(await given({ disc: join(place.home, "gone.iso") })).not.toHaveProperty("TEKO_STORY_EDITS");
  writeFileSync(binaryPath(place.checkouts.colosseum, process.platform, "colosseum"), "an old game");
  expect(Object.keys(await given())).toEqual(["TEKO_STORY_TEAMS", "TEKO_STORY_TEAMS_KEY"]);
  // The whole list is compared, so each of the three cases logs exactly one line.
  expect(now.lines).toEqual([
    expect.stringContaining("online co-op plays the disc's trainers and shops"),
    expect.stringContaining("couldn't use your edits (ENOENT"),
    expect.stringContaining(`this version of the game can't play your edits ("Hard")`),
  ]);
});

test("XD is never given a run with the packs' Pokémon", () => {
  place.open("xd", { settings: { randomizer: true, randomizerSeed: "1", randomizerSimilar: false } });
  const run = { ...newRun({}), options: { packPokemon: true } };
  expect(gameEnvironment(run, null).TEKO_RANDOMIZER).toBe("00000001:3:7");
});
