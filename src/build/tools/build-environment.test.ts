/*
 * Checks the environment that environmentAtRoot builds for Linux, Windows and macOS, and the paths
 * that repairGccSpecs writes. Each test gets a fresh folder as the tools' root and creates in it
 * just the files whose presence or content decides the outcome. Base environment and platform are
 * passed as arguments, and toEqual also catches variables that shouldn't be there.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { environmentAtRoot } from "./build-environment.ts";
import { repairGccSpecs } from "./linux-tool-paths.ts";

let root: string;
beforeEach(() => {
  // The space in the name matters: TEKO_CLANG has to quote such a path, and GCC's specs have to
  // escape it.
  root = mkdtempSync(join(tmpdir(), "build tools-"));
});
afterEach(() => rmSync(root, { recursive: true }));

const write = (name: string, text = "") => {
  const file = join(root, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
};

test("Linux: the tools come before what the player has set", () => {
  // There is no "env" folder yet, so the base comes back as it was.
  expect(environmentAtRoot(root, { PATH: "/bin" }, "linux")).toEqual({ PATH: "/bin" });
  write("env/bin/g++");
  const env = join(root, "env");
  // The empty LIBRARY_PATH is dropped before joining, so no stray colon follows the tools' folder;
  // CPATH has a value and keeps it after the colon.
  expect(environmentAtRoot(root, { CPATH: "/mine", LIBRARY_PATH: "" }, "linux")).toEqual({
    PATH: `${env}/bin`,
    CC: `${env}/bin/gcc`,
    CXX: `${env}/bin/g++`,
    MAKE: "make",
    CMAKE_PREFIX_PATH: env,
    PKG_CONFIG_PATH: `${env}/lib/pkgconfig`,
    CPATH: `${env}/include:/mine`,
    LIBRARY_PATH: `${env}/lib`,
    TEKO_SDL_INC: `${env}/include/SDL2`,
    TEKO_CLANG: `"${env}/zig/zig" clang`,
    TEKO_CLANG_INC: `${env}/zig/lib/include`,
  });
});

test("Windows: one search path, no other Python's settings, and certificates that are there", () => {
  const msys = join(root, "msys64");
  // This bundle is looked at earlier than the one in usr, but it is empty, so the search has to go
  // on.
  write("msys64/mingw64/etc/ssl/cert.pem");
  const bundle = write("msys64/usr/ssl/certs/ca-bundle.crt", "certificates");
  // Windows ignores case in variable names, so odd spellings must be replaced or removed, not left
  // beside the new ones.
  const base = { Path: "C:\\Windows", pythonPath: "C:\\Other", PYTHONNOUSERSITE: "0", Ssl_Cert_File: "none" };
  expect(environmentAtRoot(root, base, "win32")).toEqual({
    PATH: `${msys}\\mingw64\\bin;${msys}\\usr\\bin;C:\\Windows`,
    PYTHONNOUSERSITE: "1",
    SSL_CERT_FILE: bundle,
    MSYS2_ROOT: msys,
    MSYSTEM: "MINGW64",
    CHERE_INVOKING: "1",
    TEKO_CLANG: `"${msys}/llvm-mingw/bin/clang-19.exe"`,
    TEKO_CLANG_INC: `${msys}/llvm-mingw/lib/clang/19/include`,
  });
  // The player's MSYS2 folder wins over the one in the root, and TEKO_CLANG stays because the
  // bundled compiler isn't added then. Of PATH and Path, one entry may remain.
  const own = {
    TEKO_MSYS2_ROOT: "C:\\none",
    TEKO_CLANG: "mine",
    SSL_CERT_FILE: bundle,
    PATH: "a",
    Path: "b",
  };
  expect(environmentAtRoot(root, own, "win32")).toEqual({
    TEKO_MSYS2_ROOT: "C:\\none",
    TEKO_CLANG: "mine",
    SSL_CERT_FILE: bundle,
    PATH: "C:\\none\\mingw64\\bin;C:\\none\\usr\\bin;a",
    PYTHONNOUSERSITE: "1",
    MSYS2_ROOT: "C:\\none",
    MSYSTEM: "MINGW64",
    CHERE_INVOKING: "1",
  });
});

test("Windows: the compiler's own files lie where it can read their path", () => {
  // Any file will do: it makes msys64 exist, without which the base would be returned unchanged.
  write("msys64/usr/bin/git.exe");
  const readable = { TEMP: "C:\\Users\\Ann\\Temp", TMP: "D:\\Temp" };
  expect(environmentAtRoot(root, readable, "win32")).toMatchObject(readable);
  const foreign = { TEMP: "C:\\Users\\Łukasz\\Temp", Tmp: "C:\\Users\\Łukasz\\Temp" };
  const own = `${join(root, "msys64")}\\tmp`;
  expect(environmentAtRoot(root, foreign, "win32")).toMatchObject({ TEMP: own, Tmp: own });
});

test("macOS: the tools lead the search path once they are there", () => {
  const bare = environmentAtRoot(root, { PATH: "/mine" }, "darwin");
  expect(Object.keys(bare)).toEqual(["PATH"]);
  // This creates env/bin, the folder whose existence switches the tools on.
  write("env/bin/clang");
  const bin = join(root, "env/bin");
  expect(environmentAtRoot(root, { PATH: "/mine" }, "darwin")).toEqual({
    PATH: `${bin}:${bare.PATH}`,
    TEKO_BUILD_TOOLS_BIN: bin,
    TEKO_CLANG: `"${root}/env/zig/zig" clang`,
    TEKO_CLANG_INC: `${root}/env/zig/lib/include`,
    TEKO_OBJCOPY: `${bin}/llvm-objcopy`,
    TEKO_NM: `${bin}/llvm-nm`,
    TEKO_LLD: `${bin}/ld.lld`,
  });
});

test("GCC's own files name the tools' folder so that GCC can read it, and only once", () => {
  // Percent signs are doubled in specs, and "$&" would insert the matched text if it were used as
  // a plain replacement string.
  const prefix = join(root, "50% $& off");
  const named = "50% $& off/lib/gcc/x86_64/16/";
  const [specs, other] = [
    write(`${named}conda.specs`, `-rpath ${prefix}/lib`),
    write(`${named}notes`, `${prefix}/`),
  ];
  repairGccSpecs(prefix);
  // The second run must not escape again what the first has escaped.
  repairGccSpecs(prefix);
  const escaped = `${root.replace(" ", "\\ ")}/50%%\\ $&\\ off`;
  expect(readFileSync(specs, "utf8")).toBe(`-rpath ${escaped}/lib`);
  expect(readFileSync(other, "utf8")).toBe(`${prefix}/`);
});
