import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { png } from "../formats/textures/png.ts";
import { useFolders } from "../main/folders.ts";
import { promptDirectory, savePrompts } from "../port/controls-files.ts";
import type { Bindings } from "./bindings.ts";
import { type DrawnStyle, type Icon, icons } from "./prompts.ts";

function words(icon: Icon): string {
  if ("text" in icon) return `${icon.kind} ${icon.text}`;
  if ("symbol" in icon) return `${icon.kind} ${icon.symbol}`;
  if ("arrow" in icon) return `${icon.kind} ${icon.arrow}`;
  return "direction" in icon ? `${icon.kind} ${icon.direction}` : icon.kind;
}
const strip = (style: DrawnStyle, keys: Bindings = {}, pads: Bindings = {}) =>
  icons(style, keys, pads).map(words).join(", ");

const CROSSES = "empty, empty, dpad UP, dpad DOWN, dpad LEFT, dpad RIGHT";

test.each<[DrawnStyle, string]>([
  ["gamecube", `face A, face B, face X, face Y, shoulder Z, trigger L, trigger R, stick C, ${CROSSES}`],
  ["xbox", `face A, face B, face X, face Y, shoulder RB, trigger LT, trigger RT, stick RS, ${CROSSES}`],
  [
    "playstation",
    `face cross, face circle, face square, face triangle, shoulder R1, trigger L2, trigger R2, stick R, ${CROSSES}`,
  ],
  ["nintendo", `face A, face B, face X, face Y, shoulder R, trigger ZL, trigger ZR, stick R, ${CROSSES}`],
  [
    "keyboard",
    "key Space, key Shift, key V, key F, key Z, key Q, key E, key IJKL, empty, empty, key UP, key DOWN, key LEFT, key RIGHT",
  ],
])("the game's own layout on %s", (style, expected) => {
  expect(strip(style)).toBe(expected);
});

test("prompts follow what the player bound", () => {
  const at = (cell: number, style: DrawnStyle, keys: Bindings = {}, pads: Bindings = {}) =>
    words(icons(style, keys, pads)[cell]!);
  expect(at(0, "keyboard", { A: [] })).toBe("unbound A");
  expect(at(0, "keyboard", { A: ["KP_ENTER"] })).toBe("key NumEnt");
  expect(at(0, "keyboard", { A: ["UP"] })).toBe("key UP");
  expect(at(7, "keyboard", { CSTICK_UP: ["F1"] })).toBe("key F1");
  expect(at(7, "keyboard", { CSTICK_LEFT: [] })).toBe("key I");
  expect(at(7, "keyboard", { CSTICK_UP: [] })).toBe("unbound C");
  expect(at(10, "keyboard", { STICK_UP: ["W"] })).toBe("key W");
  expect(at(10, "keyboard", { STICK_UP: [], DPAD_UP: [] })).toBe("dpad UP");
  expect(at(4, "steamdeck", {}, { Z: ["PAD_LB+PAD_LT", "PAD_A"] })).toBe("pill LB + LT");
  expect(at(4, "playstation", {}, { Z: ["PAD_START"] })).toBe("pill Options");
  expect(at(4, "nintendo", {}, { Z: ["PAD_DPLEFT"] })).toBe("dpad LEFT");
  expect(at(11, "xbox", {}, { DPAD_DOWN: ["PAD_Y"] })).toBe("face Y");
});

test("keeps the pictures the page drew, and nothing else it may send", () => {
  const data = mkdtempSync(join(tmpdir(), "prompts-"));
  useFolders({ data });
  const [first, second] = [png(1, 1, new Uint8Array(4)), png(2, 1, new Uint8Array(8))];
  const picture = (bytes: Buffer) => `data:image/png;base64,${bytes.toString("base64")}`;
  const kept = (style: string) => readFileSync(join(promptDirectory(), `${style}.png`));
  savePrompts({ xbox: picture(first), keyboard: picture(first), "../evil": picture(first) });
  savePrompts({ xbox: picture(second), keyboard: `${picture(second)}\n`, nintendo: 7 });
  savePrompts({ xbox: picture(Buffer.from("words")), keyboard: picture(second.subarray(0, -1)) });
  expect([kept("xbox"), kept("keyboard")]).toEqual([second, first]);
  expect(existsSync(join(promptDirectory(), "nintendo.png"))).toBe(false);
  expect(existsSync(join(data, "evil.png"))).toBe(false);
  savePrompts(null);
  rmSync(data, { recursive: true });
});
