import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { rename } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { writeFiles } from "../../../world/files.ts";
import { makePort, type WorldPort } from "../../../world/port/port.ts";
import { makeResources } from "../../../world/port/releases.ts";
import { PORTABLE_FOLDER, useFolders } from "../../main/folders.ts";
import type { Launch } from "../../main/programs/child-runner.ts";
import { activityState, slots } from "../../main/tasks/task-slots.ts";
import { binaryPath } from "../../settings/game-paths.ts";
import type { GameRelease } from "../../settings/game-source.ts";
import { isPort } from "../checkout.ts";
import { buildCommand } from "../commands.ts";
import { checkout } from "../source/source-download.ts";
import { buildSafely, flush, recoverBuild } from "./build-transaction.ts";
import { gitRevision } from "./git-revision.ts";
import { pruneBuildLeftovers } from "./prune-versions.ts";
import { identity, installed, isCurrent, matchesSource, playableInstall, snapshotPath } from "./versions.ts";

let folder: string;
let world: WorldPort;
let labels: string[];

const tools = {
  toolset: "2026-01-01.1",
  name: "tools.tar.gz",
  url: "https://host.invalid/t",
  sha256: "ab".repeat(32),
};

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "O'Brien-"));
  world = makePort(join(folder, "world"));
  const data = { "tool-assets.json": { platforms: { linux: tools } } };
  useFolders({ resources: makeResources(join(folder, "resources"), data), data: join(folder, "data") });
});
beforeEach(() => {
  labels = [];
});
afterAll(() => rmSync(folder, { recursive: true }));

/** As MSYS2's git reads them: Node puts only words with blanks or double quotes in quotes. */
const asMsysReads = (words: readonly string[]) =>
  words.map((word) => (/[\s"]/.test(word) ? word : word.replaceAll("'", "")));

const run = async (...[program, words, options, , label]: Parameters<Launch>) => {
  labels.push(label);
  try {
    const read = program === "git" ? asMsysReads(words) : words;
    return execFileSync(program, read, { ...options, encoding: "utf8", stdio: "pipe" });
  } catch (error) {
    const { stderr, stdout } = error as { stderr: string; stdout: string };
    throw Object.assign(new Error(`${label} failed`), { output: `${stdout}${stderr}`.split("\n") });
  }
};
const capture = async (program: string, words: readonly string[], cwd?: string, env?: NodeJS.ProcessEnv) =>
  execFileSync(program, asMsysReads(words), { cwd, env, encoding: "utf8" }).trim();

const options = (source: GameRelease) => ({
  git: "git",
  run,
  capture,
  env: process.env,
  source,
  watchStop: () => () => false,
  wait: async () => {},
});

const moveBuild = (build: string, destination: string) => rename(build, destination);

function build(root: string, source: GameRelease, compile?: () => Promise<unknown>) {
  const { command, args, cwd, env } = buildCommand(root, "linux", process.env, source.game);
  const build = compile ?? (() => run(command, args, { cwd, env }, "build", "Build"));
  return buildSafely(root, "/none", build, { backups: "/none", source, toolFolder: null, moveBuild });
}

const leftovers = (root: string) =>
  readdirSync(root)
    .filter((name) => /^build\.[a-z]+-[0-9a-f]{8}-/.test(name))
    .map((name) => name.replace(/-[0-9a-f-]{36}$/, ""))
    .sort();

test("a version is downloaded at its commits, patched, built and then current", async () => {
  const port = { repository: "https://ann:secret@host.invalid/port", ref: "main" };
  const source: GameRelease = { ...world.release(), override: { port, decomp: null } };
  // The branch went on since: exactly the pinned commit is fetched.
  world.port.commit({ "game/version.h": '#define PORT_VERSION "2"\n' });
  const root = snapshotPath(join(folder, "game"), source);
  expect(dirname(root)).toBe(join(folder, "game.releases"));
  // To the player that looked at it in the Finder, the folder is empty.
  writeFiles(root, { ".DS_Store": "" });
  await checkout(root, options(source));
  expect(labels.slice(0, 6)).toEqual([
    "Prepare port source",
    "Prepare port source",
    "Prepare port source",
    "Download port source",
    "Select port source",
    "Prepare decomp source",
  ]);
  expect(readdirSync(dirname(root))).toHaveLength(1);
  expect([isPort(root), matchesSource(root, source)]).toEqual([true, true]);
  expect(gitRevision(root)).toBe(source.commit);
  expect(readFileSync(join(root, "tools/link.py"), "utf8")).toContain("LIBC = 'libc.so.6'");
  const shown = {
    ...source,
    override: { port: { ...port, repository: "https://host.invalid/port" }, decomp: null },
  };
  expect(JSON.parse(readFileSync(join(root, "launcher-source.json"), "utf8"))).toEqual(shown);
  expect(execFileSync("git", ["status", "--short"], { cwd: root, encoding: "utf8" })).not.toContain("deps");

  expect(isCurrent(root, source, null)).toBe(false);
  await build(root, source);
  expect(leftovers(root)).toEqual([]);
  expect(installed(root)).toMatchObject({
    schema: 1,
    gameVersion: "1.0",
    toolSha256: tools.sha256,
    toolRoot: null,
  });
  expect(installed(root)).not.toHaveProperty("game");
  expect(isCurrent(root, source, null)).toBe(true);
  expect(execFileSync(binaryPath(root), ["/disc.iso"], { encoding: "utf8" })).toContain("colosseum 1, ");

  const newer = world.release("colosseum", "2.0");
  expect(isCurrent(root, newer, null)).toBe(false);
  expect(snapshotPath(join(folder, "game"), newer)).not.toBe(root);
  writeFileSync(join(folder, "resources/scripts/port-launcher-libc.patch"), "changed");
  expect(isCurrent(root, source, null)).toBe(false);
});

test("XD is built from its own decompilation and recorded by name, also on a drive that is another user's", async () => {
  const source = world.release("xd");
  const root = join(folder, "game-xd");
  mkdirSync(root);
  await checkout(root, {
    ...options(source),
    env: { ...process.env, GIT_TEST_ASSUME_DIFFERENT_OWNER: "1" },
    // A fetch would take the repository that it comes from for another's too.
    run: (program, words, { cwd, env }, kind, label) =>
      run(
        program,
        words,
        { cwd, env: { ...env, ...(words.includes("fetch") && { GIT_TEST_ASSUME_DIFFERENT_OWNER: "0" }) } },
        kind,
        label,
      ),
  });
  await build(root, source);
  expect(installed(root)?.game).toBe("xd");
  expect(existsSync(join(root, "tools/unit_cache.py"))).toBe(false);
  expect(isCurrent(root, source, null)).toBe(true);
});

test("a download is tried three times, over plain HTTP/1.1 after the first, unless that can't help", async () => {
  slots.operation = { kind: "source", label: "Download port", detail: "", percent: null, startedAt: 0 };
  onTestFinished(() => {
    slots.operation = null;
  });
  const source = { ...world.release(), repository: "file:///nowhere" };
  const root = join(folder, "failed", "game");
  const fetches: string[][] = [];
  const failing = (message: string) => {
    fetches.length = 0;
    const wait = vi.fn(async () => {
      expect(activityState()?.detail).toBe("The download broke off. Trying again…");
    });
    const flaky: typeof run = async (...program) => {
      const [, words, , , label] = program;
      if (!words.includes("fetch")) return run(...program);
      fetches.push([label, ...words.slice(0, 3)]);
      throw Object.assign(new Error(`${label} failed`), { output: [message] });
    };
    return { wait, done: checkout(root, { ...options(source), run: flaky, wait }) };
  };

  const reset = failing("error: RPC failed; curl 56 Recv failure: Connection reset by peer");
  await expect(reset.done).rejects.toThrow("Download port source (try 3 of 3) failed");
  expect(reset.wait.mock.calls).toEqual([[3000], [6000]]);
  expect(activityState()?.detail).toBe("Starting…");
  expect(fetches[0]).toEqual(["Download port source", "fetch", "--depth", "1"]);
  expect(fetches[1]).toEqual(["Download port source (try 2 of 3)", "-c", "http.version=HTTP/1.1", "fetch"]);

  for (const message of ["fatal: remote error: Repository not found", "fatal: No space left on device"]) {
    await expect(failing(message).done).rejects.toThrow("failed");
    expect(fetches).toHaveLength(1);
  }
  expect(readdirSync(dirname(root))).toEqual([]);
});

test("mods that a player has put into what is left of a broken download stay", async () => {
  const root = join(folder, "broken", "game");
  const own = { "bindings.txt": "x", mods: "x", "mods.off": "x" };
  const left = [`${root}.download-part`, `${root}.download-00000000-0000-0000-0000-000000000000`];
  for (const place of left) writeFiles(place, { "build.sh": "", ...own });
  const breaksOff: typeof run = async (...program) => {
    const [, words, { cwd }] = program;
    if (!words.includes("fetch")) return run(...program);
    left.push(writeFiles(cwd!, own));
    throw new Error("No route to host");
  };
  const source = { ...world.release(), repository: "file:///nowhere" };
  await expect(checkout(root, { ...options(source), run: breaksOff })).rejects.toThrow("No route");
  expect(left.map((place) => readdirSync(place))).toEqual(left.map(() => Object.keys(own)));
  expect(left.length).toBeGreaterThan(2);
});

/** A built version with a disc that the player put into its build folder. */
async function builtVersion(name: string) {
  const source = world.release("xd");
  const root = join(folder, name);
  await checkout(root, options(source));
  await build(root, source);
  writeFileSync(join(root, "build/own.iso"), "disc");
  writeFileSync(join(root, "build/mark"), "old");
  return { root, source };
}

test("a build that fails gives the old one back, with the player's disc", async () => {
  const { root, source } = await builtVersion("failing");
  const fails = async () => {
    expect(existsSync(join(root, "build/own.iso"))).toBe(true);
    await expect(build(root, source)).rejects.toThrow("An earlier build in this folder was interrupted.");
    throw new Error("the compiler stopped");
  };
  await expect(build(root, source, fails)).rejects.toThrow("the compiler stopped");
  expect(readFileSync(join(root, "build/mark"), "utf8")).toBe("old");
  expect(existsSync(join(root, "build/own.iso"))).toBe(true);
  expect(leftovers(root)).toEqual(["build.failed"]);
  expect(isCurrent(root, source, null)).toBe(true);

  await expect(build(root, source, async () => {})).rejects.toThrow(
    "Setup finished without a playable game. Please retry.",
  );
  await build(root, source);
  expect(leftovers(root)).toEqual(["build.failed", "build.failed", "build.previous"]);
  expect(existsSync(join(root, "build/own.iso"))).toBe(true);
});

test("a first build that fills the drive gives its room back, but for the player's disc", async () => {
  const root = join(folder, "full");
  const fills = async () => {
    writeFiles(root, { "build/obj/battle.o": "x", "build/own.iso": "disc" });
    throw new Error("fatal error: error writing to battle.o: No space left on device");
  };
  await expect(build(root, world.release(), fills)).rejects.toThrow("No space left");
  expect(readdirSync(join(root, "build"))).toEqual(["own.iso"]);
});

test("of a build that another has replaced, only what it hadn't made stays", async () => {
  const { root, source } = await builtVersion("added");
  writeFiles(root, { "build/obj/own.txt": "x", "build/.DS_Store": "of a look into it" });
  await build(root, source);
  await pruneBuildLeftovers(root);
  expect(leftovers(root)).toEqual([]);
  const [place] = readdirSync(root).filter((name) => name.startsWith("your files from build "));
  expect(readdirSync(join(root, place!), { recursive: true })).toEqual(["mark", "obj", "obj/own.txt"]);
});

test("after a launcher that ended in the middle of a build, the old one comes back", async () => {
  const { root, source } = await builtVersion("interrupted");
  expect(await recoverBuild(root)).toBe(false);
  // The launcher is gone while this build runs, so it never ends.
  await new Promise<void>((started) => {
    build(root, source, () => {
      started();
      return new Promise(() => {});
    });
  });
  writeFileSync(join(root, "build/half"), "new");
  expect(await recoverBuild(root)).toBe(true);
  expect(readFileSync(join(root, "build/mark"), "utf8")).toBe("old");
  expect(existsSync(join(root, "build/own.iso"))).toBe(true);
  expect(leftovers(root)).toEqual(["build.interrupted"]);
  expect(await recoverBuild(root)).toBe(false);

  const journal = join(root, "build.launcher-transaction.json");
  writeFileSync(journal, JSON.stringify({ directory: "/other/build", previous: "/other/build.previous-1" }));
  await expect(recoverBuild(root)).rejects.toThrow("The recovery record is invalid.");
  writeFileSync(journal, "[1]");
  await expect(recoverBuild(root)).rejects.toThrow("The recovery record is invalid.");
  expect(existsSync(journal)).toBe(true);
  for (const cut of ["", '{"directory":"/ga', "\0".repeat(80)]) {
    writeFileSync(journal, cut);
    expect(await recoverBuild(root)).toBe(true);
    expect([existsSync(journal), existsSync(join(root, "build"))]).toEqual([false, true]);
  }

  // The portable folder came to another drive before the next start.
  const previous = "build.previous-0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f";
  renameSync(join(root, "build"), join(root, previous));
  const then = `/usb/${PORTABLE_FOLDER}/interrupted`;
  writeFileSync(journal, JSON.stringify({ directory: `${then}/build`, previous: `${then}/${previous}` }));
  expect(await recoverBuild(root, folder)).toBe(true);
  expect(isCurrent(root, source, null)).toBe(true);

  // A game in another launcher's portable folder hasn't moved.
  const other = join(folder, PORTABLE_FOLDER);
  mkdirSync(join(other, previous), { recursive: true });
  writeFileSync(
    join(other, basename(journal)),
    JSON.stringify({ directory: join(other, "build"), previous: join(other, previous) }),
  );
  expect(await recoverBuild(other, "/usb")).toBe(true);
});

test("a virus scanner that holds the fresh game doesn't undo its build; a drive that fails does", async () => {
  const failing = (code: string, times: number) =>
    vi.fn(async () => {
      if (times-- > 0) throw Object.assign(new Error(code), { code });
    });
  const wait = async () => {};
  for (const times of [2, 100]) await flush("game.exe", failing("EBUSY", times), wait);
  const broken = failing("EIO", 100);
  await expect(flush("game.exe", broken, wait)).rejects.toThrow("EIO");
  expect(broken).toHaveBeenCalledOnce();
});

test("a checkout's commit is read from its files", () => {
  const commit = "1234567890".repeat(4);
  const git = join(folder, "revisions/real/.git");
  mkdirSync(git, { recursive: true });
  const head = (text: string) => writeFileSync(join(git, "HEAD"), text);
  head("ref: refs/heads/main\n");
  expect(gitRevision(dirname(git))).toBeNull();
  writeFileSync(join(git, "packed-refs"), `# pack-refs\n${commit} refs/heads/main\n`);
  expect(gitRevision(dirname(git))).toBe(commit);
  head("ref: refs/heads/../main");
  expect(gitRevision(dirname(git))).toBeNull();
  head(`${commit}\n`);
  mkdirSync(join(folder, "revisions/linked"));
  writeFileSync(join(folder, "revisions/linked/.git"), "gitdir: ../real/.git\n");
  expect(gitRevision(join(folder, "revisions/linked"))).toBe(commit);
});

test("without published build tools nothing has an identity, and no log would help", () => {
  const message = "The build tools for this release are not available yet.";
  expect(() => identity("win32", "x64", world.release())).toThrow(
    expect.objectContaining({ message, noReport: true }),
  );
});

test("a previous version plays while its executable is there", () => {
  const repo = mkdtempSync(join(tmpdir(), "install-"));
  const saved = { repo, settings: {}, rom: "/disc.iso" };
  expect(playableInstall(saved, "linux", "xd")).toBeNull();
  mkdirSync(join(repo, "build"));
  writeFileSync(join(repo, "build/xd"), "");
  expect(playableInstall(saved, "linux", "xd")).toMatchObject({
    repo,
    rom: "/disc.iso",
    settings: { battleSpeed: 1.5 },
    saveDirectory: null,
  });
  expect(playableInstall({ repo }, "linux", "xd")).toBeNull();
  rmSync(repo, { recursive: true });
});
