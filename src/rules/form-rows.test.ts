/*
 * Takes Pokémon bytes from form row to saved base and form and back, expecting the original bytes
 * again. Both conversions change the array in place, so each check sees what the one before it
 * left.
 */
import { expect, test } from "vitest";
import { block } from "../../world/bytes.ts";
import { chunkEntries, ROWS, toRow, toStored } from "./form-rows.ts";

/**
 * The marker and look fill the last three bytes, so these sizes put them at 0x135 and 0xc1.
 */
const SIZE = { colosseum: 0x138, xd: 0xc4 };
const FV = [0x46, 0x56];
const pokemon = (game: keyof typeof SIZE, species: number, variant = [0, 0, 0]) =>
  block(SIZE[game])
    .u16(0, species)
    .u8(SIZE[game] - 3, ...variant).bytes;

// XD numbers these rows two higher, though base 410 is the same in both games. In the last case
// 0x80 is the female look: it joins form 2 as 0x82 and must survive the way back.
test.each([
  ["colosseum", 753, [0, 0, 0], 505, 1],
  ["xd", 755, [0, 0, 0], 507, 1],
  ["xd", 750, [0, 0, 0], 410, 1],
  ["colosseum", 764, [...FV, 0x80], 672, 0x82],
] as const)("%s saves row %i as its base and form", (game, row, variant, base, form) => {
  const bytes = pokemon(game, row, [...variant]);
  expect(toStored(bytes, game)).toBe(true);
  expect(bytes).toEqual(pokemon(game, base, [...FV, form]));
  expect(toRow(bytes, game)).toBe(true);
  expect(bytes).toEqual(pokemon(game, row, [...variant]));
});

test("every form comes back as itself", () => {
  expect(ROWS).toHaveLength(54);
  for (const { row } of ROWS) {
    const bytes = pokemon("xd", row + 2);
    expect([toStored(bytes, "xd"), toRow(bytes, "xd")]).toEqual([true, true]);
    expect(bytes).toEqual(pokemon("xd", row + 2));
  }
});

test("forced looks without a row, other games and short bytes are left alone", () => {
  expect(toRow(pokemon("colosseum", 505, [...FV, 0x80]), "colosseum")).toBe(false);
  expect(toRow(pokemon("colosseum", 505, [...FV, 9]), "colosseum")).toBe(false);
  expect(toRow(pokemon("colosseum", 505, [0, 0, 1]), "colosseum")).toBe(false);
  expect(toStored(pokemon("colosseum", 505, [...FV, 1]), "colosseum")).toBe(false);
  // An inherited property name must not pass for a game.
  expect(toStored(pokemon("colosseum", 753), "constructor")).toBe(false);
  // Row 753 is valid in Colosseum; the shorter XD length alone stops it.
  expect(toStored(pokemon("xd", 753), "colosseum")).toBe(false);
});

test("the game is told of a form only when it has its base", () => {
  // Base 19 comes before the later rows, so it needn't be listed, while 753 is dropped without
  // 505.
  expect(chunkEntries([774, 753])).toEqual([{ row: 774, base: 19, form: 1 }]);
  expect(chunkEntries([753, 505])).toEqual([{ row: 753, base: 505, form: 1 }]);
});
