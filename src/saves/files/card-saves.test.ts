/*
 * Checks how Colosseum and XD saves are decoded, which of a save's copies gets loaded, and which
 * saves are refused. The saves are built in memory with a chosen save count for each copy, and
 * copies named in `damaged` must be passed over. Both ciphers are also tested by themselves, so a
 * failure there can be told from a wrong choice of copy.
 */
import { expect, test } from "vitest";
import { cardSave, colosseumSave, xdSave } from "../../../world/saves/saves.ts";
import {
  headerValid,
  newestPlain,
  SLOT_SIZE,
  SLOT_START,
  SLOTS,
  scramble,
  unscramble,
} from "./colosseum-save.ts";
import { loadedSave } from "./loaded-save.ts";
import { decipher } from "./xd-save.ts";

/**
 * A view into the save, not a copy of it: the copies lie one after another from `SLOT_START`.
 */
const copyOf = (data: Uint8Array, i: number) =>
  data.subarray(SLOT_START + i * SLOT_SIZE, SLOT_START + (i + 1) * SLOT_SIZE);

test("a Colosseum copy is made again byte for byte from its plain bytes", () => {
  const data = colosseumSave();
  for (let i = 0; i < SLOTS; i++) {
    const plain = unscramble(copyOf(data, i))!;
    const again = scramble(plain);
    expect(Buffer.compare(again, copyOf(data, i))).toBe(0);
    expect(headerValid(again)).toBe(true);
    // A change is stored so that the game takes it.
    plain[0x5000] = 9;
    expect(unscramble(scramble(plain))?.[0x5000]).toBe(9);
  }
});

/**
 * The empty slots must stay where they are, not close up, and é shows that letters beyond ASCII
 * are read.
 */
const PARTY = [null, { nickname: "TENLETTERS", level: 100 }, { nickname: "Ré", level: 5 }, null, null, null];

// `damaged` holds positions in `counts`, not counts: with 7, 6, 5 and positions 0 and 1 damaged,
// the copy saved 5 times is left.
test.each([
  { game: "colosseum", newest: 7, counts: [5, 6, 7] },
  { game: "colosseum", newest: 9, counts: [9, 7, 8] },
  { game: "colosseum", newest: 1, counts: [0, 1, 0] },
  { game: "colosseum", newest: 6, counts: [7, 6, 5], damaged: [0] },
  { game: "colosseum", newest: 5, counts: [7, 6, 5], damaged: [0, 1] },
  { game: "xd", newest: 78, counts: [77, 78] },
  { game: "xd", newest: 9, counts: [9, 0] },
  { game: "xd", newest: 77, counts: [77, 78], damaged: [1] },
] as const)("$game loads the copy saved $newest times of $counts", ({ game, newest, ...copies }) => {
  const damaged: number[] = "damaged" in copies && copies.damaged ? [...copies.damaged] : [];
  const data = cardSave(game, { trainer: "TENLETTERS", party: PARTY, counts: [...copies.counts], damaged });
  expect(loadedSave(game, data)).toMatchObject({
    count: newest,
    damaged: damaged.length,
    trainer: "TENLETTERS",
    party: PARTY,
  });
});

test("XD's cipher gives what a real save holds", () => {
  const stored = Buffer.alloc(0x27ff8);
  stored.write("C1E46111C32A99F5" + "860661F20EBC9B58", "hex");
  const plain = Buffer.from(decipher(stored));
  expect(plain.toString("hex", 8, 16)).toBe("c42200e14b920163");
  // Zeros decipher to the keys below zero, which shows the keys that followed.
  const keys = [16, 18, 20, 22, 24, 26, 28, 30].map((at) => (0x10000 - plain.readUInt16BE(at)).toString(16));
  expect(keys).toEqual(["81a7", "432", "a312", "9c6c", "f9ba", "725e", "c341", "9a08"]);
});

test("among Colosseum copies saved as often, the earlier in the file is the one", () => {
  const early = colosseumSave({ trainer: "EARLY", counts: [4, 4, 4] });
  const late = colosseumSave({ trainer: "LATE", counts: [4, 4, 4] });
  const data = Uint8Array.from(late);
  // Now the file holds EARLY, LATE, LATE, all saved four times, and only the position can decide.
  data.set(copyOf(early, 0), SLOT_START);
  expect(loadedSave("colosseum", data).trainer).toBe("EARLY");
});

test("saves the game would not open, or never saved into, are refused with the reason", () => {
  const broken = colosseumSave();
  // One bad header is enough, also of a copy the game would not load.
  broken[SLOT_START + 5]! ^= 1;
  expect(() => newestPlain(broken)).toThrow(
    "This save is damaged: the game would not open it. Export the save again from Dolphin.",
  );
  // Too short to hold even one copy. The second argument takes the place of the closing advice
  // about Dolphin.
  expect(() => newestPlain(new Uint8Array(100), "Try again.")).toThrow(/would not open it\. Try again\.$/);
  expect(() => newestPlain(colosseumSave({ damaged: [0, 1, 2] }))).toThrow(
    /none of its three copies can be read/,
  );
  expect(() => loadedSave("xd", xdSave({ damaged: [0, 1] }), "Try again.")).toThrow(
    "This save is damaged: neither of its two copies can be read. Try again.",
  );
  // Copies that read well but were saved zero times, and an XD save with nothing but zeros from
  // the first copy on.
  const never = [
    ["colosseum", colosseumSave({ counts: [0, 0, 0] })],
    ["xd", xdSave({ counts: [0, 0] })],
    ["xd", xdSave().fill(0, SLOT_START)],
  ] as const;
  // Checked by code, which tells a save without progress from a damaged one whatever the wording.
  for (const [game, data] of never)
    expect(() => loadedSave(game, data)).toThrow(expect.objectContaining({ code: "NO_PROGRESS" }));
});
