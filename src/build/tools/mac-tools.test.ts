/*
 * Checks what an inspection finds on a described Mac and what the report then tells the player.
 * Most cases go through look, which gives inspect a made-up set of programs, folders and answers,
 * so they run on any system and start nothing. The found inspection is then passed to report, with
 * the launcher's own tools managed or not. The last cases write small shell scripts to a temporary
 * folder and run them with the real probe.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { type Probe, probe } from "./mac-probe.ts";
import { type Inspection, report } from "./mac-report.ts";
import { environment, type InspectOptions, inspect, oldAppleLinker } from "./mac-tools.ts";

const CLT = "/CLT";
const SDK = `${CLT}/SDKs/MacOSX.sdk`;
const OLD_LINKER = "@(#)PROGRAM:ld  PROJECT:ld64-857.1";
const APPLE = ["git", "make", "patch", "curl", "hdiutil", "python3", "clang", "clang++"].map(
  (name) => `/usr/bin/${name}`,
);
/**
 * These lie in /tools, which look puts on the search path; environment places it before /usr/bin,
 * so python3 and clang are found here and not among Apple's when both sets are given.
 */
const OURS = ["cmake", "python3", "llvm-objcopy", "llvm-nm", "ld.lld", "clang", "clang++"].map(
  (name) => `/tools/${name}`,
);

type Mac = {
  /** The programs on its search path. */
  programs: string[];
  /** What its programs answer, by their command line; the others run and say nothing. */
  says?: Record<string, Partial<Probe>>;
  /**
   * Spread last over look's own options, so a run given here replaces the one that records, and
   * ran then stays empty.
   */
  options?: InspectOptions;
};

/** Inspects a Mac as described; gives what was found and every command line that ran. */
async function look({ programs, says = {}, options }: Mac) {
  const ran: string[] = [];
  const answers: Record<string, Partial<Probe>> = {
    "/usr/bin/xcode-select -p": { stdout: CLT },
    "/usr/bin/xcrun --sdk macosx --show-sdk-path": { stdout: SDK },
    "/tools/cmake --version": { stdout: "cmake version 4.0.1\n\nmore" },
    ...says,
  };
  const found = await inspect(
    { PATH: "/tools" },
    {
      cpu: "arm64",
      rosetta: false,
      executable: (file) => programs.includes(file),
      // Answers for every folder asked about: first for Apple's developer folder, where only a
      // rejection matters, then for the SDK folder. DriverKit.sdk is there to be filtered out by
      // name.
      list: async () => ["MacOSX.sdk", "MacOSX14.5.sdk", "MacOSX15.sdk", "DriverKit.sdk"],
      run: async (command, args) => {
        const line = [command, ...args].join(" ");
        ran.push(line);
        // A listed answer overrides only the fields it names, so { stderr } alone still leaves ok
        // true.
        return { ok: true, stdout: "", stderr: "", ...answers[line] };
      },
      ...options,
    },
  );
  return { found, ran };
}

const failed = (problem: string) => ({ ok: false, problem });
const states = ({ requirements }: Inspection) => requirements.map(({ id, ready }) => `${id} ${ready}`);

test("a Mac with everything is ready, without Homebrew", async () => {
  const { found } = await look({ programs: [...APPLE, ...OURS] });
  expect(states(found)).toEqual(["apple true", "cmake true", "python true", "llvm true"]);
  expect(found).toMatchObject({ sdkPath: SDK, homebrew: false });
  expect(report(found, true)).toMatchObject({ ready: true, mode: "system", message: "Mac tools are ready." });
});

// Both cases end with no Apple tools found, by different ways: xcode-select fails, or it names a
// folder that can't be listed.
test.each([
  [
    "were never installed",
    { says: { "/usr/bin/xcode-select -p": failed("xcode-select exited with code 2") } },
  ],
  ["are gone from their folder", { options: { list: () => Promise.reject(new Error("ENOENT")) } }],
])("where Apple's tools %s, no stub of theirs offers to install them, and the page does", async (_, mac) => {
  const { found, ran } = await look({ programs: APPLE, ...mac });
  // The programs include /usr/bin/python3 and both clangs, which would be run if they weren't
  // taken for stubs. CMake and the LLVM tools are on no searched folder, so they are reported as
  // not found without a run.
  expect(ran).toEqual(["/usr/bin/xcode-select -p"]);
  expect(found.sdkPath).toBe("");
  expect(report(found, true)).toMatchObject({
    ready: false,
    needsHomebrew: false,
    commands: "xcode-select --install",
    message: "Install Apple Command Line Tools to continue. Open Mac setup help in Step 1.",
  });
  // Unmanaged, the missing packages are the player's to install as well. No brew is among the
  // programs, so Homebrew is needed first.
  expect(report(found, false)).toMatchObject({
    needsHomebrew: true,
    commands: "xcode-select --install\nbrew install cmake python3 llvm lld",
  });
});

test("the newest SDK that Apple's linker takes is built with", async () => {
  const tries: string[] = [];
  const options: InspectOptions = {
    run: async (_, args) => {
      // Without -isysroot, indexOf gives -1 and this reads args[0], which does no harm because sdk
      // counts only when linking.
      const sdk = args[args.indexOf("-isysroot") + 1] ?? "";
      const linking = args.includes("-isysroot");
      if (linking) tries.push(`${args[1]} ${sdk}`);
      return { ok: !linking || sdk.endsWith("14.5.sdk"), stdout: SDK, stderr: "" };
    },
  };
  const { found } = await look({ programs: [...APPLE, ...OURS], options });
  // The standard SDK is tried first, then the versioned ones from newest to oldest: 15 comes
  // before 14.5 since the numbers are compared part by part. The search ends at the first that
  // links.
  expect(tries).toEqual([`arm64 ${SDK}`, "arm64 /CLT/SDKs/MacOSX15.sdk", "arm64 /CLT/SDKs/MacOSX14.5.sdk"]);
  expect(found.sdkPath).toBe("/CLT/SDKs/MacOSX14.5.sdk");
});

test("an old linker, an old CMake, broken tools and a missing Rosetta are each told", async () => {
  // The linker is 857, below 900, and CMake's 3.19 is below 3.20. One failing LLVM program is
  // enough to make the whole llvm requirement not ready.
  const says = {
    "/usr/bin/xcrun ld -v": { stderr: OLD_LINKER },
    "/tools/cmake --version": { stdout: "cmake version 3.19.8\nmore" },
    "/tools/llvm-nm --version": failed("llvm-nm was stopped by SIGKILL"),
  };
  const { found } = await look({ programs: [...APPLE, ...OURS], says });
  expect(states(found)).toEqual([
    "apple true",
    "apple-linker false",
    "cmake false",
    "python true",
    "llvm false",
  ]);
  expect(report(found, true).commands).toBe(
    "sudo rm -rf /Library/Developer/CommandLineTools && xcode-select --install",
  );
  // While an Apple item is missing, the message asks only for that. Taking it out leaves just
  // tools the launcher supplies, so the message tells what went wrong with them instead.
  const ours = { ...found, requirements: found.requirements.filter(({ id }) => id !== "apple-linker") };
  expect(report(ours, true).message).toBe(
    "The downloaded build tools did not run: CMake 3.20 or newer (cmake is too old: cmake version 3.19.8); LLVM build tools (llvm-nm was stopped by SIGKILL). Try again, and if it happens again, share the activity log.",
  );

  // With rosetta on, the game is built for x86-64 even on this arm64 cpu, so the linker's version
  // isn't asked for. The sysctl answer of 1 is what makes Rosetta itself a requirement.
  const translated = await look({
    programs: [...APPLE, ...OURS],
    options: { rosetta: true },
    says: {
      "/usr/sbin/sysctl -n hw.optional.arm64": { stdout: "1" },
      "/usr/bin/arch -x86_64 /usr/bin/true": failed("arch exited with code 1"),
    },
  });
  expect(report(translated.found, true).commands).toBe("softwareupdate --install-rosetta");
  expect(translated.ran).not.toContain("/usr/bin/xcrun ld -v");
});

test("only Apple's linkers up to Xcode 14 are too old", () => {
  // 857 is below 900 and 907 is not. The last two don't match ld64, so their number is NaN, and no
  // comparison with NaN holds.
  const versions = ["PROJECT:ld64-857.1", "PROJECT:ld64-907", "PROJECT:ld-1015.7", ""];
  expect(versions.map(oldAppleLinker)).toEqual(["ld64-857.1", "", "", ""]);
});

test("a launcher opened from the Finder still finds Homebrew's programs, after its own", () => {
  const llvm = "/opt/homebrew/opt/llvm/bin";
  const env = {
    PATH: "/mine:/usr/bin",
    HOMEBREW_PREFIX: "/usr/local",
    TEKO_BUILD_TOOLS_BIN: "/tools",
    A: "1",
  };
  // Only one prefix has llvm-objcopy, so only its llvm folder is added. HOMEBREW_PREFIX repeats
  // /usr/local and PATH repeats /usr/bin; each folder stays once, at its first place.
  expect(environment(env, (file) => file === `${llvm}/llvm-objcopy`)).toEqual({
    ...env,
    PATH: `/tools:${llvm}:/usr/local/bin:/opt/homebrew/bin:/Applications/CMake.app/Contents/bin:/mine:/usr/bin:/bin:/usr/sbin:/sbin`,
  });
});

const folder = mkdtempSync(join(tmpdir(), "probe-"));
afterAll(() => rmSync(folder, { recursive: true }));

// The exec puts sleep in the shell's own process, so the kill at the time limit reaches it and no
// sleeping child is left behind.
test.each([
  ["echo ' fine '", { ok: true, stdout: "fine", stderr: "" }],
  ["echo first >&2; echo second >&2; exit 3", { ok: false, problem: "tool exited with code 3: first" }],
  ["kill -9 $$", { ok: false, problem: "tool was stopped by SIGKILL" }],
  ["exec sleep 20", { ok: false, problem: "tool did not start within 0.5 s" }],
])("a probed program: %s", async (script, result) => {
  // Each case overwrites the same file, as the expected problems begin with the program's name,
  // tool.
  const tool = join(folder, "tool");
  writeFileSync(tool, `#!/bin/sh\n${script}\n`);
  chmodSync(tool, 0o755);
  expect(await probe(tool, [], process.env, 500)).toMatchObject(result);
});

test("a program that can't be started is told, not thrown", async () => {
  expect((await probe(join(folder, "none"), [], {})).problem).toMatch(/^none could not start: .*ENOENT/);
});
