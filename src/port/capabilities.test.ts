/*
 * Writes made-up executables into a temporary folder and checks which features onlineFeatures and
 * battleVersion read from them. The tests share that folder and a counter that dates the builds,
 * and a build replaces the game's earlier one. The first test needs the folder without an XD
 * build, so it has to run before the others.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, describe, expect, test } from "vitest";
import { binaryPath } from "../settings/game-paths.ts";
import type { GameId } from "../settings/games.ts";
import { battleVersion, onlineFeatures } from "./capabilities.ts";

const root = mkdtempSync(join(tmpdir(), "capabilities-"));
afterAll(() => rmSync(root, { recursive: true }));

/**
 * Seconds, raised for each build. onlineFeatures keeps its answer while the modification time is
 * the same, so two builds with one time would give the first one's features twice.
 */
let built = 1000;
/** A program with these texts, each at its place or one after another. */
function build(id: GameId, texts: string[] | Record<number, string>, size = 4096): void {
  // The filler byte occurs in none of the texts, so it can't complete one by chance.
  const program = Buffer.alloc(size, 0x90);
  let next = 100;
  for (const [place, text] of Object.entries(texts)) {
    const at = Array.isArray(texts) ? next : Number(place);
    program.write(`${text}\0`, at, "latin1");
    next = at + text.length + 1;
  }
  const file = binaryPath(root, process.platform, id);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, program);
  utimesSync(file, ++built, built);
}
/**
 * Comparing with true leaves out battle, which is a number or null. The names come in the order of
 * MARKERS, with crossplay last.
 */
const able = (id: GameId) =>
  Object.entries(onlineFeatures(root, id))
    .filter(([, can]) => can === true)
    .map(([name]) => name);

describe("what a game can do", () => {
  test("is nothing before it is built, and read again after each build", () => {
    expect([able("xd"), onlineFeatures(root, "xd").battle]).toEqual([[], null]);
    build("xd", ["online: Pokemon XD"]);
    expect(able("xd")).toEqual(["story", "members"]);
    // The second text begins with XD's marker for rules; together with story, which XD always has,
    // that gives crossplay.
    build("xd", ["online: Pokemon XD", "online: crossplay %s", "online: battle version 12;"]);
    expect(able("xd")).toEqual(["story", "members", "rules", "crossplay"]);
    expect(onlineFeatures(root, "xd").battle).toBe(12);
  });

  test("is read from XD's own texts in XD's game", () => {
    const colosseum = ["online: turn timer", "online: picks, ", "online: spectating", "battles as hero"];
    build("colosseum", colosseum);
    expect(able("colosseum")).toEqual(["timers", "picks", "platinum", "spectate", "looks"]);
    // Colosseum's texts inside an XD build must count for nothing, as XD has markers of its own.
    build("xd", ["online: Pokemon XD", ...colosseum]);
    expect(able("xd")).toEqual(["story", "members"]);
    build("xd", ["online: Pokemon XD", "online: XD turn timer", "online: XD side %d battles as hero"]);
    expect(able("xd")).toEqual(["story", "members", "timers", "looks"]);
  });

  test("is found wherever it stands, also across the pieces a file is read in", () => {
    const piece = 1024 * 1024;
    const mechanics = "Pokemon have later base stats, %u a hidden ability";
    // The text is 50 bytes long: a shift of 1 leaves one byte before the boundary, 49 leaves one
    // after it, and 60 puts it wholly before.
    for (const shift of [1, 20, 49, 60]) {
      build("colosseum", { 0: "TEKO_ONLINE", [piece - shift]: mechanics }, 2 * piece);
      expect(able("colosseum")).toEqual(["online", "platinum", "mechanics"]);
    }
    // The words before the number take 23 bytes, so that shift starts the number exactly at the
    // boundary, and 25 ends the semicolon there. The later version 8 must not replace the first.
    for (const shift of [1, 23, 25, 30]) {
      build(
        "colosseum",
        { [piece - shift]: "online: battle version 7;", [piece + 900]: "online: battle version 8;" },
        2 * piece,
      );
      expect(onlineFeatures(root, "colosseum").battle).toBe(7);
    }
    // The closing zero byte no longer fits and is dropped by the buffer's write, so the text ends
    // with the file's last byte.
    const end = "story teams: ";
    build("colosseum", { [4096 - end.length]: end });
    expect(able("colosseum")).toEqual(["platinum", "storyTeams"]);
  });
});

// One to six digits count, and only with a semicolon right after them: seven digits or a missing
// semicolon give null.
test.each([
  ["12; x", 12],
  ["123456;", 123456],
  ["1234567;", null],
  ["12", null],
  ["x;", null],
])("battle version %s is %s", (declared, version) => {
  const text = `\0online: battle version ${declared}`;
  expect(battleVersion(Buffer.from(text))).toBe(version);
});
