/*
 * Checks which folders are reported as unfit for a Windows build, and with what words: paths that
 * are too long, that hold & or ^, or that hold letters outside ASCII. The platform is passed in,
 * so the tests run on any system; only the last one needs real files, because that check reads a
 * script in the game's folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { longPathProblem, nonAsciiPathProblem, pathCharacterProblem } from "./path-problems.ts";

/**
 * A path of exactly `length` characters, filled up with x.
 */
const long = (length: number, start = "C:\\") => start.padEnd(length, "x");
const windows = { platform: "win32" as const };

test("a portable folder too deep for the compiler says how short it must be", () => {
  const folder = long(100);
  const place = { ...windows, folder, portable: true };
  // The game's folder lies 60 characters below the chosen one, so 150 - 60 = 90 is the limit, and
  // 259 - 90 = 169 is the depth.
  expect(longPathProblem(long(160, `${folder}\\`), place)).toEqual({
    folder,
    portable: true,
    length: 100,
    limit: 90,
    deepest: 169,
    message:
      "The Teko-Launcher-Portable folder's path is 100 characters long, more than the 90 Windows can build the game in, so the build would fail: Windows' compiler can't open paths of 260 characters or more, and the build reaches 169 characters deeper than this folder. Move the launcher and its Teko-Launcher-Portable folder together to a short folder such as C:\\Games, and open it from there.",
  });
  // Only 50 characters below, the limit is 100, which a folder of exactly 100 still meets.
  expect(longPathProblem(long(150, `${folder}\\`), place)).toBeNull();
  expect(longPathProblem(long(160, `${folder}\\`), { ...place, platform: "linux" })).toBeNull();
});

test("the tool set's folder counts only inside the chosen one", () => {
  const folder = long(100);
  const root = `${folder}\\game`;
  // The tool set lies 37 characters below, so 136 - 37 = 99 is stricter than the game's 150 - 5 =
  // 145.
  expect(longPathProblem(root, { ...windows, folder, msys: long(137, `${folder}\\`) })?.limit).toBe(99);
  expect(longPathProblem(root, { ...windows, folder, msys: long(200, "D:\\") })).toBeNull();
});

// In the second row the parent has neither character, so the game's own folder is named, and the
// repeated & is listed once.
test.each([
  ["C:\\A&B\\game", false, "The folder holding the setup files", "& in it", "reads it as"],
  ["C:\\A\\g&a^me&", false, "The game folder", "& or ^ in it", "reads them as"],
  ["C:\\A^B\\game", true, "The Teko-Launcher-Portable folder", "^ in it", "Move the launcher"],
])("%s breaks Windows' command prompt", (root, portable, ...said) => {
  const problem = pathCharacterProblem(root, { ...windows, portable });
  for (const words of said) expect(problem?.message).toContain(words);
  expect(pathCharacterProblem("C:\\Games\\game", windows)).toBeNull();
});

test("letters outside ASCII matter only to a port that links by full paths", () => {
  const root = join(mkdtempSync(join(tmpdir(), "folders-")), "Pokémon é 🎮");
  mkdirSync(join(root, "tools"), { recursive: true });
  const problem = () => nonAsciiPathProblem(root, { ...windows, folder: tmpdir() });
  // Without a tools/link.py there is nothing to object to.
  expect(problem()).toBeNull();
  writeFileSync(join(root, "tools/link.py"), "link(objects)");
  expect(problem()).toMatchObject({ kind: "non-ascii", characters: ["é", "🎮"], name: "The game folder" });
  expect(problem()?.message).toContain('its last step would fail with "cannot find". Choose a folder whose');
  // The word link_cwd in the script is what lifts the objection.
  writeFileSync(join(root, "tools/link.py"), "link(objects, link_cwd)");
  expect(problem()).toBeNull();
  rmSync(root, { recursive: true });
});
