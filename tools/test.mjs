/*
 * Runs the project's checks as child processes and sums them up in one exit code. The needed
 * programs come first, then the static checks and the build side by side, then the generated
 * world, and the tests last. Each step gives its name when it fails and null otherwise, so
 * `failures` can be filtered and printed as it is.
 */
import { spawn } from "node:child_process";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { FOR_WORLD, installPackages, installPrograms, ROOT, runTool } from "./setup.mjs";

/** `npm test`: every check, also on a machine where nothing is installed yet. */

await installPackages();
await installPrograms(FOR_WORLD);
// A result other than 0 ends everything here, before any check has started.
if (await runTool("tools/electron.ts")) process.exit(1);

const REPORT = join(ROOT, ".cache/tests.json");

/**
 * @param {string} name
 * @param {readonly string[]} args
 * @returns {Promise<string | null>} the step's name when it failed
 */
function step(name, ...args) {
  const begun = Date.now();
  return new Promise((done) => {
    const child = spawn(process.execPath, args, { cwd: ROOT, stdio: ["ignore", "inherit", "inherit"] });
    // A child ended by a signal has the code null and so counts as failed. The promise resolves
    // even then, which lets `Promise.all` wait for the other steps and report them too.
    child.on("exit", (code) => {
      console.log(`${code === 0 ? "✓" : "✗"} ${name} (${((Date.now() - begun) / 1000).toFixed(1)} s)`);
      done(code === 0 ? null : name);
    });
  });
}

/**
 * Without a readable report, as when the test runner ended before writing one, the counts are all
 * zero.
 */
function countTests() {
  try {
    const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(REPORT, "utf8"));
    return { passed: numPassedTests, failed: numFailedTests, skipped: numPendingTests };
  } catch {
    return { passed: 0, failed: 0, skipped: 0 };
  }
}

mkdirSync(join(ROOT, ".cache"), { recursive: true });
// Otherwise `countTests` could read the numbers of an earlier run if this one writes no report.
rmSync(REPORT, { force: true });

const failures = await Promise.all([
  step("types", "node_modules/typescript/bin/tsc", "--noEmit"),
  step(
    "format, lint and import cycles",
    "node_modules/@biomejs/biome/bin/biome",
    "check",
    "--error-on-warnings",
    ".",
  ),
  step("floors", "--import", "tsx", "tools/floors.ts"),
  step("unused files and exports", "node_modules/knip/bin/knip.js", "--no-progress"),
  step("build", "--import", "tsx", "tools/build.ts"),
]);
failures.push(await step("the generated world", "--import", "tsx", "world/home/prepare.ts"));
const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${REPORT}`];
// Extra words after `npm test --` go on to the test runner, for instance to pick a single test
// file.
failures.push(
  await step("tests", "node_modules/vitest/vitest.mjs", "run", ...reporters, ...process.argv.slice(2)),
);

const { passed, failed, skipped } = countTests();
const failedSteps = failures.filter((name) => name !== null);
console.log(failedSteps.length ? `\nFailed: ${failedSteps.join(", ")}` : "\nEverything passed.");
console.log(`Tests: ${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ""}`);
if (failedSteps.length) process.exitCode = 1;
