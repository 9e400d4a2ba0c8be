/*
 * Checks the wording and fields a way gets from its kind and condition, then the notes added for
 * clashing levels and for other games. Ways built by describe are fed straight into
 * overlappingLevels, so both are tested together. The Platinum sentences need the fourth
 * generation's data file: without it platinumWay gives undefined for them.
 */
import { expect, test } from "vitest";
import {
  describe,
  describeBytes,
  overlappingLevels,
  platinumOnly,
  platinumWay,
  regionalOnly,
} from "./evolution-ways.ts";

// Each row is kind, starting level, then a condition with its high byte first: 2, 4 is 516, the
// Sun Shard. XD has its own kind 16, so its later kinds sit one higher, and 21 means a held item
// there but a move's type in Colosseum.
test.each([
  ["colosseum", [4, 0, 0, 16], { text: "Level 16", level: 16 }],
  ["colosseum", [13, 0, 0, 20], { text: "Level 20" }],
  ["colosseum", [6, 0, 0, 187], { text: "Trade holding King's Rock" }],
  ["colosseum", [7, 0, 0, 1], { text: "an item" }],
  ["colosseum", [16, 0, 1, 205], { text: "Level up knowing Double Hit" }],
  ["colosseum", [17, 0, 0, 1], { text: "Level up with another Pokémon in the party" }],
  ["colosseum", [20, 53, 0, 93], { text: "Level 53 holding a Sun Stone", level: 53 }],
  ["colosseum", [21, 0, 0, 15], { text: "High friendship, knowing an Ice-type move" }],
  ["colosseum", [24, 0, 0, 2], { text: "A way of its own" }],
  ["xd", [16, 0, 2, 4], { text: "High friendship, Sun Shard in the bag" }],
  ["xd", [21, 0, 0, 212], { text: "Level up holding NeverMeltIce" }],
  ["xd", [24, 0, 0, 2], { text: "Trade for an Ivysaur" }],
  ["xd", [0, 0, 0, 0], { text: "A way of its own" }],
])("%s's %j reads %j", (game, bytes, way) => {
  const speciesName = (id: number) => (id === 2 ? "Ivysaur" : undefined);
  // The 9 in front shows that reading starts at the offset. The row's second byte must replace the
  // 7 in the options, or NeverMeltIce would read "Level 7 holding".
  expect(describeBytes(Uint8Array.from([9, ...bytes, 0, 1]), 1, { game, speciesName, from: 7 })).toEqual(way);
});

test("only the clock and Beauty block an evolution", () => {
  expect(Array.from({ length: 26 }, (_, kind) => kind).filter((kind) => describe(kind, 1).blocked)).toEqual([
    2, 3, 15,
  ]);
});

test("levels that get in each other's way say so, unless the genders keep them apart", () => {
  expect(
    overlappingLevels([describe(4, 30), describe(18, 35)], ["Gardevoir", "Gallade"]).map(({ note }) => note),
  ).toEqual([
    "From level 35, a male one evolves into Gallade instead.",
    "It evolves into Gardevoir at level 30 first: press B to stop that, and it evolves into Gallade from level 35.",
  ]);
  // Opposite genders never meet, and a trade has no level to compare, so the ways come back
  // without notes.
  const apart = [describe(18, 20), describe(19, 25), describe(5, 0)];
  expect(overlappingLevels(apart, ["A", "B", "C"])).toEqual(apart);
});

test("the later games' ways are told where this game has another", () => {
  expect(platinumWay(112, 464)).toBe("In Platinum, it evolves when traded holding a Protector.");
  expect(platinumWay(440, 113)).toBe(
    "In Platinum, it evolves as it levels up holding an Oval Stone in the day.",
  );
  expect(platinumWay(198, 430)).toBe("In Platinum, it evolves with a Dusk Stone.");
  expect(platinumWay(82, 462)).toContain("Mt. Coronet");
  expect(platinumWay(0, 700)).toContain("Affection");
  // This game has the King's Rock and the Thunder Stone, so those ways need no note; 1 never
  // evolves into 4.
  expect([platinumWay(61, 186), platinumWay(25, 26), platinumWay(1, 4)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(regionalOnly(10776)).toMatchObject([{ from: 25, text: "Can't evolve here", blocked: true }]);
  expect([...regionalOnly(26), ...platinumOnly(462)]).toEqual([]);
});
