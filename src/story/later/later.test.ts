/*
 * Checks the later generations' species, moves, items, abilities and movesets that come with a
 * disc's story, and the rule that picks four competitive moves. `laterOf` replaces the whole
 * configuration and reads the story anew, so each call stands for one set of settings. All tests
 * share a data folder. The one that adds a pack there comes after the others that read the lists,
 * so they don't see its Pokémon.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { fullDisc } from "../../../world/index.ts";
import { png } from "../../formats/textures/png.ts";
import { useFolders } from "../../main/folders.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import type { Named } from "../../teams/battle-data/offers.ts";
import { storyTeamsKey } from "../runs/run-view.ts";
import { storyDiscData } from "../story-disc.ts";
import { pick } from "./competitive-moves.ts";
import { storyAbilities, storyLaterLists } from "./lists.ts";

// The real functions still run, but a test can make a single call fail.
vi.mock("./lists.ts", { spy: true });

const discs = { colosseum: await fullDisc("colosseum"), xd: await fullDisc("xd") };
const data = mkdtempSync(join(tmpdir(), "story-later-"));
useFolders({ data, resources: join(import.meta.dirname, "../../port") });
afterAll(() => rmSync(data, { recursive: true, force: true }));

/**
 * Colosseum's disc is configured for XD too. An empty `colosseum` stands for a player who hasn't
 * set it up.
 */
async function laterOf(game: "colosseum" | "xd", settings: object, colosseum = discs.colosseum) {
  useConfig(
    readPreferences({
      game,
      rom: colosseum,
      repo: join(data, "game"),
      settings,
      games: { xd: { rom: discs.xd } },
    }),
  );
  return (await storyDiscData()).later;
}
const withId = <Entry extends { id: number }>(list: Entry[], id: number) =>
  list.find((entry) => entry.id === id);

test("all later things are listed in XD's numbers, and marked by what the settings bring", async () => {
  const later = await laterOf("xd", { battleRules: 4, generationPokemon: [4] });
  // The disc has its own.
  expect(later.species.find(({ name }) => name === "Bonsly")).toBeUndefined();
  expect([withId(later.species, 415), withId(later.species, 522)]).toMatchObject([
    { name: "Turtwig", generation: 4, available: true, abilities: ["Overgrow"], setKey: 387 },
    { name: "Victini", generation: 6, available: false },
  ]);
  expect(withId(later.moves, 375)).toMatchObject({ name: "Roost", available: true });
  // A species that is available mustn't learn a move that isn't, or the game would be given a move
  // it doesn't have.
  const off = new Set(later.moves.filter(({ available }) => !available).map(({ id }) => id));
  const learnsOff = later.species.filter((one) => one.learnset.some(([, move]) => off.has(move)));
  expect(learnsOff.filter(({ available }) => available)).toEqual([]);
  // The game itself has room for "RAICHU", "FLETCHINDR" and "PRECIP.BLADE".
  const names = [...later.species, ...later.moves].map(({ name }) => name);
  expect(names).toEqual(expect.arrayContaining(["Alolan Raichu", "Fletchinder", "Precipice Blades"]));
  // Names must be unique across species and moves together, so none may have been cut down to
  // another's.
  expect(new Set(names).size).toBe(names.length);
  expect([withId(later.items, 0x252), later.items.find(({ group }) => group === "z")]).toMatchObject([
    { name: "Adamant Orb", price: 10000, available: true },
    { name: "Normalium Z", available: false },
  ]);
  expect(later.abilities[307]).toMatchObject([
    { name: "Effect Spore" },
    { name: "Poison Heal" },
    { name: "Technician", slot: 2, off: true },
  ]);
  // Rules 4 with the split give era 4, and `competitiveSets` notes no partner moves for XD.
  expect(later.sets).toMatchObject({ era: 4, partner: [] });
}, 60_000);

test.each(["colosseum", "xd"] as const)(
  "%s: later Pokémon give the others no later abilities",
  async (game) => {
    const { abilities } = await laterOf(game, { battleRules: 3, generationPokemon: [4, 6, 7] });
    // Gengar got Cursed Body in generation 7. Having that generation's Pokémon without its battle
    // rules mustn't bring it.
    expect(abilities[94]?.map(({ name }) => name)).toEqual(["Levitate"]);
  },
  60_000,
);

test("XD without Colosseum's disc only names what it can't have, and has its own movesets", async () => {
  const settings = { battleRules: 7, generationPokemon: [4, 6, 7] };
  const withDisc = await laterOf("xd", settings);
  const later = await laterOf("xd", settings, "");
  expect(later).toMatchObject({ partial: true, needsDisc: true, abilities: {} });
  for (const list of ["species", "moves", "items"] as const) {
    // The settings turn on every generation, so only the missing disc can make these unavailable.
    expect(later[list].filter(({ available }) => available)).toEqual([]);
    const named = (all: Named[]) => new Map(all.map(({ id, name }) => [id, name]));
    expect(named(later[list])).toEqual(named(withDisc[list]));
  }
  const { sets } = await laterOf("xd", {}, "");
  // Pairs of move and level: 73 from level 7, then 202 and 188 at any level.
  expect(sets?.species[1]?.slice(0, 6)).toEqual([73, 7, 202, 0, 188, 0]);
});

test("lists that couldn't be read are read again the next time", async () => {
  vi.mocked(storyLaterLists).mockRejectedValueOnce(new Error("EIO: i/o error, read"));
  // The failed read gives partial lists. The next call has the same settings, so it would show
  // them again if they had been kept.
  expect((await laterOf("xd", { battleRules: 4 })).partial).toBe(true);
  vi.mocked(storyAbilities).mockRejectedValueOnce(new Error("EIO: i/o error, read"));
  // Here only the abilities fail. The lists are complete, and the abilities come back with the
  // following call.
  expect(await laterOf("xd", { battleRules: 4 })).toMatchObject({ partial: false, abilities: {} });
  expect((await laterOf("xd", { battleRules: 4 })).abilities[307]).toHaveLength(3);
}, 60_000);

test("the lists are kept until a Pokémon is added inside a pack, or changed there", async () => {
  const pack = join(data, "mods/pokemon/mine");
  mkdirSync(pack, { recursive: true });
  // An old time on the folder makes sure that adding something inside it changes the time, however
  // coarse the file system's clock is.
  utimesSync(pack, 1, 1);
  const before = await laterOf("colosseum", {});
  const key = storyTeamsKey();
  // The very same object, so nothing was read or built again.
  expect(await laterOf("colosseum", {})).toBe(before);
  // Earthquake is noted for its range, Explosion because it is one of `PARTNER_MOVES`.
  expect(before.sets?.partner).toEqual(expect.arrayContaining([89, 153]));
  mkdirSync(join(pack, "spark"));
  writeFileSync(join(pack, "spark/pokemon.json"), JSON.stringify({ name: "Spark", base: 25 }));
  expect((await laterOf("colosseum", {})).species.at(-1)).toMatchObject({
    name: "Spark",
    pack: "mine/spark",
    available: true,
  });
  expect(storyTeamsKey()).not.toBe(key);
  const sparkNow = async () => (await laterOf("colosseum", {})).species.find(({ name }) => name === "Spark");
  // An image that is only half there keeps the Pokémon out for now. Once it is whole, the next
  // read must find it without a restart.
  writeFileSync(join(pack, "spark/body.png"), "still being copied");
  expect(await sparkNow()).toBeUndefined();
  writeFileSync(join(pack, "spark/body.png"), png(8, 8, new Uint8Array()));
  expect(await sparkNow()).toMatchObject({ available: true });
  // With this fault the game doesn't have it any more.
  writeFileSync(join(pack, "spark/pokemon.json"), JSON.stringify({ name: "Spark", base: "Nobody" }));
  const { species, faulty } = await laterOf("colosseum", {});
  // No species is called Nobody, so the Pokémon disappears from the list and its key is reported
  // as faulty.
  expect([species.filter((one) => one.pack), faulty]).toEqual([[], ["mine/spark"]]);
}, 60_000);

test.each([
  ["a damaging move takes the fourth place", [1, 0, 2, 0, 3, 0, 4, 0, 50, 0], [], [1, 2, 3, 50]],
  ["its own moves fill up, the latest first", [1, 0, 2, 0], [7, 8, 50, 0], [1, 2, 50, 8]],
  ["none at its level", [50, 30], [7], null],
  ["nothing that hits its partner", [51, 0, 1, 0], [51, 0, 0, 0], [1, 0, 0, 0]],
])("competitive moves: %s", (_, list, own, moves) => {
  // Move 50 does damage, and 51 does too but also hits the partner. In the first row 1 to 4 do
  // none, so 50 replaces the 4. In the second the own moves are taken from the end, skipping the
  // 0: 50, then 8. In the third 50 needs level 30, and with nothing usable in the list the own
  // moves aren't tried. In the last 51 is dropped from both lists.
  expect(pick({ list, own, level: 10, attack: [50, 51], partner: [51], careful: true })).toEqual(moves);
});
