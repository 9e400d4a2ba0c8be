/*
 * Checks how saved link files are normalised: unusable entries go, and no two sockets share a
 * save.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { normalize } from "./gba.ts";

test("sockets keep their save, and an older one with only a Game Pak finds the save beside it", () => {
  const input = {
    bios: 7,
    sockets: {
      1: { save: "/one.sav" },
      2: { rom: join("/gba", "game.gba") },
      3: { save: "/three.sav" },
      4: { rom: "" },
    },
  };
  // Socket 1 isn't in `SOCKETS` and socket 4 has neither save nor Game Pak, so both are dropped; a
  // `bios` of 7 reads as empty text.
  expect(normalize(input)).toEqual({
    bios: "",
    sockets: {
      2: { rom: join("/gba", "game.gba"), save: join("/gba", "game.sav") },
      3: { save: "/three.sav", rom: "" },
    },
  });
  expect(normalize("nothing")).toEqual({ bios: "", sockets: {} });
});

test("leaves a save to the first of two sockets, which would write over each other's trades", () => {
  const rom = join("/gba", "game.gba");
  expect(Object.keys(normalize({ sockets: { 2: { rom }, 3: { rom } } }).sockets)).toEqual(["2"]);
});
