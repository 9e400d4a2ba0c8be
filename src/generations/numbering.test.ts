/*
 * Pins the conversions between the series' numbers and the game's rows at the edges of their
 * ranges, where an offset changes. Most are checked in both directions, since a number that
 * doesn't come back would turn into another Pokémon, move or ability.
 */
import { expect, test } from "vitest";
import {
  abilityNumber,
  colosseumAbility,
  colosseumMove,
  gameSpecies,
  generationOf,
  moveFromColosseum,
  moveNumber,
  moveToColosseum,
  numberOf,
  numberOfSpecies,
  speciesFromColosseum,
  speciesToColosseum,
} from "./numbering.ts";

// The offsets show in the pairs: 649 + 26 = 675, but 807 + 70 = 877. National 358 stands last in
// the Hoenn table, hence row 411 after 386's 410.
test.each([
  [251, 251, 2],
  [252, 277, 3],
  [358, 411, 3],
  [386, 410, 3],
  [387, 413, 4],
  [649, 675, 5],
  [721, 747, 6],
  [722, 792, 7],
  [807, 877, 7],
  [10748, 748, 6],
  [10791, 791, 6],
  [10878, 878, 7],
])("number %i is row %i, of generation %i", (number, row, generation) => {
  expect([gameSpecies(number), numberOf(row), generationOf(number)]).toEqual([row, number, generation]);
});

test("rows without a Pokémon of the series have no number", () => {
  expect([252, 276, 412, 888, 1100].map(numberOf)).toEqual([0, 0, 0, 0, 0]);
  // Unlike `numberOf`, this one doesn't stop at row 887, so 1099 still gives 11099.
  expect([411, 412, 1099, 1100].map(numberOfSpecies)).toEqual([0, 0, 11099, 0]);
});

test("later moves and abilities step over the game's own", () => {
  expect([354, 355, 742].map(colosseumMove)).toEqual([354, 358, 745]);
  expect([354, 358, 745].map(moveNumber)).toEqual([354, 355, 742]);
  expect([77, 78, 123, 124].map(colosseumAbility)).toEqual([124, 78, 123, 125]);
  expect([124, 78, 123, 125].map(abilityNumber)).toEqual([77, 78, 123, 124]);
});

test("XD has Bonsly, Munchlax and its Shadow moves in between", () => {
  // Rows 464 and 472 move to 413 and 414, which pushes 413 to 415 and 887 to 889.
  const colosseum = [411, 464, 472, 413, 887, 1100];
  const xd = [411, 413, 414, 415, 889, 1100];
  expect(colosseum.map((id) => speciesFromColosseum("xd", id))).toEqual(xd);
  expect(xd.map((id) => speciesToColosseum("xd", id))).toEqual(colosseum);
  expect(xd.map((id) => speciesToColosseum("colosseum", id))).toEqual(xd);
  expect([357, 358].map((id) => moveFromColosseum("xd", id))).toEqual([357, 375]);
  expect([374, 375].map((id) => moveToColosseum("xd", id))).toEqual([374, 358]);
});
