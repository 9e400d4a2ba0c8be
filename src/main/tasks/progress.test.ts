/*
 * Checks how raw program output becomes short progress texts and failure reasons.
 * `cleanOutputLine` and `activityFromLine` judge each line alone, while a reader from
 * `createActivityReader` remembers earlier steps, so its lines must come in order. `failureReason`
 * takes a whole output and picks one explanation.
 */
import { describe, expect, test } from "vitest";
import { activityFromLine, cleanOutputLine, createActivityReader, failureReason } from "./progress.ts";

const ESC = "\u001b";

test("terminal escapes are taken out", () => {
  // The title ends with a bell and the link with escape and backslash, so both endings are
  // covered.
  expect(cleanOutputLine(`${ESC}]0;title\u0007${ESC}[1;31mred${ESC}[0m ${ESC}]8;;x${ESC}\\link`)).toBe(
    "red link",
  );
});

// Percentages round down: 1234 of 5000 is 24.68 and gives 24. "[0/0] [ 50%]" matches the step rule
// first, which refuses a zero total, so the 50% behind it is never read.
test.each<[line: string, detail: string | null, percent?: number | null]>([
  ["mirror: reused", "Reusing the game's prepared source"],
  ["game objs 12", "Finishing setup"],
  ["ninja: no work to do.", "Finishing setup"],
  ["[1234/5000] Compiling x.c", "Building your game · 1,234 of 5,000 steps", 24],
  ["[ 3 / 4 ] generating link syms", "Finishing the game build · 3 of 4 steps", 75],
  ["[5/4] Compiling", null],
  ["[0/0] [ 50%] Building", null],
  ["[ 50%] Building C object", "Building your game", 50],
  [`${ESC}[32m[100%] Linking C executable${ESC}[0m`, "Finishing the game build", 100],
  ["Receiving objects:  42% (1/2)", "Downloading files", 42],
  ["Resolving deltas: 7%", "Preparing downloaded files", 7],
  ["Texture download: 1234567/12000000 bytes", "Downloading HD textures · 1.2 MB of 12 MB", 10],
  ["Texture download: 1234567890/0 bytes", "Downloading HD textures · 1,234.6 MB downloaded"],
  ["Texture download: 2/1 bytes", null],
  ["Installing HD textures: 1500/6000", "Installing HD textures · 1,500 of 6,000", 25],
  ["Installed 6000 textures", "HD textures installed", 100],
  ["Making models for 386 Pokémon", "Making Battle Revolution assets", 0],
  ["Made 1000 of 2000 Pokémon", "Making Battle Revolution assets · 1000 of 2000 Pokémon", 50],
  ["-- Configuring done", "Getting your game ready"],
  ["Applying patch", "Preparing game files"],
  ["hello", null],
  ["", null],
])("%s", (line, detail, percent = null) => {
  expect(activityFromLine(line)).toEqual(detail && { detail, percent });
});

test("a build's three runs fill one bar that never moves back", () => {
  const read = createActivityReader();
  const bar = (line: string) => read(line)?.percent;
  expect(["[1/500] a", "[500/500] b"].map(bar)).toEqual([0, 60]);
  // A count below the previous one moves on to the next stage, here 60 to 90, so 50 of 100 gives
  // 75.
  expect(["[1/100] a", "[50/100] b", "[100/100] c"].map(bar)).toEqual([60, 75, 90]);
  // The last stage runs from 90 to 100. After it, 1 of 900 works out as 90, and the bar stays at
  // 100.
  expect(["[1/10] a", "[10/10] b", "[1/900] more"].map(bar)).toEqual([91, 100, 100]);
  expect(read("[901/9000] Linking")?.detail).toBe("Finishing the game build");
});

describe("why a task failed", () => {
  test.each<[what: string, lines: string[], reason: string]>([
    [
      "the failed step's own error, not Ninja's words around it",
      [
        "[1/2] cc a.c",
        "FAILED: a.o",
        "cc -Werror -c a.c -o a.o",
        "a.c:3:1: error: no semicolon.",
        "1 error generated.",
        "ninja: build stopped: subcommand failed.",
      ],
      "a.c:3:1: error: no semicolon",
    ],
    [
      "CMake's message, up to its call stack",
      [
        "-- ok",
        "CMake Error at CMakeLists.txt:3 (message):",
        "  SDL is",
        "  too old.",
        "Call Stack (most recent):",
        "x",
      ],
      "SDL is too old",
    ],
    ["the last line that explains", ["fatal: no remote", "make: *** [all] Error 1"], "fatal: no remote"],
    ["the last line when none explains", ["one", "ninja: build stopped"], "ninja: build stopped"],
    ["nothing without output", ["", " "], ""],
    ["a long one cut", [`error ${"x".repeat(393)}.${"y".repeat(300)}`], `error ${"x".repeat(393)}`],
  ])("is %s", (_, lines, reason) => {
    // In the long row, "error " and 393 letters make 399 characters. The full stop is the 400th,
    // so it survives the cut and is then stripped.
    expect(failureReason(lines)).toBe(reason);
  });
});
