import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { broadcast } from "../../main/events.ts";
import { shippedRecord } from "../../main/releases.ts";
import { findProgram, isExecutable, PROBE_MS, type Probe, probe, type RunProbe } from "./mac-probe.ts";
import type { Inspection, Requirement } from "./mac-report.ts";

/** Finds out what a Mac has of the tools the game is built with. */

type Environment = NodeJS.ProcessEnv;

export type InspectOptions = {
  /** How long each program may take. */
  timeout?: number;
  cpu?: string;
  /** Whether the game runs as x86-64 through Rosetta. */
  rosetta?: boolean;
  run?: RunProbe;
  executable?: (file: string) => boolean;
  list?: (folder: string) => Promise<string[]>;
};

/** From ld64 900, Apple's linker reaches the game's data, which lies very far above its code. */
const FIRST_GOOD_LINKER = 900;

/** Opened from the Finder, the launcher has a search path that lacks even Homebrew's folder. */
export function environment(base: Environment, executable = isExecutable): Environment {
  const prefixes = [...new Set([base.HOMEBREW_PREFIX, "/opt/homebrew", "/usr/local"])].filter(
    (prefix) => prefix !== undefined && prefix !== "",
  );
  const path = [
    base.TEKO_BUILD_TOOLS_BIN,
    ...prefixes.map((prefix) => `${prefix}/opt/llvm/bin`).filter((bin) => executable(`${bin}/llvm-objcopy`)),
    ...prefixes.map((prefix) => `${prefix}/bin`),
    "/Applications/CMake.app/Contents/bin",
    ...(base.PATH ?? "").split(":"),
    "/usr/bin",
    "/bin",
    "/usr/sbin",
    "/sbin",
  ];
  return { ...base, PATH: [...new Set(path.filter(Boolean))].join(":") };
}

/** The linker's version when it is too old to link the game for Apple Silicon, else empty. */
export function oldAppleLinker(text: string): string {
  const [, version = "", number] = /PROJECT:(ld64-(\d+)(?:\.\d+)*)/.exec(text) ?? [];
  return Number(number) < FIRST_GOOD_LINKER ? version : "";
}

function newerFirst(a: string, b: string): number {
  const [left = [], right = []] = [a, b].map((name) => name.match(/\d+/g)?.map(Number));
  for (let n = 0; n < Math.max(left.length, right.length); n++) {
    const difference = (right[n] ?? 0) - (left[n] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

/** An installed SDK can be newer than the linker understands: the first that links is taken. */
async function linkableSdk(
  standard: string,
  arch: string,
  env: Environment,
  { run = probe, timeout = PROBE_MS, list = readdir }: InspectOptions,
): Promise<string> {
  const folder = dirname(standard);
  const names = (await list(folder).catch(() => [])).filter((name) => /^MacOSX\d+(\.\d+)*\.sdk$/.test(name));
  const versioned = names.sort(newerFirst).map((name) => join(folder, name));
  const scratch = await mkdtemp(join(tmpdir(), "teko-sdk-")).catch(() => null);
  if (!scratch) return standard;
  try {
    for (const sdk of new Set([standard, ...versioned])) {
      const source = ["-dynamiclib", "-x", "c++", "/dev/null", "-o", join(scratch, "probe.dylib")];
      const args = ["-arch", arch, "-isysroot", sdk, ...source];
      if ((await run("/usr/bin/clang++", args, { ...env, SDKROOT: sdk }, timeout)).ok) return sdk;
    }
    return standard;
  } finally {
    await rm(scratch, { recursive: true, force: true }).catch(() => {});
  }
}

const NOT_RUN: Probe = { ok: false, stdout: "", stderr: "" };

export async function inspect(base: Environment, options: InspectOptions = {}): Promise<Inspection> {
  const { timeout = PROBE_MS, cpu = process.arch, run = probe, executable = isExecutable } = options;
  const { list = readdir } = options;
  const rosetta = options.rosetta ?? shippedRecord("game-release.json")?.rosetta === true;
  const env = environment(base, executable);
  const find = (name: string) => findProgram(name, env.PATH, executable);
  const runAt = (program: string, ...args: string[]) => run(program, args, env, timeout);
  const version = async (name: string): Promise<Probe> => {
    const program = find(name);
    return program ? runAt(program, "--version") : { ...NOT_RUN, problem: `${name} not found` };
  };

  // Without Apple's tools xcrun opens a dialog that offers to install them, whatever it is run for. This only fails.
  const apple = await runAt("/usr/bin/xcode-select", "-p");
  const appleFound = apple.ok && (await list(apple.stdout).catch(() => null)) !== null;

  const [sdk, silicon, cmake, objcopy, nm, lld] = await Promise.all([
    appleFound ? runAt("/usr/bin/xcrun", "--sdk", "macosx", "--show-sdk-path") : NOT_RUN,
    rosetta ? runAt("/usr/sbin/sysctl", "-n", "hw.optional.arm64") : NOT_RUN,
    version("cmake"),
    version("llvm-objcopy"),
    version("llvm-nm"),
    version("ld.lld"),
  ]);
  const native = cpu === "arm64" && !rosetta;
  const needsRosetta = rosetta && silicon.stdout === "1";
  const withSdk = (work: () => Promise<Probe>) => (sdk.ok ? work() : NOT_RUN);
  // Without the Command Line Tools, Apple's own stubs of these offer to install them when run.
  const unlessStub = (name: string) =>
    sdk.ok || find(name) !== `/usr/bin/${name}` ? version(name) : NOT_RUN;

  const [git, make, patch, python, translated, clang, clangxx, linker] = await Promise.all([
    withSdk(() => version("git")),
    withSdk(() => version("make")),
    withSdk(() => version("patch")),
    unlessStub("python3"),
    needsRosetta ? runAt("/usr/bin/arch", "-x86_64", "/usr/bin/true") : NOT_RUN,
    unlessStub("clang"),
    unlessStub("clang++"),
    native ? withSdk(() => runAt("/usr/bin/xcrun", "ld", "-v")) : NOT_RUN,
  ]);

  const sdkFound = sdk.ok && sdk.stdout !== "";
  const oldLinker = oldAppleLinker(`${linker.stderr}\n${linker.stdout}`);
  const appleRan = [git, make, patch].every(({ ok }) => ok);
  const requirements: Requirement[] = [
    {
      id: "apple",
      label: "Apple Command Line Tools",
      ready: sdkFound && appleRan && find("curl") !== null && find("hdiutil") !== null,
    },
  ];
  if (oldLinker) {
    requirements.push({
      id: "apple-linker",
      label: "Apple Command Line Tools 15 or newer (on macOS 13.5 or newer)",
      ready: false,
      problem: `the installed Command Line Tools have Apple's linker ${oldLinker}, from Xcode 14 or older, which can't link the game for Apple Silicon`,
    });
  }
  requirements.push(
    { id: "cmake", label: "CMake 3.20 or newer", package: "cmake", ...cmakeState(cmake) },
    { id: "python", label: "Python 3", package: "python3", ...state(python) },
    {
      id: "llvm",
      label: "LLVM build tools",
      package: "llvm lld",
      ...state(objcopy, nm, lld, clang, clangxx),
    },
  );
  if (needsRosetta) requirements.push({ id: "rosetta", label: "Rosetta 2", ready: translated.ok });

  return {
    checked: true,
    homebrew: find("brew") !== null,
    sdkPath: sdkFound ? await linkableSdk(sdk.stdout, native ? "arm64" : "x86_64", env, options) : "",
    requirements,
  };
}

/** Ready when every program ran; otherwise with what the first that failed has to say. */
function state(...probes: Probe[]): Pick<Requirement, "ready" | "problem"> {
  const failed = probes.find(({ ok }) => !ok);
  return { ready: !failed, ...(failed?.problem && { problem: failed.problem }) };
}

function cmakeState(cmake: Probe): Pick<Requirement, "ready" | "problem"> {
  if (!cmake.ok) return state(cmake);
  const [, major, minor] = /cmake version (\d+)\.(\d+)/.exec(cmake.stdout)?.map(Number) ?? [];
  const ready = major !== undefined && (major > 3 || (major === 3 && (minor ?? 0) >= 20));
  return ready ? { ready } : { ready, problem: `cmake is too old: ${cmake.stdout.split("\n", 1)[0]}` };
}

/** An inspection takes seconds, so the last one stands for a while. */
const FRESH_MS = 15_000;

let held: { inspection: Inspection; at: number } | null = null;
let running: Promise<void> | null = null;

export const lastInspection = (): Inspection | null => held?.inspection ?? null;

/**
 * Inspects again when asked to or when the last one is old; a caller that comes meanwhile waits for that one.
 * The page doesn't wait: it asks anew once something has changed.
 */
export async function renewInspection(look: () => Promise<Inspection>, refresh: boolean): Promise<void> {
  if (!running && (refresh || !held || performance.now() - held.at > FRESH_MS)) {
    running = look()
      .then((inspection) => {
        const changed = !isDeepStrictEqual(inspection, held?.inspection);
        held = { inspection, at: performance.now() };
        if (changed) broadcast("settings-changed");
      })
      .finally(() => {
        running = null;
      });
  }
  await running;
}
