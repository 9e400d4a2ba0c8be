/*
 * Plays stories against small written discs, with the real worker making the files, and checks the
 * variables for the game, the folders' markers and the log. `play` runs the two steps that fill
 * `variables`. The data folder and the disc image share one temporary folder, so what one play
 * makes is there for the next in the same test but not for the next test.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { writeHeroDisc } from "../../../world/heroes/hero-disc.ts";
import { heroBattle, motorcycle } from "../../../world/heroes/hero-files.ts";
import { useWorkers } from "../../../world/workers.ts";
import { useFolders } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { taskProgress } from "../../main/tasks/task-slots.ts";
import { GAMES, type GameId } from "../../settings/games.ts";
import { saveLooks } from "../looks/looks-file.ts";
import { markerOf } from "../made-once.ts";
import { heroModels } from "./hero-models.ts";
import { playAsStoryHero } from "./story-hero.ts";

vi.mock("../../main/logs/log.ts");
// Only watched: the real function still runs, and its calls tell whether a play had to make
// anything.
vi.mock("../../main/tasks/task-slots.ts", { spy: true });

afterAll(await useWorkers(join(import.meta.dirname, "hero-files.worker.ts")));

let data: string;
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "hero-models-"));
  useFolders({ data });
  return () => rmSync(data, { recursive: true });
});

/**
 * Clears both mocks first, so that the log and the progress calls speak of this play alone.
 */
async function play(game: GameId, disc: string) {
  vi.mocked(log).mockClear();
  vi.mocked(taskProgress).mockClear();
  const run = { game: GAMES[game], disc, variables: {} as Record<string, string> };
  await heroModels(run);
  // Not awaited: for a hero of the disc the function reaches no `await`, so the variable is set by
  // the time it returns.
  playAsStoryHero(run);
  return { given: run.variables, logged: vi.mocked(log).mock.calls.flat() };
}

const may = heroBattle("may", "colosseum");
/**
 * Leaf's archive, `pkx_akami_f_a1.fsys`, is left out, so that each test decides what becomes of
 * it.
 */
const ARCHIVES = {
  "pkx_ken_a1.fsys": heroBattle("wes", "colosseum"),
  "pkx_agb_m_a1.fsys": may,
  "pkx_agb_f_a1.fsys": may,
  "pkx_akami_m_a1.fsys": may,
  "s1_out.fsys": [{ id: 0x0c6c0400, data: motorcycle(115) }],
};

test("one hero's broken model costs only their own files, is said at every play, and goes with the disc", async () => {
  saveLooks({ story: "brendan" });
  const rom = join(data, "disc.iso");
  writeHeroDisc(rom, "colosseum", { ...ARCHIVES, "pkx_akami_f_a1.fsys": may.subarray(0, 4000) });
  const first = await play("colosseum", rom);
  const { TEKO_HERO_SNAG: snags = "", TEKO_HERO_VEHICLES: rides = "", TEKO_PLAYER } = first.given;
  expect(TEKO_PLAYER).toBe("brendan");
  expect(markerOf(snags)).toEqual({
    heroes: ["brendan", "may", "red", "leaf"],
    snags: ["brendan", "may", "red"],
    failed: { leaf: "A battle model file is damaged." },
  });
  expect(readdirSync(rides).sort()).toEqual(["brendan", "made.json", "may", "red"]);
  // Leaf's missing snag model is told only by the marker; the log names her failed ride.
  expect(first.logged).toEqual([
    "leaf's rides between places couldn't all be made: bike_pokemon (s1_out.fsys): A Pokémon's model file is damaged.",
    "The story plays as Brendan (Customize).",
  ]);

  expect(taskProgress).toHaveBeenCalledWith("Preparing the heroes…");
  const written = statSync(join(snags, "may.pkx")).mtimeMs;
  // The same lines are logged again because the failures are read from the marker, not from the
  // making.
  expect(await play("colosseum", rom)).toEqual(first);
  expect(taskProgress).not.toHaveBeenCalled();
  expect(statSync(join(snags, "may.pkx")).mtimeMs).toBe(written);
  // Without its marker the folder counts as unmade, and is made again under the same name, as the
  // models are the same.
  rmSync(join(snags, "made.json"));
  expect(await play("colosseum", rom)).toEqual(first);
  expect(markerOf(snags).snags).toHaveLength(3);

  // A whole model for Leaf changes the digest, so a new folder takes the place of the old one.
  writeHeroDisc(rom, "colosseum", { ...ARCHIVES, "pkx_akami_f_a1.fsys": may });
  const mended = await play("colosseum", rom);
  expect(mended.given.TEKO_HERO_SNAG).not.toBe(snags);
  expect(readdirSync(join(data, "hero-snag"))).toHaveLength(1);
});

test("without one hero's archive there are no snag models, but the others ride", async () => {
  saveLooks({ story: "michael" });
  const { given, logged } = await play(
    "colosseum",
    writeHeroDisc(join(data, "disc.iso"), "colosseum", ARCHIVES),
  );
  expect(Object.keys(given)).toEqual(["TEKO_HERO_VEHICLES"]);
  expect(markerOf(given.TEKO_HERO_VEHICLES!)).toEqual({ heroes: ["brendan", "may", "red"], failed: {} });
  expect(logged).toEqual([
    "The heroes' Snag Machine motions couldn't be made: The game disc has no pkx_akami_f_a1.fsys.",
  ]);
});

test("the play goes on when nothing can be made", async () => {
  // Leaf's single byte fails while the heroes are being read, before rides are made one by one, so
  // nobody gets any.
  const archives = { ...ARCHIVES, "pkx_akami_f_a1.fsys": Uint8Array.of(1), "people_archive.fsys": [] };
  const { given, logged } = await play("xd", writeHeroDisc(join(data, "disc.iso"), "xd", archives));
  expect(given).toEqual({});
  // Sorted, since the two jobs run side by side and either may log first.
  expect(logged.sort()).toEqual([
    "The heroes' field models for XD couldn't be made: Michael's field model isn't on this disc.",
    "The heroes' rides between places couldn't be made: A Pokémon's model file is damaged.",
  ]);
});
