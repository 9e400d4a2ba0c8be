/*
 * Checks that a lock whose owner no longer runs is taken over and that a living owner's lock
 * stays. Each test gets its own data folder, and lock files are written by hand to play the other
 * launcher.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { isLocked, releaseLock, takeLock } from "./lock.ts";
import { beganAt } from "./processes.ts";

let data: string;

beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "lock-"));
});
afterEach(() => rmSync(data, { recursive: true }));

function leaveLock(content: string): void {
  mkdirSync(join(data, "single-instance"));
  writeFileSync(join(data, "single-instance", "lock"), content);
}

/**
 * spawnSync waits for the program to end, so this number belonged to a process that is gone.
 */
const dead = spawnSync("true").pid;

test.each([
  ["of a dead process", JSON.stringify({ pid: dead, began: "5" })],
  ["whose number another program has now", JSON.stringify({ pid: process.ppid, began: "5" })],
  ["cut short by a full disk", "{"],
])("a lock %s is taken over", (_whose, content) => {
  leaveLock(content);
  expect(isLocked(data)).toBe(false);
  expect(takeLock(data, () => {})).toBe(true);
  releaseLock(data);
  expect(isLocked(data)).toBe(false);
});

test("a lock of a running launcher stays", () => {
  // The parent process is alive and isn't this one, so releaseLock() must leave its lock alone.
  leaveLock(JSON.stringify({ pid: process.ppid, began: beganAt(process.ppid) }));
  expect(takeLock(data, () => {})).toBe(false);
  releaseLock(data);
  expect(isLocked(data)).toBe(true);
});
