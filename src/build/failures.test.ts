/*
 * Puts output of git, Ninja, compilers, tar and the shell through the makers of player-facing
 * errors, and checks the cause, the wording and whether a log is asked for. Most tests wrap their
 * lines with `failed` and pass a platform by hand, so that Windows cases run on other systems too.
 * One test downloads from a git host on this computer that breaks off on demand. The last two
 * check the keys by which two failures are compared. All share one temporary folder, filled before
 * the first test and removed after the last.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { withRoom } from "../../world/drives.ts";
import { makePort } from "../../world/port/port.ts";
import { makeResources } from "../../world/port/releases.ts";
import { startGitHost } from "../../world/servers/git-host.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog } from "../main/logs/log.ts";
import { capture, launch } from "../main/programs/child-runner.ts";
import { asError, type TaskError } from "../main/tasks/task-error.ts";
import { isPort } from "../port/checkout.ts";
import { checkout } from "../port/source/source-download.ts";
import {
  compilerCrashSite,
  failedStep,
  failedTheSameWay,
  sameToolException,
  toolException,
} from "./failed-alike.ts";
import { blockedToolError, deletedToolsError, hintedError, outOfSpaceError } from "./failures.ts";
import { rootFor, TOOL_FILES } from "./tools/tool-files.ts";

/**
 * Set in beforeAll, so it may be read inside tests but not in the tables of test.each, which are
 * built before that runs.
 */
let folder: string;
/**
 * As long as a SHA-256 in hex: 2 × 32 = 64 digits. The resources and the ready.json mark further
 * down have to share it, or the mark would speak of another archive than the resources do.
 */
const sha256 = "ab".repeat(32);
// Linux and Windows get the same tool set, since the tests ask about both whatever system they run
// on.
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "failures-"));
  const tools = { toolset: "2026-01-01.1", name: "tools.tar.gz", url: "https://host.invalid/t", sha256 };
  const data = { "tool-assets.json": { platforms: { linux: tools, win32: tools } } };
  useFolders({ resources: makeResources(join(folder, "resources"), data) });
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The message itself matches no cause, so whatever is recognised must come from the output lines.
 */
const failed = (...output: string[]): TaskError =>
  Object.assign(new Error("Build Pokémon Colosseum exited with code 1. See the activity log."), { output });

/**
 * This line fits two patterns of BLOCKED_TOOL. The one that names the tool has to be tried first:
 * the bare CreateProcess one would leave the name to PROGRAM_NAME, which would take gcc.exe, the
 * first program in the line. As cc1plus has no extension, `programName` adds .exe.
 */
const GCC_BLOCKED =
  "gcc.exe: fatal error: cannot execute 'cc1plus': CreateProcess: The system cannot find the file specified.";
/**
 * Here the tool is a whole path with forward slashes, cut down to ld.lld.exe. The apostrophe in
 * "Couldn't" can't begin the name, which may hold no apostrophe and has to end in .exe.
 */
const CLANG_BLOCKED =
  "clang: error: unable to execute command: Couldn't execute program 'C:/tools/llvm-mingw/bin/ld.lld.exe': Access is denied. (0x5)";

// What the build's programs really print, by the system they print it on, and the cause it is told as.
test.each<[platform: string, line: string, cause: string | undefined]>([
  ["linux", "ninja: error: WriteFile(build.ninja): No space left on device", "disk-full"],
  [
    "linux",
    "/tmp/ccXz1.s: Fatal error: can't write 12 bytes to section .text of battle.o: 'No space left on device'",
    "disk-full",
  ],
  ["darwin", "fatal: cannot create directory at 'deps': No space left on device", "disk-full"],
  ["linux", "fatal: sha1 file '/game/.git/index.lock' write error. Out of diskspace", "disk-full"],
  ["darwin", "clang: error: linker command failed with exit code 1 (use -v to see invocation)", undefined],
  ["win32", "error: There is not enough space on the disk.", "disk-full"],
  ["win32", "error: Partition C:\\msys64 too full: 90210 blocks needed, 12 blocks free", "disk-full"],
  [
    "win32",
    "      0 [main] bash 1234 child_copy: cygheap read copy failed, 0x180347408..0x18035A4B8, done 0, windows pid 9, Win32 error 299",
    "mandatory-aslr",
  ],
  ["win32", "/usr/bin/bash: fork: retry: Resource temporarily unavailable", "mandatory-aslr"],
  ["linux", "/bin/sh: fork: retry: Resource temporarily unavailable", undefined],
  ["win32", "FAILED: [code=3221225794] build/obj/battle.o", "dll-init-failed"],
  ["win32", "subprocess.CalledProcessError: returned non-zero exit status 3221225794.", "dll-init-failed"],
  ["win32", "RuntimeError: c++filt did not demangle _ZN4Menu4drawEv (it printed '')", "dll-init-failed"],
  ["linux", "FAILED: [code=3221225794] build/obj/battle.o", undefined],
  ["win32", GCC_BLOCKED, "cc1plus.exe"],
  ["win32", CLANG_BLOCKED, "ld.lld.exe"],
  ["win32", "ninja: fatal: CreateProcess: Access is denied.", "one of the build tools"],
  ["win32", "/usr/bin/bash: line 3: /mingw64/bin/ninja.exe: Permission denied", "ninja.exe"],
  [
    "win32",
    "C:\\t\\as.exe: Operation did not complete successfully because the file contains a virus or potentially unwanted software.",
    "as.exe",
  ],
  ["linux", "sh: 1: ninja.exe: Permission denied", undefined],
  ["win32", "battle.c:12:3: error: unknown type name 'u99'", undefined],
])("on %s, %j is told as %s", (platform, line, cause) => {
  // The telling line stands between two harmless ones, so a search of just the first or last line
  // would miss it.
  const error = failed("[12/900] CC battle.c", line, "ninja: build stopped: subcommand failed.");
  // A blocked tool is looked for only when no other cause fits.
  const told =
    hintedError(error, { dataFolder: "/data", platform }) ??
    blockedToolError("/data", error.output!, platform);
  // An error has either a buildHint or a blockedTool here; when both makers return null, the cause
  // is undefined, as the table has it.
  expect(told?.buildHint ?? told?.blockedTool).toBe(cause);
});

test("a full drive is named, and the game's too when it is another one", () => {
  // Just the code tells of the full drive. With no matching line to quote, the reason in brackets
  // falls back to ENOSPC.
  const error = Object.assign(new Error("write"), { code: "ENOSPC" });
  const say = (platform: string, dataFolder: string, gameFolder: string) =>
    outOfSpaceError(error, { dataFolder, gameFolder, platform })?.message;
  // Both drives are named when both are short of room, and also when neither is. Only the first
  // letter of the joined text is raised, so the second "your" stays small.
  expect(say("win32", "C:\\Data", "D:\\Game")).toMatch(
    /^Your C: drive \(the launcher's data folder, C:\\Data\) or your D: drive \(the game folder, D:\\Game\) is full \(ENOSPC\)\. Free up space/,
  );
  // Drive letters are compared without regard to case, so c: and C: are one drive and the game
  // folder is left out.
  expect(say("win32", "C:\\Data", "c:\\Game")).toMatch(
    /^Your C: drive \(the launcher's data folder, C:\\Data\) is full/,
  );
  // Both folders exist, so their device numbers are compared and found equal. A string given to
  // toMatch is searched for literally, which is why its brackets and full stop need no escaping.
  expect(say("linux", folder, join(folder, "resources"))).toMatch(
    `The drive holding the launcher's data folder (${folder}) is full (ENOSPC).`,
  );
  // D: has 1 GB, under the 10 GB that count as ample, and C: has 50 GB, so D: alone is blamed.
  withRoom((path) => (path === "D:\\Game" ? 1e9 : 50e9));
  expect(say("win32", "C:\\Data", "D:\\Game")).toMatch(
    /^Your D: drive \(the game folder, D:\\Game\) is full/,
  );
  // Has to stay last: Object.assign puts the hint on the very error that `say` uses, and from then
  // on outOfSpaceError returns null for it.
  expect(hintedError(Object.assign(error, { buildHint: "unstable-pc" }), { dataFolder: "/data" })).toBeNull();
});

test("a full drive is told in a word of the tool's, so that what to do stays in sight", () => {
  // The path repeats 14 characters nine times, 126 in all. Quoting the whole line would push the
  // advice far back, so just the words that matched go in the brackets.
  const line = `tar: ${"deps/textures/".repeat(9)}a.dds: Cannot write: No space left on device`;
  expect(outOfSpaceError(failed(line), { dataFolder: folder })?.message).toContain(
    "is full (No space left on device). Free up space",
  );
});

test("without the internet the player is told to look at it, and no log is asked for", () => {
  const told = (...output: string[]) => hintedError(failed(...output), { dataFolder: "/data" });
  expect(
    told("fatal: unable to access 'https://github.com/quarn/port/': Could not resolve host: github.com"),
  ).toMatchObject({
    noReport: true,
    message:
      "Check your internet connection: the launcher couldn't reach github.com (Could not resolve host: github.com).",
  });
  const untrusted = "SSL certificate problem: unable to get local issuer certificate";
  expect(told(`fatal: unable to access 'https://github.com/quarn/port/': ${untrusted}`)).toMatchObject({
    noReport: true,
    message: expect.stringMatching(`between the launcher and github.com, .*\\(${untrusted}\\).* antivirus`),
  });
  // The maker puts a full stop after what the pattern matched. The message can equal this text
  // only if the match leaves out both "error: " and the closing full stop.
  const textures = "Check your internet connection: the HD textures couldn't be downloaded (timed out).";
  expect(told(`error: ${textures}`)).toMatchObject({ noReport: true, message: textures });
});

test("a download that breaks off is told to the player, and what came whole isn't downloaded again", async () => {
  const world = makePort(join(folder, "world"));
  const host = await startGitHost(join(folder, "world"));
  const source = {
    ...world.release("xd"),
    repository: host.url("port"),
    decompRepository: host.url("xd-decomp"),
  };
  const root = join(folder, "game");
  const options = {
    git: "git",
    run: launch,
    capture,
    env: process.env,
    source,
    // Gives a check that says no whenever it is asked, so nothing here stops the download.
    watchStop: () => () => false,
  };
  // `wait` resolves at once, so pauses made through it take no time in the test. The options stay
  // the same, and each call goes on from what the last one left in `root`.
  const download = () => checkout(root, { ...options, wait: async () => {} });
  const troubles = [
    ["cut", /^The connection broke during the download\. Check your internet connection, then try again\.$/],
    ["silent", /^Check your internet connection: the launcher couldn't reach 127\.0\.0\.1:\d+ \(Empty reply/],
    [{ status: 503 }, /^127\.0\.0\.1:\d+ can't answer at the moment \(error 503\)\. Try again/],
  ] as const;
  // In the first round just the decomp repository breaks, so the port's source can arrive whole.
  host.troubled = /decomp/;
  for (const [trouble, message] of troubles) {
    host.trouble = trouble;
    // A download that succeeds here fails the test; a rejection becomes the error to look at.
    const error: TaskError = await download().then(() => expect.fail(), asError);
    expect(hintedError(error, { dataFolder: "/data" })).toMatchObject({
      noReport: true,
      // Try again stands beside it.
      name: "PassingError",
      message: expect.stringMatching(message),
    });
    // The page would open the log on a cross.
    expect(activityLog.snapshot().at(-1)?.text).toMatch(/^Download decomp source/);
    // From the second round on the port breaks too. The log must still end on the decomp step,
    // which it could not if the port were fetched again.
    host.troubled = /port|decomp/;
  }
  // Now the port alone is broken, and the download has to succeed all the same: what is still
  // wanted is the decomp source.
  host.troubled = /port/;
  await download();
  await host.close();
  // Nothing else whose name starts with "game" may be left beside the finished folder.
  expect(readdirSync(folder).filter((name) => name.startsWith("game"))).toEqual(["game"]);
  expect(isPort(root, "xd")).toBe(true);
});

test.each([
  "fatal: unable to access 'https://host.invalid/a/': Recv failure: Connection was reset",
  "fatal: unable to access 'https://host.invalid/a/': Connection timed out after 300021 milliseconds",
  "fatal: unable to access 'https://host.invalid/a/': OpenSSL SSL_read: Connection was reset, errno 10054",
  "error: RPC failed; HTTP 502 curl 22 The requested URL returned error: 502",
  "error: RPC failed; curl 92 HTTP/2 stream 5 was not closed cleanly: CANCEL (err 8)",
  "fetch-pack: unexpected disconnect while reading sideband packet",
  "fatal: early EOF",
  "error: Try again later: the HD textures couldn't be downloaded (the server answered HTTP 503).",
  "Build tool download returned HTTP 503.",
  "The build tool download stopped at 500 of 899 bytes.",
])("%j asks for no logs", (line) => {
  // toMatchObject fails on null, so this also proves that a cause was found for the line.
  expect(hintedError(failed(line), { dataFolder: "/data" })).toMatchObject({ noReport: true });
  // When both causes are in the output, the full drive wins although its line comes earlier,
  // because hintedError asks for it first.
  const full = "fatal: write error: No space left on device";
  expect(hintedError(failed(full, line), { dataFolder: "/data" })?.buildHint).toBe("disk-full");
});

test("a blocked tool is named with its reason, or the tools in general", () => {
  const message = (line: string) => blockedToolError("C:\\Data", [line], "win32")?.message;
  expect(message(GCC_BLOCKED)).toMatch(
    /^Windows wouldn't run cc1plus\.exe while building the game \(The system cannot find the file specified\)\. Antivirus usually causes this: restore it from your antivirus's quarantine if it took it, and allow /,
  );
  // No .exe stands in this line, so no name can be had and the wording changes from "it" to the
  // tools in general.
  expect(message("ninja: fatal: CreateProcess: Access is denied")).toMatch(
    /^Windows wouldn't run one of the build tools while building the game \(Access is denied\)\. .* restore the build tools from your antivirus's quarantine if it took any, /,
  );
});

test("tools that went while the game built are named", () => {
  const data = join(folder, "data");
  // Before any tools were set up, nothing counts as gone.
  expect(deletedToolsError(data, "linux")).toBeNull();
  const root = rootFor(data, "linux");
  // Empty files will do: the check below counts them as present.
  for (const file of TOOL_FILES.linux!) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), "");
  }
  // Names the tool set and the checksum given to the resources in beforeAll.
  const mark = { toolset: "2026-01-01.1", platform: "linux-x64", archiveSha256: sha256 };
  writeFileSync(join(root, "ready.json"), JSON.stringify(mark));
  expect(deletedToolsError(data, "linux")).toBeNull();
  rmSync(join(root, "env/bin/ninja"));
  expect(deletedToolsError(data, "linux")?.message).toBe(
    "The build tools are missing ninja. Then try again: the launcher sets the build tools up again.",
  );
});

test("a step is known by its output file, a compiler's breakdown by its place", () => {
  // The code in brackets and the spaces at the end are no part of the step's name.
  expect(failedStep(failed("FAILED: [code=-1073741819] build/a.o  ", "exit"))).toBe("build/a.o");
  // With several failed steps the last one counts.
  expect(failedStep(failed("FAILED: build/a.o", "FAILED: build/b.o"))).toBe("build/b.o");
  expect(failedStep(failed("2 tests failed: build/a.o"))).toBeNull();
  expect(compilerCrashSite("  src/card.c:477:12: internal compiler error: Segmentation fault")).toBe(
    "src/card.c:477:12",
  );
  // An ordinary error that merely has these words in its text is no breakdown of the compiler.
  expect(compilerCrashSite("src/card.c:477:12: error: internal compiler error")).toBeNull();
});

const TRACEBACK = [
  "Traceback (most recent call last):",
  '  File "C:\\game\\tools\\link.py", line 40, in <module>',
  "    main()",
  '  File "C:\\game\\tools\\befix.py", line 12, in main',
  "    subprocess.run(words, check=True)",
  '  File "C:\\msys64\\mingw64\\lib\\python3.12\\subprocess.py", line 571, in run',
  "    raise CalledProcessError(retcode, process.args)",
  "subprocess.CalledProcessError: Command 'nm' returned non-zero exit status 1.",
];

test("the same line of a script that raises the same exception is a real error", () => {
  const error = failed("FAILED: build/a.o", ...TRACEBACK, "ninja: build stopped: subcommand failed.");
  expect(toolException(error)).toBe(
    "C:\\game\\tools\\befix.py:12: subprocess.CalledProcessError: Command 'nm' returned non-zero exit status 1.",
  );
  const elsewhere = failed("FAILED: build/b.o", ...TRACEBACK);
  // The output files differ, build/a.o and build/b.o, so the steps did not fail alike, though the
  // exception and its place are the same.
  expect(failedTheSameWay(error, elsewhere)).toBe(false);
  expect(sameToolException(error, elsewhere)).toBe(true);
  // The traceback is unchanged, but a crash told after it keeps the two from counting as the same.
  expect(sameToolException(error, failed(...TRACEBACK, "Segmentation fault"))).toBe(false);
  // Neither has a traceback, and two missing exceptions must not count as equal.
  expect(sameToolException(failed("a"), failed("a"))).toBe(false);
});
