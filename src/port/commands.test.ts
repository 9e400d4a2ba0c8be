/*
 * Checks the program, arguments, folder and environment with which the port's outside commands are
 * built, and the probes that read what a checkout or a converter's output can do. Platform and
 * environment are passed in as plain values, so a Windows command can be compared on another
 * system. One temporary folder serves the whole run and doubles as the launcher's resources; files
 * written by one test stay there for later ones. A single test starts a process, to see how the
 * shell behaves while it builds.
 */
import { spawnSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { useFolders } from "../main/folders.ts";
import {
  buildCommand,
  gameRunCommand,
  pbrModelsCommand,
  pbrTextureCommand,
  textureCommand,
  usumModelsCommand,
} from "./commands.ts";
import { buildJobs, converterJobs, macAvailableMemory } from "./jobs.ts";
import { useLauncherScripts } from "./launcher-scripts.ts";
import { elfMatches, systemLibdrmAmdgpu, withSystemLibdrmAmdgpu } from "./libdrm.ts";
import { itemIconsReady, megaEffectFile, packsFileLimit, pbrOutdated } from "./probes.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "commands-"));
  useFolders({ resources: join(folder, "resources") });
});
afterAll(() => rmSync(folder, { recursive: true }));

function write(name: string, content: string | Uint8Array = ""): string {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

test("the build gets its script, the checkout and the game it is for", () => {
  const script = join(folder, "resources/scripts/build-colosseum.sh");
  // An inherited TEKO_GAME must not choose the game: `gameBuildEnvironment` drops "other", then
  // adds what the chosen game asks for, which is nothing for Colosseum and "xd" for XD.
  const env = { HOME: "/home/ann", TEKO_GAME: "other" };
  expect(buildCommand("/games/a & b", "linux", env)).toEqual({
    command: "/bin/sh",
    args: [script, "/games/a & b"],
    cwd: "/games/a & b",
    env: { HOME: "/home/ann" },
  });
  expect(buildCommand("/games/x", "linux", env, "xd").env).toEqual({ HOME: "/home/ann", TEKO_GAME: "xd" });
});

test("Windows runs the build in MSYS2's shell with one search path, and says when that is missing", () => {
  const msys = join(folder, "msys64");
  const env = { MSYS2_ROOT: msys, Path: "C:\\Windows" };
  expect(() => buildCommand("C:\\game", "win32", env)).toThrow(
    `The Windows build tools are missing. Install them at ${msys} or set MSYS2_ROOT.`,
  );
  // Comes after the failing call, which needs the shell to be absent. Off Windows a backslash is
  // an ordinary character, so this makes one oddly named file directly in `folder`.
  writeFileSync(`${msys}\\usr\\bin\\bash.exe`, "");
  const { command, args, env: given } = buildCommand("C:\\Users\\O'Brien\\game", "win32", env);
  expect(command).toBe(`${msys}\\usr\\bin\\bash.exe`);
  // MSYS2's programs would read the apostrophe in a folder's name as a quotation mark.
  expect(args.join(" ")).not.toMatch(/O'Brien/);
  expect(given).toEqual({
    TEKO_BUILD_SCRIPT: join(folder, "resources/scripts/build-colosseum.sh"),
    TEKO_BUILD_ROOT: "C:\\Users\\O'Brien\\game",
    MSYS2_ROOT: msys,
    PATH: `${msys}\\mingw64\\bin;${msys}\\usr\\bin;C:\\Windows`,
    MSYSTEM: "MINGW64",
    CHERE_INVOKING: "1",
  });
});

test.skipIf(process.platform === "win32")(
  "MSYS2's shell stays while it builds, so that Stop finds it",
  () => {
    const msys = join(folder, "msys64");
    writeFileSync(`${msys}\\usr\\bin\\bash.exe`, "");
    const { args, env } = buildCommand(folder, "win32", { MSYS2_ROOT: msys });
    // Prints its parent's process number and fails with 3. If `sh` took bash's place, that parent
    // would be the test process; the command's closing `exit` keeps bash alive and passes the 3
    // on.
    write("resources/scripts/build-colosseum.sh", 'echo "$PPID"; exit 3');
    // Stands in for MSYS2's path converter: called as `cygpath -u <path>`, it prints its second
    // argument, so the paths reach `sh` unchanged.
    chmodSync(write("bin/cygpath", '#!/bin/sh\necho "$2"'), 0o755);
    const PATH = `${join(folder, "bin")}:${process.env.PATH}`;
    const { pid, stdout, status } = spawnSync("bash", args, { env: { ...env, PATH }, encoding: "utf8" });
    expect([Number(stdout), status]).toEqual([pid, 3]);
  },
);

test("the game is started directly with its disc", () => {
  const library = "/usr/lib/libdrm_amdgpu.so.1";
  // Passing the library skips the search of this computer's own folders, which `gameRunCommand`
  // makes only when the argument is undefined.
  expect(gameRunCommand("/g", "/disc.iso", "linux", { LD_PRELOAD: "a.so b.so" }, library, "xd")).toEqual({
    command: "/g/build/xd",
    args: ["/disc.iso"],
    cwd: "/g",
    env: { LD_PRELOAD: `a.so:b.so:${library}` },
  });
  const windows = gameRunCommand("/g", "D:\\disc.iso", "win32", { Path: "C:\\Windows" });
  expect(windows.env).toEqual({ PATH: "C:\\msys64\\mingw64\\bin;C:\\Windows" });
  // A player's own copy of the library wins: `toBe` asks for the very same environment object, not
  // an equal one.
  const loaded = { LD_PRELOAD: "/own/libdrm_amdgpu.so.1" };
  expect(withSystemLibdrmAmdgpu(loaded, library)).toBe(loaded);
});

test("only a library for this processor is preloaded", () => {
  const elf = (bits: number, machine: number) => {
    const header = Buffer.alloc(64);
    header.write("\x7fELF", "latin1");
    header.set([bits, 1], 4);
    header.writeUInt16LE(machine, 18);
    return header;
  };
  // Differs from the lib64 file in its ELF class byte alone, 1 for 32-bit against 2 for 64-bit, so
  // matching the machine number isn't enough to be chosen.
  write("lib32/libdrm_amdgpu.so.1", elf(1, 0x3e));
  const found = write("lib64/libdrm_amdgpu.so.1", elf(2, 0x3e));
  const folders = ["none", "lib32", "lib64"].map((name) => join(folder, name));
  expect(systemLibdrmAmdgpu("x64", folders)).toBe(found);
  expect(systemLibdrmAmdgpu("arm64", folders)).toBeNull();
  expect(elfMatches(write("short", "\x7fELF"), "x64")).toBe(false);
});

test("the texture installer is given every part, then the patch", () => {
  const archive = (name: string) => ({
    url: `https://host.invalid/${name}`,
    sha256: name.repeat(64),
    size: 5,
  });
  const [a, b, p] = [archive("a"), archive("b"), archive("c")];
  const pin = { folder: "xd-upscale-4x", sha256: a.sha256, parts: [a, b], patch: { version: "1", ...p } };
  write("resources/data/xd-texture-pack.json", JSON.stringify(pin));
  const { command, args, cwd } = textureCommand("/g", "linux", {}, "xd");
  expect({ command, cwd }).toEqual({ command: "python3", cwd: "/g" });
  // The order is fixed: folder, first archive, name of the pack's folder, further archives, and
  // the patch last behind its flag. `slice(1)` leaves out the script's own path.
  expect(args.slice(1)).toEqual(
    [
      "/g/mods/textures",
      a.url,
      a.sha256,
      "5",
      "xd-upscale-4x",
      b.url,
      b.sha256,
      "5",
      "--patch",
      p.url,
    ].concat(p.sha256, "5"),
  );
  expect(() => textureCommand("/g", "linux", {})).toThrow("Pokémon Colosseum has no HD texture pack yet.");
  const work = join(folder, "models");
  // Has no `parts`, so `installerWords` makes its one archive from the pack's own url, sha256 and
  // size, and nothing follows the folder's name.
  const one = { version: "1", folder: "pbr-upscale-4x", unpacked: 1, ...a };
  expect(pbrTextureCommand(work, "linux", {}, one).args.slice(1)).toEqual([
    join(work, "textures"),
    a.url,
    a.sha256,
    "5",
    "pbr-upscale-4x",
  ]);
});

test("converters run as many workers as memory holds, or as the player says", () => {
  const command = pbrModelsCommand(
    "/g",
    "/pbr.iso",
    "/w",
    [1, 25],
    "linux",
    { PBR2PKX_JOBS: "3" },
    "/gc.iso",
  );
  expect(command).toEqual({
    command: "python3",
    args: ["/g/tools/pbr2pkx/make_models.py", "/pbr.iso", "/w", "1", "25"],
    cwd: "/g/tools/pbr2pkx",
    env: { PBR2PKX_JOBS: "3", PBR2PKX_GAMECUBE_DISC: "/gc.iso" },
  });
  // Here `withJobs` works the number out from this computer's processors and memory, so the test
  // can only ask for more than zero.
  const { env } = usumModelsCommand("/rom.3ds", "/w", [1], "linux", { USUM2PKX_JOBS: "" });
  expect(Number(env.USUM2PKX_JOBS)).toBeGreaterThan(0);
});

const GIB = 1024 ** 3;
test("jobs stay inside the computer's memory", () => {
  expect([buildJobs(16, 16 * GIB), buildJobs(8, GIB), buildJobs(1, 64 * GIB)]).toEqual([10, 2, 2]);
  expect([converterJobs(24, 20 * GIB), converterJobs(8, GIB), converterJobs(8, Number.NaN)]).toEqual([
    16, 1, 1,
  ]);
  const report = (lines: string) => `Mach Virtual Memory Statistics: (page size of 16384 bytes)\n${lines}`;
  const free = "Pages free:                1000.\n";
  // Free and file-backed pages are added, then multiplied by the page size in the heading: (1000 +
  // 2000) × 16384. Without the second count the answer is 0, not a partial sum.
  expect(macAvailableMemory(report(`${free}File-backed pages:   2000.\n`))).toBe(3000 * 16384);
  expect(macAvailableMemory(report(free))).toBe(0);
});

test("a copy of the launcher's scripts comes first, file by file", () => {
  const copied = write("copy/build-colosseum.sh");
  useLauncherScripts(join(folder, "copy"));
  expect(buildCommand("/g", "linux", {}).args[0]).toBe(copied);
  // The copied folder has no 3ds2pkx scripts, so this one still comes from the resources.
  expect(usumModelsCommand("/r", "/w", [], "linux", {}).cwd).toBe(join(folder, "resources/scripts/3ds2pkx"));
  // The choice outlives the test, so it is undone here for those that follow.
  useLauncherScripts(null);
});

test("what a checkout and a converter's output can do is read from their files", () => {
  // Each key is a version and its list the models remade in it. Model 25 is at version 2 but
  // listed under 3, so it's outdated until its file says 3; model 1 has no version file and stays
  // outdated; 150 is in no list. The 7 under "4" isn't a list and adds nothing.
  write("port/tools/pbr2pkx/remade.json", '{"remade": {"2": [1, 25], "3": [25], "4": 7}}');
  write("models/25/models-version.txt", "2\n");
  const numbers = [1, 25, 150];
  expect(pbrOutdated(join(folder, "port"), join(folder, "models"), numbers)).toEqual([1, 25]);
  write("models/25/models-version.txt", "3");
  expect(pbrOutdated(join(folder, "port"), join(folder, "models"), numbers)).toEqual([1]);
  expect(pbrOutdated(join(folder, "none"), join(folder, "models"), numbers)).toEqual([]);

  const effect = write("models/mega-evolution.bin", "MGFX\0\0\0\x04");
  expect(megaEffectFile(join(folder, "models"))).toBe(effect);
  write("models/mega-evolution.bin", "MGFX\0\0\0\x03");
  expect(megaEffectFile(join(folder, "models"))).toBeNull();
  write("icons/item-icons-version.txt", "1\n");
  expect(itemIconsReady(join(folder, "icons"))).toBe(true);

  // Must run before teko.h is written: without that header the limit is 512 MiB, and afterwards
  // the header's 640 counts.
  expect(packsFileLimit(join(folder, "port"))).toBe(512 * 1024 ** 2);
  write("port/host/teko.h", "#pragma once\n#define TEKO_PACKS_FILE_MIB 640 /* MiB */\n");
  expect(packsFileLimit(join(folder, "port"))).toBe(640 * 1024 ** 2);
});
