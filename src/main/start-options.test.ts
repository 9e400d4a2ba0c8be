/*
 * Runs `startOptions` on argument lists: the first game named wins, an empty name counts as none,
 * and lookalikes such as --player are ignored.
 */
import { expect, test } from "vitest";
import { startOptions } from "./start-options.ts";

test.each([
  [[], false, null],
  [["--play"], true, "colosseum"],
  [["--play=xd"], true, "xd"],
  [["--game=xd"], false, "xd"],
  [["--game=xd", "--play"], true, "xd"],
  [["--play=xd", "--game=colosseum"], true, "xd"],
  [["--game=", "--play"], true, "colosseum"],
  [["--player", "--games=xd"], false, null],
])("%j", (args, play, game) => {
  expect(startOptions(args)).toEqual({ play, game });
});
