/*
 * Checks `findSpecies` through the one Pokémon it marks as best, over a small list of names with
 * accents, signs, hyphens and forms. Each case is a typed text and the name expected, or undefined
 * where nothing may match.
 */
import { expect, test } from "vitest";
import { findSpecies } from "./species-search.ts";

const pokemon = (national: number, name: string, formName?: string, abilities = ["Levitate"]) => ({
  id: national,
  national,
  name,
  formName,
  abilities,
  types: ["Fairy"],
  stats: [],
  sprite: null,
  spriteShiny: null,
});
/**
 * The order matters: Mewtwo stands before Mew, so "mew" passes only if a name spelled out whole
 * wins over the first match.
 */
const ALL = [
  pokemon(150, "Mewtwo"),
  pokemon(151, "Mew"),
  pokemon(29, "Nidoran♀"),
  pokemon(32, "Nidoran♂"),
  pokemon(83, "Farfetch'd"),
  pokemon(122, "Mr. Mime"),
  pokemon(250, "Ho-Oh"),
  pokemon(474, "Porygon-Z"),
  pokemon(669, "Flabébé"),
  pokemon(10754, "Rotom (Wash)", "Rotom-Wash"),
  pokemon(10763, "Landorus (Therian)", "Landorus-Therian"),
  pokemon(10776, "Alolan Raichu", "Raichu-Alola", ["Surge Surfer"]),
];

test.each([
  ["mr mime", "Mr. Mime"],
  ["hooh", "Ho-Oh"],
  ["ho oh", "Ho-Oh"],
  ["farfetchd", "Farfetch'd"],
  ["nidoran f", "Nidoran♀"],
  ["flabebe", "Flabébé"],
  ["porygonz", "Porygon-Z"],
  ["rotom wash", "Rotom (Wash)"],
  ["landorus-therian", "Landorus (Therian)"],
  ["raichu-alola", "Alolan Raichu"],
  ["surge s", "Alolan Raichu"],
  ["#0083", "Farfetch'd"],
  ["mew", "Mew"],
  ["ミュウ", undefined],
])("%j finds %s", (typed, name) => {
  // With no match `best` is 0 and `found` is empty, so the name comes out undefined.
  const { found, best } = findSpecies(ALL, typed);
  expect(found[best]?.name).toBe(name);
});
