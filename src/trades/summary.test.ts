/*
 * Builds Pokémon as save bytes and checks what is read back from them: the evolution by trade, the
 * numbers for each viewer's game, the ability's slot and the nickname.
 */
import { expect, test } from "vitest";
import { GAMES } from "../../world/saves/card-tests.ts";
import { type SavedPokemon, savedPokemon } from "../../world/saves/pokemon.ts";
import type { GameId } from "../settings/games.ts";
import { tradeEvolution } from "./evolutions.ts";
import { homecoming } from "./pokemon.ts";
import { summary } from "./summary.ts";

test.each<[string, GameId, SavedPokemon, partner: number, into: number]>([
  ["Kadabra with any item", "colosseum", { species: 64, item: 200 }, 0, 65],
  ["Kadabra with the Everstone", "xd", { species: 64, item: 195 }, 0, 0],
  ["a Shadow Kadabra", "colosseum", { species: 64, shadow: { id: 1 } }, 0, 0],
  ["Poliwhirl without its item", "colosseum", { species: 61 }, 0, 0],
  ["Clamperl by its second rule", "xd", { species: 373, item: 193 }, 0, 375],
  ["Rhydon, in XD's numbers", "xd", { species: 112, item: 617 + 0x2e }, 0, 492],
  ["Karrablast for a Shelmet", "xd", { species: 616 }, 644, 617],
  ["Karrablast for another", "colosseum", { species: 614 }, 25, 0],
])("the trade evolution of %s", (_name, game, pokemon, partner, into) => {
  // Partner 0 becomes three zero bytes, too short for a Pokémon. An expected 0 means that it
  // doesn't evolve.
  const other = partner ? savedPokemon(game, { species: partner }) : new Uint8Array(3);
  expect(tradeEvolution(game, savedPokemon(game, pokemon), other)).toBe(into);
});

test("a summary is in the viewer's numbers, with Colosseum's beside them", () => {
  const bytes = savedPokemon("xd", {
    species: 553,
    item: 0x224 + 0x2e,
    moves: [356, 375],
    otId: 0x1234_002a,
  });
  // Of the two moves only 375 is left, as Shadow moves are dropped. The item is 0x224 + 0x2e =
  // 0x252, and the low 16 bits of 0x1234002a are 0x2a, which is 42.
  expect(summary("xd", bytes)).toMatchObject({
    ...{ species: 553, dataSpecies: 551, item: 0x252, dataItem: 0x224, otId: 42, evolvesInto: 554 },
    moves: [{ id: 375, dataId: 358 }],
  });
  // The same bytes for a viewer of the other game: Colosseum's numbers throughout, and no
  // evolution.
  expect(summary("xd", bytes, "colosseum")).toMatchObject({
    species: 551,
    item: 0x224,
    moves: [{ id: 358 }],
    evolvesInto: 0,
  });
  // A key item is read as a number below zero, which the summary turns into 0 and the flag.
  expect(summary("xd", savedPokemon("xd", { item: 510 }))).toMatchObject({
    item: 0,
    dataItem: 0,
    heldKeyItem: true,
  });
  expect(() => summary("colosseum", bytes)).toThrow("That isn't a Pokémon of this game.");
});

test.each(GAMES)("a Pokémon of %s shows its ability's slot, and comes home with it", (game) => {
  // XD leaves stray bits, by the personality, where the hidden ability's mark lies.
  for (const rnd of [4, 5, 6, 7]) {
    // 4 to 7 cover all four values of the personality's two lowest bits.
    for (const ability of [0, 1, 2] as const) {
      const bytes = savedPokemon(game, { species: 25, rnd, ability, edited: ability === 2 });
      expect(summary(game, bytes).abilitySlot).toBe(ability);
      const home = homecoming(game, bytes);
      expect(summary(game, home)).toEqual(summary(game, bytes));
      // Summaries can be equal though a raw byte differs, so this byte is compared by itself.
      if (game === "xd") expect(home[0x1d]).toBe(bytes[0x1d]);
    }
  }
});

test("a nickname that fills its room is read whole", () => {
  // Eleven letters leave no room for an end mark, so reading has to stop at the field's length.
  const bytes = savedPokemon("xd", { species: 25, nickname: "ELEVENCHARS" });
  expect(summary("xd", bytes).nickname).toBe("ELEVENCHARS");
});
