/*
 * Checks how discs and ROMs are told from other files, and that clearing or moving a folder never
 * costs one. Header tests pass bytes straight to `looksLikeRom`; the others build small trees in a
 * temporary folder, run a removal or a move on them, and compare the returned paths with what is
 * left on the drive. Each test gets a fresh folder, so the trees can reuse names such as `old`.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { carryRoms, looksLikeRom, removeKeepingRoms, romsIn } from "./keep-discs.ts";

/** Another program holds every file of this name open. */
vi.mock(import("node:fs/promises"), async (original) => {
  const fs = await original();
  const unlink = async (path: Parameters<typeof fs.unlink>[0]) => {
    // Only the promise version of `unlink` fails, and the other calls stay real. The clean-up
    // after each test uses `rmSync` from `node:fs`, so it can still delete this file.
    if (String(path).endsWith("held.dll")) throw Object.assign(new Error("EPERM: held"), { code: "EPERM" });
    return fs.unlink(path);
  };
  return { ...fs, unlink };
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "keep-discs-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A header with these bytes, in hexadecimal, at these places. */
function header(places: Record<number, string>, size = 0x200): Buffer {
  const bytes = Buffer.alloc(size);
  // Places are decimal here, while `looksLikeRom` counts in hexadecimal: 28 is 0x1c and 260 is
  // 0x104.
  for (const [at, hex] of Object.entries(places)) bytes.write(hex, Number(at), "hex");
  return bytes;
}

function write(name: string, content: string | Buffer = "x"): string {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

const listed = (path = folder) => (readdirSync(path, { recursive: true }) as string[]).sort();
/**
 * Exactly the smallest size whose bytes are read; one byte less and `isRom` would answer false
 * without opening it.
 */
const DISC = header({ 28: "c2339f3d" }, 128 * 1024);
const text = (value: string) => Buffer.from(value).toString("hex");

test.each([
  ["GameCube", { 28: "c2339f3d" }],
  ["Wii", { 24: "5d1c9ea3" }],
  ["Game Boy Advance", { 4: "24ffae51699aa221", 178: "96" }],
  ["DS", { 192: "24ffae51699aa221" }],
  ["Game Boy", { 260: "ceed6666cc0d000b" }],
  ["3DS", { 256: text("NCSD") }],
  ["3DS title", { 256: text("NCCH") }],
  ["3DS installable", { 0: "20200000" }],
  ["GCZ", { 0: "01c00bb1" }],
  ["RVZ", { 0: `${text("RVZ")}01` }],
  ["WIA", { 0: `${text("WIA")}01` }],
])("%s images are known by their first bytes", (_, places) => {
  expect(looksLikeRom(header(places as Record<number, string>))).toBe(true);
});

test("other and short headers are no disc", () => {
  // The Game Boy Advance logo counts only with 0x96 at 178, and RVZ only with a 01 byte after it.
  expect(looksLikeRom(header({ 4: "24ffae51699aa221" }))).toBe(false);
  expect(looksLikeRom(header({ 0: text("RVZ") }))).toBe(false);
  expect(looksLikeRom(Buffer.alloc(0))).toBe(false);
});

test("a folder goes but for its discs, the chosen files and the folders that lead to them", async () => {
  const outside = write("outside/own.iso");
  write("old/tools/a.txt");
  write("old/build/x/renamed.bin", DISC);
  write("old/build/small.ISO");
  write("old/build/x/renamed.sav");
  // Has a GameCube header but only 512 bytes and no ROM extension, so it goes.
  write("old/build/small.dat", header({ 28: "c2339f3d" }));
  write("old/Cards/card.raw");
  // Links are judged by themselves, not by their target: even one named `.iso` is unlinked, and
  // what it leads to stays.
  symlinkSync(outside, join(folder, "old/link.iso"));
  symlinkSync(dirname(outside), join(folder, "old/linked"));

  const keep = [join(folder, "old/CARDS")];
  const { gone, kept } = await removeKeepingRoms(join(folder, "old"), { keep, platform: "win32" });
  expect(gone).toBe(false);
  // The chosen folder counts once and isn't entered; the other three are the `.ISO`, the `.bin`
  // and the `.sav`.
  expect(kept).toHaveLength(4);
  const inBuild = ["build", "build/small.ISO", "build/x", "build/x/renamed.bin", "build/x/renamed.sav"];
  expect(listed(join(folder, "old"))).toEqual(["Cards", "Cards/card.raw", ...inBuild]);
  expect(existsSync(outside)).toBe(true);

  write("older/only.txt");
  expect(await removeKeepingRoms(join(folder, "older"))).toEqual({ gone: true, kept: [] });
  expect(existsSync(join(folder, "older"))).toBe(false);
});

test("a file another program holds fails the removal once everything else went", async () => {
  write("old/a/held.dll");
  write("old/a/b.txt");
  const disc = write("old/z/disc.iso");
  await expect(removeKeepingRoms(join(folder, "old"))).rejects.toMatchObject({
    message: "EPERM: held",
    keptRoms: [disc],
  });
  expect(listed(join(folder, "old"))).toEqual(["a", "a/held.dll", "z", "z/disc.iso"]);
});

test("a stopped removal leaves the rest", async () => {
  for (let n = 0; n < 9; n++) write(`old/${n}.txt`);
  let asked = 0;
  const shouldStop = () => ++asked > 4;
  // The first question is for `old` itself, the next three let a file go each, and the fifth
  // stops: 9 - 3 leaves 6. Once stopped, it isn't asked again.
  expect(await removeKeepingRoms(join(folder, "old"), { shouldStop })).toEqual({ gone: false, kept: [] });
  expect(listed(join(folder, "old"))).toHaveLength(6);
  expect(asked).toBe(5);
});

test("discs move to the same places in a new build, unless something is there", async () => {
  write("old/discs/a.iso", "old");
  write("old/b.gba", "old");
  write("new/b.gba", "new");
  const [from, to] = [join(folder, "old"), join(folder, "new")];
  expect(await carryRoms(from, to)).toEqual([
    { from: join(from, "discs/a.iso"), to: join(to, "discs/a.iso") },
  ]);
  expect(await romsIn(from)).toEqual([join(from, "b.gba")]);
  expect(await carryRoms(to, to)).toEqual([]);
});
