/*
 * Fixed answers are turned into sentences and compared in full, so spacing, the order of the
 * sentences, and singular or plural all count. The cases run from the shortest answer to those
 * where several notes follow each other.
 */
import { expect, it } from "vitest";
import { exportName } from "../files/card-files.ts";
import { exportedWords, importedWords, slotDetail } from "./save-words.ts";

it("says what an export left behind", () => {
  // Everything that would add a sentence is zero or false here, so each case shows just what its
  // own fields bring.
  const plain = {
    file: "a.gci",
    trainer: "",
    damaged: 0,
    ...{ extraBoxPokemon: 0, receivedPokemon: 0, laterPokemon: 0, packPokemon: 0 },
    retailBoxes: 3,
    randomized: false,
  };
  const words = (answer: Partial<typeof plain>) => exportedWords({ ...plain, ...answer });
  expect(words({ trainer: "Wes" })).toBe("Exported Wes's save to a.gci.");
  // With 3 boxes in Dolphin's game, the first one left out is 3 + 1, box 4.
  expect(words({ extraBoxPokemon: 5 })).toBe(
    "Exported the save to a.gci. Dolphin's game has 3 PC boxes, so the 5 Pokémon in boxes 4 to 32 are not in this file.",
  );
  // The fields are given in another order than the sentences come out in. A count of one drops the
  // number and takes "is".
  expect(words({ damaged: 1, randomized: true, extraBoxPokemon: 1, retailBoxes: 8 })).toBe(
    "Exported the save to a.gci. Its newest progress could not be read, so the game will load the copy before it. This is a randomizer run: your team comes with it, but Dolphin plays the rest as the normal game. Dolphin's game has 8 PC boxes, so the Pokémon in boxes 9 to 32 is not in this file.",
  );
  // 2 later and 1 from packs are told as 3 together; the pack sentence then counts only its own
  // one.
  expect(words({ laterPokemon: 2, packPokemon: 1, receivedPokemon: 3 })).toBe(
    "Exported the save to a.gci. Dolphin's game doesn't know the 3 Pokémon from later generations and packs. On another computer the Pokémon from packs may turn into another. The Shadow data of the 3 Pokémon from Shadowtrade stays on this computer: import the file here before you save in Dolphin to have it back.",
  );
  expect(exportedWords({ cancelled: true })).toBe("Export cancelled.");
});

it("says what an import took and what it passed over", () => {
  // These 45 share a reason that gets them counted together, where the two others are named with
  // theirs.
  const others = Array.from({ length: 45 }, (_, at) => ({
    file: `${at}.gci`,
    reason: "not a Pokémon XD save",
  }));
  const skipped = [
    { file: "b.gci", reason: "another region's Pokémon XD save" },
    ...others,
    { file: "c.gci", reason: "no progress" },
  ];
  // The named files keep their order although the 45 lie between them.
  expect(importedWords({ file: "a.gci", trainer: "Wes", skipped })).toBe(
    "Imported Wes's save from a.gci. Start the game to play it. Skipped b.gci (another region's Pokémon XD save), c.gci (no progress). 45 other games' saves were left out.",
  );
  // An empty list must leave no space at the end.
  expect(importedWords({ file: "a.gci", trainer: "", skipped: [] })).toBe(
    "Imported the save from a.gci. Start the game to play it.",
  );
});

it("leaves out what isn't known of a save", () => {
  // `randomized` is absent here, which has to read the same as false.
  const save = { slot: 2, active: false, hasSave: true, savedAt: null };
  expect(slotDetail(save)).toBe("Save 2");
  expect(slotDetail({ ...save, randomized: true })).toBe("Save 2 · Randomizer");
});

it("names Dolphin's files as they are written", () => {
  expect(exportName("colosseum")).toBe("01-GC6E-pokemon_colosseum.gci");
  expect(exportName("xd")).toBe("01-GXXE-PokemonXD.gci");
});
