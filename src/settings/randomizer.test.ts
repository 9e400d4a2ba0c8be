import { describe, expect, test } from "vitest";
import {
  environmentValue,
  normalize,
  plannedRun,
  type RandomizerAbilities,
  runsEqual,
} from "./randomizer.ts";

const run = (
  input: Record<string, unknown>,
  abilities: RandomizerAbilities = {},
  generationPokemon: number[] = [],
) =>
  plannedRun(
    { ...normalize({ randomizer: true, randomizerSeed: "a3f29c", ...input }), generationPokemon },
    abilities,
  );
const only = (...generations: number[]) =>
  Object.fromEntries([1, 2, 3, 4, 5, 6, 7].map((n) => [`randomizerGen${n}`, generations.includes(n)]));

describe("the randomizer's settings", () => {
  test("a seed is padded, and an unusable one replaced only while the randomizer is on", () => {
    expect(normalize({ randomizerSeed: " a3f " }).randomizerSeed).toBe("00000A3F");
    for (const seed of ["123456789", "xyz", "", null]) {
      expect(normalize({ randomizerSeed: seed }).randomizerSeed).toBe("");
      expect(normalize({ randomizer: true, randomizerSeed: seed }).randomizerSeed).toMatch(/^[0-9A-F]{8}$/);
    }
  });

  test("a run always has a generation to choose from", () => {
    expect(Object.values(normalize(only())).filter(Boolean)).toHaveLength(11);
  });
});

describe("the planned run", () => {
  test("the default switches give the game its text", () => {
    const settings = { ...normalize({ randomizer: true, randomizerSeed: "a3f29c" }), generationPokemon: [] };
    expect(environmentValue(settings, {})).toBe("00A3F29C:19:7");
    expect(environmentValue({ ...settings, randomizer: false }, {})).toBeNull();
  });

  test("without any of the four parts there is no run", () => {
    expect(
      run({ randomizerStarters: false, randomizerShadow: false, randomizerNoLegendaries: true }),
    ).toBeNull();
  });

  test("a later generation counts only with its Pokémon and a game that knows it", () => {
    expect(run(only(4), { laterGenerations: true })?.generations).toBe(7);
    expect(run(only(5), { gen6Randomizer: true }, [4, 6])?.generations).toBe(16);
    expect(run(only(5), {}, [4, 6])?.generations).toBe(7);
    expect(run(only(1, 7), { gen7Randomizer: true }, [7])?.generations).toBe(65);
  });

  test("how choices were spread makes no other run", () => {
    const spread = run({}, { spread: true });
    expect(spread?.options).toBe(512 + 19);
    expect(runsEqual(spread, run({}))).toBe(true);
    expect(runsEqual(spread, null)).toBe(false);
  });
});
