/*
 * Puts made-up disc images through `validateRom` and compares what the player is told, then checks
 * how the main program is copied out, how a checkout is recognised and which renderers a platform
 * offers. The images are written into one temporary folder, under a new number each time. Most
 * refusals carry `noReport`, since choosing another file cures them; a cut-short image is the
 * exception and may be reported.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { mainProgram, writeDisc } from "../../world/discs/disc.ts";
import { dependencyPaths } from "../settings/game-paths.ts";
import { gameArch, platformInfo } from "../settings/platform.ts";
import { isPort } from "./checkout.ts";
import { placeMainDol, type Refusal, validateRom } from "./disc-check.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "disc-check-"));
});
afterAll(() => rmSync(folder, { recursive: true }));

function refused(file: unknown, game = "colosseum"): Partial<Refusal> & { message: string } {
  try {
    validateRom(file, game);
  } catch (error) {
    return error as Refusal;
  }
  // Stands outside the `try`, so that an accepted disc fails the test instead of being caught and
  // returned as a refusal.
  throw new Error("The disc was accepted.");
}

let made = 0;
const disc = (contents: Parameters<typeof writeDisc>[1] = {}) =>
  writeDisc(join(folder, `${made++}.iso`), contents);
const OWN = "Choose a copy of your own North American Pokémon Colosseum disc (GC6E01) as an ISO or GCM file.";

describe("the player's disc", () => {
  test("the game's own plain image is taken, by its absolute path", () => {
    const file = disc();
    expect(validateRom(relative(process.cwd(), file))).toBe(file);
    expect(validateRom(disc({ game: "xd" }), "xd")).toBeTruthy();
  });

  test("a file that isn't there or isn't a file says what to do", () => {
    expect(refused("").message).toMatch(/^Choose your Pokémon Colosseum disc file first/);
    expect(refused(join(folder, "gone.iso")).message).toContain(
      `isn't at ${join(folder, "gone.iso")} any more.`,
    );
    // This path goes through a file as if it were a folder, so `statSync` may fail with ENOTDIR;
    // `requireFile` treats that like a missing file.
    expect(refused(join(disc(), "inside.iso"))).toMatchObject({ noReport: true });
    expect(refused(folder).message).toMatch(/^Choose a game disc file, not a folder/);
  });

  test.each([
    [{ gameId: "GC6P01" }, `This is the European release of Pokémon Colosseum (GC6P01). ${OWN}`],
    [
      { gameId: "GXXJ01" },
      `This is the Japanese release of Pokémon XD: Gale of Darkness (GXXJ01), not Pokémon Colosseum. ${OWN}`,
    ],
    [{ gameId: "GALE01", title: "Melee" }, `This is "Melee" (GALE01), not Pokémon Colosseum. ${OWN}`],
    [{ gameId: "GALE01", title: "" }, `This is another game (GALE01), not Pokémon Colosseum. ${OWN}`],
    [
      { revision: 1 },
      `This is revision 1 of Pokémon Colosseum; the game needs the original release (GC6E01, revision 0). ${OWN}`,
    ],
  ])("another disc is named: %j", (contents, message) => {
    const error = refused(disc(contents));
    expect(error).toMatchObject({ message, noReport: true });
    // The Japanese XD disc gets no `otherGame` either: `otherDisc` sets it only for a known disc
    // without a region to name, such as XD's own release.
    expect(error).not.toHaveProperty("otherGame");
  });

  test("the other game's own disc says which game to choose", () => {
    expect(refused(disc({ game: "xd" }))).toMatchObject({
      message: `This is Pokémon XD: Gale of Darkness (GXXE01), not Pokémon Colosseum. Choose XD on the Play page to play it. ${OWN}`,
      otherGame: "xd",
    });
  });

  test("other formats are refused, a readable CISO too", () => {
    expect(refused(disc({ layout: "ciso" })).message).toMatch(
      /^This is a CISO file.* In Dolphin, right-click/,
    );
    // The name says nothing of the format; the opening letters WBFS do. This format is in
    // `THEN_OWN_DISC`, so the request for the player's own disc follows, unlike for a CISO.
    const other = join(folder, "other.bin");
    writeFileSync(other, "WBFS, and more");
    expect(refused(other).message).toBe(`This is a Wii disc file, not a GameCube one. ${OWN}`);
  });

  test("an image that is cut short is told by what it lacks, and may be reported", () => {
    // Three MiB of contents make the image slightly larger than that. Cutting off one MiB leaves a
    // size that rounds to 2 MB against the 3 MB needed.
    const file = disc({ files: { "a.bin": new Uint8Array(3 * 1048576) } });
    const whole = statSync(file).size;
    validateRom(file);
    truncateSync(file, whole - 1048576);
    const error = refused(file);
    expect(error.message).toMatch(/^This game disc file is incomplete: it's 2 MB, but the game needs 3 MB\./);
    expect(error.noReport).toBeUndefined();
    // Enough is left to pass the checks of id and revision, but not to work out the size needed,
    // so `needed` is null and the message gives no sizes.
    truncateSync(file, 0x500);
    expect(refused(file).message).toMatch(/^This game disc file is incomplete or damaged\./);
  });
});

test("the main program is copied out once, and a stale copy replaced", () => {
  const program = mainProgram({ address: 0x80003100, bytes: new Uint8Array(64).fill(9) });
  const file = disc({ program });
  const target = placeMainDol(folder, file);
  expect(target).toBe(join(folder, "deps/colosseum-decomp/orig/GC6E01/sys/main.dol"));
  expect(new Uint8Array(readFileSync(target))).toEqual(program);
  const { ino } = statSync(target);
  placeMainDol(folder, file);
  // The same inode number shows that a copy with equal bytes was left alone. Cut to 10 bytes, it
  // no longer equals the disc's program and is written again.
  expect(statSync(target).ino).toBe(ino);
  truncateSync(target, 10);
  placeMainDol(folder, file);
  expect(readFileSync(target)).toHaveLength(program.length);
});

test("a port checkout is known by its files, its game's decompilation among them", () => {
  const root = join(folder, "checkout");
  const { decomp } = dependencyPaths(root, "xd");
  mkdirSync(join(root, "tools"), { recursive: true });
  mkdirSync(decomp, { recursive: true });
  for (const file of ["build.sh", "run.sh", "tools/befix.py"]) writeFileSync(join(root, file), "");
  expect(isPort(root, "xd")).toBe(false);
  writeFileSync(join(decomp, "configure.py"), "");
  expect(isPort(root, "xd")).toBe(true);
  expect(isPort(root, "colosseum")).toBe(false);
  expect(isPort("")).toBe(false);
});

test("Metal comes first only where the game runs on Apple Silicon itself", () => {
  expect(platformInfo("darwin", gameArch("arm64", {})).renderers).toEqual(["metal", "vulkan", "opengl"]);
  // Under Rosetta the game doesn't run as an arm64 program, and Metal leaves the list altogether
  // rather than moving down it.
  expect(platformInfo("darwin", gameArch("arm64", { rosetta: true })).renderers).toEqual([
    "vulkan",
    "opengl",
  ]);
  expect(platformInfo("win32")).toMatchObject({ id: "windows", renderers: ["vulkan", "opengl"] });
  expect(() => platformInfo("freebsd")).toThrow("This port does not support freebsd.");
});
