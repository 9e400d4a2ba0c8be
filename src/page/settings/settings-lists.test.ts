/*
 * Checks the list builders on plain values, without a page. The main concern is a chosen value
 * that is no longer on offer: it has to stay in the list, at the end, with a label that fits.
 */
import { expect, it } from "vitest";
import { channelChoices, displayChoices, languageChoices, resolutionChoices } from "./settings-lists.ts";

const labels = (choices: { label: string }[]) => choices.map(({ label }) => label);

it("offers the sizes this screen can show, and keeps a chosen one it can't", () => {
  // Exactly as large as the second size, so this also proves that an equal width and height still
  // fit.
  const screen = { width: 1600, height: 900 };
  expect(labels(resolutionChoices("desktop", screen))).toEqual([
    "Desktop (1600×900)",
    "1280×720",
    "1600×900",
  ]);
  expect(resolutionChoices("3840x2160", screen).at(-1)).toEqual({ value: "3840x2160", label: "3840×2160" });
});

it("keeps a choice that is no longer offered, and says so", () => {
  // Only the two fixed entries, since "primary" is one of them and names no numbered monitor.
  expect(displayChoices("primary")).toHaveLength(2);
  expect(labels(displayChoices("monitor7")).at(-1)).toBe("Monitor 7 (chosen in the game)");

  const languages = [
    { code: "en", name: "English" },
    { code: "pt", name: "Português", local: true },
  ];
  expect(labels(languageChoices(languages, "fr", "XD"))).toEqual([
    "English",
    "Português (your folder)",
    "fr (English in XD)",
  ]);
  // With no languages English stands in, and as it is also the default choice, nothing is added as
  // missing.
  expect(labels(languageChoices([]))).toEqual(["English"]);

  const stable = { id: "stable", label: "Stable", detail: "Released versions" };
  expect(channelChoices([stable], "pr-12")).toEqual([
    { value: "stable", label: "Stable", title: "Released versions" },
    { value: "pr-12", label: "pr-12 (no longer available)", title: "" },
  ]);
});
