/*
 * Pins down the wording for how programs end or fail to start, and the checks that choose between
 * wordings. Platform and file facts are mostly passed in as plain values, so Windows, Linux and
 * Mac cases can run on one computer without starting a program or reading a file.
 */
import { expect, test } from "vitest";
import type { TaskError } from "../tasks/task-error.ts";
import {
  exitDescription,
  failureMessage,
  gameStopReason,
  spawnDetails,
  spawnFailed,
  spawnFailureMessage,
  vulkanDeviceLost,
} from "./exit-explanations.ts";

// The first two codes are the same 32 bits, read unsigned and signed: -1073741819 + 4294967296 =
// 3221225477. The text keeps the code as it came, and only the hex form is normalized. A status
// without a known name still gets its hex.
test.each<[code: number | null, signal: string | null, platform: NodeJS.Platform, text: string]>([
  [3221225477, null, "win32", "Renderer exited with code 3221225477 (0xC0000005: access violation)"],
  [-1073741819, null, "win32", "Renderer exited with code -1073741819 (0xC0000005: access violation)"],
  [0xc0000999, null, "win32", "Renderer exited with code 3221227929 (0xC0000999)"],
  [3221225477, null, "linux", "Renderer exited with code 3221225477"],
  [1, null, "win32", "Renderer exited with code 1"],
  [null, "SIGKILL", "linux", "Renderer terminated by SIGKILL"],
])("code %s, signal %s on %s", (code, signal, platform, text) => {
  expect(exitDescription("Renderer", code, signal, platform)).toBe(text);
});

const REPORT = "The activity log has its crash report: Copy log there to add it to a bug report.";
// 139 is 128 + 11, a shell's way to report SIGSEGV. 128 and 160 lie just outside the accepted
// range of 129 to 159, so they get no cause. An access violation already has its explanation from
// the status, so it gets no cause and no pointer to the report either. The harmless error line
// must not turn up in any of them.
test.each<[code: number, platform: NodeJS.Platform, text: string]>([
  [139, "darwin", `Game exited with code 139 (SIGSEGV: the game crashed). ${REPORT}`],
  [139, "linux", `Game exited with code 139 (SIGSEGV: the game crashed). ${REPORT}`],
  [3, "win32", `Game exited with code 3 (abort: the game stopped itself after an error). ${REPORT}`],
  [128, "linux", "Game exited with code 128. See the activity log."],
  [160, "linux", "Game exited with code 160. See the activity log."],
  [
    3221225477,
    "win32",
    "Game exited with code 3221225477 (0xC0000005: access violation). See the activity log.",
  ],
])("the game ending with %s on %s", (code, platform, text) => {
  expect(failureMessage("Game", { code, signal: null }, ["error: harmless"], { game: true, platform })).toBe(
    text,
  );
});

// An ordinary exit code lets the recent lines supply a reason; after a signal they are left out,
// since the program didn't choose that end.
test("a task names its reason only when it chose to fail", () => {
  const lines = ["error: no disc."];
  const message = (code: number | null, signal: string | null) =>
    failureMessage("Build", { code, signal }, lines, { platform: "linux" });
  expect(message(1, null)).toBe("Build exited with code 1: error: no disc. See the activity log.");
  expect(message(null, "SIGTERM")).toBe("Build terminated by SIGTERM. See the activity log.");
});

test("the game's own last words come first", () => {
  const ended = { code: null, signal: "SIGABRT" };
  const message = (stopReason: string) => failureMessage("Game", ended, [], { game: true, stopReason });
  expect(gameStopReason("FATAL: No disc")).toBe("No disc");
  // A full stop is added only where the reason has no closing mark, and the signal isn't mentioned
  // at all.
  expect(["No disc", "No disc!"].map(message)).toEqual(["No disc.", "No disc!"]);
});

test("a lost graphics device is known by its line", () => {
  const lost = "[gpu] vulkan submit failed: The device was lost";
  expect(vulkanDeviceLost({ message: "x", output: ["a", lost] })).toBe(true);
  // Has both phrases, but in the wrong order: the pattern wants "Vulkan" before "the device was
  // lost" on the same line.
  expect(vulkanDeviceLost({ message: "the device was lost, says Vulkan" })).toBe(false);
});

const startError = (code: string, syscall = "spawn C:\\Game\\xd.exe"): TaskError =>
  Object.assign(new Error(code), { code, syscall });

// Both the code and the syscall count. ENOENT from `open` concerns some other file, and EMFILE
// isn't among the codes taken as a refused program.
test("only a program that didn't start is a failed start", () => {
  expect([startError("ENOENT"), startError("ENOENT", "open"), startError("EMFILE")].map(spawnFailed)).toEqual(
    [true, false, false],
  );
});

// The same "PK" header means damage on Windows, where a program must begin with "MZ", but on Linux
// the header isn't judged here and the general refusal follows. With "MZ" in place, EPERM gets the
// advice on exclusions, naming the program's folder.
test.each<[code: string, platform: NodeJS.Platform, found: object, says: string]>([
  ["ENOENT", "win32", { exists: false }, "isn't there (spawn ENOENT). Antivirus may have removed it"],
  ["UNKNOWN", "win32", { exists: true, isFile: true, size: 0, readable: true, header: "" }, "is damaged"],
  ["UNKNOWN", "win32", { exists: true, isFile: true, size: 9, readable: true, header: "PK" }, "is damaged"],
  [
    "UNKNOWN",
    "linux",
    { exists: true, isFile: true, size: 9, readable: true, header: "PK" },
    "the system wouldn't run",
  ],
  [
    "EPERM",
    "win32",
    { exists: true, isFile: true, size: 9, readable: true, header: "MZ" },
    "and add C:\\Game under",
  ],
])("%s on %s with the file %o", (code, platform, found, says) => {
  const start = { command: "C:\\Game\\xd.exe", platform, found: found as { exists: boolean } };
  expect(spawnFailureMessage(startError(code), start)).toContain(says);
});

// The error's path equals the command, so it isn't listed a second time.
test("the log gets every detail of a failed start", () => {
  const found = { exists: true, isFile: true, size: 12, readable: true, header: "MZ" };
  const start = { command: "xd.exe", cwd: "C:\\Game", found, folderFound: false };
  expect(spawnDetails({ ...startError("EPERM"), errno: -4048, path: "xd.exe" }, start)).toBe(
    "Couldn't start the program: code EPERM, errno -4048, syscall spawn C:\\Game\\xd.exe, " +
      "file xd.exe (12 bytes, starts as a Windows program), folder C:\\Game (not there).",
  );
});
