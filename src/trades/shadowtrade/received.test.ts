/*
 * Runs the conversion between the two games and the check on received Pokémon directly on bytes,
 * with no server or journal. One helper builds a Shadow Pokémon as saved bytes, with a record
 * beside it for XD, and the tests pass it to `shadowFor` or, as text, to `checkReceived`. Refusals
 * are matched by part of their sentence, so rewording one breaks a test here.
 */
import { expect, test } from "vitest";
import { type SavedPokemon, savedPokemon, xdShadowRecord } from "../../../world/saves/pokemon.ts";
import { dataView, s32, u16, u32 } from "../../formats/bytes.ts";
import { SIZE } from "../../saves/layouts.ts";
import { readName } from "../../saves/pokemon/names.ts";
import { read } from "../../saves/pokemon/record.ts";
import type { GameId } from "../../settings/games.ts";
import { asText } from "./entry.ts";
import { checkReceived } from "./received.ts";
import { shadowFor, storyIdFor } from "./shadow-convert.ts";

/**
 * `given` replaces whole fields: a test that gives its own `shadow` loses the default heart and
 * gauge as well.
 */
function shadow(game: GameId, given: SavedPokemon = {}) {
  const pokemon = { species: 335, level: 30, shadow: { id: 1, heart: 0.5, full: 3000 }, ...given };
  return { data: savedPokemon(game, pokemon), record: game === "xd" ? xdShadowRecord(pokemon) : null };
}

test("a Shadow becomes the story's own of its species, else the first one nearest its level", () => {
  expect([
    storyIdFor("colosseum", 335, 70),
    storyIdFor("colosseum", 15, 30),
    storyIdFor("xd", 1, 54),
  ]).toEqual([1, 1, 80]);
});

test("going to XD it gets a record, with its heart as open as it was", () => {
  const sent = shadow("colosseum", { ball: 3, otName: "ABCDEFGHIJ" });
  // Both values are above what the pool's limits let through: 0x200000 is cut to 0xfffff and 300
  // to 255.
  dataView(sent.data).setUint32(0xe0, 0x200000);
  dataView(sent.data).setUint16(0xe4, 300);
  const made = shadowFor("colosseum", sent, "xd", {});
  const record = checkReceived("xd", asText(made)).record!;
  // The half-full gauge becomes 1000, and the capped experience shifted by 12 bits shares its word
  // with ball 3: 0xfffff000 | 0x300.
  expect([made.storyId, s32(record, 0x24), u32(record, 4), u16(record, 0x18), record[0x40]]).toEqual([
    15, 1000, 0xfffff300, 255, 3,
  ]);
  expect(readName(record, 0x28)).toBe("ABCDEFGHIJ");

  // The way back gives half of Colosseum's 3000 again, but the experience stays at the cap, as the
  // excess was lost on the way to XD.
  const back = shadowFor("xd", made, "colosseum", {});
  expect([back.record, s32(back.data, 0xdc), u32(back.data, 0xe0)]).toEqual([null, 1500, 0xfffff]);
});

test("moves and items that the game lacks are left behind, but for the first of no others", () => {
  const across = (given: SavedPokemon, takes = {}) => {
    const { moves, item } = read("xd", shadowFor("colosseum", shadow("colosseum", given), "xd", takes).data);
    return [moves.map(({ id }) => id), item];
  };
  // With no flags set, 400 and 500 are both unknown and only 33 stays. `laterPokemon` alone lets
  // 400 through, and when nothing is known the first move stays, so the list is never emptied.
  expect(across({ moves: [400, 33, 500], item: 0x224 })).toEqual([[33], 0]);
  expect(across({ moves: [400, 33, 500], item: 200 }, { laterPokemon: true })).toEqual([[400, 33], 200]);
  expect(across({ moves: [400, 500] })).toEqual([[400], 0]);
});

test.each<[SavedPokemon, string]>([
  [{ shadow: { id: 1, state: "purified" } }, "The Pokémon received is damaged."],
  [{ shadow: { id: 73 } }, "isn't a Shadow Pokémon of the other game's story."],
  [{ species: 260 }, "The Pokémon received is from a Pokémon pack"],
  [{ species: 420 }, "Turn on Generation 4 Pokémon to take it."],
])("XD's %o can't be made Colosseum's", (given, sentence) => {
  // `shadowFor` reads the Shadow part before it looks at species and moves, so a bad status or
  // story id is what gets reported first.
  expect(() => shadowFor("xd", shadow("xd", given), "colosseum", {})).toThrow(sentence);
});

test.each<[GameId, SavedPokemon, string]>([
  ["colosseum", { species: 260 }, "isn't one this game has."],
  ["colosseum", { species: 600 }, "turn Generation 5 and 6 Pokémon back on"],
  ["colosseum", { shadow: { id: 45 } }, "isn't a Shadow Pokémon."],
  ["colosseum", { shadow: { id: 1, state: "purified" } }, "isn't a Shadow Pokémon."],
  ["xd", { shadow: { id: 1, state: "met" } }, "isn't a Shadow Pokémon."],
  ["xd", { shadow: { id: 73 } }, "isn't a Shadow Pokémon."],
  ["xd", { egg: true }, "isn't a Shadow Pokémon."],
  ["xd", { moves: [0xfffe] }, "is damaged."],
  ["colosseum", { item: 0xfffd }, "is damaged."],
  ["colosseum", { hp: 5000 }, "is damaged."],
  ["xd", { ball: 13 }, "is damaged."],
  // The first has no zero to end it, the second begins a command of the game's texts.
  ["colosseum", { otName: "ELEVENUNITS" }, "is damaged."],
  ["xd", { otName: "A\uffffB" }, "is damaged."],
  ["xd", { shadow: { id: 1, full: 30_000 } }, "is damaged."],
  ["xd", { moves: [480] }, "Turn on Generation 4 Pokémon to take it."],
  // Of the Fairy type, which comes with that generation.
  ["colosseum", { moves: [577] }, "Turn on Generation 5 and 6 Pokémon to take it."],
  ["colosseum", { item: 0x224 }, "Turn on Diamond and Pearl battle rules to take it."],
])("%s refuses %o from its own pool", (game, given, sentence) => {
  // The checks run in the order size, species, Shadow, then the rest, so a row reaches its
  // sentence only by passing those before it. Species 600 needs a flag other than the one given
  // here.
  expect(() => checkReceived(game, asText(shadow(game, given)), { laterPokemon: true })).toThrow(sentence);
});

test("what the games' own Shadow Pokémon have is taken", () => {
  for (const game of ["colosseum", "xd"] as const) {
    // Its Shadow moves alone, and an item that only its game has under that number.
    const own = asText(shadow(game, { moves: [355, 357], item: 60, ball: 12, level: 100 }));
    // Ball 12 is the last one taken; the table above has 13 refused.
    expect(checkReceived(game, own).data).toHaveLength(SIZE[game]);
  }
});

// `returned` skips the species check and `whyUnfit`, but the sizes and the Shadow status still
// count, so a null record fails.
test("a save's own comes home whatever its species, but not without its record", () => {
  const own = { ...asText(shadow("xd", { species: 260 })), returned: true };
  expect(checkReceived("xd", own).data).toHaveLength(0xc4);
  expect(() => checkReceived("xd", { ...own, record: null })).toThrow("is damaged.");
});
