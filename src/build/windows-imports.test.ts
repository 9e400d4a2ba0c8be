/*
 * Writes tiny Windows programs into a temporary folder and checks what is read from them. One test
 * reads the machine and DLL names of single files; the other follows imports from a game through
 * its own folder and a made Windows folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { imports, unresolved } from "./windows-imports.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "programs-"));
});
afterAll(() => rmSync(folder, { recursive: true }));

const X64 = 0x8664;
const I386 = 0x14c;

/** A Windows program of headers alone: one section, at address 0x1000, holds its import table. */
function program(name: string, dlls: string[], machine = X64): string {
  // A DLL takes 20 bytes for its descriptor and 20 for its name, so a name may have 19 letters and
  // its zero. The last 20 bytes stay zero and end the descriptor list.
  const bytes = Buffer.alloc(0x400 + dlls.length * 40 + 20);
  const plus = machine === X64;
  // The signature at 0x80 takes 4 bytes and the file header 20, which gives 0x98.
  const optional = 0x98;
  const sections = optional + 240;
  bytes.write("MZ");
  bytes.writeUInt32LE(0x80, 0x3c);
  bytes.write("PE", 0x80);
  bytes.writeUInt16LE(machine, 0x84);
  bytes.writeUInt16LE(1, 0x86);
  bytes.writeUInt16LE(240, 0x94);
  bytes.writeUInt16LE(plus ? 0x20b : 0x10b, optional);
  // The data directories start 16 bytes later in a 64-bit header; the import table is the second
  // entry, 8 bytes in.
  bytes.writeUInt32LE(0x1000, optional + (plus ? 112 : 96) + 8);
  bytes.writeUInt32LE(0x1000, sections + 12);
  bytes.writeUInt32LE(bytes.length - 0x400, sections + 16);
  // Address 0x1000 lies at file offset 0x400, so both count from the same start below.
  bytes.writeUInt32LE(0x400, sections + 20);
  for (const [n, dll] of dlls.entries()) {
    // Names follow the descriptors and the empty one: with two DLLs they start at 60 and 80.
    const at = (dlls.length + 1) * 20 + n * 20;
    bytes.writeUInt32LE(0x1000 + at, 0x400 + n * 20 + 12);
    bytes.write(`${dll}\0`, 0x400 + at, "latin1");
  }
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, bytes);
  return file;
}

test("a program's imports are read from its headers", () => {
  const dlls = ["SDL2.dll", "KERNEL32.dll"];
  expect(imports(program("a.exe", dlls))).toEqual({ machine: X64, dlls });
  expect(imports(program("b.exe", dlls, I386))).toEqual({ machine: I386, dlls });
  // The right first letters aren't enough: without the headers behind them the answer is null, as
  // for a file that doesn't exist.
  writeFileSync(join(folder, "text.exe"), "MZ, but only a text");
  expect([imports(join(folder, "text.exe")), imports(join(folder, "none.exe"))]).toEqual([null, null]);
});

test("a game misses what neither its folder nor Windows has", () => {
  const game = program("build/game.exe", ["SDL2.dll", "api-ms-win-crt.dll", "kernel32.dll", "Wrong.dll"]);
  program("build/sdl2.DLL", ["libdeep.dll"]);
  program("build/wrong.dll", [], I386);
  program("windows/System32/KERNEL32.DLL", []);
  const environment = { SystemRoot: join(folder, "windows") };
  // sdl2.DLL is found despite its letter case, and its own import libdeep.dll is looked for too.
  // Wrong.dll is there but for another machine, so it counts as missing. The api-ms-win name isn't
  // reported, though no such file exists.
  expect(unresolved(game, [dirname(game)], { environment })).toEqual(["wrong.dll", "libdeep.dll"]);
  expect(unresolved(join(folder, "none.exe"), [], { environment })).toBeNull();
});
