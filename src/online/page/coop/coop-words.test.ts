/*
 * Checks the note `coopRowWords` gives for one fixed room as the player's own game and build vary.
 * The last case differs in game and has no build, which shows that the game is compared first.
 */
import { expect, test } from "vitest";
import { coopRow } from "../../rooms/room-rows.ts";
import { coopRowWords } from "./coop-words.ts";

test.each([
  [{ game: "xd", build: "xd-1" }, null],
  [{ game: "xd", build: null }, "Set up the game on the Play page first."],
  [{ game: "xd", build: "xd-2" }, "Different game build (host has 1.2). Both players need the same build."],
  [{ game: "colosseum", build: null }, "Switch to Pokémon XD on the Play page to join."],
])("to a player of %j XD's story says %j", (own, note) => {
  const row = coopRow({ code: "KQ7M2D", game: "xd", build: "xd-1", version: "1.2", status: "waiting" });
  expect(coopRowWords(row, own).note).toBe(note);
});
