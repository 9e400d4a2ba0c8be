/*
 * Reads the list three times against a fake bridge. The state of `dex.ts` carries over from round
 * to round, so their order matters.
 */
import { expect, test, vi } from "vitest";
import type { StateRecord } from "../main/state-record.ts";
import { pokedexList, readDex, speciesName } from "./dex.ts";
import { setCurrent } from "./record.ts";

/**
 * `vi.mock` runs before the imports, so what its factory uses must be hoisted too.
 */
const teko = vi.hoisted(() => ({ pokedex: vi.fn() }));
vi.mock("./bridge.ts", () => ({ teko }));

test("names are asked for once by all who want them, and anew when the list is made of something else", async () => {
  // The name carries the number of calls so far, so "Answer 1" in the second round proves that
  // nothing was asked again.
  teko.pokedex.mockImplementation(async () => ({
    packs: [],
    species: [{ id: 1, name: `Answer ${teko.pokedex.mock.calls.length}` }],
  }));
  for (const [pokedexKey, name] of [
    ["the first disc", "Answer 1"],
    ["the first disc", "Answer 1"],
    ["another disc", "Answer 2"],
  ]) {
    setCurrent({ pokedexKey } as StateRecord);
    await pokedexList();
    await readDex("colosseum");
    expect(speciesName(1)).toBe(name);
  }
});
