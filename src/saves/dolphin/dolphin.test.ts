/*
 * Tests reading, importing and exporting Dolphin saves against real files in a temporary home.
 * Each test gets a fresh home from cardsHome, with `folder` standing for Dolphin's own folder and
 * `card` for a Colosseum memory card. GCI files are built from sample saves, written with file(),
 * and then passed through the functions under test. Refusals are checked by their wording, since
 * the player reads them, and written files by their bytes.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { browse } from "../../../world/desktop/stray.ts";
import { cardsHome } from "../../../world/saves/cards.ts";
import { colosseumSave, gciFile, otherGameGci, xdSave } from "../../../world/saves/saves.ts";
import { listBackups } from "../backups/backup-list.ts";
import { importGci, readCardSave, readGci, readGciFiles, writeGci } from "./dolphin.ts";

let place: ReturnType<typeof cardsHome>;
afterEach(() => place.remove());
let folder: string;
let card: string;
// Makes only Dolphin's folder; tests that need a save on the card put it there with place.save.
beforeEach(() => {
  place = cardsHome();
  folder = join(place.home, "Card A");
  card = join(place.cards.colosseum, "card-a");
  mkdirSync(folder);
});

/**
 * Writing the same name again replaces the file, which a later test uses to change c.gci.
 */
function file(name: string, data: Uint8Array): string {
  writeFileSync(join(folder, name), data);
  return join(folder, name);
}

/**
 * Both values must fit: a header whose code or file name differs is refused as another save.
 */
const XD = { code: "GXXE01", name: "PokemonXD" };
const COLOSSEUM = colosseumSave();

// The cases follow the order of checks in convertGci. A whole export is 64 + 48 × 8,192 = 393,280
// bytes, and a raw save lacks just the 64. The European file is told by its code alone, as its
// name "x" shows, and the one with 47 blocks passes the code and size checks before its count
// fails.
test.each([
  [
    "too short",
    new Uint8Array(1000),
    /^Choose a Pokémon Colosseum \.gci export \(64-byte header and 48 save blocks\)\. This file is 1,000 bytes, where a \.gci export is 393,280\.$/,
  ],
  ["a raw save", COLOSSEUM, /This file is a raw save without the \.gci header/],
  [
    "European",
    gciFile(COLOSSEUM, { code: "GC6P01", name: "x" }),
    /^This save is from another region's Pokémon Colosseum\. The game here is the North American version \(GC6E01\)/,
  ],
  [
    "another game's of that size",
    gciFile(COLOSSEUM, { code: "GZZE01" }),
    /^This is not a Pokémon Colosseum save\. Choose the 01-GC6E-pokemon_colosseum\.gci save/,
  ],
  ["of another block count", gciFile(COLOSSEUM, { blocks: 47 }), /^The GCI block count does not match/],
  [
    "without progress",
    gciFile(colosseumSave({ counts: [0, 0, 0] })),
    /^This Pokémon Colosseum save has no saved progress\.$/,
  ],
])("a Colosseum file that is %s says so, and asks for no report", (_, data, message) => {
  const refusal = expect.objectContaining({ message: expect.stringMatching(message), noReport: true });
  expect(() => readGci(file("save.GCI", data))).toThrow(refusal);
});

test("only .gci files are opened", () => {
  // A folder can bear the extension too, so the name alone isn't enough. The values that aren't
  // strings stand for what an untyped caller may pass.
  mkdirSync(join(folder, "folder.gci"));
  for (const path of [file("save.dat", COLOSSEUM), join(folder, "folder.gci"), undefined, 5]) {
    expect(() => readGci(path)).toThrow("Choose a Dolphin .gci save file.");
  }
});

test("a Dolphin folder holds every game's saves, and the chosen game's is found", () => {
  file("01-GC6E-pokemon_colosseum.gci", gciFile(COLOSSEUM));
  file("01-GXXE-PokemonXD.gci", gciFile(xdSave(), XD));
  file("01-GZZE-another.gci", otherGameGci());
  browse(folder);
  // The skipped files come in sorted order, because a folder's names are sorted before they are
  // read.
  expect(readGciFiles([folder])).toMatchObject({
    file: join(folder, "01-GC6E-pokemon_colosseum.gci"),
    converted: { trainer: "WES", party: ["UMBREON", "ESPEON"], saveCount: 7, damaged: 0 },
    skipped: [
      { file: "01-GXXE-PokemonXD.gci", reason: "not a Pokémon Colosseum save" },
      { file: "01-GZZE-another.gci", reason: "not a Pokémon Colosseum save" },
    ],
  });
  // The two empty objects match any entries, so this checks only that two files were skipped.
  expect(readGciFiles([folder], "xd")).toMatchObject({
    converted: { name: "PokemonXD", blocks: 43, trainer: "MICHAEL", party: ["UMBREON", "ESPEON"] },
    skipped: [{}, {}],
  });
  // One more beside the folder is one too many.
  const second = join(place.home, "second.gci");
  writeFileSync(second, gciFile(COLOSSEUM));
  expect(() => readGciFiles([folder, second])).toThrow(
    "Choose one Dolphin save: these include 2 Pokémon Colosseum saves.",
  );
});

// A file on its own throws its own refusal. Among several, another game's files are passed over,
// and the general sentence comes only when none is left.
test("files without the game's save say which trouble there was", () => {
  expect(() => readGciFiles([folder])).toThrow("That folder has no Dolphin .gci save files.");
  const other = file("a.gci", otherGameGci());
  expect(() => readGciFiles([other])).toThrow(/^This is not a Pokémon Colosseum save/);
  const european = file("b.gci", gciFile(xdSave(), { ...XD, code: "GXXP01" }));
  expect(() => readGciFiles([european], "xd")).toThrow(/^This save is from another region's Pokémon XD/);
  expect(() => readGciFiles([folder])).toThrow(
    "None of these files has Pokémon Colosseum progress to import.",
  );
  expect(() => readGciFiles([folder], "xd")).toThrow(
    "None of these files is a Pokémon XD: Gale of Darkness save.",
  );
  // The game has made the file, and saved nothing into it yet.
  file("c.gci", gciFile(xdSave().fill(0, 0x6000), XD));
  // For XD, a save without progress is not passed over as another game's file is: it stops the
  // search, and the file's name is put before the message.
  expect(() => readGciFiles([folder], "xd")).toThrow(/^c\.gci: This .* save has no saved progress\.$/);
  file("c.gci", new Uint8Array(100));
  expect(() => readGciFiles([folder])).toThrow(/^c\.gci: Choose a Pokémon Colosseum \.gci export/);
});

// The earlier save is there so that the backup has something to hold.
test("an import puts the save and its status file on the card, backed up before", () => {
  place.save(card, "colosseum", { trainer: "BEFORE" });
  const path = file("save.gci", gciFile(COLOSSEUM, { time: 0x01020304 }));
  const { previous } = importGci(readGci(path), card, place.backups);
  expect(readFileSync(join(card, "pokemon_colosseum.dat")).equals(COLOSSEUM)).toBe(true);
  const stat = readFileSync(join(card, "pokemon_colosseum.stat"));
  expect(stat.toString("latin1", 0, 18)).toBe("pokemon_colosseum\0");
  // In order: the data's length (0x60000 = 48 × 8,192), the time given above, the game and maker
  // code, the banner format 02 with a zero byte after it, the icon address, the icon format and
  // speed, and the comment address.
  expect(stat.toString("hex", 0x20, 0x3c)).toBe(
    `${"00060000"}01020304${Buffer.from("GC6E01").toString("hex")}0200${"00000040"}5555aaaa00000000`,
  );
  expect(stat).toHaveLength(108);
  // Just the save and its status file: no temporary file stays behind.
  expect(readdirSync(card)).toHaveLength(2);
  expect(listBackups(place.backups)).toMatchObject([{ reason: "before-dolphin-import" }]);
  expect(readdirSync(join(previous!, "files"))).toHaveLength(2);
});

test("a save that finds no room leaves the card alone", () => {
  const converted = readGci(file("save.gci", gciFile(COLOSSEUM)));
  // What a synchronisation leaves of two computers' saves is none to the game.
  place.save(card);
  const conflict = join(card, "pokemon_colosseum.sync-conflict-20261201-101112-ABCDEFG.dat");
  writeFileSync(conflict, COLOSSEUM);
  // Must not throw: were the conflict file counted, 48 + 48 = 96 blocks would be needed, more than
  // the 91 that are refused below.
  importGci(converted, card, place.backups);
  rmSync(card, { recursive: true });

  place.save(card, "xd");
  // XD's 43 blocks and the 48 of this save make 91, too many for one card. The check comes before
  // any file is replaced, so the XD files remain.
  expect(() => importGci(converted, card, place.backups)).toThrow(
    "The memory card needs 48 free blocks for this save.",
  );
  expect(readdirSync(card).sort()).toEqual(["PokemonXD.dat", "PokemonXD.stat"]);
});

test.each(["colosseum", "xd"] as const)("a %s save comes back from Dolphin as it went", (game) => {
  place.save(card, game);
  const name = game === "xd" ? "PokemonXD" : "pokemon_colosseum";
  const data = readFileSync(join(card, `${name}.dat`));
  const time = new Date(2001, 0, 1, 0, 0, 30);
  // The export takes its time from the file's modification date, so the test sets that to a known
  // moment.
  utimesSync(join(card, `${name}.dat`), time, time);
  const { gci } = readCardSave(card, game);
  const code = game === "xd" ? "GXXE01" : "GC6E01";
  expect(Buffer.from(gci).toString("latin1", 0, 6)).toBe(code);
  // 2000 had 366 days; the console's clock shows the player's own time.
  expect(Buffer.from(gci).readUInt32BE(0x28)).toBe(366 * 86400 + 30);
  // The name is given without an extension, and writeGci adds it.
  const path = writeGci(gci, join(folder, "save"));
  expect(path).toBe(join(folder, "save.gci"));
  expect(Buffer.from(readGci(path, game).data).equals(data)).toBe(true);
});

test("an XD export takes its banner from the status file, where there is a whole one", () => {
  place.save(card, "xd");
  const header = () => Buffer.from(readCardSave(card, "xd").gci).toString("hex", 0, 0x40);
  // One byte short of the 60 that makeGci needs, so the header keeps its default banner, icon and
  // comment values.
  writeFileSync(join(card, "PokemonXD.stat"), new Uint8Array(59));
  expect(header()).toMatch(/^475858453031ff02.{64}.{8}000000405555aaaa1c000005002bffff00000000$/);
  const stat = Buffer.alloc(108);
  stat.write("05", 0x2e, "hex");
  stat.write("000000101111222200000020", 0x30, "hex");
  writeFileSync(join(card, "PokemonXD.stat"), stat);
  // Only four values differ from the header above: the banner format 05, the icon address 10, the
  // icon format and speed 11112222, and the comment address 20, all in hex. The wildcards cover
  // the file name and the time.
  expect(header()).toMatch(/^475858453031ff05.{64}.{8}00000010111122221c000005002bffff00000020$/);
});

test("there must be a save to export, of the size the game writes", () => {
  expect(() => readCardSave(card, "xd")).toThrow(
    "There is no Pokémon XD: Gale of Darkness save to export yet.",
  );
  place.save(card);
  writeFileSync(join(card, "pokemon_colosseum.dat"), new Uint8Array(8192));
  expect(() => readCardSave(card)).toThrow(/^This save is damaged: it isn't the size the game writes\./);
});

test("an export only replaces a file that the dialog asked about", () => {
  const there = file("save.gci", new Uint8Array(1));
  // The dialog asked about "save", not about the "save.gci" that it becomes, so the existing file
  // must survive.
  expect(() => writeGci(COLOSSEUM, join(folder, "save"))).toThrow(
    "save.gci already exists. Choose another name.",
  );
  expect(readFileSync(there)).toHaveLength(1);
  expect(writeGci(COLOSSEUM, there)).toBe(there);
  // The extension is compared without regard to case, so no second .gci is added. On a disk that
  // ignores case this is the same file as `there`, and the length below holds either way.
  expect(writeGci(COLOSSEUM, join(folder, "SAVE.GCI"))).toBe(join(folder, "SAVE.GCI"));
  expect(existsSync(join(folder, "SAVE.GCI.gci"))).toBe(false);
  expect(readFileSync(there)).toHaveLength(COLOSSEUM.length);
});
