/*
 * Checks the disc readers against discs, programs and message tables built in memory by the
 * helpers under world. Most tests encode a small input, run one reader on it and compare the
 * result or the error. The XD test needs a disc as a real file, so it writes images into a
 * temporary folder shared by the module and removed at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inflateSync } from "node:zlib";
import { afterAll, expect, test } from "vitest";
import { block, letters } from "../../../world/bytes.ts";
import { assembleDisc } from "../../../world/discs/assemble.ts";
import { mainProgram, writeDisc } from "../../../world/discs/disc.ts";
import { archive } from "../../../world/discs/fsys.ts";
import { messageBytes, messageTable, NEW_LINE } from "../../../world/discs/messages.ts";
import { png } from "../textures/png.ts";
import { relOf } from "./common-rel.ts";
import { withDisc } from "./disc.ts";
import { MESSAGES, TABLES } from "./game-tables.ts";
import { dolOffset } from "./main-program.ts";
import { messageText, readMessages } from "./messages.ts";

const folder = mkdtempSync(join(tmpdir(), "messages-"));
afterAll(() => rmSync(folder, { recursive: true }));

// A new line adds a space only when there is text before it that doesn't already end in a space or
// hyphen. Any other control code is skipped along with its one byte, so A and B end up side by
// side.
test.each([
  [`HELLO${NEW_LINE}WORLD`, "HELLO WORLD"],
  [`HELLO-${NEW_LINE}WORLD`, "HELLO-WORLD"],
  [`HELLO ${NEW_LINE}WORLD`, "HELLO WORLD"],
  [`${NEW_LINE}POKé`, "POKé"],
  ["A\uffff\x07B", "AB"],
  ["  spaced  ", "spaced"],
])("the text %j reads as %j", (stored, read) => {
  expect(messageText(messageBytes(stored), 0)).toBe(read);
});

test("a text ends at its limit or at the data's end", () => {
  // The limit counts the space too: four units are "abc ", and trimming leaves three.
  expect(messageText(messageBytes("abc defg"), 0, 4)).toBe("abc");
  // Five bytes hold two whole code units and half of the third, which is dropped.
  expect(messageText(messageBytes("abc").subarray(0, 5), 0)).toBe("ab");
  // What the game's box is told takes no room in the text.
  expect(messageText(messageBytes(`${"\uffff\x07".repeat(60)}abc`), 0, 2)).toBe("ab");
  // Here the data stops right after the control unit, before the byte that says which code it is.
  expect(messageText(messageBytes("\uffff\0").subarray(0, 2), 0)).toBe("");
});

test("the first text of an id holds, over all of Colosseum's tables", () => {
  const [first, second, third] = [
    messageTable([
      [1, "BULBASAUR"],
      [1, "again"],
    ]),
    messageTable([
      [2, "IVYSAUR"],
      [1, "later"],
    ]),
    messageTable([[3, "VENUSAUR"]]),
  ];
  const data = block(MESSAGES[2] + 0x40)
    .put(MESSAGES[0], first)
    .put(MESSAGES[1], second)
    .put(MESSAGES[2], third).bytes;
  // Ids keep the order in which they were first met, so this checks the order as well as the
  // texts.
  expect([...readMessages(data)]).toEqual([
    [1, "BULBASAUR"],
    [2, "IVYSAUR"],
    [3, "VENUSAUR"],
  ]);
  // The data ends where the third table would begin, so reading its row count fails.
  expect(() => readMessages(data.subarray(0, MESSAGES[2]))).toThrow("This file of the game disc is damaged.");
});

test("XD's data section comes out of common.fsys", () => {
  const path = join(folder, "xd.iso");
  writeFileSync(path, assembleDisc("xd", [{ messages: [[7, "SQUIRTLE"]] }]));
  withDisc(path, (disc) => {
    // The table's place is passed because the default places are Colosseum's.
    expect(readMessages(relOf(disc), 200, [TABLES.messages]).get(7)).toBe("SQUIRTLE");
  });
  const without = { "common.fsys": archive([{ name: "other", data: letters("x") }]) };
  withDisc(writeDisc(join(folder, "no.iso"), { files: without }), (disc) => {
    expect(() => relOf(disc)).toThrow("The game disc has no Pokémon data.");
  });
});

test("an address of the running game is found in the main program", () => {
  const program = mainProgram(
    { address: 0x80003100, bytes: new Uint8Array(0x40) },
    { address: 0x80400000, bytes: letters("a table".padEnd(0x20)) },
  );
  // Two bytes into the second section, past "a ".
  const at = dolOffset(program, 0x80400002);
  expect(String.fromCharCode(...program.subarray(at, at + 5))).toBe("table");
  const lost = "The game on this disc isn't laid out as it should be.";
  // The first two addresses lie just behind a section's last byte: 0x80003100 + 0x40 is already
  // outside.
  for (const address of [0x80003140, 0x80400020, 0]) expect(() => dolOffset(program, address)).toThrow(lost);
  expect(() => dolOffset(program.subarray(0, 0xff), 0x80400000)).toThrow("main.dol appears to be damaged");
});

test("a PNG holds its rows behind filter bytes, and zeros for missing pixels", () => {
  const file = png(1, 2, Uint8Array.of(255, 0, 0, 255));
  expect(file.toString("latin1", 1, 4)).toBe("PNG");
  expect([file.readUInt32BE(16), file.readUInt32BE(20)]).toEqual([1, 2]);
  // The signature takes 8 bytes and the IHDR chunk 25, so the next chunk's length is at 33 and its
  // data at 41.
  const length = file.readUInt32BE(33);
  // Each row is a filter byte and four colour bytes; the second row had no pixels given.
  expect([...inflateSync(file.subarray(41, 41 + length))]).toEqual([0, 255, 0, 0, 255, 0, 0, 0, 0, 0]);
  // The checksum of an empty IEND chunk is a constant of the format.
  expect(file.subarray(-4).toString("hex")).toBe("ae426082");
});
