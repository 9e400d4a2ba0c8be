import { existsSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { I386, writeProgram } from "../../../world/port/windows-program.ts";
import { needed, shieldToolchain, toolchainPrograms } from "./dll-placement.ts";

const linking = vi.hoisted(() => ({ works: true }));
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const linkSync: typeof fs.linkSync = (from, to) => {
    if (!linking.works) throw new Error("EXDEV");
    fs.linkSync(from, to);
  };
  return { ...fs, linkSync };
});

const GCC = "msys64/mingw64/lib/gcc/x86_64-w64-mingw32/16.2.0";
const BIN = "msys64/mingw64/bin";

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "dlls-"));
  writeProgram(at(`${GCC}/cc1.exe`), ["libgmp.dll", "msys-2.0.dll", "KERNEL32.dll"]);
  writeProgram(at(`${BIN}/libGMP.dll`), ["libwinpthread-1.dll"]);
  writeProgram(at(`${BIN}/libwinpthread-1.dll`), ["libgmp.dll"]);
  writeProgram(at(`${BIN}/msys-2.0.dll`));
  writeProgram(at("Windows/System32/LIBWINPTHREAD-1.dll"));
  writeProgram(at("Windows/System32/kernel32.dll"));
  writeFileSync(at(`${GCC}/text.exe`), "no program");
});
afterEach(() => {
  linking.works = true;
  rmSync(folder, { recursive: true });
});

const shielded = (place?: boolean) =>
  shieldToolchain(at("msys64"), { place, environment: { SystemRoot: at("Windows") } });

test.each([true, false])("the compiler gets its own DLLs beside it, once; by hard links: %s", (links) => {
  linking.works = links;
  utimesSync(at(`${BIN}/libGMP.dll`), 1000, 1000.1234);
  const conflicts = [at("Windows/System32/LIBWINPTHREAD-1.dll")];
  expect(shielded(false)).toEqual({ placed: [], conflicts, errors: [] });
  expect(shielded()).toEqual({ placed: ["libGMP.dll", "libwinpthread-1.dll"], conflicts, errors: [] });
  expect(statSync(at(`${GCC}/libGMP.dll`)).nlink).toBe(links ? 2 : 1);
  expect(existsSync(at(`${GCC}/msys-2.0.dll`))).toBe(false);
  expect(shielded()).toEqual({ placed: [], conflicts, errors: [] });
});

test("a DLL that can't be placed doesn't keep the others from it", () => {
  writeProgram(at(`${GCC}/libGMP.dll/full`));
  const { placed, errors } = shielded();
  expect(placed).toEqual(["libwinpthread-1.dll"]);
  expect(errors).toEqual([expect.stringContaining(`libGMP.dll beside ${at(`${GCC}/cc1.exe`)}: `)]);
});

test("a DLL for another machine is passed over", () => {
  writeProgram(at("old/libgmp.dll"), [], I386);
  const { dlls } = needed(at(`${GCC}/cc1.exe`), [at("old"), at(BIN)])!;
  expect(dlls).toEqual([at(`${BIN}/libGMP.dll`), at(`${BIN}/libwinpthread-1.dll`)]);
});

test("the toolchain's programs are those away from its bin folder", () => {
  const programs = [
    "mingw64/x86_64-w64-mingw32/bin/AS.EXE",
    "mingw64/libexec/gcc/x86_64-w64-mingw32/16.2.0/ld.exe",
  ];
  for (const name of [...programs, "mingw64/bin/gcc.exe"]) writeProgram(at(`msys64/${name}`));
  const found = toolchainPrograms(at("msys64"));
  expect(found.sort()).toEqual(
    [...programs.map((name) => at(`msys64/${name}`)), at(`${GCC}/cc1.exe`), at(`${GCC}/text.exe`)].sort(),
  );
});
