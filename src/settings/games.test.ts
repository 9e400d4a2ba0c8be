/*
 * Checks the feature maps and the lookups by disc and game id, including names that plain objects
 * inherit.
 */
import { expect, test } from "vitest";
import { FEATURES, featureMap, identifyDisc, summary } from "./games.ts";

test("Colosseum lacks Poké Spots, XD eight features, and each map names them all", () => {
  const missing = (id: string) => FEATURES.filter((name) => !featureMap(id)[name]);
  expect(missing("colosseum")).toEqual(["pokeSpots"]);
  expect(missing("xd")).toHaveLength(8);
  expect(Object.keys(featureMap("xd"))).toHaveLength(49);
});

test("a disc is known by its id, with the region of any other release", () => {
  expect(identifyDisc("GC6E01")).toMatchObject({ game: { id: "colosseum" }, region: null });
  expect(identifyDisc("GXXJ01")).toMatchObject({ game: { id: "xd" }, region: "Japanese" });
  expect(identifyDisc("GALE01")).toBeNull();
  // Every object inherits `toString`, so a lookup in `regions` without `Object.hasOwn` would take
  // it for a release.
  expect(identifyDisc("toString")).toBeNull();
});

test("an unknown id stands for Colosseum", () => {
  expect(summary("constructor").id).toBe("colosseum");
});
