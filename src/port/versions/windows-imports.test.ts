import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { I386, writeProgram, X64 } from "../../../world/port/windows-program.ts";
import { imports, unresolved } from "./windows-imports.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "programs-"));
});
afterAll(() => rmSync(folder, { recursive: true }));

const program = (name: string, dlls: string[], machine?: number) =>
  writeProgram(join(folder, name), dlls, machine);

test("a program's imports are read from its headers", () => {
  const dlls = ["SDL2.dll", "KERNEL32.dll"];
  expect(imports(program("a.exe", dlls))).toEqual({ machine: X64, dlls });
  expect(imports(program("b.exe", dlls, I386))).toEqual({ machine: I386, dlls });
  writeFileSync(join(folder, "text.exe"), "MZ, but only a text");
  expect([imports(join(folder, "text.exe")), imports(join(folder, "none.exe"))]).toEqual([null, null]);
});

test("a game misses what neither its folder nor Windows has", () => {
  const game = program("build/game.exe", ["SDL2.dll", "api-ms-win-crt.dll", "kernel32.dll", "Wrong.dll"]);
  program("build/sdl2.DLL", ["libdeep.dll"]);
  program("build/wrong.dll", [], I386);
  program("windows/System32/KERNEL32.DLL", []);
  const environment = { SystemRoot: join(folder, "windows") };
  expect(unresolved(game, [dirname(game)], { environment })).toEqual(["wrong.dll", "libdeep.dll"]);
  expect(unresolved(join(folder, "none.exe"), [], { environment })).toBeNull();
});
