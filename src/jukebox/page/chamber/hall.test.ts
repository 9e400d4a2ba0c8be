/*
 * Pins down the hall's hue for given tones and key shifts, and the lamps' pattern for given bars.
 */
import { expect, test } from "vitest";
import { createPalette, tint } from "./palette.ts";
import { patternOf } from "./stage-lights.ts";

// Tones 0.18 and 0.72 already reach XD's two ends. Colosseum's last row passes the full circle:
// 338 + 78 + 18 = 434, which wraps to 74.
test.each([
  ["xd", 0.18, 0, 258],
  ["xd", 0.72, 0, 172],
  ["colosseum", 0, -18, 320],
  ["colosseum", 1, 18, 74],
] as const)("%s's hall at a tone of %f and a key's %i° glows at %i°", (game, tone, keyShift, degrees) => {
  const palette = createPalette();
  tint(palette, game, tone, keyShift);
  expect(palette.hue * 360).toBeCloseTo(degrees);
});

test("the lamps change their aim with the bar, sweep in a quiet song and gather in a break", () => {
  expect([-1, 0, 1, 2, 3, 4, 5].map((bar) => patternOf(bar, 0.35, 0)).join(" ")).toBe(
    "own across sweep middle own own sweep",
  );
  expect([patternOf(-1, 0.3, 0), patternOf(0, 0.3, 0), patternOf(0, 0.9, 0.6)]).toEqual([
    "sweep",
    "own",
    "middle",
  ]);
});
