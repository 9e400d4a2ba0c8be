/*
 * Runs the set-up against small tool archives from a local test server, then checks what lies on
 * the disk, which phases were reported and how often an archive was fetched. The server and its
 * archives are shared by all tests, while the folders, the release and the phases start anew for
 * each. Download counts are therefore compared with an earlier count, not with fixed numbers.
 */
import { execFileSync, spawn } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { makeResources } from "../../../world/port/releases.ts";
import { makeTools, toolFiles, type WorldTools } from "../../../world/port/tools.ts";
import { startServer, type WorldServer } from "../../../world/servers/server.ts";
import { eventually } from "../../../world/test-time.ts";
import { useFolders } from "../../main/folders.ts";
import { environment } from "./build-environment.ts";
import type { Inspection } from "./mac-report.ts";
import { pruneToolsets } from "./prune-tool-sets.ts";
import { legacyRootFor, missingTools, missingToolsMessage, privateReady, rootFor } from "./tool-files.ts";
import { changedPrograms, type PrepareOptions, prepare } from "./tool-sets.ts";
import { check, status } from "./tool-status.ts";

let server: WorldServer;
let tools: Record<"linux" | "win32" | "darwin", WorldTools>;
let folder: string;
let data: string;
let phases: string[];

beforeAll(async () => {
  server = await startServer();
  tools = {
    linux: makeTools(server),
    win32: makeTools(server, { platform: "win32" }),
    darwin: makeTools(server, { platform: "darwin" }),
  };
});
afterAll(() => server.close());

beforeEach(() => {
  // GCC's own files can't hold the space as it is.
  folder = mkdtempSync(join(tmpdir(), "tool sets-"));
  // Only named here, not created, because several tests check that a refused set-up never makes
  // it.
  data = join(folder, "data");
  phases = [];
  // No Windows data is released here, and the refusal of a win32 set-up further down depends on
  // that. The Windows tests release their own.
  release({ ...tools.linux.data, ...tools.darwin.data });
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const release = (catalogs: Record<string, unknown>) =>
  useFolders({ resources: makeResources(join(folder, "resources"), catalogs) });

/**
 * A program's exit code becomes part of the error, so a script that ends with 3 gives "Prepare
 * build tools failed: 3", which a test below expects.
 */
const run: PrepareOptions["run"] = (program, args, { env }) =>
  new Promise((done, fail) => {
    spawn(program, args, { env, stdio: "inherit" }).on("close", (code) =>
      code === 0 ? done(code) : fail(new Error(`Prepare build tools failed: ${code}`)),
    );
  });

const setUp = (options: Partial<PrepareOptions> = {}) =>
  prepare(data, {
    run,
    platform: "linux",
    arch: "x64",
    // Calls without a detail, such as a bare percentage, are left out, so the list doesn't vary
    // with the pace of a download.
    progress: (_, detail) => void (detail && phases.push(detail)),
    ...options,
  });

const left = () => readdirSync(join(data, "build-tools"));

test("the tools are downloaded, moved to their place and compile a program there", async () => {
  expect(status(data, "linux")).toEqual({ ready: false, mode: "missing" });
  expect(await setUp()).toEqual({ ready: true, mode: "private" });
  const root = rootFor(data, "linux");
  const { sha256, name } = tools.linux.asset;
  // No set with a fitting mark lies in the plain folder, so `rootFor` adds the first 12 digits of
  // the archive's hash to the name.
  expect(left()).toEqual([`linux-x64-${sha256.slice(0, 12)}`]);
  expect(JSON.parse(readFileSync(join(root, "ready.json"), "utf8"))).toEqual({
    toolset: "2026-01-01.1",
    platform: "linux",
    archiveSha256: sha256,
  });
  // The mask drops the file type bits and leaves the permissions: reading and writing for the
  // owner alone.
  expect(statSync(join(root, "ready.json")).mode & 0o777).toBe(0o600);
  const specs = readFileSync(join(root, "env/lib/gcc/x86_64-conda-linux-gnu/16.2.0/conda.specs"), "utf8");
  // The path must be that of the final folder, not of the one used for unpacking, and its space
  // must be escaped: "tool sets" is written as "tool\ sets".
  expect(specs).toContain(`-rpath ${root.replaceAll(" ", "\\ ")}/env/lib`);

  // `puts` gives a nonzero number on success here, which `!` turns into exit code 0. Any other
  // code would make `execFileSync` throw.
  writeFileSync(join(folder, "a.c"), '#include <stdio.h>\nint main(void) { return !puts("built"); }\n');
  const env = environment(data, process.env, "linux");
  // `$CC` is quoted as one program name, while `$TEKO_CLANG` goes through `eval`, so the shell
  // reads quotes and arguments inside it.
  execFileSync("sh", ["-c", '"$CC" a.c -o a && eval "$TEKO_CLANG a.c -o b"'], { cwd: folder, env });
  expect(execFileSync(join(folder, "b"), { encoding: "utf8" })).toBe("built\n");

  const downloads = server.count(`/${name}`);
  await setUp();
  expect(server.count(`/${name}`)).toBe(downloads);
});

test("lost files are named and the tools set up again in their place", async () => {
  await setUp();
  // As left by a launcher that was ended while it unpacked.
  mkdirSync(join(data, "build-tools", ".unpack-abc"));
  const root = rootFor(data, "linux");
  rmSync(join(root, "env/bin/ninja"));
  // The mark still fits this release, so the answer is a list of lost files and not the null of
  // tools that aren't installed.
  expect([missingTools(data, "linux"), privateReady(data, "linux")]).toEqual([["env/bin/ninja"], false]);
  phases = [];
  await setUp();
  expect(phases).toEqual([
    "The build tools are missing ninja. Setting them up again.",
    "Unpacking build tools…",
    "Checking build tools…",
  ]);
  expect(privateReady(data, "linux")).toBe(true);
  // Waits for the count, as old folders may still be on their way out when the set-up returns.
  // Both the replaced set and `.unpack-abc` must go.
  await eventually(() => expect(left()).toHaveLength(1));
});

const without = (platform: string, name: string) => toolFiles(platform).filter((file) => file.name !== name);
/**
 * The program starts but ends with 3, which tests a tool that is present and doesn't work.
 */
const broken = (name: string) => toolFiles("linux", [{ name, body: "#!/bin/sh\nexit 3\n", mode: 0o755 }]);

// The cases fail at different checks. The last archive, for one, has no `env` folder at its top.
test.each([
  ["Downloaded build tools do not match this release.", toolFiles("linux", [{ name: "env/other" }])],
  ["The build tools are missing make. Then try again.", without("linux", "env/bin/make")],
  ["Prepare build tools failed: 3", broken("env/bin/python3")],
  ["Build tool archive is incomplete.", [{ name: "other/file" }]],
])("%s The tools that were there come back", async (message, files) => {
  await setUp();
  const root = rootFor(data, "linux");
  // No archive holds this file, so finding it afterwards proves that the old folder itself came
  // back and wasn't merely set up anew.
  writeFileSync(join(root, "mine"), "");
  const other = makeTools(server, { version: "other", files });
  // `rootFor` goes by the released archive, not by `source`, so the other archive is meant for the
  // very folder that the working tools occupy.
  await expect(setUp({ forcePrivate: true, source: other.asset })).rejects.toThrow(message);
  expect(privateReady(data, "linux")).toBe(true);
  expect(existsSync(join(root, "mine"))).toBe(true);
  expect(left()).toHaveLength(1);
});

test("tools whose compiler doesn't start here leave nothing", async () => {
  release(makeTools(server, { version: "broken", files: broken("env/bin/g++") }).data);
  await expect(setUp()).rejects.toThrow("The downloaded compiler could not start on this computer.");
  // The folder of all tool sets must still exist for this to be read, but nothing may remain
  // inside it.
  expect(left()).toEqual([]);
});

test("an archive on disk is checked, and stays", async () => {
  const archiveFile = join(folder, "given.tar.gz");
  writeFileSync(archiveFile, "other");
  await expect(setUp({ archiveFile })).rejects.toThrow("Downloaded build tools failed their SHA-256 check.");
  // Same path with the right bytes: the content alone decides whether the file is accepted.
  writeFileSync(archiveFile, tools.linux.archive);
  await setUp({ archiveFile });
  expect(existsSync(archiveFile)).toBe(true);
});

test.each<[string, Partial<PrepareOptions>]>([
  ["This operating system is not supported.", { platform: "freebsd" }],
  ["Setup tools require a supported 64-bit computer.", { arch: "arm64" }],
  [
    "Invalid build tool archive information.",
    { source: { name: "../a.tar.gz", url: "", sha256: "a".repeat(64) } },
  ],
  ["The build tools for this release are not available yet.", { platform: "win32" }],
])("%s", async (message, options) => {
  await expect(setUp(options)).rejects.toThrow(message);
  // Each refusal has to come before anything is written.
  expect(existsSync(data)).toBe(false);
});

test("a set of an earlier release is reused where it lies only when it is this release's", () => {
  const plain = legacyRootFor(data, "linux");
  const { sha256 } = tools.linux.asset;
  // The mark names no platform, because `rootFor` compares only the toolset and the archive's
  // hash.
  const mark = (toolset: string, archiveSha256 = sha256) => {
    mkdirSync(plain, { recursive: true });
    writeFileSync(join(plain, "ready.json"), JSON.stringify({ toolset, archiveSha256 }));
    return rootFor(data, "linux") === plain;
  };
  expect([mark("2026-01-01.1"), mark("2025-01-01.1"), mark("2026-01-01.1", "0")]).toEqual([
    true,
    false,
    false,
  ]);
  // Without a published archive there is nothing to compare, so the plain folder is used although
  // its last mark has the wrong hash.
  release({ "tool-assets.json": { platforms: {} } });
  expect(rootFor(data, "linux")).toBe(plain);
});

test("Windows: a repair tells which programs had changed, and files taken at once are named", async () => {
  release(tools.win32.data);
  const compared = vi.fn();
  await setUp({ platform: "win32", compared });
  // A first set-up has no earlier programs to compare with.
  expect(compared).not.toHaveBeenCalled();
  const root = rootFor(data, "win32");
  expect(existsSync(join(root, "msys64/tmp")) && existsSync(join(root, "msys64/home"))).toBe(true);
  const fresh = join(folder, "fresh");
  // Copied before the damage below, so it serves as the intact set in the comparison.
  cpSync(root, fresh, { recursive: true });
  const compiler = join(root, "msys64/mingw64/bin/g++.exe");
  // The change keeps the file's length, so a comparison of sizes alone would miss it.
  writeFileSync(compiler, readFileSync(compiler, "utf8").replace("exec", "EXEC"));
  rmSync(join(root, "msys64/usr/bin/git.exe"));
  // A program that is gone counts as changed, just like one with other content.
  const changed = ["msys64/usr/bin/git.exe", "msys64/mingw64/bin/g++.exe"];
  expect(await changedPrograms(root, fresh, "win32")).toEqual(changed);
  await setUp({ platform: "win32", compared, forcePrivate: true });
  expect(compared).toHaveBeenCalledWith(changed);

  const taken = makeTools(server, {
    platform: "win32",
    files: without("win32", "msys64/mingw64/bin/gcc.exe"),
  });
  await expect(setUp({ platform: "win32", source: taken.asset, forcePrivate: true })).rejects.toMatchObject({
    missingTools: ["msys64/mingw64/bin/gcc.exe"],
    message: `The build tools are missing gcc.exe. Antivirus usually deletes them: restore them from its quarantine, or exclude ${join(data, "build-tools")} from scanning. Then try again.`,
  });
  const five = ["a/1", "a/2", "a/3", "a/4", "a/5"];
  // Four names are shown without their folders, and 5 - 4 leaves "1 more".
  expect(missingToolsMessage(data, five, "linux")).toBe("The build tools are missing 1, 2, 3, 4 and 1 more.");
  expect(status(data, "win32", { TEKO_MSYS2_ROOT: "C:\\msys64" }).mode).toBe("own");
  expect(status(data, "win32", { TEKO_MSYS2_ROOT: "" }).mode).toBe("private");
});

// The fake compiler matches its first argument joined to its own path. With `--version` first it
// succeeds from any folder; any other call fails when the path holds Ł. The start check therefore
// passes, and only linking shows the problem.
test("Windows: tools that can't link from their folder send the player to one they can read", async () => {
  // Like the real one, which starts from any folder and then reads its own path in the system's code page.
  const compiler = {
    name: "msys64/mingw64/bin/g++.exe",
    body: `#!/bin/sh\ncase "$1$0" in --version*) ;; *Ł*) exit 1 ;; esac\n`,
    mode: 0o755,
  };
  const files = toolFiles("win32", [compiler]);
  const windows = makeTools(server, { platform: "win32", files });
  release(windows.data);
  // An accented letter alone must not be refused, so this path has to work before the next one
  // fails.
  data = join(folder, "Zoë");
  expect(await setUp({ platform: "win32" })).toMatchObject({ ready: true });
  data = join(folder, "Łukasz");
  await expect(setUp({ platform: "win32" })).rejects.toMatchObject({
    noReport: true,
    message: expect.stringMatching(/can't read Ł in that path\. Use the portable launcher/),
  });
  expect(left()).toEqual([]);
});

test("macOS: Apple's tools come first, and a look at the Mac is shared while it is fresh", async () => {
  const apple = { id: "apple", label: "Apple Command Line Tools", ready: false } as const;
  const cmake = {
    id: "cmake",
    label: "CMake",
    package: "cmake",
    ready: false,
    problem: "cmake hangs",
  } as const;
  const seen = (...requirements: Inspection["requirements"]): Inspection => ({
    checked: true,
    homebrew: false,
    sdkPath: "",
    requirements,
  });
  const inspectMac = vi.fn(async () => seen(apple, cmake));
  const mac = { platform: "darwin", inspectMac };
  await expect(setUp(mac)).rejects.toThrow("Install Apple Command Line Tools to continue.");
  // Apple's tools are asked for before the launcher creates or downloads anything.
  expect(existsSync(data)).toBe(false);

  const ready = { ...apple, ready: true };
  // Each look at the Mac takes the next entry. CMake fails in the first two and runs in the third,
  // so the set-up has to look again after its own check failed.
  const looks = [seen(ready, cmake), seen(ready, cmake), seen(ready, { ...cmake, ready: true })];
  inspectMac.mockImplementation(async () => looks.shift()!);
  expect(await setUp(mac)).toMatchObject({ ready: true, mode: "private", appleReady: true });
  expect(phases.at(-1)).toBe("Checking build tools again, as some did not run: cmake hangs");

  // Complete tools that don't run are no working tools.
  const archive = `/${tools.darwin.asset.name}`;
  const downloads = server.count(archive);
  // All files are in place, yet CMake fails again in the first look, so a new download is
  // expected.
  looks.push(seen(ready, cmake), seen(ready, cmake), seen(ready));
  expect(await setUp(mac)).toMatchObject({ ready: true });
  expect(server.count(archive)).toBe(downloads + 1);

  // `mockClear` forgets the calls but keeps the behaviour, so the used-up queue is replaced
  // separately.
  inspectMac.mockClear();
  inspectMac.mockImplementation(async () => seen(ready));
  // Without `refresh` the last look is still fresh enough to answer.
  await check(data, mac);
  expect(inspectMac).not.toHaveBeenCalled();
  // Two refreshes at the same time must share one look.
  await Promise.all([check(data, { ...mac, refresh: true }), check(data, { ...mac, refresh: true })]);
  expect(inspectMac).toHaveBeenCalledTimes(1);
});

test("pruning spares this release's tools, those of kept games and what isn't the launcher's", async () => {
  await setUp();
  const current = rootFor(data, "linux");
  const at = (name: string) => join(data, "build-tools", name);
  const leftovers = [
    "linux-x64.previous-0f8fad5b-d9cb-469f-a165-70867728950e",
    ".unpack-abc",
    "teko-build-tools-linux-1.tar.gz",
    "teko-build-tools-linux-1.tar.gz.part",
  ];
  const sets = ["linux-x64", "linux-x64-0123456789ab", "linux-x64-ba9876543210"];
  // These names just miss the patterns: another platform, an ending that isn't 12 hex digits, and
  // `.unpack-` with nothing after it.
  const others = ["windows-x64", "linux-x64-mine", ".unpack-"];
  for (const name of [...leftovers, ...sets, ...others]) mkdirSync(at(name));
  // The null stands among the kept folders to show that it is skipped. Sorting is needed because
  // the order of a folder's entries isn't fixed.
  const prune = async (leftoversOnly: boolean) =>
    (await pruneToolsets(data, [at("linux-x64"), null], { platform: "linux", leftoversOnly })).sort();
  expect(await prune(true)).toEqual(leftovers.map(at).sort());
  // The leftovers went in the first pass, and `linux-x64` is kept, which leaves the other two
  // sets.
  expect(await prune(false)).toEqual(sets.slice(1).map(at));
  expect([current, ...others.map(at)].every(existsSync)).toBe(true);
});
