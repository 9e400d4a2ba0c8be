/*
 * Follows the player's bindings from untrusted input, through `normalize` and `normalizePads`, to
 * the text file that the game reads. Only differences from the game's defaults are kept, so an
 * empty record stands for no change. The last test writes real files in a temporary folder to see
 * when `bindingsEnvironment` makes one and where.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { useFolders } from "../main/folders.ts";
import { bindingsEnvironment } from "../port/controls-files.ts";
import {
  type Bindings,
  CONTROLS,
  fileText,
  KEYS,
  keyFromCode,
  keyLabel,
  normalize,
  normalizePads,
  PAD_DEFAULTS,
  padCombo,
  padFromIndex,
  padLabel,
  sticksPushed,
} from "./bindings.ts";

// Repeats are dropped before the comparison, but order counts. A list with no readable key left is
// still a change: the control then has no key.
test.each<[name: string, input: unknown, changed: Bindings]>([
  ["no record", ["SPACE"], {}],
  ["no lists", { A: "SPACE", B: null, nonsense: ["A"] }, {}],
  ["the defaults, one twice", { A: ["SPACE", "X", "SPACE"] }, {}],
  ["the defaults in another order", { A: ["X", "SPACE"] }, { A: ["X", "SPACE"] }],
  ["only keys the game can't read", { A: ["space", "MOUSE_LEFT", {}] }, { A: [] }],
  ["a ninth key", { GBA: [..."123456789"] }, { GBA: [..."12345678"] }],
])("changed keys: %s", (_name, input, changed) => {
  expect(normalize(input)).toEqual(changed);
});

// Unlike keys, a list with no valid button left is dropped, and the defaults stay. A pair needs
// two different buttons, and its two orders count as two bindings.
test.each<[name: string, input: unknown, changed: Bindings]>([
  ["the defaults", { FAST_FORWARD: ["PAD_LB+PAD_RB"] }, {}],
  ["only what no controller can do", { A: ["PAD_A+PAD_A", "PAD_A+PAD_B+PAD_X", "A"], B: [] }, {}],
  ["any button where there was none", { HALF_TILT: ["PAD_LB"] }, { HALF_TILT: ["PAD_LB"] }],
  [
    "both orders of a pair, and no fifth button",
    { Z: ["PAD_LB+PAD_RB", "PAD_RB+PAD_LB", "PAD_X", "PAD_Y", "PAD_A"] },
    { Z: ["PAD_LB+PAD_RB", "PAD_RB+PAD_LB", "PAD_X", "PAD_Y"] },
  ],
])("changed buttons: %s", (_name, input, changed) => {
  expect(normalizePads(input)).toEqual(changed);
});

test("keys and buttons have the game's names and the player's words", () => {
  // 26 letters, 10 digits, 10 keypad digits, 12 function keys and 29 others make 87, so no two
  // codes share a name.
  expect(KEYS.size).toBe(87);
  // "constructor" would be found on a plain object; the lookup in a `Map` gives null.
  const codes = ["KeyQ", "Digit0", "Numpad8", "F12", "ShiftLeft", "Quote", "CapsLock", "constructor"];
  expect(codes.map(keyFromCode)).toEqual(["Q", "0", "KP_8", "F12", "LSHIFT", "APOSTROPHE", null, null]);
  expect(keyLabel("KP_MULTIPLY")).toBe("KP MULTIPLY");
  expect([padFromIndex(0), padFromIndex(16), padFromIndex(17)]).toEqual(["PAD_A", "PAD_GUIDE", null]);
  expect([padCombo("PAD_LB", "PAD_RB"), padCombo("PAD_A", "PAD_A")]).toEqual(["PAD_LB+PAD_RB", "PAD_A"]);
  expect([padLabel("PAD_LB+PAD_RB"), padLabel("PAD_TOUCH")]).toEqual(["LB + RB", "PAD_TOUCH"]);
  expect(normalizePads(PAD_DEFAULTS)).toEqual({});
});

test("sticks count once pushed past half, on controllers whose axes are known", () => {
  const pushed = (mapping: string, ...axes: number[]) => [...sticksPushed([null, { mapping, axes }])];
  // Exactly 0.5 isn't past the threshold. Up is negative, so -0.6 times its sign of -1 gives 0.6.
  expect(pushed("standard", 0.5, -0.6)).toEqual(["STICK_UP"]);
  // Directions come in the order of the stick table and not of the axes, so down on axis 3
  // precedes left on axis 2.
  expect(pushed("standard", 0.51, 0, -1, 1)).toEqual(["STICK_RIGHT", "CSTICK_DOWN", "CSTICK_LEFT"]);
  expect(pushed("", 1, 1, 1, 1)).toEqual([]);
});

test("the game's file has every control, and buttons only where the player changed them", () => {
  const lines = fileText({ START: [] }, { Z: ["PAD_LB+PAD_LT", "PAD_X"] }).split("\n");
  expect(lines.shift()).toBe(
    "# Written by Quarn Launcher from Settings → Controls. Changes here are replaced on the next launch.",
  );
  expect(lines.pop()).toBe("");
  expect(lines.map((line) => line.split(" ")[0])).toEqual(CONTROLS.map(({ id }) => id));
  // Fast-forward shows no buttons because its default pair is left to the game, while an emptied
  // control keeps its line with nothing after the sign.
  expect(lines).toEqual(
    expect.arrayContaining(["A = SPACE X", "Z = Z PAD_LB+PAD_LT PAD_X", "START =", "FAST_FORWARD = TAB"]),
  );
});

test("a play gets the file only when there is something to tell", () => {
  const data = mkdtempSync(join(tmpdir(), "bindings-"));
  useFolders({ data });
  const file = join(data, "bindings.txt");
  expect(bindingsEnvironment({ keyBindings: {}, padBindings: {} })).toEqual({});
  expect(existsSync(file)).toBe(false);
  expect(bindingsEnvironment({ keyBindings: {}, padBindings: { A: ["PAD_B"] } })).toEqual({
    TEKO_BINDINGS: file,
  });
  // Once any button is changed, the file still spells out the default keys, here with the new
  // button after them.
  expect(readFileSync(file, "utf8")).toContain("\nA = SPACE X PAD_B\n");
  const changed = { keyBindings: { A: ["X"] }, padBindings: {} };
  expect(bindingsEnvironment(changed)).toEqual({ TEKO_BINDINGS: file });
  // A bindings.txt with other contents than the launcher's is kept as it is, and the game is
  // pointed to a second file beside it.
  writeFileSync(file, "A = Z\n");
  const beside = join(data, "launcher-bindings.txt");
  expect(bindingsEnvironment(changed)).toEqual({ TEKO_BINDINGS: beside });
  expect([file, beside].map((path) => readFileSync(path, "utf8").includes("A = X\n"))).toEqual([false, true]);
  rmSync(data, { recursive: true });
});
