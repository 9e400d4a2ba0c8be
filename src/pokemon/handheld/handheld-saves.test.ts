/*
 * Checks the save readers, from the GBA to the 3DS, against saves built in memory. A builder
 * writes a save with given contents, spoilt may flip bits in it, and the reader must then give the
 * contents back, fall back to another copy or refuse with the right message. The offsets given to
 * spoilt count from the start of the save, so they depend on each game's layout.
 */
import { expect, test } from "vitest";
import { letters } from "../../../world/bytes.ts";
import { type GbaContents, type GbaGame, gbaSave } from "../../../world/handheld/gba.ts";
import { gen4Save, gen5Save, threeDsSave } from "../../../world/handheld/later-saves.ts";
import { parse3ds } from "./3ds-save.ts";
import { crc16 } from "./cipher.ts";
import { fromGba, KNOWN, text } from "./gba-text.ts";
import { blocks, boxesOf, factsOf, linkProblem } from "./gen3-save.ts";
import { parseGen4 } from "./gen4-save.ts";
import { parseGen5 } from "./gen5-save.ts";
import { le16, listOf } from "./little-endian.ts";

const facts = (game: GbaGame, contents?: GbaContents) => factsOf(blocks(gbaSave(game, contents)));

/**
 * Flips the lowest bit at each place in a copy, so the save passed in stays intact for the checks
 * that follow.
 */
function spoilt(bytes: Uint8Array, ...places: number[]): Uint8Array {
  return bytes.map((byte, at) => (places.includes(at) ? byte ^ 1 : byte));
}

test("reads GBA names through the table of their language", () => {
  // At most 7 letters are read: the Japanese case below passes eight codes and expects seven
  // letters.
  const read = (language: number, ...codes: number[]) =>
    String.fromCharCode(...fromGba(Uint8Array.from(codes), 7, language));
  // 0xff ends a name, so the 0xbb after it is not read.
  expect(read(2, 0xbb, 0xd5, 0xff, 0xbb)).toBe("Aa");
  expect(read(1, 0xbb, 0xee, 0x01, 0x50, 0x51, 0xa0, 0xb7, 0xbb)).toBe("Ａｚあっアッ円");
  expect(read(7, 0x0a, 0x2c, 0x2e, 0x5a, 0x9f, 0xba, 0xf6)).toBe("\0\ufefe+Íポ/ü");
  expect(text(Uint8Array.of(0, 0xbb, 0xe0, 0x01, 0xb4, 0, 0xff))).toBe("Al?'");
  expect(KNOWN.size).toBe(381);
});

test.each<[GbaGame, number | undefined]>([
  ["rs", undefined],
  ["rs", 0xbbc2bfcd],
  ["frlg", undefined],
  ["e", undefined],
  ["e", 0x12345],
])("tells a GBA save of %s by its word %s", (game, code) => {
  // 283 is the GBA's own number for Mudkip, which is 258 in the National Pokédex.
  expect(facts(game, { code, playTime: [3, 7] })).toMatchObject({
    game,
    trainer: "ROWAN",
    trainerId: 0x1a2b,
    playTime: "3:07",
    party: [{ species: 283, level: 20, nickname: "MUDKIP" }],
  });
});

test("reads a Japanese GBA save's names as kana", () => {
  const trainer = { name: "サトシ", id: 7 };
  const party = [{ national: 25, language: 1, nickname: "トサ" }];
  const save = gbaSave("frlg", { trainer, party, boxNames: { 0: "シ1" } });
  expect(factsOf(blocks(save))).toMatchObject({
    trainer: "サトシ",
    language: 1,
    party: [{ nickname: "トサ" }],
  });
  // The plain 1 comes back full-width, as the Japanese table has it.
  expect(boxesOf(blocks(save))[0]!.name).toBe("シ１");
});

test("takes the newer intact copy of a GBA save", () => {
  const second = { trainer: { name: "TWO", id: 2 } };
  const trainerOf = (bytes: Uint8Array) => factsOf(blocks(bytes)).trainer;
  const save = gbaSave("e", { counters: [7, 8], second });
  expect(trainerOf(save)).toBe("TWO");
  // On equal counters the first copy wins.
  expect(trainerOf(gbaSave("e", { counters: [8, 8], second }))).toBe("ROWAN");
  // One flipped bit in the newer copy, in a sector's data or in its last twelve bytes, is enough
  // to fall back to the older copy.
  for (const field of [0x10, 0xff4, 0xff8, 0xffc])
    expect(trainerOf(spoilt(save, 0xf000 + field))).toBe("ROWAN");
  // Here both copies are spoilt, so there is nothing to fall back to.
  expect(() => blocks(spoilt(save, 0x10, 0xe010))).toThrow("LeafGreen save, or it's damaged.");
  expect(() => blocks(save.subarray(1))).toThrow("it's too small.");
});

test("counts a GBA box slot of species 0 as empty", () => {
  // Slot 0 is written with species 0 and slot 2 is not given at all; both must read as empty.
  const [box] = boxesOf(blocks(gbaSave("frlg", { boxes: { 0: [{ national: 0 }, { national: 4 }] } })));
  expect(box!.pokemon.slice(0, 3).map(Boolean)).toEqual([false, true, false]);
});

// An empty sentence means that nothing stops the link. In the third row two things do, and the
// Pokémon Center is named first.
test.each<[GbaGame, GbaContents, RegExp]>([
  ["rs", {}, /^$/],
  ["rs", { linkUnlocked: false }, /^Ruby\/Sapphire links with Colosseum once you have the Pokédex/],
  ["frlg", { inPokemonCenter: false, linkUnlocked: false }, /^Save inside a Pokémon Center in FireRed/],
  ["frlg", { linkUnlocked: false }, /after the National Pokédex/],
  ["e", { party: [{ national: 1, language: 5 }] }, /with the English GBA games/],
  ["e", { party: [] }, /^$/],
  ["e", { party: [{ national: 1, language: 5, from: { name: "Elio", id: 5 } }, { national: 4 }] }, /^$/],
])("says what stops a link with %s %j", (game, contents, sentence) => {
  expect(linkProblem(facts(game, contents))).toMatch(sentence);
  expect(linkProblem(facts(game, contents), "XD")).not.toContain("Colosseum");
});

test("takes each block of a Generation 4 save from the copy that has it newest", () => {
  // 0x29b1 is the well-known check value of the CRC-16 with polynomial 0x1021 and start 0xffff.
  expect(crc16(letters("123456789"))).toBe(0x29b1);
  // The second copy has the newer general block and the first the newer storage block, so the
  // trainer and box 17 must come from different copies.
  const save = gen4Save(
    "pt",
    { counters: [4, 5], boxes: { 17: [{ national: 448 }] } },
    { counters: [5, 4], trainer: { name: "B", id: 0x70005 } },
  );
  const read = parseGen4(save)!;
  // The id 0x70005 holds the trainer's number 5 in its low half and the secret 7 in its high half.
  expect(read).toMatchObject({ game: "pt", trainerId: 5, secretId: 7 });
  expect(le16(read.boxes[17]!.pokemon[0]!.data, 8)).toBe(448);
  expect(parseGen4(spoilt(save, 0x40010))!.trainerId).toBe(0x1a2b);
  // 0xd000 lies past Platinum's general block of 0xcf2c bytes, so this spoils the storage block of
  // both copies.
  expect(() => parseGen4(spoilt(save, 0xd000, 0x4d000))).toThrow(
    "This Platinum save's PC boxes are damaged.",
  );
});

test("deciphers all 24 orders, and marks a Pokémon whose checksum fails or that is a bad egg", () => {
  // The bits from 13 up choose the order, so slots 0 to 23 cover each order once and slots 24 and
  // 25 repeat the first two.
  const box = listOf(26, (i) => ({ national: 100 + i, rnd: i << 13, damaged: i === 24 }));
  const badEgg = { national: 1, patch: (plain: { bytes: Uint8Array }) => plain.bytes.set([4], 4) };
  const { pokemon } = parseGen5(gen5Save("b2w2", { boxes: { 23: [...box, badEgg] } }))!.boxes[23]!;
  expect(pokemon.slice(0, 26).map((one) => le16(one!.data, 8))).toEqual(box.map(({ national }) => national));
  // Slot 24 fails its checksum, slot 26 is the bad egg, and slot 27 is empty, hence undefined.
  expect(pokemon.slice(23, 28).map((one) => one?.whole)).toEqual([true, false, true, false, undefined]);
});

test("refuses later saves whose blocks are damaged", () => {
  const [black, x, moon] = [gen5Save("bw"), threeDsSave("xy"), threeDsSave("sm")];
  // Neither table of checksums is found, which means another kind of save and not a damaged one.
  expect(parseGen5(gen4Save("dp"))).toBeNull();
  expect(() => parseGen5(spoilt(black, 0x19410))).toThrow(
    "This Black/White save's trainer or party is damaged.",
  );
  // 0x17400 is the first byte of the last box.
  expect(() => parseGen5(spoilt(black, 0x17400))).toThrow("This Black/White save's PC boxes are damaged.");
  expect(() => parse3ds(spoilt(x, 0x22610), 6)).toThrow("This X/Y save's PC boxes are damaged.");
  expect(() => parse3ds(spoilt(x, x.length - 0x1f0), 6)).toThrow('Alpha Sapphire save (the "main" file)');
  // Unlike the X/Y box above, a spoilt Sun/Moon box doesn't refuse the save: only the Pokémon is
  // marked.
  expect(parse3ds(spoilt(moon, 0x4e10), 7)!.boxes[0]!.pokemon[0]).toMatchObject({ whole: false });
  expect(() => parse3ds(spoilt(moon, moon.length - 0x1ec + 3 * 8), 7)).toThrow(
    "Sun/Moon save's trainer or party",
  );
});
