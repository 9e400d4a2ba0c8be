/*
 * Checks the preset text in both directions, the reasons for refusing one, and the file name made
 * from a player's own words.
 */
import { expect, test } from "vitest";
import { PRESET_LIMIT, presetFileName, presetText, readPreset } from "./presets.ts";

/**
 * `more` is spread last, so a case can replace the type as well as add fields.
 */
const preset = (heroes: unknown, more = {}) => JSON.stringify({ type: "quarn-hero-colors", heroes, ...more });

test("a preset holds the colours of known heroes and regions, whatever its version", () => {
  expect(presetText({ wes: { coat: "#ABCDEF", cape: "#000000" }, nobody: {} })).toBe(
    '{"type":"quarn-hero-colors","version":1,"heroes":{"wes":{"coat":"#abcdef"}}}',
  );
  // JSON.parse rejects a byte order mark, so the trim has to take it off first. `may` stays
  // without colours, while `ash` is no known hero and goes.
  const text = `\uFEFF ${preset({ michael: { jeans: "#102030", hair: "red" }, may: 5, ash: {} }, { version: 7 })}\n`;
  expect(readPreset(text)).toEqual({ heroes: { michael: { jeans: "#102030" }, may: {} } });
});

test.each([
  ["", "isn't a hero colour preset"],
  ["null", "isn't a hero colour preset"],
  [preset({ wes: {} }, { type: "other" }), "isn't a hero colour preset"],
  [preset("wes"), "isn't a hero colour preset"],
  [preset({ wes: {} }, { more: "x".repeat(PRESET_LIMIT) }), "isn't a hero colour preset"],
  ['{"type":"quarn-hero-colors","heroes":{"__proto__":{},"ash":{}}}', "has no colours for these heroes"],
])("what is no preset is refused (%#)", (text, why) => {
  expect(() => readPreset(text)).toThrow(why);
});

test("a preset file's name is a plain one", () => {
  // "../é" loses every character, which leaves the fallback "hero".
  expect(["Mr. Fox!", "../é"].map(presetFileName)).toEqual(["Mr Fox colours.json", "hero colours.json"]);
});
