/*
 * Checks the rules for built Pokémon, from stats and generations to the personality search, then
 * the wire form of a set and the reading of room codes. Most tests start from a default set with a
 * few fields replaced.
 */
import { expect, test } from "vitest";
import { formatRoomCode, parseCode, parseRoomCode } from "./room-code.ts";
import * as sets from "./team-sets.ts";
import { memberLine, validWireMember, wireVariants } from "./wire-member.ts";

const set = (fields: Partial<sets.TeamSet> = {}): sets.TeamSet => ({ ...sets.defaultSet(25), ...fields });

test("stats follow the nature, and Shedinja has 1 HP", () => {
  const base = [100, 100, 100, 100, 100, 100];
  // With IVs of 31 and no EVs the core is 231 * 50 / 100, cut to 115: HP is 115 + 50 + 10, the
  // others 120. Nature 3 makes Attack 132 and Sp. Atk 108.
  expect(sets.stats(base, set({ nature: 3 }), 50)).toEqual([175, 132, 120, 108, 120, 120]);
  expect(sets.stats(base, set({ species: 303 }), 100)[0]).toBe(1);
  expect([3, 10, 24].map(sets.natureLabel)).toEqual(["Adamant (+Atk, −SpA)", "Timid (+Spe, −Atk)", "Quirky"]);
});

test("Hidden Power gets each type at full power with the fewest lowered IVs", () => {
  expect(sets.hiddenPowerIvs("Fire")).toEqual([31, 30, 31, 30, 31, 30]);
  expect(sets.hiddenPowerIvs("Grass")).toEqual([30, 31, 31, 30, 31, 31]);
  expect(sets.hiddenPowerIvs("Normal")).toBeNull();
  // 30 and 31 both have their second bit set, so the power is 63 * 40 / 63 + 30 = 70.
  for (const type of sets.HIDDEN_POWER_TYPES)
    expect(sets.hiddenPower(sets.hiddenPowerIvs(type)!)).toEqual({ type, power: 70 });
});

test("later things need a party of their generation", () => {
  expect([411, 413, 520, 887, 888].map(sets.speciesGeneration)).toEqual([3, 4, 6, 7, 3]);
  // Move 577 lies in the sixth generation's range but is a Fairy move, which any party can have,
  // so it counts as 3.
  expect([354, 355, 471, 577, 625, 746].map(sets.moveGeneration)).toEqual([3, 4, 6, 3, 7, 3]);
  expect([174, 175, 0x224, 0x28a, 0x30f, 0x310].map(sets.itemGeneration)).toEqual([3, 4, 4, 6, 7, 3]);
});

test("a nickname keeps the accents that a Mac copies apart", () => {
  // Composing has to come before the letter filter, which would drop a lone U+0308 and leave
  // "Zoe".
  expect(["Zoe\u0308", "\u304b\u3099"].map(sets.cleanNickname)).toEqual(["Zo\u00eb", "\u304c"]);
});

test("a personality has its set's nature, gender and shininess", () => {
  for (let nature = 0; nature < 25; nature++) {
    for (const shiny of [false, true]) {
      const found = sets.personality(set({ nature, shiny, gender: "F" }), 31);
      expect([found % 25, sets.shinyFor(0, found), sets.genderOf(found, 31)]).toEqual([nature, shiny, "F"]);
    }
  }
});

test("the search keeps to 32 bits, as the same sums in unbounded numbers do", () => {
  const cut = (value: bigint) => BigInt.asUintN(32, value);
  let state = 2166136261n;
  // The fields are slot, species, nature, gender, shiny and nickname, in the order personality
  // joins them; another order would give existing sets a new personality.
  for (const letter of "2:25:3::false:Zoë") state = cut((state ^ BigInt(letter.charCodeAt(0))) * 16777619n);
  const draw = () => {
    state = cut(state ^ (state << 13n));
    state ^= state >> 17n;
    state = cut(state ^ (state << 5n));
    return state;
  };
  let expected = 0n;
  // The first draw gives the low half and the second the high half, as for a set that isn't shiny.
  // Starting at 0 makes the loop run at least once, since nature 3 is wanted.
  while (expected % 25n !== 3n) expected = (draw() & 0xffffn) | (draw() & 0xffff0000n);
  expect(sets.personality(set({ nature: 3, nickname: "Zoë" }), 127, 2)).toBe(Number(expected));
});

test("a set becomes a member line, and only a member's shape passes", () => {
  const member = sets.toWire(set({ nickname: "Ab", moves: [85, 98], item: 202 }), 127);
  // Each move is followed by its 3 PP Ups, empty move slots are zeros, and the nickname is written
  // as four hex digits a letter.
  expect(memberLine(1, 4, member, 0)).toBe(
    `member 1 4 25 ${member[1]} 0 4 0 202 255 85 3 98 3 0 0 0 0 31 31 31 31 31 31 0 0 0 0 0 0 00410062 look=0`,
  );
  expect(memberLine(0, 0, sets.toWire(set(), 127), 256)).toMatch(/ 0 -$/);
  expect(validWireMember(member, 25)).toBe(true);
  const wrong = [
    [0, 26],
    [1, 2 ** 32],
    [2, -1],
    [3, "4"],
    [27, "00AB"],
    [27, ""],
    [27, "0041".repeat(11)],
    [27, "0041ffff0042"],
  ] as const;
  // Each pair spoils one field in a copy, so a rejection can come only from that field.
  for (const [at, value] of wrong) expect(validWireMember(member.with(at, value), 25)).toBe(false);
  expect([wireVariants([{}, {}]), wireVariants([{}, { variant: 0 }])]).toEqual([undefined, [-1, 0]]);
});

// In turn: a swap, a target past the end that puts the move last, a start with no move, and a
// negative target; the last two change nothing.
test.each([
  [0, 2, [3, 2, 1]],
  [0, 7, [2, 3, 1]],
  [3, 0, [1, 2, 3]],
  [0, -1, [1, 2, 3]],
])("moving move %i to %i", (from, to, moves) =>
  expect(sets.reorderMoves([1, 2, 3], from, to)).toEqual(moves),
);

test("codes are read as people type them, a co-op code more freely", () => {
  for (const text of ["kq7 m2d", " KQ7-M2D ", "KQ7M2D"]) expect(parseRoomCode(text)).toBe("KQ7M2D");
  for (const text of ["KQ7--M2D", "KQ7-M2", "KQ7_M2D", "UUU-UUU", null])
    expect(parseRoomCode(text)).toBeNull();
  expect([parseRoomCode("ILO-ilo"), parseCode("k q 7--m 2 d")]).toEqual(["110110", "KQ7M2D"]);
  expect([formatRoomCode("KQ7M2D"), formatRoomCode(null)]).toEqual(["KQ7-M2D", ""]);
});
