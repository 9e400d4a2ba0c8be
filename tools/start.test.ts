/*
 * Runs the real start.mjs on pretended machines and compares what it ran and said with what is
 * expected. Each case describes a `Machine`; `start` builds a scratch root for it, replaces the
 * setup module and `process`, imports the script and returns its tool calls and messages in order,
 * with the exit code last. Nothing is installed or launched.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import * as setup from "./setup.mjs";

/**
 * What a case leaves out falls back to a Linux machine with nothing pinned, nothing lacking and a
 * world that ends with 0.
 */
type Machine = { args?: string[]; pinned?: string; platform?: string; lacking?: string; worldEnds?: number };

/** Runs `npm start` on such a machine, and gives all that it ran and said, in order. */
async function start({ args = [], pinned, platform = "linux", lacking = "", worldEnds = 0 }: Machine) {
  const root = mkdtempSync(join(tmpdir(), "start-"));
  const data = join(root, "src/settings/data");
  mkdirSync(data, { recursive: true });
  for (const name of ["game-release.json", "xd-release.json"])
    writeFileSync(join(data, name), JSON.stringify({ commit: name === pinned ? "c0ffee" : "" }));
  const done: string[] = [];
  // Gives undefined on purpose: in `runTool` below, `note(...) ?? code` writes the call down and
  // then goes on to the exit code.
  const note = (...words: string[]) => void done.push(words.join(" "));
  const shown = { argv: ["node", "start.mjs", ...args], platform, exitCode: undefined };
  // start.mjs does its work while it is being imported, so a module kept from an earlier case
  // would do nothing the second time.
  vi.resetModules();
  vi.doMock("./setup.mjs", () => ({
    ...setup,
    ROOT: root,
    installPackages: async () => {},
    lackingPrograms: async () => lacking,
    runTool: async (tool: string, given: string[] = []) =>
      note(tool, ...given) ?? (tool === "tools/lived-in.ts" ? worldEnds : 0),
  }));
  // The script sets `process.exitCode`. On this copy that can be read back below without changing
  // how the test run itself ends.
  vi.stubGlobal("process", { ...process, ...shown });
  const log = vi.spyOn(console, "log").mockImplementation(note);
  onTestFinished(() => {
    log.mockRestore();
    vi.unstubAllGlobals();
    rmSync(root, { recursive: true });
  });
  await import("./start.mjs");
  return [...done, process.exitCode];
}

const REAL = ["tools/launch.ts", 0];
/**
 * The reason comes first and the launch after it, as `done` keeps messages and tool calls in one
 * list.
 */
const realFor = (why: string) => [`${why}, so the launcher opens on this computer's own folders.`, ...REAL];

test.each<[string, Machine, unknown[]]>([
  ["nothing is pinned", { args: ["--dark"] }, ["tools/lived-in.ts --dark", 0]],
  ["the launcher fails in the world", { worldEnds: 1 }, ["tools/lived-in.ts", 1]],
  ["--real is given", { args: ["--real", "--dark"] }, ["tools/launch.ts --dark", 0]],
  ["Colosseum is pinned", { pinned: "game-release.json" }, REAL],
  ["XD is pinned", { pinned: "xd-release.json" }, REAL],
  [
    "there is no compiler",
    { lacking: "g++" },
    realFor("The generated world's game can't be built without g++"),
  ],
  ["it runs on Windows", { platform: "win32" }, realFor("The generated world's game is built on Linux only")],
  [
    "the world can't be made",
    { worldEnds: setup.NO_WORLD },
    ["tools/lived-in.ts", ...realFor("The generated world could not be made")],
  ],
])("where npm start opens the launcher when %s", async (_, machine, expected) => {
  expect(await start(machine)).toEqual(expected);
});
