/*
 * Reads battle data from the built world's disc images and compares it with known facts, with the
 * learnset tables and with a reading of XD's disc alone. One reading of the main disc is made
 * before the tests, and the small lookups below take a move, species or ability of a generation
 * from it. The reader keeps a single disc at a time, so the tests depend on their order: the first
 * expects the reading still to be kept, and the later ones that load XD's disc push it out. The
 * test of a shared reading then puts a new record in place of the old.
 */
import { setImmediate } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import { worldBuilderData } from "../../../world/creatures/builder-data.ts";
import { standsDamage } from "../../../world/damage.ts";
import { fullDisc } from "../../../world/index.ts";
import { gameSpecies } from "../../generations/numbering.ts";
import { learnsetsOf } from "../../learnsets/learnsets.ts";
import { battleData, loadBattleData } from "./battle-data.ts";
import { discOffer, prose, readOfferFiles } from "./disc-offer.ts";
import { fairyBattleData, fairyData } from "./fairy-data.ts";
import { generationDex } from "./generation-dex.ts";
import type { BattleData, Offer } from "./offers.ts";
import { rulesSpecies } from "./rules-species.ts";

let rom: string;
let data: BattleData;
// The function returned here is run by Vitest after the last test, and removes the world's files.
beforeAll(async () => {
  const world = await worldBuilderData();
  rom = world.rom;
  data = battleData(rom);
  return world.remove;
}, 120_000);

/**
 * Generation 3 has no entry among the later generations, so it falls back to the disc's own offer.
 */
const offer = (generation: number): Offer => data.generations[generation] ?? data;
const move = (generation: number, name: string) => offer(generation).moves.find((one) => one.name === name);
const facts = (generation: number, national: number) => offer(generation).species[gameSpecies(national)]!;
/**
 * A learnset is a list of pairs of move id and way. The move itself must exist in that generation,
 * or the lookup throws; undefined therefore means a known move that the species doesn't learn.
 */
const way = (generation: number, national: number, name: string) =>
  new Map(facts(generation, national).learnset).get(move(generation, name)!.id);
const abilities = (generation: number, national: number) =>
  facts(generation, national).abilities.map(({ slot, name }) => `${slot} ${name}`);

test("the disc's moves, items and balls, read once", () => {
  // The very same object must come back, not an equal one, as everyone shares one reading.
  expect(battleData(rom)).toBe(data);
  expect(data.moves).toHaveLength(354);
  expect(move(3, "Bite")).toMatchObject({ type: "Dark", power: 60, category: "Special", contact: true });
  expect(move(3, "Roar")).toMatchObject({ category: "Status", priority: -6 });
  expect(data.balls.map(({ id }) => id)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]);
  const item = (name: string) => data.items.find((one) => one.name === name);
  expect(item("Leftovers")).toMatchObject({ id: 200, berry: false, doc: expect.stringMatching(/\w/) });
  // Potion isn't among the items to hold, though the disc has it: such items go to a separate
  // list.
  expect([item("Lum Berry")?.berry, item("Potion")]).toEqual([true, undefined]);
  // "HP" keeps its capitals because the pattern for words needs at least three characters.
  expect(prose("Ups SP. ATK of a FIRE-type POKéMON's HP, as FARFETCH'D knows.")).toBe(
    "Ups Sp. Atk of a Fire-type Pokémon's HP, as Farfetch'd knows.",
  );
});

test("XD's disc alone gives a Generation 3 party the same, and no later generation", async () => {
  const alone = await loadBattleData(await fullDisc("xd"));
  expect(alone.generations).toEqual({});
  const own = ({ items, ...offer }: BattleData) => ({ items, moves: offer.moves, balls: offer.balls });
  expect(own(alone)).toEqual(own(data));
  // Both sides are listed by the species of the first reading. Ways are left out and moves sorted
  // by number, because XD's reading doesn't tell which machine teaches a move and so words and
  // orders its learnsets differently.
  const known = (offer: BattleData) =>
    Object.keys(data.species).map((id) => {
      const { learnset, ...others } = offer.species[Number(id)]!;
      return { id, ...others, moves: learnset.map(([move]) => move).sort((a, b) => a - b) };
    });
  expect(known(alone)).toEqual(known(data));
  // Bonsly, by Colosseum's number.
  expect(alone.species[464]?.abilities).not.toEqual([]);
}, 60_000);

test("a disc is read while others are answered, and one who can't wait finishes the same reading", async () => {
  // Another disc takes the place of what was kept.
  await loadBattleData(await fullDisc("xd"));
  // The call takes its first step at once and then gives way. The immediate must win the race,
  // which shows that the loading lets other work in before it is done.
  const loading = loadBattleData(rom);
  expect(await Promise.race([loading, setImmediate("answered")])).toBe("answered");
  // This runs the remaining steps of the same reading without a pause. When the waiting loader
  // wakes it finds the data there and returns the same object. The shared variable is set anew
  // because the earlier record belongs to a reading that has been dropped.
  data = battleData(rom);
  expect(await loading).toBe(data);
}, 60_000);

test.each(["data", "dol", "bag"] as const)(
  "a damaged %s is read, or refused with a sentence",
  async (name) => {
    // One part at a time is damaged while the others stay whole. Spreading the generator runs all
    // its steps, so damage that shows late, such as in a species row, is met too. An error is
    // accepted only with one of the sentences below.
    const files = readOfferFiles(rom);
    await standsDamage(
      { bytes: files[name]!, read: (bytes) => [...discOffer({ ...files, [name]: bytes })], runs: 18 },
      /^(This file of the game disc is damaged|The (move data|Pokémon data|game data|game) on this disc isn't)/,
    );
  },
  60_000,
);

// Columns are the rules' generation, the national number, the move and the way. Curse shows how a
// way is passed on: an egg move for #1, it is "Earlier form" for both #2 and #3. In later
// generations a way from the disc's games carries "(Gen 3)".
test.each([
  [3, 2, "Razor Leaf", "Lv. 22"],
  [3, 2, "Toxic", "TM06"],
  [3, 2, "Cut", "HM01"],
  [3, 2, "Body Slam", "Tutor"],
  [3, 1, "Curse", "Egg"],
  [3, 2, "Curse", "Earlier form"],
  [3, 3, "Curse", "Earlier form"],
  [3, 2, "Surf", undefined],
  [4, 2, "Body Slam", "Tutor (Gen 3)"],
  [6, 2, "Body Slam", "Tutor (Gen 3)"],
  [4, 445, "Earthquake", "TM"],
  [6, 10753, "Thunderbolt", "TM"],
  [6, 494, "Blue Flare", "Earlier game"],
  [7, 10753, "Mud-Slap", "Earlier game"],
])("in generation %i #%i learns %s by %s", (generation, national, name, how) => {
  expect(way(generation, national, name)).toBe(how);
});

test.each([3, 4, 6, 7])("generation %i offers exactly what its rooms allow", (generation) => {
  const { species, moves } = offer(generation);
  const table = learnsetsOf(generation);
  // Differences count in both directions: a move offered but not allowed, and one allowed but not
  // offered. Slot 2 is the hidden ability's. Entries read like "1: Surf", so a failure names the
  // species and the move.
  const differing = Object.keys(species).flatMap((id) => {
    const { learnset, abilities } = species[Number(id)]!;
    const offered = new Map(learnset);
    const hidden = abilities.some(({ slot }) => slot === 2);
    return [
      ...moves.flatMap((one) => (offered.has(one.id) === table.learns(Number(id), one.id) ? [] : one.name)),
      ...(hidden === table.hasHidden(Number(id)) ? [] : ["hidden ability"]),
    ].map((what) => `${id}: ${what}`);
  });
  expect(differing).toEqual([]);
});

test("the disc's learnsets go from levels over machines to earlier forms", () => {
  // Cutting the number at the end turns "Lv. 22" into "Lv." and "TM06" into "TM". The set keeps
  // the order in which kinds first appear. Events are left out, so their place isn't checked here.
  const kinds = facts(3, 2).learnset.map(([, how]) => how.replace(/ ?\d+$/, ""));
  expect([...new Set(kinds)].filter((kind) => kind !== "Event")).toEqual([
    "Lv.",
    "TM",
    "HM",
    "Tutor",
    "Earlier form",
  ]);
});

test("later generations have their own moves, abilities and items", () => {
  expect(move(4, "Bite")?.category).toBe("Physical");
  expect([move(3, "Roost"), move(4, "Roost")?.id]).toEqual([undefined, 358]);
  expect(abilities(3, 68)).toEqual(["0 Guts"]);
  expect(abilities(4, 68)).toEqual(["0 Guts", "1 No Guard"]);
  expect(abilities(6, 68)).toEqual(["0 Guts", "1 No Guard", "2 Steadfast"]);
  expect(abilities(4, 16)).toEqual(["0 Keen Eye", "1 Tangled Feet"]);
  expect(facts(6, 384).abilities).toMatchObject([
    { name: "Air Lock", doc: expect.stringMatching(/weather/i) },
  ]);
  // An item carries the generation it came with, not the one asked about: Life Orb is still 4 in
  // generation 7's list.
  const from = (generation: number, name: string) =>
    offer(generation).items.find((item) => item.name === name)?.generation;
  expect([from(4, "Assault Vest"), from(7, "Assault Vest"), from(7, "Life Orb")]).toEqual([undefined, 6, 4]);
});

// Columns are the species, the rules' generation, the receiver's settings and the generation whose
// entry is expected. A setting can raise the generation, as hidden abilities do from 3 to 6. So
// can a species that the rules' own generation lacks: 600 under rules 3 gets generation 6's entry.
test.each([
  [25, 3, null, 3],
  [25, 4, null, 4],
  [25, 3, { hiddenAbilities: true }, 6],
  [25, 3, { gen7Moves: true }, 7],
  [420, 3, null, 4],
  [600, 3, null, 6],
  [600, 7, null, 7],
  [800, 3, null, 7],
])("species %i under rules %i, taking %o, has generation %i's entry", (id, rules, receiver, generation) => {
  expect(rulesSpecies(data, rules, receiver, id)).toBe(offer(generation).species[id]);
});

test("a generation's list is made once, and the Fairy type comes only with its setting", async () => {
  const list = await generationDex(rom, 4);
  expect(list).toHaveLength(107);
  // The list begins with the generation's own first species. Ids here are Colosseum's numbers, so
  // Turtwig is 413 although its national number is 387.
  expect(list[0]).toMatchObject({ id: 413, name: "Turtwig", national: 387, types: ["Grass"], generation: 4 });
  expect(await generationDex(rom, 4)).toBe(list);
  expect((await generationDex(rom, 6)).find(({ name }) => name === "Sylveon")?.types).toEqual(["Fairy"]);
  // No setting has been made in this test, so there is no Fairy data to use, while fairyData()
  // gives the changes themselves regardless.
  expect(fairyBattleData()).toBeNull();
  const { moves, retyped, learnsets } = fairyData();
  expect(moves.map(({ id }) => id)).toEqual([577, 580, 586, 587, 588, 608, 611]);
  expect(retyped).toContain(move(3, "Charm")?.id);
  expect(new Map(learnsets[35]).get(588)).toMatch(/^Lv\. \d+ \(Gen 6\)$/);
  expect(new Map(learnsets[36]).get(588)).toBe("Earlier form");
});
