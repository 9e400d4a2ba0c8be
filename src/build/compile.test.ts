/*
 * Runs compileGame against a throwaway port repository whose build script is a few lines of shell,
 * so each test decides how every try ends. compile() writes the endings, one line per try, and the
 * script picks its line by counting the tries noted so far. What comes back is the list of tries,
 * such as "16 cached" for 16 jobs with a unit cache, and the error message or null. The
 * repositories are made once and shared, so the traces of a test must be cleared before the next.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { writeFiles } from "../../world/files.ts";
import { makeRepository } from "../../world/port/port.ts";
import { makeResources } from "../../world/port/releases.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog, startNewLog } from "../main/logs/log.ts";
import { readPreferences, useConfig } from "../main/preferences.ts";
import type { GameRelease } from "../settings/game-source.ts";
import { compileGame } from "./compile.ts";

// Notes each try's jobs and whether it had a cache, then ends as the try's line of `ends` says.
const BUILD = `echo "$JOBS\${TEKO_UNIT_CACHE:+ cached}" >> tries
end=$(sed -n "$(wc -l < tries)p" ends)
case $end in
  "") ;;
  damaged) [ -z "$TEKO_UNIT_CACHE" ] || { echo "FAILED: [code=1] menu.o"; exit 1; } ;;
  *) echo "$end"; exit 1 ;;
esac
touch build/colosseum
`;

let folder: string;
let root: string;
let source: GameRelease;
let units: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "compile-"));
  const tools = { toolset: "1", name: "t.tar.gz", url: "https://host.invalid/t", sha256: "ab".repeat(32) };
  const data = { "tool-assets.json": { platforms: { linux: tools } } };
  useFolders({ data: join(folder, "data"), resources: makeResources(join(folder, "resources"), data) });
  useConfig(readPreferences({}));
  root = join(folder, "game");
  const port = makeRepository(root, { "build.sh": BUILD });
  const decomp = makeRepository(join(root, "deps/colosseum-decomp"), { "configure.py": "" });
  source = {
    version: "1.0",
    repository: port.address,
    branch: null,
    commit: port.git("rev-parse", "HEAD"),
    decompRepository: decomp.address,
    decomp: decomp.git("rev-parse", "HEAD"),
  };
});
afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => {
  vi.unstubAllEnvs();
  // A set JOBS is taken as it is, so the first try has 16 jobs on any machine, whatever its cores
  // and memory.
  vi.stubEnv("JOBS", "16");
  startNewLog();
  // The script numbers its tries by the lines in this file; one left over would make the next test
  // start at a later ending.
  for (const name of ["tries", "build"]) rmSync(join(root, name), { recursive: true, force: true });
  units = join(
    writeFiles(folder, { "data/compiler-cache/units/a/b": "compiled" }),
    "data/compiler-cache/units",
  );
});

/** Compiles with tries that end as listed; gives each try's jobs and cache, and the error if there was one. */
async function compile(...ends: string[]) {
  // A try past the last ending reads an empty line, which the script takes as success.
  writeFileSync(join(root, "ends"), `${ends.join("\n")}\n`);
  const error = await compileGame({ root, source, card: join(folder, "card") }).then(
    () => null,
    (thrown: Error) => thrown.message,
  );
  return { tries: readFileSync(join(root, "tries"), "utf8").trimEnd().split("\n"), error };
}
const logged = (text: string) => activityLog.snapshot().some((line) => line.text.includes(text));

test("a build that a damaged cache stops gets through without it, and the cache starts again empty", async () => {
  const { tries, error } = await compile("damaged", "damaged", "damaged");
  // Two tries stop at the same step, menu.o, so fewer jobs won't help. The run without the cache
  // goes on from the 4 jobs reached, not from 16.
  expect([tries, error]).toEqual([["16 cached", "4 cached", "4"], null]);
  expect(existsSync(units)).toBe(false);
  expect(logged("the cache of compiled game code starts again empty")).toBe(true);
});

test("the player's own cache is kept, and one switched off isn't tried without", async () => {
  vi.stubEnv("TEKO_UNIT_CACHE", join(folder, "own"));
  expect((await compile("damaged", "damaged", "damaged")).error).toBeNull();
  expect(existsSync(units)).toBe(true);

  // The count of tries starts again, or the second compile would read its endings from the fourth
  // line on.
  rmSync(join(root, "tries"));
  // Set but empty means switched off: there is no cache to blame, so the second failure at a.o is
  // final.
  vi.stubEnv("TEKO_UNIT_CACHE", "");
  const { tries, error } = await compile("FAILED: a.o", "FAILED: a.o");
  expect(tries).toEqual(["16", "4"]);
  expect(error).toMatch(/^Build Pokémon Colosseum exited with code 1: FAILED: a\.o/);
});

test("a computer that isn't stable is told of, whether the build gets through or not", async () => {
  // Two endings for three tries: the third finds none and succeeds, with the jobs lowered from 16
  // to 4 to 2.
  expect(await compile("FAILED: a.o", "FAILED: b.o")).toEqual({
    tries: ["16 cached", "4 cached", "2 cached"],
    error: null,
  });
  expect(logged("The build got through with 2 jobs at once after stopping partway 2 times.")).toBe(true);

  rmSync(join(root, "tries"));
  const { tries, error } = await compile("FAILED: a.o", "FAILED: b.o", "FAILED: c.o");
  // The cache was on, yet there is no fourth try without it: failures at three different steps
  // point at the computer.
  expect([tries.length, error]).toEqual([
    3,
    expect.stringContaining("3 tries, 3 different steps, down to 2 jobs"),
  ]);
});

test("a full drive ends the build at once, with what to do", async () => {
  // Neither fewer jobs nor a run without the cache would make room, so a single try is expected.
  const { tries, error } = await compile("menu.c:1: fatal error: No space left on device");
  expect([tries.length, error]).toEqual([
    1,
    expect.stringMatching(/^The drive holding the launcher's data folder/),
  ]);
});
