/*
 * Checks a change of form twice over: first the four move slots that `newMoves` works out, then
 * the bytes that `changeForm` writes in each of the two layouts. The byte tests build a Pokémon,
 * change it in place and compare the whole block with one built in its new form, so a stray write
 * fails as surely as a wrong value.
 */
import { expect, test } from "vitest";
import { block } from "../../world/bytes.ts";
import { changeForm, changerOf, newMoves } from "./forms.ts";

const [ROTOM, HEAT, WASH, FAN, KYUREM, BLACK, WHITE] = [479, 10753, 10754, 10756, 646, 10764, 10765];
/**
 * In Colosseum's numbers, the default of `newMoves`. Air Slash is 406 here and 403 in forms.ts,
 * whose numbers are converted before they are compared.
 */
const [OVERHEAT, HYDRO_PUMP, AIR_SLASH, THUNDER_SHOCK] = [315, 56, 406, 84];
const [GLACIATE, SCARY_FACE, FREEZE_SHOCK, FUSION_BOLT, ICE_BURN, FUSION_FLARE] = [
  552, 184, 556, 562, 557, 561,
];

// A full list puts the new move last, as `indexOf(0)` gives -1 and `with(-1)` means the last slot.
// In the last row Fusion Bolt turns back into a second Scary Face, and only the one already in its
// slot stays.
test.each([
  ["one appliance's move for another's", HEAT, WASH, [1, OVERHEAT, 2, 0], [1, HYDRO_PUMP, 2, 0]],
  ["an appliance's move in a free slot", ROTOM, FAN, [1, 0, 0, 0], [1, AIR_SLASH, 0, 0]],
  ["an appliance's move in the last slot", HEAT, FAN, [1, 2, 3, 4], [1, 2, 3, AIR_SLASH]],
  ["no second of an appliance's move", ROTOM, WASH, [HYDRO_PUMP, 2, 3, 4], [HYDRO_PUMP, 2, 3, 4]],
  ["only the old appliance's move taken", HEAT, WASH, [HYDRO_PUMP, OVERHEAT, 3, 4], [HYDRO_PUMP, 3, 4, 0]],
  ["the later moves a slot up", HEAT, ROTOM, [1, OVERHEAT, 3, 4], [1, 3, 4, 0]],
  ["Thunder Shock rather than nothing", HEAT, ROTOM, [OVERHEAT, 0, 0, 0], [THUNDER_SHOCK, 0, 0, 0]],
  ["Black Kyurem's moves", KYUREM, BLACK, [SCARY_FACE, 1, GLACIATE, 0], [FUSION_BOLT, 1, FREEZE_SHOCK, 0]],
  ["White's for Black's", BLACK, WHITE, [FUSION_BOLT, FREEZE_SHOCK, 0, 0], [FUSION_FLARE, ICE_BURN, 0, 0]],
  ["one Scary Face", BLACK, KYUREM, [1, SCARY_FACE, FUSION_BOLT, 2], [1, SCARY_FACE, 2, 0]],
])("a change of form gives %s", (_, from, to, known, expected) => {
  expect(newMoves(from, to, known)).toEqual(expected);
});

/** Level 50 and Modest, with 252 EVs in Sp. Atk. */
const colosseumPokemon = (species: number, hp = 50) =>
  block(0x138)
    .u16(0, species)
    .u32(0x04, 25 + 15)
    .u8(0x60, 50)
    .u16(0x78, 85, 0x0902)
    .u16(0x8a, hp, 100)
    .u16(0x9e, 252)
    .u16(0xa4, 31, 31, 31, 31, 31, 30)
    .u8(0xcc, 1);

test("a Colosseum Rotom gets its form's stats, its share of HP, the move and an ability it has", () => {
  const { bytes } = colosseumPokemon(505);
  expect(changeForm(bytes, "colosseum", FAN)).toEqual({
    from: ROTOM,
    to: FAN,
    name: "Rotom-Fan",
    by: "Rotom Catalog",
    moves: [AIR_SLASH],
  });
  // HP keeps its share: 50 of 100 becomes 62.5 of 125, rounded to 63. Move 85 keeps its 0x0902,
  // and the ability slot falls from 1 to 0 because the form has no second ability.
  const expected = colosseumPokemon(756)
    .u16(0x7c, AIR_SLASH, 0x0500)
    .u16(0x8a, 63, 125, 76, 127, 172, 127, 106)
    .u8(0xcc, 0);
  expect(bytes).toEqual(expected.bytes);
});

test("an XD Rotom gets them in XD's places and numbers", () => {
  const xd = (species: number) =>
    block(0xc4)
      .u16(0, species)
      .u8(0x11, 50)
      .u32(0x28, 15)
      .u16(0x80, 85, 0x0902)
      .u16(0xa2, 252)
      .u8(0xa8, 31, 31, 31, 31, 31, 30);
  const { bytes } = xd(507).u16(0x90, 100);
  expect(changeForm(bytes, "xd", FAN).moves).toEqual([AIR_SLASH]);
  expect(bytes).toEqual(
    xd(758)
      .u16(0x84, AIR_SLASH + 17, 0x0500)
      .u16(0x90, 125, 76, 127, 172, 127, 106).bytes,
  );
});

test("a change that can't be made leaves every byte", () => {
  // The refusals come before the first write. With empty species data the changer is still found
  // by 479 itself, so the missing entry is what stops that one.
  const { bytes } = colosseumPokemon(505);
  expect(() => changeForm(bytes, "colosseum", ROTOM)).toThrow("That Pokémon can't change into that form.");
  expect(() => changeForm(bytes, "colosseum", BLACK)).toThrow("That Pokémon can't change into that form.");
  expect(() => changeForm(bytes, "colosseum", FAN, { species: {} })).toThrow("The game has no such form.");
  expect(() => changeForm(bytes, "constructor", FAN)).toThrow("That isn't a Pokémon of this game.");
  expect(bytes).toEqual(colosseumPokemon(505).bytes);
  expect([changerOf(10749)?.by, changerOf(10751)]).toEqual(["Meteorite", undefined]);
});
