/** How the launcher keeps up with a program that prints a million lines. */
import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { useFolders } from "../../src/main/folders.ts";
import { launch } from "../../src/main/programs/child-runner.ts";
import type { Row } from "../measuring.ts";

const LINES = 1_000_000;
/**
 * `%.0f` writes each number out in full, where seq's usual format could turn the last one into
 * 1e+06.
 */
const PRINT = `seq -f '[%.0f/${LINES}] cc -O2 -Wall -c src/battle/part.c -o build/part.o' ${LINES}`;

/**
 * The shell does all the piping and this process sees none of the lines, so the time is that of
 * printing alone. The promise settles at any exit code and fails only on an error of the child
 * itself, such as a shell that can't be started.
 */
const into = (target: string): Promise<void> =>
  new Promise((done, failed) => {
    const child = spawn("/bin/sh", ["-c", `${PRINT} | ${target}`], { stdio: "ignore" });
    child.on("close", () => done()).on("error", failed);
  });

async function took(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

/** The longest that nothing else could run, and the most memory taken, while `run` runs. */
async function watched(run: () => Promise<unknown>): Promise<{ held: number; memory: number }> {
  const before = process.memoryUsage.rss();
  let last = performance.now();
  let held = 0;
  let memory = 0;
  // A tick is due every millisecond, so a longer gap means that something held the event loop:
  // ticks at 10 and 85 ms give 75. Memory is sampled at the same ticks, as growth over what the
  // process held before.
  const timer = setInterval(() => {
    const now = performance.now();
    held = Math.max(held, now - last);
    last = now;
    memory = Math.max(memory, process.memoryUsage.rss() - before);
  }, 1);
  await run();
  clearInterval(timer);
  return { held, memory: memory / 1e6 };
}

export async function runner(): Promise<Row[]> {
  const data = mkdtempSync(join(tmpdir(), "bench-runner-"));
  useFolders({ data });
  // The same lines sent nowhere, timed before the watch begins, so that neither the hold nor the
  // memory includes them.
  const thrownAway = await took(() => into("cat >/dev/null"));
  let logged = 0;
  const { held, memory } = await watched(async () => {
    // The time leaves through `logged`, because `watched` returns only its own two figures.
    logged = await took(() => launch("/bin/sh", ["-c", PRINT], {}, "build", "Build game"));
  });
  return [
    {
      name: "A million lines into both logs, against throwing them away",
      value: logged / thrownAway,
      goal: 10,
    },
    { name: "The longest the window waits meanwhile, in ms", value: held, goal: 50 },
    { name: "The memory this takes beside the launcher's own, in MB", value: memory, goal: 200 },
  ];
}
