/*
 * Checks that pitch and zoom stop at their limits and that framing leaves the angles alone.
 */
import { expect, test } from "vitest";
import { framed, turned, zoomed } from "./orbit.ts";

test("a new model keeps the player's angles, and the narrower side of the canvas decides its distance", () => {
  const held = zoomed(turned({ yaw: 0, pitch: 0, distance: 10, home: 10 }, 9, 9), 0);
  expect(held).toEqual({ yaw: 9, pitch: 1.1, distance: 3.5, home: 10 });
  // 1.3 / tan(15°) is 4.85; an aspect of 2 counts as 1, and 0.5 doubles it to 9.7.
  const [wide, tall] = [2, 0.5].map((aspect) => framed(held, 1, aspect, 1.3));
  expect(wide).toEqual({ yaw: 9, pitch: 1.1, distance: expect.closeTo(4.85), home: expect.closeTo(4.85) });
  expect(tall?.home).toBeCloseTo(9.7);
});
