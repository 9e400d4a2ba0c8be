/*
 * Checks outcome's lines for a bring that ended early: one Pokémon came, one was refused and the
 * rest have no result.
 */
import { expect, test } from "vitest";
import type { ImportResult } from "../import-view.ts";
import { outcome } from "./import-words.ts";

test("a bring that stops says who came, who didn't, and how many weren't tried", () => {
  const place = { area: "party", box: 0, slot: 0 } as const;
  const results: ImportResult[] = [
    { place, nickname: "Ada", ok: true, area: "box", box: 2, slot: 0 },
    { place, nickname: "Bo", ok: false, message: "Your party and PC boxes are full." },
  ];
  const lines = (sent: number) =>
    outcome(results, sent, "XD", ({ nickname }) => nickname).map(({ text }) => text);
  expect(lines(3)).toEqual([
    "Ada is in your XD save: Ada in box 3.",
    "Bo didn't come: Your party and PC boxes are full.",
    "1 more wasn't tried.",
  ]);
  // Only sent has grown: 5 sent less 2 results leaves 3, which takes the plural.
  expect(lines(5).at(-1)).toBe("3 more weren't tried.");
});
