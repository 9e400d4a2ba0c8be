/*
 * Holds the shipped JSON tables to one another and to the code that numbers and looks things up,
 * so that a gap or a broken reference fails here. Several checks collect the offenders and expect
 * an empty list, which names them when it isn't. The loader keeps what it has read in one cache
 * for the whole module, so the tests share its objects, and the last one, which swaps the folder,
 * has to put it back.
 */
import { cpSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ROWS } from "../rules/form-rows.ts";
import { LATER_GENERATIONS, normalize } from "../rules/generations.ts";
import { preset } from "../rules/mechanics.ts";
import {
  generationDataFolder,
  load,
  loadFairy,
  loadItemPrices,
  loadItems,
  loadMoveAi,
  loadTrainerSets,
  loadTransfer,
  useGenerationData,
} from "./data-files.ts";
import { formFile, mechanicList, moveCategories, numbersIn } from "./lookups.ts";
import { gameSpecies } from "./numbering.ts";

const count = (table: object) => Object.keys(table).length;

test("the files are those that the settings offer, with their rules' mechanics", () => {
  const files = readdirSync(generationDataFolder()).filter((name) => /^gen\d+\.json$/.test(name));
  expect(files.sort()).toEqual(LATER_GENERATIONS.map((generation) => `gen${generation}.json`));
  for (const generation of LATER_GENERATIONS)
    expect(mechanicList(load(generation))).toEqual(preset(generation));
});

test.each([
  [4, 493, 467, 113],
  [6, 765, 621, 267],
  [7, 861, 675, 321],
])(
  "generation %i has %i species, %i moves and a way for each of its %i new ones",
  (generation, ...counts) => {
    const { species, moves, abilities, colosseum } = load(generation);
    // The last count is the second less the game's own 354 moves: 467 - 354 = 113. A move whose
    // way is null still has its key, so it counts.
    expect([species, moves, colosseum.moves].map(count)).toEqual(counts);
    const known = new Set(Object.values(abilities).map(({ name }) => name));
    const entries = Object.values(species);
    expect(
      entries
        .flatMap((entry) => [...entry.abilities, ...(entry.hidden ? [entry.hidden] : [])])
        .filter((name) => !known.has(name)),
    ).toEqual([]);
    // Looked up in the same generation's file, so each file must itself hold the species and moves
    // it refers to.
    expect(entries.flatMap((entry) => entry.evolutions).filter(({ into }) => !species[into])).toEqual([]);
    expect(entries.flatMap((entry) => entry.levelUp).filter(([, move]) => !moves[move])).toEqual([]);
    expect(Object.keys(colosseum.abilities).filter((name) => !known.has(name))).toEqual([]);
    // Where the way is null or gives no name, the move's key is shown, so that has to fit in 12
    // letters too.
    const shown = Object.entries(colosseum.moves).map(([name, way]) => way?.name ?? name);
    expect(shown.filter((name) => name.length > 12)).toEqual([]);
  },
);

test("a colosseum file sees what it inherits", () => {
  const { abilities, evolutionItems, oldMoves } = load(7).colosseum;
  expect(count(abilities)).toBe(47 + 42);
  expect(evolutionItems).toMatchObject({ "Dusk Stone": 35, "Ice Stone": 35 });
  expect([oldMoves.Waterfall?.effect, oldMoves.Growth?.effect]).toEqual([31, 263]);
  // Merging builds new tables, so what a later file adds must not turn up in the fourth's.
  expect(load(4).colosseum.evolutionItems).not.toHaveProperty("Ice Stone");
  expect(load(6).colosseum.moves).toMatchObject(loadFairy().colosseum.moves);
});

test("the files and the code agree on the Hoenn rows and the forms", () => {
  expect(loadTransfer().species).toEqual(
    Object.fromEntries(numbersIn([252, 386]).map((number) => [number, gameSpecies(number)])),
  );
  expect(ROWS.map(({ file }) => formFile(file)?.species[file]?.formOf)).toEqual(
    ROWS.map(({ national }) => national),
  );
});

test("the other tables are whole", () => {
  const items = [4, 6, 7].flatMap((generation) => loadItems(generation).items);
  // The loader doesn't merge what an items file inherits, so the three lists, joined in this
  // order, must run on without a gap or a repeat.
  expect(items.map(({ id }) => id)).toEqual([175, ...numbersIn([548, 783])]);
  expect(Object.keys(loadItemPrices()).map(Number)).toEqual(numbersIn([548, 783]));
  expect(Object.keys(loadMoveAi()).map(Number)).toEqual(numbersIn([355, 621]));
  expect([loadFairy().species, loadFairy().levelUp, loadTransfer().items].map(count)).toEqual([20, 39, 359]);
  expect(loadTrainerSets().xd[3]?.[1]?.slice(0, 6)).toEqual([73, 7, 202, 0, 188, 0]);
  expect(moveCategories(4)).toMatchObject({ 7: "Physical", 14: "Status", 354: "Special" });
  // The file's moves from 355 on are left out, so 354 remain of its 467.
  expect(count(moveCategories(4))).toBe(354);
});

test("a damaged file fails its readers until it is mended, and never the settings", () => {
  const [shipped, folder] = [generationDataFolder(), mkdtempSync(join(tmpdir(), "generations-"))];
  // Registered before the copying, so that a failure on the way still restores the folder for
  // whatever loads next.
  onTestFinished(() => {
    useGenerationData(shipped);
    rmSync(folder, { recursive: true });
  });
  cpSync(shipped, folder, { recursive: true });
  writeFileSync(join(folder, "gen4-colosseum.json"), "{");
  // This also empties the cache; otherwise `load(6)` could return what an earlier test had read.
  useGenerationData(folder);

  // The sixth's colosseum file reaches the fourth's through `inherits`, and the lone brace fails
  // to parse.
  expect(() => load(6)).toThrow();
  expect(normalize({ battleRules: 6, generationPokemon: [6] })).toMatchObject({
    battleRules: 6,
    generationPokemon: [6],
  });
  cpSync(join(shipped, "gen4-colosseum.json"), join(folder, "gen4-colosseum.json"));
  // The cache isn't cleared after the mending: a failed read stored nothing, so the first call
  // reads again and the second gets the same object.
  expect(load(6)).toBe(load(6));
});
