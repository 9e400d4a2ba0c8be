/*
 * Pins down two layers: the mechanics module by itself, with the size of each preset, the feature
 * word made from it and the way changes lie over it, and then `normalize`, which turns saved
 * settings into complete ones. The expected counts and words follow from the mechanics list, so
 * adding an entry or a bit there means changing them here.
 */
import { describe, expect, test } from "vitest";
import { normalize } from "./generations.ts";
import { changesFrom, choose, features, has, MECHANICS, preset } from "./mechanics.ts";

describe("battle mechanics", () => {
  // Rules 6 bring 19 mechanics but set 17 bits, as `gen6Types` and `gen6Stats` have none;
  // `gen7Stats` makes it three without under rules 7, so 28 give 25 bits.
  test.each([
    [3, 0, 0],
    [4, 2, 0x3],
    [6, 19, 0x1ffff],
    [7, 28, 0x1ffffff],
  ])("rules %i bring %i mechanics and the word %i", (rules, count, word) => {
    expect(preset(rules)).toHaveLength(count);
    expect(features(preset(rules))).toBe(word);
  });

  test("the game's own rules take no change that needs the later engine", () => {
    const chosen = choose(3, { criticalHits: true, gen6Types: true, physicalSpecialSplit: true });
    // `criticalHits` is dropped for its `engine` mark, and `gen6Types` adds nothing to the word.
    expect(chosen).toEqual(["physicalSpecialSplit", "gen6Types"]);
    expect(features(chosen)).toBe(1);
    expect(changesFrom(3, chosen)).toEqual({ physicalSpecialSplit: true, gen6Types: true });
  });

  test("changes lie over the preset in the list's order, and junk changes nothing", () => {
    // `burn: 1` isn't a boolean and `nonsense` isn't in the list, so neither may leave a trace.
    const chosen = choose(6, { zMoves: true, sleep: false, burn: 1, nonsense: true });
    expect(has(chosen, "sleep")).toBe(false);
    expect(chosen.at(-1)).toBe("zMoves");
    expect(Object.entries(changesFrom(6, chosen))).toEqual([
      ["sleep", false],
      ["zMoves", true],
    ]);
    expect(choose(7, "all off")).toHaveLength(MECHANICS.length);
  });
});

describe("the later generations' settings", () => {
  test("nothing saved is the game's own", () => {
    expect(normalize({})).toEqual({
      battleRules: 3,
      generationPokemon: [],
      mechanics: [],
      mechanicChanges: {},
      learnsets: "auto",
      fairyType: false,
    });
  });

  test("only generations there is data for are kept", () => {
    const input = { battleRules: 5, generationPokemon: [6, 4, 6, "7", 5], learnsets: 5 };
    expect(normalize(input)).toMatchObject({
      battleRules: 3,
      generationPokemon: [4, 6, 7],
      learnsets: "auto",
    });
    expect(normalize({ battleRules: "6", learnsets: 3 })).toMatchObject({ battleRules: 6, learnsets: 3 });
  });

  test("the older Fairy switch turns the type on where the rules lack it, and never off", () => {
    const under = (battleRules: number, fairyType: boolean, mechanicChanges = {}) =>
      normalize({ battleRules, fairyType, mechanicChanges });
    expect(under(4, true)).toMatchObject({ fairyType: true, mechanicChanges: { gen6Types: true } });
    expect(under(6, false)).toMatchObject({ fairyType: true, mechanicChanges: {} });
    // An explicit change outranks the older switch.
    expect(under(4, true, { gen6Types: false }).fairyType).toBe(false);
  });
});
