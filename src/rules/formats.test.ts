/*
 * Checks how a room's requested settings are completed from its format, and which of them count as
 * changes. With no format named, normalize takes the casual one.
 */
import { expect, test } from "vitest";
import { changes, FORMATS, normalize } from "./formats.ts";

test("a casual room takes its level, size and timers alone", () => {
  const asked = { level: 100, battle: "double", preview: true, speciesClause: true, size: 4, turnTime: 30 };
  expect(normalize(asked)).toEqual({
    format: "casual",
    ...FORMATS.casual.settings,
    level: 100,
    turnTime: 30,
    battleRules: 3,
    fairy: false,
    stage: 0,
  });
});

// Only the battle is asked for, so the size has to follow from it and the format together.
test("another kind of battle takes a size it can have", () => {
  expect(normalize({ format: "quarn", battle: "single" }).size).toBe(3);
  expect(normalize({ format: "hoenn", battle: "double" }).size).toBe(4);
  expect(normalize({ format: "gen3ou", battle: "double" }).size).toBe(6);
});

test("a timer out of range is the format's own, and none at all is a change", () => {
  // The string "30" is refused although the number 30 is accepted; all three fall back to 60.
  for (const turnTime of [5, 100, "30"]) expect(normalize({ format: "quarn", turnTime }).turnTime).toBe(60);
  expect(changes(normalize({ format: "quarn", turnTime: 0 }))).toEqual(["turnTime"]);
});

test("later rules bring the Fairy type unless it is turned off, and rooms keep real changes only", () => {
  expect(normalize({ battleRules: 6 }).fairy).toBe(true);
  expect(normalize({ battleRules: 6, fairy: false }).fairy).toBe(false);
  expect(normalize({ fairy: true }).fairy).toBe(true);
  expect(normalize({ mechanics: { criticalHits: true } })).not.toHaveProperty("mechanics");
  // Under rules 6 only the sleep entry survives; turning off the other two is dropped as no
  // change.
  const mechanics = { sleep: false, gen6Types: false, burn: false };
  expect(normalize({ battleRules: 6, mechanics }).mechanics).toEqual({ sleep: false });
});
