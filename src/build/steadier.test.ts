/*
 * Runs the retry loop on scripted failures and checks how many jobs each try got and which error
 * came out at the end. Small makers produce errors of each kind, and `play` feeds them to the loop
 * one per try, with fake callbacks in place of the stop button, the log and the repair. No real
 * compiler runs, so a case is just a list of failures and the job counts expected from it.
 */
import { expect, test } from "vitest";
import type { TaskError } from "../main/tasks/task-error.ts";
import { buildSteadily, builtUnsteadily, fewerJobs, type SteadyRecord } from "./steadier.ts";

/**
 * The details are spread last, so an `output` given there replaces the one made from `line`.
 */
const failed = (line: string, details: Partial<TaskError> = {}): TaskError =>
  Object.assign(new Error("Build exited with code 1."), { output: [line], ...details });
const step = (name: string) => failed(`FAILED: [code=1] build/${name}.o`);
/**
 * A place such as `gen4.c:534` becomes `/game/src/gen4.c:534:9`, with a file, a line and a column.
 */
const crash = (...places: string[]) =>
  failed("ninja: build stopped", {
    crashSites: places.map((place) => `/game/src/${place}:9`),
    output: ["internal compiler error"],
  });
const dllStart = () => failed("0xC0000142", { buildHint: "dll-init-failed" });

/** Plays a build whose tries end as listed, then succeed; gives the jobs of each try and how it ended. */
async function play(jobs: number, ends: TaskError[], options: { stopAt?: number; repair?: boolean } = {}) {
  const tries: number[] = [];
  const lines: string[] = [];
  const repairs: TaskError[] = [];
  const record: SteadyRecord = { jobs };
  const compile = async (now: number) => {
    // Read before the push, so the first try takes `ends[0]`; past the end of the list there is no
    // error and the build succeeds.
    const end = ends[tries.length];
    tries.push(now);
    if (end) throw end;
    return "built";
  };
  const end = await buildSteadily(compile, record, {
    // Asked only after a try has failed, when that try is already counted: `stopAt: 1` means Stop
    // was pressed during the first one.
    watchStop: () => () => tries.length === options.stopAt,
    toolsMissing: () => false,
    log: (line) => lines.push(line),
    repairTools: options.repair === false ? undefined : async (error) => repairs.push(error),
    folder: "/data/build-tools",
  }).catch((error: TaskError) => error);
  // After a success `end` is the string "built", so `message` is undefined.
  return { tries, end, message: (end as TaskError).message, lines, repairs: repairs.length, record };
}

test("jobs go down to a quarter, then to two", () => {
  expect([0, 2, 3, 6, 8, 9, 16, 64].map(fewerJobs)).toEqual([null, null, 2, 2, 2, 3, 4, 16]);
  expect(fewerJobs(Number.NaN)).toBeNull();
});

test("random failures are met with fewer jobs, until there are no fewer", async () => {
  const through = await play(16, [step("a")]);
  expect(through).toMatchObject({ tries: [16, 4], end: "built" });
  expect(through.lines).toEqual([
    "The build stopped at a.o with 16 jobs at once. Building again with 4, carrying on from where it stopped…",
  ]);
  expect(builtUnsteadily(through.record)).toBe(false);

  // 16 gives 4, then 4 gives 2. The third failure finds nothing lower, and with three failures on
  // record the loop blames the computer instead of step c.
  const unstable = await play(16, [step("a"), step("b"), step("c")]);
  expect(unstable.tries).toEqual([16, 4, 2]);
  expect(unstable.end).toMatchObject({ buildHint: "unstable-pc", output: ["FAILED: [code=1] build/c.o"] });
  expect(unstable.message).toContain(
    "(3 tries, 3 different steps, down to 2 jobs at once; last: FAILED: [code=1] build/c.o)",
  );
});

// A failed program start drops straight to 2 jobs and may repeat twice, so the third in a row is
// thrown. A random failure resets that count, which is why the last row still gets three such
// tries after 16 and 4.
test.each<[why: string, jobs: number, ends: TaskError[], tries: number[]]>([
  ["the same step fails twice", 16, [step("a"), step("a")], [16, 4]],
  ["no step was reached, twice for one reason", 16, [failed("no cmake"), failed("no cmake")], [16, 4]],
  ["there are no fewer jobs to try", 2, [step("a")], [2]],
  ["Windows blocks a tool", 16, [failed("x", { blockedTool: "ninja.exe" })], [16]],
  ["the old build can't be moved", 16, [Object.assign(new Error("in use"), { code: "EBUSY" })], [16]],
  ["the drive is full", 16, [failed("x", { buildHint: "disk-full" })], [16]],
  ["Windows starts no program three times in a row", 16, [dllStart(), dllStart(), dllStart()], [16, 2, 2]],
  [
    "it doesn't after random failures either",
    16,
    [step("a"), step("b"), dllStart(), dllStart(), dllStart()],
    [16, 4, 2, 2, 2],
  ],
])("the build's own error stands when %s", async (_, jobs, ends, tries) => {
  const { end, tries: made } = await play(jobs, ends);
  // Compares identity: the very object thrown last must come out, not a wrapped or reworded one.
  expect(end).toBe(ends.at(-1));
  expect(made).toEqual(tries);
});

test("Stop ends the tries", async () => {
  const error = step("a");
  expect(await play(16, [error], { stopAt: 1 })).toMatchObject({ tries: [16], end: error, lines: [] });
});

test("a compiler that crashes at the same places is set up again once", async () => {
  const ends = [crash("card.c:477", "gen4.c:534", "menu.c:1"), crash("gen4.c:534")];
  const mended = await play(16, ends);
  // The two crashes share `gen4.c:534`, which triggers the repair, and the jobs return from 4 to
  // the full 16.
  expect(mended).toMatchObject({ tries: [16, 4, 16], end: "built", repairs: 1 });
  expect(mended.lines[1]).toContain("same places again (gen4.c:534). A computer");

  // After the repair only the crash that led to it is remembered. `card.c:477` is therefore new
  // and merely lowers the jobs, while `gen4.c:534` matches and ends the build.
  const broken = await play(16, [...ends, crash("card.c:477"), crash("gen4.c:534")]);
  expect(broken.tries).toEqual([16, 4, 16, 4]);
  expect(broken.end).toMatchObject({ buildHint: "damaged-compiler" });
  expect(broken.message).toMatch(
    /^The compiler crashes at the same places \(gen4\.c:534\) even after .* allow \/data\/build-tools in/,
  );

  const unrepaired = await play(16, ends, { repair: false });
  expect(unrepaired.message).toMatch(/most likely damaged\. Set up the build tools again, then try again\.$/);

  // Other places each time are the computer's doing, not the compiler's.
  const random = await play(6, [crash("a.c:1", "b.c:2", "c.c:3"), crash("d.c:4")]);
  expect(random).toMatchObject({ tries: [6, 2], end: { buildHint: "unstable-pc" }, repairs: 0 });
});

test("a second run on the same record keeps what the first one learned", async () => {
  const record: SteadyRecord = { jobs: 16 };
  const options = { watchStop: () => () => false, toolsMissing: () => false, log: () => {} };
  // Step a fails with 16 jobs and again with 4, so this run ends with 4 left in the record.
  const first = buildSteadily(() => Promise.reject(step("a")), record, options);
  await expect(first).rejects.toThrow();
  let jobs = 0;
  await buildSteadily(async (now) => (jobs = now), record, options);
  expect([jobs, record.fullJobs]).toEqual([4, 16]);
  // A single crash counts as unsteady, whereas a single plain stop does not.
  expect(builtUnsteadily({ jobs: 4, failures: [crash("a.c:1")] })).toBe(true);
});
