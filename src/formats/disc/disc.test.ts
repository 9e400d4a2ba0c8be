/*
 * Builds small disc images in memory, writes them to a temporary folder and opens them by path
 * through `Disc`, `withDisc` and `describe`; `parseFst` alone is handed bytes directly. Plain and
 * CISO forms of one image must read alike, and damaged sizes must fail with a message of the
 * reader's own. `withDisc` closes the file even when an expectation inside it throws, so a failing
 * test leaves no handle open when the folder is removed at the end.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { block, join as joined, letters } from "../../../world/bytes.ts";
import { ciso, discImage, mainProgram, writeDisc } from "../../../world/discs/disc.ts";
import { Disc, describe, parseFst, withDisc } from "./disc.ts";

const folder = mkdtempSync(join(tmpdir(), "disc-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Numbers the files, so that images written within one test don't overwrite each other. The ending
 * is .iso for CISO images too: the reader goes by content.
 */
let made = 0;
function written(bytes: Uint8Array | string): string {
  const path = join(folder, `${made++}.iso`);
  writeFileSync(path, bytes);
  return path;
}

const EARLY = "The game disc file ended early.";
const program = mainProgram({ address: 0x80003100, bytes: letters("code") });
const contents = {
  program,
  files: {
    "Common.fsys": "the games' tables",
    "sound/cries.samp": new Uint8Array(9000).fill(7, 8000),
    "sound/more/last.txt": "deep",
    "zeros.bin": new Uint8Array(20000),
    "pkx_a.fsys": "a",
  },
};

test("a CISO image reads the same disc as the plain image it was made from", () => {
  const image = discImage(contents);
  const compact = ciso(image);
  // CISO adds 0x8000 bytes of header and drops empty blocks. The 20000 zeros of zeros.bin span at
  // least eight whole blocks of 0x800, 16384 bytes, wherever they start.
  expect(compact.length).toBeLessThan(image.length + 0x8000 - 16000);
  for (const path of [written(image), written(compact)]) {
    withDisc(path, (disc) => {
      expect(disc.gameId).toBe("GC6E01");
      expect([...disc.files.keys()]).toEqual([
        "common.fsys",
        "sound/cries.samp",
        "sound/more/last.txt",
        "zeros.bin",
        "pkx_a.fsys",
      ]);
      expect(disc.file("COMMON.fsys")).toEqual(letters("the games' tables"));
      expect(disc.file("sound/cries.samp")).toEqual(contents.files["sound/cries.samp"]);
      // Blocks left out of the CISO image must come back as zeros.
      expect(Buffer.compare(disc.read(0, image.length), image)).toBe(0);
      expect(disc.dol()).toEqual(program);
      expect(() => disc.file("Title.fsys")).toThrow("The game disc has no Title.fsys.");
    });
  }
});

test("sizes on the disc never take memory the image can't fill", () => {
  const image = discImage(contents);
  // The layout is chosen from the first 0x20 bytes; this file is one short.
  expect(() => Disc(written(image.subarray(0, 0x1f)))).toThrow(EARLY);
  withDisc(written(image), (disc) => {
    expect(() => disc.read(image.length - 1, 2)).toThrow(EARLY);
    // Where a trimmed image's table puts a file without bytes.
    expect(disc.read(image.length + 9, 0)).toHaveLength(0);
  });
  withDisc(written(ciso(image)), (disc) => {
    expect(() => disc.read(0, 1_459_978_241)).toThrow(EARLY);
    // Offset 1e9 falls in block 488281, past the map's 32760 entries, where the rest of a read
    // stays zero.
    expect(disc.read(1e9, 100)).toEqual(new Uint8Array(100));
  });
  // The map at the front still lists the blocks cut off the end, so opening works and only the
  // read fails.
  const cut = ciso(image);
  const path = written(cut);
  truncateSync(path, cut.length - 0x800);
  withDisc(path, (disc) => expect(() => disc.read(0, image.length)).toThrow(EARLY));
});

test("damaged tables and programs say so", () => {
  const withField = (at: number, value: number) =>
    written(block(0x3000).put(0, discImage().slice(0, 0x3000)).u32(at, value).bytes);
  // 0x428 holds the file table's size. One byte over the limit is refused unread; the limit itself
  // passes and then fails on the short image.
  expect(() => Disc(withField(0x428, 0x1000001))).toThrow(
    "The game disc's file table appears to be damaged.",
  );
  expect(() => Disc(withField(0x428, 0x1000000))).toThrow(EARLY);
  // The program's first section ends past 16 MB.
  withDisc(withField(0x2600 + 0x90, 0x1000000), (disc) => {
    expect(() => disc.dol()).toThrow("The game disc's main.dol appears to be damaged.");
    expect(() => disc.dataEnd()).toThrow("The game disc's main.dol appears to be damaged.");
  });
  // A block size of zero must be refused before anything is divided by it.
  expect(() => Disc(written(ciso(discImage()).fill(0, 4, 8)))).toThrow();
  const root = (count: number) => block(12).u32(0, 0x1000000, 0, count).bytes;
  expect(() => parseFst(root(2))).toThrow("The game disc's file table appears to be damaged.");
  expect(() => parseFst(new Uint8Array(8))).toThrow("The game disc's file table appears to be damaged.");
  // A name that nothing ends, and one that starts past the end.
  const nameless = joined(root(3), block(24).u32(0, 0, 5, 6, 0xffffff, 7, 8).bytes, letters("abc"));
  // Both names come out empty, so the second file replaces the first under the same key.
  expect([...parseFst(nameless)]).toEqual([["", { offset: 7, size: 8 }]]);
  // Every file's name is the rest of one long text.
  const files = 4000;
  const names = block(files * 12);
  for (let file = 0; file < files; file++) names.u32(file * 12, file);
  // Name n has 4000 - n letters, 8,002,000 together against a limit of 4,194,304, from a table of
  // only 52,013 bytes.
  const wordy = joined(root(files + 1), names.bytes, new Uint8Array(files).fill(97), [0]);
  expect(() => parseFst(wordy)).toThrow("The game disc's file table appears to be damaged.");
});

test("a file is described by its first bytes", () => {
  const image = discImage({ game: "xd", title: "  A TITLE ", revision: 1 });
  // Records name only the fields that matter. The damaged CISO images have a block size below 0x20
  // or an unmarked first block; the one cut at 0x8100 holds too little of the disc header to give
  // a game id.
  const kinds: [Uint8Array | string, object][] = [
    ["ten bytes.", { format: "unknown", size: 10 }],
    ["", { format: "unknown", size: 0 }],
    [joined(letters("PK\x03\x04"), new Uint8Array(99)), { format: "zip", size: 103 }],
    [joined([0x01, 0xc0, 0x0b, 0xb1], new Uint8Array(99)), { format: "gcz", size: 103 }],
    [block(0x440).u32(0x18, 0x5d1c9ea3).bytes, { format: "wii", size: 0x440 }],
    [ciso(image, 0x10), { format: "damaged-ciso" }],
    [ciso(image).fill(0, 8, 9), { format: "damaged-ciso" }],
    [ciso(image).subarray(0, 0x8100), { format: "ciso", size: 0x8100, needed: null }],
    [image, { format: "iso", gameId: "GXXE01", revision: 1, title: "A TITLE" }],
    // Its file table lies past the end.
    [
      image.subarray(0, 0x500),
      { format: "iso", gameId: "GXXE01", revision: 1, title: "A TITLE", needed: null },
    ],
  ];
  for (const [bytes, record] of kinds) expect(describe(written(bytes))).toMatchObject(record);
});

test("an image needs everything the game reads, and a CISO one only what it stores of it", () => {
  const path = writeDisc(join(folder, "long.iso"), {
    files: { "a.bin": new Uint8Array(5000).fill(1) },
    size: 1e6,
  });
  const file = withDisc(path, (disc) => disc.files.get("a.bin")!);
  // The padding up to 1e6 isn't needed: the last file's end is what counts.
  expect(describe(path)).toMatchObject({ size: 1e6, needed: file.offset + 5000 });

  // Blocks 1 to 3 hold nothing, nor do the last ones.
  const image = discImage({ files: { "zeros.bin": new Uint8Array(9000) } });
  const compact = ciso(image);
  withDisc(written(compact), (disc) => {
    expect(disc.storedSize(0x700)).toBe(0x8000 + 0x700);
    // 0x1900 ends in block 3, which isn't stored, so the search steps back to block 0 and counts
    // it whole.
    expect(disc.storedSize(0x1900)).toBe(0x8000 + 0x800);
    // Block 4 is the second one stored, and 0x500 of its bytes lie before 0x2500.
    expect(disc.storedSize(0x2500)).toBe(0x8000 + 0x800 + 0x500);
    expect(disc.storedSize(image.length)).toBe(compact.length);
  });
});
