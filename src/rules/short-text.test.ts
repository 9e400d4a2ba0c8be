/*
 * Checks that shortText strips or replaces disruptive characters and cuts only between whole
 * letters.
 */
import { expect, test } from "vitest";
import { shortText } from "./short-text.ts";

// The family emoji fills units 5 to 12, so a cut at 8 falls back to 5.
test.each([
  ["a right-to-left mark can't turn the sentence around a name", "\u202etnuoy\u2066", "tnuoy"],
  ["nothing in a name is a command to the games", "A\uffffB", "A B"],
  ["a line stays one line", "A\nB\u2028C", "A B C"],
  ["no emoji is cut in two", `${"x".repeat(5)}👨‍👩‍👧`, "xxxxx"],
  ["nor is a name of other letters changed", "يوسف לוי", "يوسف לוי"],
  ["only a text is one", ["name"], ""],
])("%s", (_, sent, shown) => expect(shortText(sent, 8)).toBe(shown));
