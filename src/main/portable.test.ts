import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { PORTABLE_FOLDER } from "./folders.ts";
import {
  copyScripts,
  findDisc,
  relocated,
  removeOldUnpacked,
  resolvedPaths,
  root,
  storedPaths,
} from "./portable.ts";

let home: string;
let base: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "portable-"));
  base = join(home, PORTABLE_FOLDER);
  mkdirSync(base);
});

test("only the Windows portable program has a portable folder", () => {
  const env = { PORTABLE_EXECUTABLE_DIR: home };
  expect(root(env, "win32")).toBe(base);
  expect(root(env, "linux")).toBeNull();
  expect(root({}, "win32")).toBeNull();
});

test("paths inside the folder follow it to another place; others stay", () => {
  const config = {
    repo: base,
    rom: join(base, "disc.iso"),
    usumRom: join(home, "beside.3ds"),
    previousInstall: { repo: join(base, "old"), rom: "" },
    games: { xd: { repo: join(base, "game-xd"), installRoot: null } },
    gba: { bios: join(base, "bios.bin"), sockets: { 2: { save: join(base, "a.sav"), rom: "" } } },
    settings: { rom: "untouched" },
  };
  const stored = storedPaths(config, base);
  expect(stored).toMatchObject({
    repo: ".",
    rom: "disc.iso",
    usumRom: join(home, "beside.3ds"),
    previousInstall: { repo: "old", rom: "" },
    games: { xd: { repo: "game-xd" } },
    gba: { bios: "bios.bin", sockets: { 2: { save: "a.sav" } } },
  });
  const moved = join(home, "elsewhere", PORTABLE_FOLDER);
  expect(resolvedPaths(stored, moved)).toMatchObject({
    repo: moved,
    rom: join(moved, "disc.iso"),
    games: { xd: { repo: join(moved, "game-xd") } },
  });
  expect(storedPaths(config, null)).toBe(config);
});

test("a recorded path is found again after the folder moved", () => {
  writeFileSync(join(base, "tools"), "");
  expect(relocated(`E:\\Games\\${PORTABLE_FOLDER.toLowerCase()}\\tools`, base)).toBe(join(base, "tools"));
  expect(relocated(`/old/${PORTABLE_FOLDER}/x/${PORTABLE_FOLDER}/tools`, base)).toBe(join(base, "tools"));
  for (const path of [join(base, "tools"), `/old/${PORTABLE_FOLDER}/gone`, "/old/tools", "tools"]) {
    expect(relocated(path, base)).toBe(path);
  }
});

test("a disc in the folder wins over one beside it, and refused ones are passed over", () => {
  for (const file of ["b.ISO", "a.iso", "notes.txt"]) writeFileSync(join(base, file), file);
  writeFileSync(join(home, "beside.gcm"), "beside.gcm");
  const accepting = (wanted: string) => (path: string) => {
    if (readFileSync(path, "utf8") !== wanted) throw new Error("Not this one.");
    return path;
  };
  expect(findDisc(base, accepting("b.ISO"))).toBe(join(base, "b.ISO"));
  expect(findDisc(base, accepting("beside.gcm"))).toBe(join(home, "beside.gcm"));
  expect(findDisc(base, accepting("notes.txt"))).toBeNull();
});

test("what earlier starts have left unpacked goes, and nothing else of the temporary folder", async () => {
  const unpacked = (folder: string, program = "Quarn Launcher.exe") => {
    mkdirSync(join(home, folder, "app"), { recursive: true });
    writeFileSync(join(home, folder, "app", program), "");
    return join(home, folder, "app", program);
  };
  unpacked("nsa1B2C.tmp");
  unpacked("nsb0000.tmp", "Other.exe");
  unpacked("Quarn");
  await removeOldUnpacked(unpacked("nsq9F21.tmp"));
  expect(readdirSync(home).sort()).toEqual(["Quarn", PORTABLE_FOLDER, "nsb0000.tmp", "nsq9F21.tmp"]);
});

test("scripts survive the loss of the folder they came from", () => {
  const from = join(home, "resources");
  mkdirSync(join(from, "inner"), { recursive: true });
  writeFileSync(join(from, "a.sh"), "one");
  writeFileSync(join(from, "inner", "b.py"), "two");
  const copy = copyScripts(from, base)!;
  renameSync(from, `${from}.gone`);
  expect(copyScripts(from, base)).toBe(copy);
  expect(readFileSync(join(copy, "inner", "b.py"), "utf8")).toBe("two");
  // A folder stands where the script should go: the others are copied all the same.
  renameSync(`${from}.gone`, from);
  mkdirSync(join(copy, "0.sh", "in the way"), { recursive: true });
  writeFileSync(join(from, "0.sh"), "blocked");
  writeFileSync(join(from, "a.sh"), "new");
  copyScripts(from, base);
  expect(readFileSync(join(copy, "a.sh"), "utf8")).toBe("new");
});
