/*
 * Pins the learnset tables down by row counts, sample rows and single moves, asked through
 * `learnsetsOf` and `hasHidden` as callers would. The counts catch lost or added data, and the
 * single cases catch wrong inheritance between forms and generations. The Fairy table is asked
 * directly, since no generation number leads to it.
 */
import { expect, test } from "vitest";
import { numbersIn } from "../generations/lookups.ts";
import type { LearnsetTable } from "./learnset-table.ts";
import { fairyLearnsets, hasHidden, learnsetsOf } from "./learnsets.ts";

/**
 * Serves as species numbers and as move numbers alike.
 */
const ALL = numbersIn([0, 900]);
const row = (table: LearnsetTable, species: number) => ALL.filter((move) => table.learns(species, move));

test.each([
  [3, 386, 353, [33, 81]],
  [4, 493, 465, [33, 81, 173, 453]],
  [6, 765, 619, [33, 81, 173, 453, 530]],
  [7, 861, 673, [33, 81, 173, 453, 530]],
])("generation %i has %i rows, and Smeargle can know %i moves", (generation, rows, sketched, caterpie) => {
  const table = learnsetsOf(generation);
  expect(ALL.filter(table.has)).toHaveLength(rows);
  expect(row(table, 235)).toHaveLength(sketched);
  expect(row(table, 10)).toEqual(caterpie);
  expect(row(table, 132)).toEqual([144]);
  // A string fails the type check, and 33.5 and -33 are no index of a byte array, so each reads as
  // unknown instead of throwing.
  expect(["33", 33.5, -33, 0, 355, 356, 357, undefined].filter((move) => table.learns(235, move))).toEqual(
    [],
  );
  // A species without a row gets an empty set of moves, so even move 33, which other rows hold, is
  // refused.
  expect(
    [0, 252, 276, 412, 10000].filter((species) => table.has(species) || table.learns(species, 33)),
  ).toEqual([]);
});

test("a species can know what its earlier forms learn", () => {
  expect(row(learnsetsOf(3), 2)).toEqual(row(learnsetsOf(3), 1));
  expect(row(fairyLearnsets, 25)).toEqual([577]);
  expect(row(fairyLearnsets, 182)).toEqual([588, 608]);
  expect(row(fairyLearnsets, 501)).toEqual([577, 580, 608]);
});

test("what only a generation between the tables taught stays known, also after an item has changed the form", () => {
  const sixth = learnsetsOf(6);
  const [workUp, blueFlare, mudSlap, glaciate, sludgeWave] = [529, 554, 189, 552, 485];
  expect([1, 494 + 26].map((species) => sixth.learns(species, workUp))).toEqual([false, true]);
  expect(sixth.learns(494 + 26, blueFlare)).toBe(true);
  const gastly = 92;
  // Rules 5 would get the fourth generation's table, so a move taught only in between shows up
  // from the sixth's on.
  expect([4, 6, 7].map((generation) => learnsetsOf(generation).learns(gastly, sludgeWave))).toEqual([
    false,
    true,
    true,
  ]);
  const [rotom, heatRotom, blackKyurem] = [479 + 26, 753, 764];
  expect([rotom, heatRotom].map((species) => sixth.learns(species, mudSlap))).toEqual([true, true]);
  expect(sixth.learns(blackKyurem, glaciate)).toBe(false);
});

test("the Fairy table ends with the fourth generation", () => {
  // Counts the other way round from `row`: how many species could know one move.
  const having = (move: number) => ALL.filter((species) => fairyLearnsets.learns(species, move)).length;
  expect([577, 580, 586, 587, 588, 608, 611].map(having)).toEqual([19, 8, 27, 6, 12, 70, 19]);
  expect(ALL.filter(fairyLearnsets.has)).toHaveLength(119);
});

test("hidden abilities go by the seventh generation under its rules, else by the sixth", () => {
  // Rules 4 are raised to 6 before the lookup, hence the same 659 twice.
  expect([4, 6, 7].map((rules) => ALL.filter((species) => hasHidden(rules, species)).length)).toEqual([
    659, 659, 711,
  ]);
  // Species 744 and 792 depend on the rules, while 11 has no hidden ability under either.
  expect([1, 11, 744, 792].map((species) => hasHidden(6, species))).toEqual([true, false, false, false]);
  expect([1, 11, 744, 792].map((species) => hasHidden(7, species))).toEqual([true, false, true, true]);
});
