/*
 * Runs the slot functions on real files in a home folder that is made before each test and removed
 * after it. Tests lay down card files with `put`, act through `useSlot`, `newSlot`, `deleteSlot`
 * or `writeSlotInfo`, and then look at the folders, at `listed` and at `inUse`. The card files are
 * blank, since a slot is judged by its file's size and time and not by what is in it.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { cardsHome } from "../../../world/saves/cards.ts";
import { useFolders } from "../../main/folders.ts";
import {
  activeSlot,
  gameCardsDirectory,
  gameDataEnvironment,
  portDataDirectory,
  slotDirectory,
} from "../card-folders.ts";
import { deleteSlot, freeSlot, listSlots, newSlot, slotOfName, useSlot, writeSlotInfo } from "./slots.ts";

let place: ReturnType<typeof cardsHome>;
afterEach(() => place.remove());
let cards: string;
beforeEach(() => {
  place = cardsHome();
  // `useSlot` also deletes the game's spoiler file, which lies in the data folder, so that folder
  // has to be the test's own as well.
  useFolders({ data: place.home });
  cards = place.cards.colosseum;
  mkdirSync(cards, { recursive: true });
});

const size = (blocks: number) => new Uint8Array(blocks * 8192);
/** A file of the right size is all that a slot looks at. */
function put(slot: number, savedAt = 1000, data = size(48)): string {
  const folder = slotDirectory("colosseum", slot, place.computer);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "pokemon_colosseum.dat"), data);
  // `utimesSync` takes seconds while a slot's `savedAt` is in milliseconds: 1000 here is listed as
  // 1,000,000.
  utimesSync(join(folder, "pokemon_colosseum.dat"), savedAt, savedAt);
  return folder;
}
const listed = () => listSlots("colosseum", place.computer).map(({ slot }) => slot);
const inUse = () => activeSlot("colosseum", place.computer);

test("the cards lie where the game looks for them on every system", () => {
  const folder = (env: NodeJS.ProcessEnv, platform: string) => portDataDirectory({ env, platform });
  expect(folder({ HOME: "/home/ash" }, "linux")).toBe("/home/ash/.local/share/teko-port");
  expect(folder({ HOME: "/home/ash", XDG_DATA_HOME: "/data" }, "darwin")).toBe("/data/teko-port");
  expect(folder({ APPDATA: "/roaming" }, "win32")).toBe("/roaming/teko-port");
  expect(folder({ USERPROFILE: "/ash" }, "win32")).toBe("/ash/AppData/Roaming/teko-port");
  const portable = { env: { PORTABLE_EXECUTABLE_DIR: "/stick", APPDATA: "/roaming" }, platform: "win32" };
  expect(gameCardsDirectory("xd", portable)).toBe("/stick/Teko-Launcher-Portable/saves/teko-port/xd");
  // The game is told the same folder.
  const { APPDATA } = gameDataEnvironment(portable);
  // Looked up with nothing but the APPDATA that the game is given, the folder is still the
  // portable one; otherwise launcher and game would use different saves.
  expect(folder({ APPDATA }, "win32")).toBe(portDataDirectory(portable));
  expect(gameDataEnvironment({ ...portable, platform: "linux" })).toEqual({});
});

// The number at the start of the text counts, and whatever falls outside 1 to 99 means slot 1.
test.each([
  ["3\n", 3],
  [" 12 ", 12],
  ["7 and more", 7],
  ["0", 1],
  ["100", 1],
  ["-2", 1],
  ["abc", 1],
  ["", 1],
])("card-slot holding %j plays slot %d", (text, slot) => {
  writeFileSync(join(cards, "card-slot"), text);
  expect(inUse()).toBe(slot);
});

test("only the games' own folder names are slots", () => {
  const names = [
    "card-a",
    "card-a-2",
    "card-a-99",
    "card-a-1",
    "card-a-05",
    "card-a-100",
    "card-a-0",
    "card-b",
  ];
  // Slot 1 has a single name: `card-a-1` fits the pattern, but its 1 is below 2 and becomes 0. A
  // leading zero or a third digit doesn't fit at all.
  expect(names.map(slotOfName)).toEqual([1, 2, 99, 0, 0, 0, 0, 0]);
  expect(() => slotDirectory("xd", 100)).toThrow("There is no save slot 100.");
  expect(() => slotDirectory("xd", 1.5)).toThrow("There is no save slot 1.5.");
});

test("slots with a whole save are listed, and the one in use", () => {
  put(1);
  put(3);
  // Slots 4, 6, 7 and 8 hold no save: an empty file, one that is a byte short of a block, a folder
  // with the file's name, and a file where the slot's folder would be.
  put(4, 1, size(0));
  put(6, 1, new Uint8Array(8191));
  mkdirSync(join(cards, "card-a-7", "pokemon_colosseum.dat"), { recursive: true });
  writeFileSync(join(cards, "card-a-8"), "");
  useSlot(5, "colosseum", place.computer);
  // Slot 5 has no folder yet; it is listed only because it is in use.
  expect(listed()).toEqual([1, 3, 5]);
  expect(listSlots("colosseum", place.computer)[1]).toMatchObject({
    active: false,
    save: { savedAt: 1_000_000 },
  });
  expect(readFileSync(join(cards, "card-slot"), "utf8")).toBe("5\n");
  expect(readdirSync(cards).filter((name) => name.includes(".new"))).toEqual([]);
});

test("a new save starts on a clean card, unless the one in use still waits for its first", () => {
  expect(newSlot("colosseum", [], place.computer)).toBe(1);
  put(1);
  writeFileSync(join(cards, "card-a-2"), "in the way");
  // Anything in a slot's place makes it taken, even a plain file, so 3 is the lowest free slot.
  expect(newSlot("colosseum", [], place.computer)).toBe(3);
  // Slot 3 is in use and still without a save, so it is given again rather than 4.
  expect(newSlot("colosseum", [], place.computer)).toBe(3);
  expect(inUse()).toBe(3);
  expect(existsSync(join(cards, "card-a-3"))).toBe(false);
  for (let slot = 3; slot <= 99; slot++) mkdirSync(join(cards, `card-a-${slot}`));
  expect(() => freeSlot("colosseum", [], place.computer)).toThrow("There are already 99 saves.");
});

test("deleting a save backs it up, and the newest one left is played next", () => {
  put(1, 50);
  put(2, 90);
  put(3, 90);
  const deleted = put(4, 10);
  writeFileSync(join(deleted, "save-info.txt"), "trainer=\n");
  useSlot(4, "colosseum", place.computer);
  const remove = (slot: number) => deleteSlot(slot, "colosseum", place.backups, place.computer);

  const { backup } = remove(4);
  expect(existsSync(deleted)).toBe(false);
  expect(readdirSync(join(backup!, "files"))).toEqual(["pokemon_colosseum.dat"]);
  // Slots 2 and 3 tie at 90, and the first match in slot order is taken.
  expect(inUse()).toBe(2);

  // A file of the player's keeps the folder.
  writeFileSync(join(cards, "card-a-2", "notes.txt"), "");
  // Removing a folder that isn't empty fails, and `deleteSlot` lets that failure go.
  remove(2);
  expect(readdirSync(join(cards, "card-a-2"))).toEqual(["notes.txt"]);
  remove(3);
  remove(1);
  // Slot 1's folder stays even when it is empty. With no save left, the newest time is -Infinity,
  // which no slot matches, so slot 1 is played next.
  expect(readdirSync(join(cards, "card-a"))).toEqual([]);
  expect(inUse()).toBe(1);
  expect(remove(1)).toEqual({ backup: null });
});

test("an XD save that still lies on Colosseum's card isn't deleted with Colosseum's", () => {
  place.save(put(1), "xd");
  deleteSlot(1, "colosseum", place.backups, place.computer);
  // The XD save was moved off this card before the backup and the removal. Slot 1 still shows for
  // Colosseum because it is in use.
  expect(listed()).toEqual([1]);
  expect(listSlots("xd", place.computer)[0]?.save).toBeTruthy();
});

test("a save that can't be backed up isn't deleted", () => {
  const folder = put(2);
  mkdirSync(join(folder, "stray"));
  // The backup throws before anything is removed. Slot 2 isn't in use, so it can only be listed if
  // its save is still there.
  expect(() => deleteSlot(2, "colosseum", place.backups, place.computer)).toThrow(
    "Memory card contains an unexpected folder: stray",
  );
  expect(listed()).toContain(2);
});

test("the game's list of saves changes only with its text", () => {
  const folder = put(1);
  const file = join(folder, "save-info.txt");
  const info = { trainer: "W\r\n\nES ", detail: "x".repeat(200) };
  writeSlotInfo(folder, info);
  // The line breaks become one space and the ends are trimmed, so a name can't spill into a line
  // of its own.
  expect(readFileSync(file, "utf8")).toBe(`trainer=W ES\ndetail=${"x".repeat(150)}\n`);
  utimesSync(file, 5, 5);
  // Writing again would give the file a new time; 5 seconds staying 5000 ms shows that it was left
  // alone.
  writeSlotInfo(folder, info);
  expect(statSync(file).mtimeMs).toBe(5000);
  rmSync(folder, { recursive: true });
  writeSlotInfo(folder, info);
  expect(existsSync(folder)).toBe(false);
});
